#!/usr/bin/env python3
"""Starts the desktop program on a display of its own and drives its window as a user would.

window_test.py PROGRAM"""

import json
import os
import pathlib
import signal
import socket
import struct
import subprocess
import sys
import tempfile
import time
import unittest
import urllib.error
import urllib.request

PROGRAM = pathlib.Path(sys.argv.pop(1)).resolve()
PATIENCE = 120  # seconds; the machine may be busy


def wait_for(condition):
    end = time.monotonic() + PATIENCE
    while time.monotonic() < end:
        result = condition()
        if result:
            return result
        time.sleep(0.1)
    raise TimeoutError


def add_finished_project(home):
    """Two splats, one of them too far out for an SPZ. Gives the id and the folder."""
    project, folder = "00000000-0000-4000-8000-000000000001", pathlib.Path(home, "garden")
    folder.mkdir()
    names = ["x", "y", "z", "f_dc_0", "f_dc_1", "f_dc_2", "opacity",
             "scale_0", "scale_1", "scale_2", "rot_0", "rot_1", "rot_2", "rot_3"]
    header = "ply\nformat binary_little_endian 1.0\nelement vertex 2\n"
    header += "".join(f"property float {name}\n" for name in names) + "end_header\n"
    model = header.encode()
    for x in 0, 5000:
        model += struct.pack("<14f", x, *[0] * 9, 1, 0, 0, 0)
    (folder / "final.ply").write_bytes(model)
    time_of_day = "2027-01-01T10:00:00Z"
    (folder / "project.json").write_text(json.dumps({
        "schemaVersion": 9, "id": project, "name": "garden", "createdAt": time_of_day,
        "status": "completed", "quality": "fast", "projectPath": str(folder)}))
    catalog = pathlib.Path(home, "data/Merivon/project-index.json")
    catalog.write_text(json.dumps({"projects": [{"id": project, "path": str(folder)}]}))
    return project, folder, catalog


def find_program(home):
    """The number of the process that works in this home, if there is one."""
    for process in pathlib.Path("/proc").glob("[0-9]*"):
        try:
            if (os.readlink(process / "exe") == str(PROGRAM) and
                    f"HOME={home}\0".encode() in (process / "environ").read_bytes()):
                return int(process.name)
        except OSError:  # it has ended, or is somebody else's
            continue
    return None


class Driver:
    """A session of WebKitWebDriver, which starts the program."""

    def __init__(self, environment):
        # It doesn't tell which port it has taken.
        self.address = f"http://127.0.0.1:{20000 + os.getpid() % 20000}"
        self.process = subprocess.Popen(
            ["WebKitWebDriver", "--port=" + self.address.rpartition(":")[2]], env=environment)

    def start_program(self):
        wait_for(self.is_ready)
        options = {"binary": str(PROGRAM), "args": []}
        session = self.ask("POST", "/session", {"capabilities": {"alwaysMatch": {
            "timeouts": {"script": 1000 * PATIENCE}, "webkitgtk:browserOptions": options}}})
        self.session = "/session/" + session["sessionId"]

    def ask(self, method, path, body=None):
        data = None if body is None else json.dumps(body).encode()
        request = urllib.request.Request(self.address + path, data, method=method,
                                         headers={"Content-Type": "application/json"})
        try:
            with urllib.request.urlopen(request, timeout=PATIENCE) as reply:
                return json.load(reply)["value"]
        except urllib.error.HTTPError as error:
            raise AssertionError(error.read().decode()) from None

    def is_ready(self):
        try:
            return self.ask("GET", "/status")["ready"]
        except (OSError, urllib.error.URLError):
            return False

    def run(self, script, *arguments):
        """What the script gives, or the promise that it gives."""
        return self.ask("POST", self.session + "/execute/sync",
                        {"script": script, "args": arguments})

    def call(self, command, arguments=None):
        """Status and value of a command."""
        return self.run("""
            return fetch('/command/' + arguments[0],
                         {method: 'POST', body: JSON.stringify(arguments[1])})
                .then(async (reply) => [reply.status, await reply.json()]);""",
                        command, arguments or {})

    def close(self):
        self.process.terminate()
        self.process.wait()


