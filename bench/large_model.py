#!/usr/bin/env python3
"""xvfb-run -a bench/large_model.py PROGRAM [SPLATS]: how a large model gets into the page of the
desktop program, and what stays of what the page sends back. PROGRAM is build/release/bin/torvane."""

import array
import pathlib
import random
import sys
import tempfile

from many_models import Program  # takes PROGRAM from the arguments
from window_test import add_finished_project, wait_for

NAMES = ["x", "y", "z", "f_dc_0", "f_dc_1", "f_dc_2", *[f"f_rest_{i}" for i in range(45)], "opacity",
         "scale_0", "scale_1", "scale_2", "rot_0", "rot_1", "rot_2", "rot_3"]
# Gives seconds. The window.answer is there when all has been read.
READ = """
    const call = (name, args) =>
        fetch('/command/' + name, {method: 'POST', body: JSON.stringify(args)}).then((reply) => reply.json());
    window.answer = null;
    (async (...arguments) => {
        const {assetPath} = await call('prepare_gaussian_preview', {projectId: arguments[0]});
        const begin = performance.now();
        const pieces = (await fetch('/staged' + assetPath + arguments[1])).body.getReader();
        while (!(await pieces.read()).done);
        window.answer = (performance.now() - begin) / 1000;
    })(...arguments);"""
SEND = """
    window.answer = null;
    (async () => {
        const piece = new Uint8Array(1 << 20);
        for (let i = 0; i < 100; ++i) await fetch('/command/cancel_pipeline', {method: 'POST', body: piece});
        window.answer = 1;
    })();"""


def write_model(path, count):
    header = f"ply\nformat binary_little_endian 1.0\nelement vertex {count}\n"
    header += "".join(f"property float {name}\n" for name in NAMES) + "end_header\n"
    splats = array.array("f", [random.gauss(0, 1) for _ in range(1000 * len(NAMES))]).tobytes()
    with path.open("wb") as file:
        file.write(header.encode())
        for _ in range(count // 1000):
            file.write(splats)


def main():
    count = int((sys.argv + ["1000000"])[1]) // 1000 * 1000
    with tempfile.TemporaryDirectory() as folder:
        home = pathlib.Path(folder)
        (home / "data/Merivon").mkdir(parents=True)
        project, models, _ = add_finished_project(folder)
        write_model(models / "final.ply", count)
        program = Program(home, 1)

        def wait_for_answer(script, *arguments):
            before = program.use.processor()
            program.run(script, *arguments)
            answer = wait_for(lambda: program.run("return window.answer"))
            return answer, program.use.processor() - before

        for what, query in ("whole", ""), ("without angles", "?flat"):
            took, used = wait_for_answer(READ, project, query)
            print(f"{took:.1f} s to read {count} splats {what}, {used:.1f} s of processor")
        for _ in range(10):
            wait_for_answer(SEND)
            print(f"{program.use.memory():.0f} MB after 100 MB more were sent")
        program.close()


if __name__ == "__main__":
    main()
