#!/usr/bin/env python3
"""Starts the desktop program on a display of its own and drives its window as a user would.

window_test.py PROGRAM"""

import json
import os
import pathlib
import signal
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


class Driver:
    """A session of WebKitWebDriver, which starts the program."""

    def __init__(self, environment):
        # It doesn't tell which port it has taken.
        self.address = f"http://127.0.0.1:{20000 + os.getpid() % 20000}"
        self.process = subprocess.Popen(
            ["WebKitWebDriver", "--port=" + self.address.rpartition(":")[2]], env=environment)
        wait_for(self.is_ready)
        options = {"binary": str(PROGRAM), "args": []}
        session = self.ask("POST", "/session", {"capabilities": {"alwaysMatch": {
            "webkitgtk:browserOptions": options}}})
        self.session = "/session/" + session["sessionId"]

    def ask(self, method, path, body=None):
        data = None if body is None else json.dumps(body).encode()
        request = urllib.request.Request(self.address + path, data, method=method)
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


class Window(unittest.TestCase):
    @classmethod
    def setUpClass(cls):
        cls.folder = tempfile.TemporaryDirectory()
        home = cls.folder.name
        read, write = os.pipe()
        cls.display = subprocess.Popen(
            ["Xvfb", "-displayfd", str(write), "-screen", "0", "1600x1000x24", "-nolisten", "tcp"],
            pass_fds=[write], stderr=subprocess.DEVNULL)
        os.close(write)
        with os.fdopen(read) as name:
            display = ":" + name.readline().strip()
        cls.environment = {
            **os.environ, "DISPLAY": display, "HOME": home, "XDG_DATA_HOME": home + "/data",
            "XDG_RUNTIME_DIR": home, "LC_ALL": "C.UTF-8", "TORVANE_AUTOMATION": "1",
            "ASAN_OPTIONS": "detect_leaks=0", "GDK_BACKEND": "x11", "NO_AT_BRIDGE": "1",
            "LIBGL_ALWAYS_SOFTWARE": "1"}
        cls.environment.pop("WAYLAND_DISPLAY", None)
        cls.driver = Driver(cls.environment)

    @classmethod
    def tearDownClass(cls):
        cls.driver.close()
        cls.display.terminate()
        cls.display.wait()
        cls.folder.cleanup()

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
