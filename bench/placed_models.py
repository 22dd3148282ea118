#!/usr/bin/env python3
"""bench/placed_models.py FOLDER [ERRORS...]: renders photos that know their positions with errors of
each kind (sample_capture --help names them; "none" are photos without positions), generates a model
of each, and compares it with where the photos were really taken. What stands in the folder already
is used again. Needs build/release/bin/generation_trial and sample_capture.

scale    distances between cameras in the model, by those in the scene; without GPS it means nothing
shape    how far these distances are off, once scale is left aside
up       the angle between the model's and the scene's
north    the same
error    of the sparse points in the photos, in pixels"""

import json
import math
import os
import pathlib
import struct
import subprocess
import sys

from killed_generation import QUICK, ROOT, TRIAL

ERRORS = ["none", "exact", "phone", "equal", "outlier", "gaps", "line"]


def read_cameras(file):
    """Rotation rows and centre of each image, by name."""
    data, at, cameras = file.read_bytes(), 8, {}
    for _ in range(struct.unpack_from("<Q", data)[0]):
        w, x, y, z, *t = struct.unpack_from("<7d", data, at + 4)
        r = [[1 - 2 * (y * y + z * z), 2 * (x * y - w * z), 2 * (x * z + w * y)],
             [2 * (x * y + w * z), 1 - 2 * (x * x + z * z), 2 * (y * z - w * x)],
             [2 * (x * z - w * y), 2 * (y * z + w * x), 1 - 2 * (x * x + y * y)]]
        end = data.index(b"\0", at + 64)
        cameras[data[at + 64:end].decode()] = r, [
            -sum(r[i][axis] * t[i] for i in range(3)) for axis in range(3)]
        at = end + 9 + 24 * struct.unpack_from("<Q", data, end + 1)[0]
    return cameras


def read_errors(file):
    data, at, errors = file.read_bytes(), 8, []
    for _ in range(struct.unpack_from("<Q", data)[0]):
        errors.append(struct.unpack_from("<d", data, at + 35)[0])
        at += 51 + 8 * struct.unpack_from("<Q", data, at + 43)[0]
    return errors


def angle(rows, truth, axis, true_axis):
    """Between a direction of the model and one of the scene, both as a camera sees them."""
    cosine = sum(sum(a * b for a, b in zip(row, axis)) * sum(a * b for a, b in zip(true, true_axis))
                 for row, true in zip(rows, truth))
    return math.degrees(math.acos(max(-1, min(1, cosine))))


def measure(capture, project):
    truth = [c for c in json.loads((capture / "cameras.json").read_text()) if c.get("frame") is None]
    state = json.loads((project / "state.json").read_text())
    model = project / "work/brush/dataset/sparse/0"
    found = read_cameras(model / "images.bin")
    names = state["inputs"]["sources"][0]["names"]
    pairs = [(found[name], true) for name, true in zip(names, truth) if name in found]
    up = north = 0
    lengths = []
    for i, ((rows, centre), true) in enumerate(pairs):
        axes = [true["right"], true["down"], true["forward"]]
        up += angle(rows, axes, (0, -1, 0), (0, 0, 1)) / len(pairs)
        north += angle(rows, axes, (0, 0, -1), (0, 1, 0)) / len(pairs)
        lengths += [(math.dist(centre, other[0][1]), math.dist(true["position"], other[1]["position"]))
                    for other in pairs[:i]]
    scale = sum(a * b for a, b in lengths) / sum(b * b for _, b in lengths)
    shape = math.sqrt(sum((a / scale - b) ** 2 for a, b in lengths) / sum(b * b for _, b in lengths))
    errors = read_errors(model / "points3D.bin")
    return (f"{state.get('gps', {}).get('status', '-'):9} {len(pairs):3}/{len(truth)} {scale:8.4f} "
            f"{100 * shape:6.3f} % {up:6.2f}° {north:6.2f}° {sum(errors) / len(errors):6.3f} "
            f"{len(errors):6}")


def main():
    folder = pathlib.Path(sys.argv[1])
    folder.mkdir(parents=True, exist_ok=True)
    config = (ROOT / "src/presets/pipeline-optimization.json").read_text()
    for before, after in QUICK.items():
        config = config.replace(before, after)
    (folder / "quick.json").write_text(config)
    os.environ |= {"KESTRANO_PIPELINE_CONFIG": str(folder / "quick.json"),
                   "XDG_DATA_HOME": str(folder / "data")}
    print("errors   status    photos    scale    shape     up   north  error points")
    for errors in sys.argv[2:] or ERRORS:
        capture, project = folder / f"{errors}-photos", folder / errors
        if not capture.exists():
            subprocess.run([TRIAL.parent / "sample_capture", capture, "photos", "--small",
                            *(["--gps", errors] if errors != "none" else [])], check=True)
        done = subprocess.run([TRIAL, project, capture / "photos"], capture_output=True, text=True)
        print(f"{errors:8}", measure(capture, project) if done.returncode == 0 else done.stderr)


if __name__ == "__main__":
    main()
