#!/usr/bin/env python3
"""fill_engines.py ENGINES OLDER: puts FFmpeg and COLMAP into the folder ENGINES.

Debian's suite "unstable" has the versions that our programs speak. apt fetches and checks its
packages apart from the system's own; what the two programs load of them lies in the user's cache,
and is shared by all checkouts. Nothing is installed.

Where these packages can't be had, or fail a small trial, the programs in the folder OLDER take over.
They stand before the versions that belong to the system, which are installed then."""

import concurrent.futures
import contextlib
import fcntl
import os
import pathlib
import re
import shutil
import struct
import subprocess
import sys
import tempfile
import time

KIT = pathlib.Path(__file__).resolve().parent
CACHE = pathlib.Path(os.environ.get("XDG_CACHE_HOME") or pathlib.Path.home() / ".cache") / "merivon"
FORM = "engines-1"  # of a filled folder in the cache; another name makes everybody fetch anew
PACKAGES = ["colmap=4.*", "ffmpeg", "libopenblas0-pthread"]
# The largest of those that come along and are not loaded: drivers, fonts, what a desktop needs.
NOT_LOADED = re.compile("libllvm|libz3|mesa|libdnnl|glycin|fonts-|libc-gconv|xkb-|shared-mime")
PROGRAMS = {"ffmpeg/ffmpeg": "..", "ffmpeg/ffprobe": "..", "colmap/bin/colmap": "../.."}
LAUNCHER = """#!/bin/sh
# Starts {name} with the libraries that came with it.
here="${{0%/*}}/{up}/debian"
# COLMAP has a thread for each core already.
export OPENBLAS_NUM_THREADS="${{OPENBLAS_NUM_THREADS:-1}}"
exec "$here/lib/ld.so" --inhibit-cache --library-path "$here/lib" --argv0 {name} "$here/{name}" "$@"
"""
SECONDS_TO_FETCH = 1800  # apt itself ends a connection that stalls
SECONDS_TO_TRY = 600


class Unusable(Exception):
    """Why the newer engines can't be used."""


def run(*command, seconds, **options):
    """What the program wrote. When it fails, the reason is its last line, or what apt missed."""
    try:
        result = subprocess.run([str(part) for part in command], stdin=subprocess.DEVNULL, text=True,
                                stdout=subprocess.PIPE, stderr=subprocess.STDOUT,
                                errors="replace", timeout=max(seconds, 1), **options)
    except subprocess.TimeoutExpired:
        raise Unusable(f"{pathlib.Path(command[0]).name} took too long") from None
    if result.returncode != 0:
        lines = re.sub(r"\x1b\[[\d;]*m", "", result.stdout).strip().splitlines()  # without colours
        reason = next((line for line in lines if "Failed to fetch" in line),
                      lines[-1] if lines else f"status {result.returncode}")
        raise Unusable(f"{pathlib.Path(command[0]).name}: {reason.rstrip('.')}")
    return result.stdout


def package_source():
    """Where the system has its own packages from."""
    if source := os.environ.get("MERIVON_PACKAGE_SOURCE"):
        return source
    release = re.search("^VERSION_CODENAME=(.*)$", pathlib.Path("/etc/os-release").read_text(), re.M)
    sources = release and run("apt-get", "indextargets", "--format", "$(REPO_URI)", "Component: main",
                              "Created-By: Packages", f"Codename: {release[1]}", seconds=60).split()
    if not sources:
        raise Unusable("apt names no source of Debian packages")
    return sources[0]


def fetch(folder):
    """Leaves the packages in the folder."""
    end = time.monotonic() + SECONDS_TO_FETCH
    for name in ("state/lists/partial", "cache/archives/partial", "packages"):
        (folder / name).mkdir(parents=True, exist_ok=True)
    (folder / "installed").touch()
    architecture = run("dpkg", "--print-architecture", seconds=60).strip()
    (folder / "sources.list").write_text(
        f"deb [arch={architecture} signed-by=/usr/share/keyrings/debian-archive-keyring.gpg] "
        f"{package_source()} unstable main\n")
    settings = {
        "Dir::State": folder / "state", "Dir::State::status": folder / "installed",
        "Dir::Cache": folder / "cache", "Dir::Etc::sourcelist": folder / "sources.list",
        "Dir::Etc::sourceparts": "/dev/null", "Dir::Etc::preferences": "/dev/null",
        "Dir::Etc::preferencesparts": "/dev/null", "APT::Install-Recommends": "false",
        "Acquire::Retries": 1, "Acquire::http::Timeout": 15, "Acquire::https::Timeout": 15,
    }

    def apt(*arguments):
        options = [part for item in settings.items() for part in ("-o", "{}={}".format(*item))]
        return run("apt-get", "-q", *options, *arguments, cwd=folder / "packages",
                   seconds=end - time.monotonic())

    apt("update", "--error-on=any")
    names = re.findall("^Inst ([^ ]+)", apt("install", "--simulate", *PACKAGES), re.M)
    apt("download", *(name for name in names if not NOT_LOADED.match(name)))


