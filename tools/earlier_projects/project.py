"""A copy of a project, and what all earlier layouts have in common."""

import hashlib
import json
import pathlib
import shutil
import sqlite3
import struct
import uuid


class Project:
    """`record` is project.json and `state` is state.json, which save() writes."""

    def __init__(self, root):
        self.root = root
        self.work = root / "work"
        self.colmap = self.work / "colmap"
        self.record = json.loads((root / "project.json").read_text())
        self.state = json.loads((root / "state.json").read_text())

    def save(self):
        for name, document in ("project.json", self.record), ("state.json", self.state):
            (self.root / name).write_text(json.dumps(document, indent=2, ensure_ascii=False))

    def remove(self, *names):
        """Files and folders; they may be missing."""
        for name in names:
            path = self.root / name
            shutil.rmtree(path) if path.is_dir() else path.unlink(missing_ok=True)

    def move(self, old, new):
        (self.root / new).parent.mkdir(parents=True, exist_ok=True)
        (self.root / old).rename(self.root / new)

    def rename_pictures(self, names):
        """Everywhere: their files and masks, in COLMAP's database and in every sparse model, also
        those of the trainer."""
        for old, new in names.items():
            for folder, end in [("frames", ""), ("colmap_frames", ""), ("masks", ".png"),
                                ("brush/dataset/images", "")]:
                file = self.work / folder / (old + end)
                if file.exists():
                    file.rename(file.with_name(new + end))
        self.change_database("UPDATE images SET name=? WHERE name=?",
                             [(new, old) for old, new in names.items()])
        for model in self.work.glob("**/images.bin"):
            renamed = rename_images(model.read_bytes(), names)
            model.unlink()  # those of a snapshot are read-only
            model.write_bytes(renamed)

    def change_database(self, statement, rows=((),)):
        with sqlite3.connect(self.colmap / "database.db") as database:
            database.executemany(statement, rows)
        database.close()

    def forget_matches(self):
        for table in "matches", "two_view_geometries":
            self.change_database(f"DELETE FROM {table}")

    def forget_captures(self):
        """The project is one capture and its state tells of nothing else, as all earlier ones do.
        Gives what today's state knew of the capture."""
        inputs = self.state.pop("inputs")
        source, = inputs["sources"]
        material, = inputs["request"]["items"]
        for key in "creation", "artifactManifests", "validatedOutput":
            self.state.pop(key, None)
        for key in "video", "imageSequence", "frames":
            self.state[key] = source[key]
        self.state["videoProjection"] = source["projection"]
        self.state["imageMatchingStrategy"] = material["imageMatchingStrategy"]
        records = source["panoramaRecords"]
        names = {old: (f"frame_{records[i]['sourceIndex']:010}" if records else f"frame_{i + 1:06}")
                 + pathlib.Path(old).suffix for i, old in enumerate(source["names"])}
        self.rename_pictures(names)
        if source["projection"] == "equirectangular":
            self.state["panorama"] = describe_panoramas(source, names)
        times = "panorama-frame-times.json"
        if (self.work / "inputs/0000" / times).exists():
            self.move(f"work/inputs/0000/{times}", f"work/{times}")
        self.remove("work/inputs", "work/brush/dataset/inputs-dataset.json",
                    "work/publish-transaction.json")
        return source


def copy(source, output):
    """With an id of its own and without a task: both projects can stand in one list."""
    shutil.copytree(source, output)
    for name in "project.json", "state.json":
        document = output / name
        document.write_text(document.read_text().replace(str(source.resolve()), str(output.resolve())))
    made = Project(output)
    made.record.update(id=str(uuid.uuid4()), workspaceTaskId=None, projectPath=str(output.resolve()))
    return made


def describe_panoramas(source, names):
    """The sizes of 360° pictures and what they were made from."""
    (width, height), records = source["workingDimensions"], source["panoramaRecords"]
    plan = {"version": 1, "sourceSha256": records[0]["sourceSha256"], "sfmWidth": width,
            "sfmHeight": height, "faceSize": width // 4, "fieldOfViewDegrees": 92.0}
    if source["video"]:
        return plan
    photos = hashlib.sha256()
    for record in records:
        name = record["sourceName"].encode()
        photos.update(struct.pack("<Q", len(name)) + name + record["sourceSha256"].encode()
                      + bytes([record["orientation"]]))
    return {**plan, "sourceSha256": photos.hexdigest(), "imageSources": [
        {"source_image_index": record["sourceIndex"], "source_name": record["sourceName"],
         "source_sha256": record["sourceSha256"], "orientation": record["orientation"],
         "prepared_name": names[record["preparedName"]]} for record in records]}


def rename_images(model, names):
    """`model` is COLMAP's images.bin: id, pose and camera of each image, its name, its points."""
    pose, point = struct.calcsize("<I7dI"), struct.calcsize("<ddQ")
    count, = struct.unpack_from("<Q", model)
    renamed, at = [model[:8]], 8
    for _ in range(count):
        end = model.index(0, at + pose)
        name = model[at + pose:end].decode()
        points, = struct.unpack_from("<Q", model, end + 1)
        behind = end + 9 + points * point
        renamed += model[at:at + pose], names.get(name, name).encode(), model[end:behind]
        at = behind
    return b"".join(renamed)
