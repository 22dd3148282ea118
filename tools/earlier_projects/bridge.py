"""Projects of one video that was getting more frames because its reconstruction had gaps, and such
whose training was about to begin."""

import contextlib
import copy
import functools
import hashlib
import itertools
import json
import shutil
import sqlite3
import struct
import uuid

from . import classic

ADDED = 2  # frames


def take_snapshot(project):
    """What the bridge is about to change is kept before, and its plan noted."""
    frames = project.state["frames"]
    before = {frame["sourceFrameIndex"] for frame in frames["selectedFrames"]}
    added = list(itertools.islice((n for n in itertools.count(min(before)) if n not in before), ADDED))
    model = project.colmap / "sparse/0"
    registered, points = (struct.unpack_from("<Q", (model / name).read_bytes())[0]
                          for name in ("images.bin", "points3D.bin"))
    plan = {"initialRegisteredImages": registered, "initialInputImages": len(before),
            "initialRegistrationRatio": registered / len(before), "availableBudget": ADDED,
            "selectedFrameIndices": added, "internalGapCount": 1, "internalBridgeCount": ADDED,
            "edgeExtensionCount": 0,
            "selectionTrace": [{"gapStartFrameIndex": min(before), "gapEndFrameIndex": max(before),
                                "selectedFrameIndex": frame, "edgeExtension": False}
                               for frame in added]}
    project.state["bridgeBackfill"] = {
        "status": "running", "plan": plan, "initialModel": "work/colmap/sparse/0",
        "selectedModel": None, "finalRegisteredImages": None, "finalPoints3d": None, "durationMs": None}

    folder = project.colmap / "legacy-bridge-snapshot"
    folder.mkdir()
    with open_database(project.colmap) as working, open_database(folder) as kept:
        working.backup(kept)
        semantics = digest_semantics(working)
    rate = {key: frames[key] for key in ("retentionRatio", "samplingFps", "estimatedFrames",
                                         "rescueMaxFrames", "minimumFrameOverrideApplied")}
    write_snapshot(project, {
        "version": 1, "database_sha256": digest(folder / "database.db"),
        "database_semantics": semantics, "frames": copy.deepcopy(frames), "plan": rate,
        "bridge_plan": plan, "initial_model": "sparse/0",
        "model_files": {file.name: digest(file) for file in sorted(model.iterdir())},
        "initial_registered": registered, "initial_points": points,
        "actual_transparency": project.state.get("actualTransparency"), "rollback_pending": False,
        "duration_ms": None})


def extract_frames(project):
    """Some have their place already, others are on their way."""
    moved, *waiting = added_pictures(project)
    for name, folder in [(moved, project.work)] + [
            (name, project.work / f"bridge-backfill-{uuid.uuid4()}") for name in waiting]:
        place_picture(project, name, folder)


def note_frames(project):
    for folder in project.work.glob("bridge-backfill-*"):
        shutil.rmtree(folder)
    for name in added_pictures(project):
        place_picture(project, name, project.work)
    frames = project.state["frames"]
    frames["selectedFrames"] += [{"sourceFrameIndex": frame, "timestampSeconds": frame / 10}
                                 for frame in added_frames(project)]
    frames["selectedFrames"].sort(key=lambda frame: frame["sourceFrameIndex"])
    frames["extractedFrames"] = len(frames["selectedFrames"])


def find_features(project):
    """And match them: both go into COLMAP's database."""
    names = added_pictures(project)
    (project.colmap / "bridge-images.txt").write_text("".join(name + "\n" for name in names))
    (project.colmap / "bridge-pairs.txt").write_text(" ".join(names) + "\n")
    with open_database(project.colmap) as database:
        known, = database.execute("SELECT MAX(image_id) FROM images").fetchone()
        for image, name in enumerate(names, known + 1):
            for table in "images", "keypoints", "descriptors":
                row = dict(database.execute(f"SELECT * FROM {table} WHERE image_id=?", [known]).fetchone())
                row["image_id"] = image
                if table == "images":
                    row["name"] = name
                database.execute(f"INSERT INTO {table}({','.join(row)}) VALUES({','.join('?' * len(row))})",
                                 list(row.values()))
            place_in_rig(database, known, image)
        database.commit()


