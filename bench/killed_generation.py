#!/usr/bin/env python3
"""bench/killed_generation.py KILLS CAPTURE...: generates a model while it is killed so many times at
random moments, each time going on with what is there. Then tells how the model compares with an
undisturbed one, how often each engine was started, and what lies in the project that shouldn't.

With --bridge, for a video that gets more frames because it holds together badly (sample_capture
makes one, "turn"): all kills fall into that part, each project is killed until it is past it, and
then finished.

Needs build/release/bin/generation_trial (tools/build release generation_trial)."""

import collections
import hashlib
import json
import os
import pathlib
import random
import re
import shutil
import subprocess
import sys
import tempfile
import time

ROOT = pathlib.Path(__file__).resolve().parent.parent
TRIAL = ROOT / "build/release/bin/generation_trial"
QUICK = {'"totalSteps": 7000': '"totalSteps": 200', '"growthStopIter": 3500': '"growthStopIter": 100',
         '"totalSteps": 10000': '"totalSteps": 200', '"growthStopIter": 5000': '"growthStopIter": 100',
         '"brushRefineEvery": 200': '"brushRefineEvery": 50',
         '"sfmMaxFeatures": 4096': '"sfmMaxFeatures": 1024'}
FEW_FRAMES = {'"minimumFrames": 60': '"minimumFrames": 12'}


def digests(paths):
    files = [f for p in paths for f in (sorted(p.rglob("*")) if p.is_dir() else [p]) if f.is_file()]
    return {f: (hashlib.sha256(f.read_bytes()).hexdigest(), f.stat().st_mtime_ns) for f in files}


def generate(project, captures, limit=None):
    process = subprocess.Popen([TRIAL, project, *captures], stdout=subprocess.PIPE, text=True,
                               stderr=subprocess.STDOUT)
    try:
        output, _ = process.communicate(timeout=limit)
    except subprocess.TimeoutExpired:
        process.kill()
        process.communicate()
        return None
    if process.returncode != 0:
        sys.exit(f"It failed:\n{output}")
    return output


def engine_starts(project):
    text = (project / "logs/colmap.log").read_text(errors="replace")
    return {step: len(re.findall(rf"^arguments:\n  {step}$", text, re.M))
            for step in ["feature_extractor", "exhaustive_matcher", "mapper"]}


def kill_everywhere(folder, captures, kills):
    seconds = json.loads((folder / "calm/project.json").read_text())["durationMs"] / 1000
    done = 0
    while done < kills:
        # Most runs get somewhere: the whole road is met.
        output = generate(folder / "killed", captures, random.uniform(0, seconds / 4))
        if output is None:
            done += 1
        else:
            print(f"finished after {done} kills:", output, engine_starts(folder / "killed"))
            (folder / "killed").rename(folder / f"killed-{done}")
    print("at last:", generate(folder / "killed", captures), sep="\n")
    print("engines were started:", engine_starts(folder / "killed"))


def bridge(project):
    state = project / "state.json"
    return json.loads(state.read_text())["bridgeBackfill"]["status"] if state.exists() else None


def kill_bridges(folder, captures, kills):
    begun, killed = folder / "begun", folder / "killed"
    process = subprocess.Popen([TRIAL, begun, *captures], stdout=subprocess.DEVNULL)
    while bridge(begun) != "running":
        time.sleep(0.02)
    process.kill()
    process.wait()
    shutil.rmtree(begun / "work/joint-bridge", ignore_errors=True)
    calm = json.loads((folder / "calm/state.json").read_text())["inputs"]["telemetry"]["bridge"]
    print("the bridge, undisturbed:", calm)

    ends = collections.Counter()
    while kills > 0:
        shutil.rmtree(killed, ignore_errors=True)
        shutil.copytree(begun, killed)
        starts = 0
        while bridge(killed) == "running":
            generate(killed, captures, random.uniform(0, calm["durationMs"] / 1000 + 2))
            starts += 1
        kills -= starts
        pictures = re.search(r"\d+ of \d+ pictures", generate(killed, captures))[0]
        ends[f"{bridge(killed)} after {starts} kills, {pictures}"] += 1
    for end, count in sorted(ends.items()):
        print(f"{count} times {end}")


def main():
    arguments = [a for a in sys.argv[1:] if a != "--bridge"]
    bridges = len(arguments) < len(sys.argv) - 1
    kills, captures = int(arguments[0]), [pathlib.Path(c).resolve() for c in arguments[1:]]
    with tempfile.TemporaryDirectory() as folder:
        folder = pathlib.Path(folder)
        config = (ROOT / "src/presets/pipeline-optimization.json").read_text()
        for before, after in (QUICK | ({} if bridges else FEW_FRAMES)).items():
            config = config.replace(before, after)
        (folder / "quick.json").write_text(config)
        os.environ |= {"KESTRANO_PIPELINE_CONFIG": str(folder / "quick.json"),
                       "XDG_DATA_HOME": str(folder / "data")}
        originals = digests(captures)
        print("undisturbed:", generate(folder / "calm", captures), sep="\n")
        (kill_bridges if bridges else kill_everywhere)(folder, captures, kills)
        left = [str(f.relative_to(folder)) for f in (folder / "killed").rglob("*")
                if re.search(r"\.tmp$|\.partial$|^\.extraction", f.name) and "brush" not in f.parts]
        print("left over:", left or "nothing")
        print("captures:", "unchanged" if digests(captures) == originals else "CHANGED")


if __name__ == "__main__":
    main()