def write_hanging_engine(home):
    """An ffprobe that doesn't end before the returned file is gone."""
    engine, waiting = home / "engines/ffmpeg/ffprobe", home / "hangs"
    engine.parent.mkdir(parents=True)
    engine.write_text(f"#!/bin/sh\nwhile [ -e {waiting} ]; do sleep 0.1; done\n")
    engine.chmod(0o755)
    waiting.touch()
    return waiting


class Window(unittest.TestCase):
    @classmethod
    def setUpClass(cls):
        cls.folder = tempfile.TemporaryDirectory()
        cls.addClassCleanup(cls.folder.cleanup)
        home = cls.folder.name
        cls.hangs = write_hanging_engine(pathlib.Path(home))
        read, write = os.pipe()
        cls.display = subprocess.Popen(
            ["Xvfb", "-displayfd", str(write), "-screen", "0", "1600x1000x24", "-nolisten", "tcp"],
            pass_fds=[write], stderr=subprocess.DEVNULL)
        cls.addClassCleanup(cls.display.wait)
        cls.addClassCleanup(cls.display.terminate)
        os.close(write)
        with os.fdopen(read) as name:
            display = ":" + name.readline().strip()
        # WebKit has no type information, and frees its own objects by the program's std::shared_ptr.
        foreign = pathlib.Path(home, "foreign-types")
        foreign.write_text("vptr:shared_ptr_base.h\n")
        cls.environment = {
            **os.environ, "DISPLAY": display, "HOME": home, "XDG_DATA_HOME": home + "/data",
            "XDG_RUNTIME_DIR": home, "KESTRANO_ENGINE_DIR": home + "/engines",
            "LC_ALL": "C.UTF-8", "TORVANE_AUTOMATION": "1",
            "ASAN_OPTIONS": "detect_leaks=0", "UBSAN_OPTIONS": f"suppressions={foreign}",
            "GDK_BACKEND": "x11", "NO_AT_BRIDGE": "1",
            "LIBGL_ALWAYS_SOFTWARE": "1"}
        cls.environment.pop("WAYLAND_DISPLAY", None)
        cls.driver = Driver(cls.environment)
        cls.addClassCleanup(cls.driver.close)
        cls.driver.start_program()

    def use_tool(self, name, **arguments):
        """As an agent does."""
        message = {"jsonrpc": "2.0", "id": 1, "method": "tools/call",
                   "params": {"name": name, "arguments": arguments}}
        request = urllib.request.Request(self.agents, json.dumps(message).encode())
        with urllib.request.urlopen(request, timeout=PATIENCE) as reply:
            return json.load(reply)["result"]["structuredContent"]

    def test_an_agent_exports_and_is_asked(self):
        project, folder, catalog = add_finished_project(self.folder.name)
        self.addCleanup(catalog.unlink)
        with socket.create_server(("127.0.0.1", 0)) as free:
            port = free.getsockname()[1]
        settings = {"enabled": True, "port": port, "inputRoots": []}
        self.agents = self.driver.call("set_mcp_settings", {"settings": settings})[1]["address"]

        def export(request):  # as soon as the page is there
            return wait_for(lambda: self.use_tool(
                "start_model_export", project_id=project, format="spz",
                client_request_id=request).get("export_id"))

        def wait_until(phase, export_id):
            def state():
                found = self.use_tool("get_model_export_status", export_id=export_id)
                self.assertIsNone(found["error"])
                return found if found["phase"] == phase else None
            return wait_for(state)

        first = export("first")
        wait_until("awaiting_confirmation", first)
        self.driver.run("location.reload()")
        wait_until("interrupted", first)
        wait_for(lambda: sorted(os.listdir(folder)) == ["final.ply", "project.json"])

        second = export("second")
        question = wait_until("awaiting_confirmation", second)["confirmation"]
        self.use_tool("confirm_model_export", export_id=second, accepted=True,
                      confirmation_id=question["confirmation_id"])
        result = wait_until("completed", second)["result"]
        self.assertEqual(os.listdir(folder / "exports"), [os.path.basename(result["path"])])
        self.assertEqual(result["splatCount"], 2)
        # By this the program knows its own file again, and which way is up in it.
        self.assertEqual(pathlib.Path(result["path"]).read_bytes()[4:8], b"yup\0")

    def test_pages_call_the_program(self):
        wait_for(lambda: self.driver.run("return document.body.innerText.length > 0"))
        status, overview = self.driver.call("get_project_overview")
        self.assertEqual(status, 200)
        self.assertEqual(overview["projects"], [])
        self.assertEqual(self.driver.call("get_shared_tasks"), [200, []])
        status, refusal = self.driver.call("get_shared_task", {"taskId": 5})
        self.assertEqual(status, 400)
        self.assertIn("taskId", refusal)
        self.assertEqual(self.driver.call("no_such_command"),
                         [400, "Command no_such_command not found"])

    def test_what_pages_send_is_not_kept(self):
        def memory():
            status = pathlib.Path(f"/proc/{program}/status").read_text()
            return int(status.partition("VmRSS:")[2].split()[0]) >> 10

        program = find_program(self.folder.name)
        before = memory()
        self.driver.run("""
            const piece = new Uint8Array(10 << 20);
            return (async () => {
                for (let i = 0; i < 100; ++i)
                    await fetch('/command/cancel_pipeline', {method: 'POST', body: piece});
            })();""")
        self.assertLess(memory(), before + 600)  # the sanitizer keeps some of what is freed

    def test_nothing_from_elsewhere_runs(self):
        self.assertTrue(self.driver.run("""
            try { return !new Function('return 1')(); } catch (refused) { return true; }"""))
        self.driver.run("location.href = 'data:text/html,elsewhere'")
        self.driver.run("location.href = 'http://127.0.0.1:9/'")
        time.sleep(1)  # a refused page takes no place, so there is nothing to wait for
        self.assertEqual(self.driver.run("return location.origin"), "torvane://app")
        status = self.driver.run("""
            return fetch('/command/get_shared_tasks').then((reply) => reply.status);""")
        self.assertEqual(status, 403)

    def test_hanging_engines_keep_nobody_waiting(self):
        videos = [self.folder.name + f"/{number}.mp4" for number in range(12)]
        for video in videos:
            pathlib.Path(video).write_text(video)
        self.driver.run("""
            window.ended = 0;
            for (const path of arguments[0])
                fetch('/command/analyze_input', {method: 'POST', body: JSON.stringify({path})})
                    .then(() => ++window.ended);""", videos)
        for _ in range(3):
            self.assertEqual(self.driver.call("get_shared_tasks"), [200, []])
        self.assertEqual(self.driver.run("return window.ended"), 0)
        self.hangs.unlink()
        wait_for(lambda: self.driver.run("return window.ended") == len(videos))

    def test_second_start_ends_at_once(self):
        second = subprocess.run([PROGRAM], env=self.environment, timeout=PATIENCE, check=False)
        self.assertEqual(second.returncode, 0)
        self.assertEqual(self.driver.call("get_shared_tasks"), [200, []])


class Start(unittest.TestCase):
    def test_without_a_display_the_console_is_named(self):
        with tempfile.TemporaryDirectory() as home:
            environment = {"HOME": home, "PATH": os.environ["PATH"]}
            start = subprocess.run([PROGRAM], env=environment, capture_output=True, text=True,
                                   timeout=PATIENCE, check=False)
        self.assertEqual(start.returncode, 1)
        self.assertIn("merivon", start.stderr)
        self.assertEqual(start.stdout, "")


if __name__ == "__main__":
    signal.signal(signal.SIGTERM, lambda *_: sys.exit(1))
    unittest.main()