def place_in_rig(database, known, image):
    """As another image of the same camera. COLMAP's mapper needs it."""
    rig = "SELECT rig_id FROM frames JOIN frame_data USING(frame_id) WHERE data_id=?"
    if database.execute("SELECT 1 FROM sqlite_schema WHERE name='frame_data'").fetchone():
        frame = database.execute(f"INSERT INTO frames(rig_id) {rig}", [known]).lastrowid
        database.execute("INSERT INTO frame_data SELECT ?,?,sensor_id,sensor_type FROM frame_data "
                         "WHERE data_id=?", [frame, image, known])


def map_again(project):
    shutil.copytree(project.colmap / "sparse/0", project.colmap / "sparse-bridge/0")


def fail(project):
    """The new model was no better: all is to be taken back."""
    snapshot = json.loads((project.colmap / "legacy-bridge-snapshot/snapshot.json").read_text())
    write_snapshot(project, {**snapshot, "rollback_pending": True, "duration_ms": 90_000})


def take_back_half(project):
    shutil.copy(project.colmap / "legacy-bridge-snapshot/database.db", project.colmap / "database.db")
    (project.work / "frames" / added_pictures(project)[0]).unlink()


STEPS = {"planned": take_snapshot, "frames": extract_frames, "noted": note_frames,
         "features": find_features, "model": map_again, "failed": fail, "half-undone": take_back_half}


def open_database(folder):
    database = sqlite3.connect(folder / "database.db")
    database.row_factory = sqlite3.Row
    return contextlib.closing(database)


def digest(file):
    return hashlib.sha256(file.read_bytes()).hexdigest()


def digest_semantics(database):
    """Of all tables and their rows, whatever the file looks like."""
    found = hashlib.sha256()

    def add(content):
        found.update(struct.pack("<Q", len(content)) + content)

    tables = database.execute("SELECT name,sql FROM sqlite_schema WHERE type='table' "
                              "AND name NOT LIKE 'sqlite_%' ORDER BY name").fetchall()
    for name, sql in tables:
        add(name.encode())
        add(sql.encode())
        for row in database.execute(f'SELECT * FROM "{name}" ORDER BY rowid'):
            found.update(b"\xff")
            for value in row:
                if value is None:
                    found.update(b"\0")
                elif isinstance(value, int):
                    found.update(struct.pack("<Bq", 1, value))
                elif isinstance(value, float):
                    found.update(struct.pack("<Bd", 2, value))
                else:
                    found.update(b"\3" if isinstance(value, str) else b"\4")
                    add(value.encode() if isinstance(value, str) else value)
    return found.hexdigest()


def write_snapshot(project, snapshot):
    (project.colmap / "legacy-bridge-snapshot/snapshot.json").write_text(json.dumps(snapshot))


def added_frames(project):
    return project.state["bridgeBackfill"]["plan"]["selectedFrameIndices"]


def added_pictures(project):
    ending = "png" if project.state["frames"]["hasAlpha"] else "jpg"
    return [f"frame_{frame:010}.{ending}" for frame in added_frames(project)]


def place_picture(project, name, folder):
    """As any picture of the project looks."""
    for kind in "frames", "colmap_frames", "masks":
        known = next((file for file in sorted((project.work / kind).glob("*"))), None)
        if known:
            target = folder / kind / (name + ".png" if kind == "masks" else name)
            target.parent.mkdir(parents=True, exist_ok=True)
            shutil.copy(known, target)


def stopped_at(project, last):
    classic.interrupted_after(project, "reconstruction")
    for name, take_step in STEPS.items():
        take_step(project)
        if name == last:
            return


def about_to_train(project):
    """stopped when the trainer's folder and settings were ready"""
    classic.interrupted_after(project, "training")
    project.state["brushComplete"] = False
    del project.state["brushTraining"]["datasetIdentity"]
    project.remove("work/brush/final.ply.tmp")
    if (project.work / "panorama-training").exists():
        project.remove("work/brush/dataset")


def layout(last):
    make = functools.partial(stopped_at, last=last)
    make.__doc__ = f"a bridge ended at: {last.replace('-', ' ')}"
    return make


def bridged(project):
    """a bridge has given the project its model"""
    stopped_at(project, "model")
    bridge = project.state["bridgeBackfill"]
    bridge.update(status="completed", selectedModel="work/colmap/sparse-bridge/0", durationMs=90_000,
                  finalRegisteredImages=bridge["plan"]["initialRegisteredImages"])


LAYOUTS = {f"bridge-{name}": layout(name) for name in STEPS} | {
    "bridged": bridged, "saved-training": about_to_train}
