#!/usr/bin/env python3
"""xvfb-run -a bench/many_models.py PROGRAM PROJECT [COUNT]: what the desktop program does with so many
models. Each is a copy of PROJECT, the folder of a finished one; PROGRAM is build/release/bin/torvane.

seconds    until the list is there and nothing is written any more
processor  seconds of all threads meanwhile
written    bytes that went into files
In the end the processor time that the window's page takes when a generation begins or ends."""

import json
import os
import pathlib
import shutil
import signal
import sys
import tempfile
import time
import uuid

sys.path.append(str(pathlib.Path(__file__).resolve().parent.parent / "src/bin/torvane"))
from window_test import Driver, find_program, wait_for  # takes PROGRAM from the arguments

DOCUMENTS = ["project.json", "state.json", "work/publish-transaction.json"]
# As when a generation begins or ends: its task says so, and the list is read again.
FIND_A_TASK = """
    const [status, at] = arguments;
    return fetch('/command/get_shared_tasks', {method: 'POST', body: '{}'})
      .then((reply) => reply.json())
      .then(async (tasks) => {
        window.task = {...tasks[at], status, revision: tasks[at].revision + 1000};
      });"""


def copy_project(project, folder):
    metadata = json.loads((project / "project.json").read_text())
    names = {metadata["id"]: str(uuid.uuid4()), metadata["workspaceTaskId"]: str(uuid.uuid4()),
             metadata["projectPath"]: str(folder)}
    shutil.copytree(project / "logs", folder / "logs")
    (folder / "work").mkdir()
    os.link(project / "final.ply", folder / "final.ply")
    for document in DOCUMENTS:
        text = (project / document).read_text()
        for old, new in names.items():
            text = text.replace(old, new)
        (folder / document).write_text(text)


class Use:
    """What a process has used since it was made."""

    def __init__(self, number):
        self.process = pathlib.Path(f"/proc/{number}")

    def written(self):
        return int((self.process / "io").read_text().split("wchar: ")[1].split()[0])

    def state(self):
        return (self.process / "stat").read_text().rpartition(")")[2].split()

    def processor(self):
        return sum(map(int, self.state()[11:13])) / os.sysconf("SC_CLK_TCK")

    def children(self):
        others = [Use(process.name) for process in pathlib.Path("/proc").glob("[0-9]*")]
        return [other for other in others
                if other.process.exists() and other.state()[1] == self.process.name]

    def memory(self):
        return int((self.process / "status").read_text().split("VmRSS:")[1].split()[0]) / 1024


class Program(Driver):
    def close(self):
        os.kill(find_program(self.home), signal.SIGTERM)
        wait_for(lambda: not find_program(self.home))
        super().close()


def start(home, count):
    driver = Program({**os.environ, "HOME": str(home), "XDG_DATA_HOME": str(home / "data"),
                     "XDG_RUNTIME_DIR": str(home), "TORVANE_AUTOMATION": "1", "LC_ALL": "C.UTF-8",
                     "GDK_BACKEND": "x11", "NO_AT_BRIDGE": "1"})
    begin = time.monotonic()
    driver.start_program()
    driver.home, driver.use = home, Use(wait_for(lambda: find_program(home)))
    use = driver.use
    rows = "return document.querySelectorAll('[role=option]').length"
    wait_for(lambda: driver.run(rows) == count)
    listed = time.monotonic() - begin
    quiet, written = 0, 0
    while quiet < 12:  # quarters of a second
        time.sleep(0.25)
        quiet, written = (quiet + 1, written) if use.written() == written else (0, use.written())
    took = time.monotonic() - begin - 3
    print(f"{listed:8.1f} {took:8.1f} {use.processor():9.1f} {use.written() / 1e6:9.1f} MB "
          f"{use.memory():7.0f} MB", flush=True)
    return driver


def change_a_task(driver, status, at):
    driver.run(FIND_A_TASK, status, at)
    time.sleep(3)
    pages = driver.use.children()
    before = sum(page.processor() for page in pages)
    driver.run("""dispatchEvent(new CustomEvent('task-update', {
        detail: {task: window.task, events: [], dropped_event_count: 0}}))""")
    time.sleep(5)
    return sum(page.processor() for page in pages) - before


def main():
    project, count = pathlib.Path(sys.argv[1]).resolve(), int((sys.argv + [1000])[2])
    with tempfile.TemporaryDirectory(dir=project.parent) as folder:
        home = pathlib.Path(folder)
        projects = home / "Documents/Torvane"
        for i in range(count):
            copy_project(project, projects / f"model-{i}")

        print(f"{count} models             listed  quiet processor   written  memory")
        print("from another machine ", end="")
        start(home, count).close()
        print("the second time      ", end="")
        driver = start(home, count)
        changes = [change_a_task(driver, status, count // 2) for status in ("running", "failed")]
        driver.close()

        tasks = home / "data/Merivon/tasks.json"
        document = json.loads(tasks.read_text())
        journal = next((project / "logs").glob("activity-*.log")).read_text().splitlines()
        events = [json.loads(line) for line in journal if '"sequence"' in line]
        for task in document["tasks"].values():
            task["recent_events"] = (events * 200)[:200]
        tasks.write_text(json.dumps(document, indent=2, sort_keys=True, ensure_ascii=False))
        print("with old events      ", end="")
        start(home, count).close()

        for model in list(projects.glob("*/final.ply"))[:300]:
            model.unlink()
            shutil.rmtree(model.parent / "work")  # to free space
        print("300 files are gone   ", end="")
        start(home, count).close()
        print("a run began: {:.2f} s, and ended: {:.2f} s".format(*changes))


if __name__ == "__main__":
    main()
