#!/usr/bin/env python3
"""bench/view_quality.py PROJECT PHOTOS MODEL.ply...: how well do these models show photos that none
was trained on? Prints the mean PSNR and SSIM of each. All models stand in the space of PROJECT's
sparse model, where COLMAP finds the places of the photos: so do a project and those that only had
photos added to it.
What the capture never showed is black in a model and counts: photos of another shape than its
pictures are to be cropped before. Needs build/engines."""

import os
import pathlib
import re
import shutil
import struct
import subprocess
import sys
import tempfile

ENGINES = pathlib.Path(os.environ.get("KESTRANO_ENGINE_DIR") or
                       pathlib.Path(__file__).resolve().parent.parent / "build/engines")


def run(program, *arguments):
    done = subprocess.run([ENGINES / program, *map(str, arguments)], text=True,
                          stdout=subprocess.PIPE, stderr=subprocess.STDOUT)
    if done.returncode != 0:
        sys.exit(f"{program} failed:\n{done.stdout}")
    return done.stdout


def place(project, photos, folder):
    """A sparse model with the photos in it, too."""
    database = folder / "database.db"
    shutil.copy(project / "work/colmap/database.db", database)
    at = ["--database_path", database]
    run("colmap/bin/colmap", "feature_extractor", *at, "--image_path", photos,
        "--ImageReader.single_camera", 1, "--FeatureExtraction.use_gpu", 0)
    run("colmap/bin/colmap", "exhaustive_matcher", *at, "--FeatureMatching.use_gpu", 0)
    (folder / "placed").mkdir()
    run("colmap/bin/colmap", "mapper", *at, "--image_path", photos, "--input_path",
        project / "work/colmap/authoritative", "--output_path", folder / "placed",
        "--Mapper.multiple_models", 0, "--Mapper.fix_existing_frames", 1)
    return folder / "placed"


def keep_only(model, names, target):
    """Writes images.bin with each of these images twice: the trainer holds out every second one."""
    data = (model / "images.bin").read_bytes()
    at, kept = 8, []
    for _ in range(struct.unpack_from("<Q", data)[0]):
        pose_end = at + 4 + 56 + 4
        name_end = data.index(b"\0", pose_end)
        if data[pose_end:name_end].decode() in names:
            kept.append((data[at + 4:pose_end], data[pose_end:name_end]))
        at = name_end + 1 + 8 + 24 * struct.unpack_from("<Q", data, name_end + 1)[0]
    target.mkdir(parents=True)
    with open(target / "images.bin", "wb") as file:
        file.write(struct.pack("<Q", 2 * len(kept)))
        for i, (pose, name) in enumerate(kept):
            for k, again in enumerate([b"", b".again.jpg"]):
                file.write(struct.pack("<I", 2 * i + k + 1) + pose + name + again + b"\0" +
                           struct.pack("<Q", 0))
    for name in ["cameras.bin", "points3D.bin"]:
        shutil.copy(model / name, target / name)
    return [name.decode() for _, name in kept]


def main():
    project, photos, *models = [pathlib.Path(a).resolve() for a in sys.argv[1:]]
    with tempfile.TemporaryDirectory() as folder:
        folder = pathlib.Path(folder)
        dataset = folder / "dataset"
        # Under names of their own: the project may have photos of the same name.
        own = folder / "photos"
        own.mkdir()
        for photo in sorted(photos.glob("*.jpg")):
            (own / f"held_out_{photo.name}").symlink_to(photo)
        placed = keep_only(place(project, own, folder), {p.name for p in own.iterdir()},
                           dataset / "sparse/0")
        (dataset / "images").mkdir()
        for name in placed:
            for copy in [name, name + ".again.jpg"]:
                shutil.copy(own / name, dataset / "images" / copy)
        print(f"{len(placed)} of {len(list(own.iterdir()))} photos have a place")
        still = [argument for rate in ["mean", "mean-end", "coeffs-dc", "opac", "scale", "rotation"]
                 for argument in (f"--lr-{rate}", 0)]
        for model in models:
            shutil.copy(model, dataset / "init.ply")
            output = run("brush/brush_app", "--total-train-iters", 1, "--eval-split-every", 2,
                         "--mean-noise-weight", 0, *still, "--export-path", folder / "out", dataset)
            print(f"{model}: {re.findall(r'PSNR .*?, ssim [0-9.]+', output)[-1]}")


main()
