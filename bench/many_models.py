#!/usr/bin/env python3
"""xvfb-run -a bench/many_models.py PROGRAM PROJECT [COUNT]: what the desktop program does with so
many models. Each is a copy of PROJECT, the folder of a finished one, and PROGRAM is
build/release/bin/torvane.

listed     seconds until the list is there
quiet      and until nothing is written any more
processor  seconds of all the program's threads meanwhile
written    bytes that went into files
memory     of the program afterwards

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


class Process:
    def __init__(self, number):
        self.number = str(number)
        self.files = pathlib.Path("/proc", self.number)

    def written(self):
        return int((self.files / "io").read_text().split("wchar: ")[1].split()[0])

    def memory(self):
        return int((self.files / "status").read_text().split("VmRSS:")[1].split()[0]) / 1024

    def state(self):
        return (self.files / "stat").read_text().rpartition(")")[2].split()

    def processor(self):
        return sum(map(int, self.state()[11:13])) / os.sysconf("SC_CLK_TCK")

    def children(self):
        others = [Process(entry.name) for entry in pathlib.Path("/proc").glob("[0-9]*")]
        return [other for other in others
                if other.files.exists() and other.state()[1] == self.number]


class Program(Driver):
    """Started in a home with so many models; tells what that took."""

    def __init__(self, home, count):
        super().__init__({**os.environ, "HOME": str(home), "XDG_DATA_HOME": str(home / "data"),
                          "XDG_RUNTIME_DIR": str(home), "TORVANE_AUTOMATION": "1",
                          "LC_ALL": "C.UTF-8", "GDK_BACKEND": "x11", "NO_AT_BRIDGE": "1"})
        self.home = home
        begin = time.monotonic()
        self.start_program()
        self.use = Process(wait_for(lambda: find_program(home)))
        rows = "return document.querySelectorAll('[role=option]').length"
        wait_for(lambda: self.run(rows) == count)
        listed = time.monotonic() - begin
        quiet, written = 0, 0
        while quiet < 12:  # quarters of a second
            time.sleep(0.25)
            same = self.use.written() == written
            quiet, written = quiet + 1 if same else 0, self.use.written()
        took = time.monotonic() - begin - 3
        print(f"{listed:6.1f} {took:6.1f} {self.use.processor():9.1f} {written / 1e6:9.1f} MB "
              f"{self.use.memory():6.0f} MB", flush=True)

    def close(self):
        os.kill(int(self.use.number), signal.SIGTERM)
        wait_for(lambda: not self.use.files.exists())
        super().close()

    def change_a_task(self, status, at):
        """As when a generation begins or ends: its task says so, and the list is read again."""
        self.run("""
            const [status, at] = arguments;
            return fetch('/command/get_shared_tasks', {method: 'POST', body: '{}'})
                .then((reply) => reply.json())
                .then((tasks) => {
                    const task = {...tasks[at], status, revision: tasks[at].revision + 1000};
                    window.news = {task, events: [], dropped_event_count: 0};
                });""", status, at)
        time.sleep(3)
        pages = self.use.children()
        before = sum(page.processor() for page in pages)
        self.run("dispatchEvent(new CustomEvent('task-update', {detail: window.news}))")
        time.sleep(5)
        return sum(page.processor() for page in pages) - before


def give_old_events(tasks, project):
    """As earlier versions have kept them: 200 of each task."""
    journal = next((project / "logs").glob("activity-*.log")).read_text().splitlines()
    events = [json.loads(line) for line in journal if '"sequence"' in line]
    document = json.loads(tasks.read_text())
    for task in document["tasks"].values():
        task["recent_events"] = (events * 200)[:200]
    tasks.write_text(json.dumps(document, indent=2, sort_keys=True, ensure_ascii=False))


def main():
    project, count = pathlib.Path(sys.argv[1]).resolve(), int((sys.argv + ["1000"])[2])
    with tempfile.TemporaryDirectory(dir=project.parent) as folder:
        home = pathlib.Path(folder)
        projects = home / "Documents/Torvane"
        for i in range(count):
            copy_project(project, projects / f"model-{i}")

        print(f"{count:5} models          listed  quiet processor      written    memory")
        print("from another machine ", end="", flush=True)
        Program(home, count).close()

        print("the second time      ", end="", flush=True)
        program = Program(home, count)
        changes = [program.change_a_task(status, count // 2) for status in ("running", "failed")]
        program.close()

        give_old_events(home / "data/Merivon/tasks.json", project)
        print("with old events      ", end="", flush=True)
        Program(home, count).close()

        for model in list(projects.glob("*/final.ply"))[:300]:
            model.unlink()
            shutil.rmtree(model.parent / "work")  # to free space
        print("300 files are gone   ", end="", flush=True)
        Program(home, count).close()
        print("A generation begins: {:.2f} s, and ends: {:.2f} s".format(*changes))


if __name__ == "__main__":
    main()