def unpack(folder, engines):
    """Makes an engine folder of what the programs load."""
    root = folder / "root"
    with concurrent.futures.ThreadPoolExecutor(os.cpu_count()) as pool:
        for _ in pool.map(lambda package: run("dpkg-deb", "-x", package, root, seconds=600),
                          (folder / "packages").iterdir()):
            pass
    loader = next(root.glob("usr/lib/*/ld-linux-*"))
    libraries = loader.parent
    path = ":".join(str(libraries / part) for part in ("openblas-pthread", "", "pulseaudio"))
    (engines / "debian/lib").mkdir(parents=True)
    shutil.copy(loader, engines / "debian/lib/ld.so")
    for program, up in PROGRAMS.items():
        name = pathlib.Path(program).name
        loaded = run(loader, "--inhibit-cache", "--library-path", path, "--list",
                     root / "usr/bin" / name, seconds=60)
        for library, place in re.findall(r"^\s*(\S+) => (.+?)(?: \(0x\w+\))?$", loaded, re.M):
            if not place.startswith(str(root)):
                raise Unusable(f"{name} lacks {library}")
            if not (engines / "debian/lib" / library).exists():
                shutil.copy(place, engines / "debian/lib" / library)
        shutil.copy(root / "usr/bin" / name, engines / "debian" / name)
        (engines / program).parent.mkdir(parents=True, exist_ok=True)
        (engines / program).write_text(LAUNCHER.format(name=name, up=up))
        (engines / program).chmod(0o755)


def try_out(engines):
    """Makes a small model of a short video, and the vocabulary tree from its features."""
    end = time.monotonic() + SECONDS_TO_TRY
    tree = engines / "colmap/lib/colmap/vocab_tree_kit.bin"
    tree.parent.mkdir(parents=True)
    with tempfile.TemporaryDirectory() as name:
        folder = pathlib.Path(name)
        images, models = folder / "images", folder / "models"
        images.mkdir()
        models.mkdir()

        def step(program, *arguments):
            run(engines / program, *arguments, seconds=end - time.monotonic())

        def colmap(command, *arguments):
            step("colmap/bin/colmap", command, "--log_target", "stderr", "--database_path",
                 folder / "database.db", *arguments)

        step("ffmpeg/ffprobe", KIT / "trial.mp4")
        step("ffmpeg/ffmpeg", "-i", KIT / "trial.mp4", "-q:v", 2, images / "%02d.jpg")
        colmap("feature_extractor", "--image_path", images, "--ImageReader.single_camera", 1,
               "--FeatureExtraction.use_gpu", 0)
        colmap("exhaustive_matcher", "--FeatureMatching.use_gpu", 0)
        colmap("mapper", "--image_path", images, "--output_path", models)
        model = models / "0/images.bin"
        placed = struct.unpack("<Q", model.read_bytes()[:8])[0] if model.exists() else 0
        if placed < len(list(images.iterdir())):
            raise Unusable(f"COLMAP placed only {placed} pictures of the trial")
        colmap("vocab_tree_builder", "--vocab_tree_path", tree, "--num_visual_words", 1024,
               "--num_iterations", 10, "--num_rounds", 1, "--num_threads", 1)


def newer_engines():
    """An engine folder in the cache, made when it isn't there."""
    engines = CACHE / FORM
    CACHE.mkdir(parents=True, exist_ok=True)
    with open(CACHE / "lock", "w") as lock:
        fcntl.flock(lock, fcntl.LOCK_EX)  # another checkout may be at it
        if engines.exists():
            return engines
        print("Fetching COLMAP and FFmpeg, about 160 MB", flush=True)
        with tempfile.TemporaryDirectory(dir=CACHE) as name:
            folder = pathlib.Path(name)
            fetch(folder)
            unpack(folder, folder / "engines")
            try_out(folder / "engines")
            (folder / "engines").rename(engines)
    return engines


def put(source, engines):
    """The programs are copied, so that they are newer than what they are made from; their libraries
    share the cache's space where they can."""
    def link(file, target):
        try:
            os.link(file, target)
        except OSError:
            shutil.copy(file, target)

    for part in ("ffmpeg", "colmap", "debian"):
        shutil.rmtree(engines / part, ignore_errors=True)
        if (source / part).exists():
            shutil.copytree(source / part, engines / part,
                            copy_function=link if part == "debian" else shutil.copy)


def check_older():
    """What stands before the older COLMAP knows the one of Debian 12."""
    policy = run("apt-cache", "policy", "colmap", seconds=60, env={**os.environ, "LC_ALL": "C"})
    version = re.search(r"Candidate: (\d\S*)", policy)
    if version and not version[1].startswith("3.8"):
        raise Unusable(f"COLMAP 3.8 is needed, and this system has {version[1]}")


def main():
    if len(sys.argv) != 3:
        sys.exit(__doc__)
    engines, older = map(pathlib.Path, sys.argv[1:])
    try:
        put(newer_engines(), engines)
    except (Unusable, OSError) as reason:
        print(f"The newer COLMAP and FFmpeg can't be used ({reason}), so the system's older ones take "
              f"their place; delete {engines} to try again.", flush=True)
        try:
            check_older()
            install = subprocess.run([KIT.parent / "tools/install-packages", "colmap", "ffmpeg"])
            if install.returncode != 0:
                sys.exit(1)  # it has said why
            put(older, engines)
            try_out(engines)
        except (Unusable, OSError) as reason:
            sys.exit(f"The older COLMAP and FFmpeg can't be used either: {reason}")


if __name__ == "__main__":
    main()
