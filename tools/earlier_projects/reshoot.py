"""Projects that were adding new captures to a finished one, made from one that has done so; and
finished ones that captures can be added to."""

import functools
import pathlib
import shutil
import struct
import zlib

from .bridge import open_database

# What each step leaves, and the word for it in the state's record of the reshoot.
STEPS = [("snapshot", "sourceSnapshotComplete"), ("frames", "supplementalFramesComplete"),
         ("features", "supplementalFeaturesComplete"), ("matches", "incrementalMatchingComplete"),
         ("reconstruction", "incrementalReconstructionComplete"), ("training", None)]


def interrupted_after(project, last, first_version=False):
    """`last` is a step's name, or nothing for a project whose work has not begun."""
    reached = [name for name, _ in STEPS].index(last) if last else -1
    reshoot = project.state["reshoot"]
    own, added = forget_captures(project, first_version)
    recipe = reshoot["recipe"]
    recipe.update(sourceNames=own["names"], newNames=added["names"],
                  panoramaFrames=own["panoramaRecords"] + added["panoramaRecords"],
                  storedInputIdentity=added["identity"], initGeoreference=None,
                  cameraAssignment=added["cameraAssignment"])
    for i, (_, flag) in enumerate(STEPS):
        if flag:
            reshoot[flag] = i <= reached
    reshoot.update(connectionProof=None, snapshotV3Identity=None, snapshotV3Ready=False,
                   colmapInputVersion=1 if first_version else 2)
    pictures = len(own["names"] + added["names"])
    project.state["frames"] = {**added["frames"], "extractedFrames": pictures}
    project.record.update(status="interrupted", output=None, outputPath=None, completedAt=None)
    source_splats = pathlib.Path(project.record["reshoot"]["sourceProjectPath"]) / "final.ply"
    project.record["reshoot"]["sourceFinalPly"] = str(source_splats)

    full = recipe["actual"]["reconstruction"] == "full"
    project.move("work/colmap/authoritative", "work/colmap/sparse-full" if full else "work/colmap/sparse")
    attempt = f"attempt-{recipe['reconstructionFallbacks']}-{recipe['trainingFallbacks']}"
    project.move("final.ply", f"work/brush/{attempt}/final.ply.tmp")
    if not first_version:
        add_masks(project)
    dataset = project.work / "brush/dataset"
    if recipe["actual"]["training"] == "warm":
        shutil.copy(source_splats, dataset / "init.ply")
    if reached < 5:
        project.remove("work/brush")
        project.state.update(brushComplete=False, brushTraining={})
        recipe["initSha256"] = None
    if reached < 4:
        project.remove("work/colmap/sparse", "work/colmap/sparse-full")
    if reached < 3:
        forget_new_matches(project)
    if reached < 2:
        shutil.copy(project.colmap / "base-database.db", project.colmap / "database.db")
    if reached < 1:
        recipe.update(newNames=[], panoramaFrames=own["panoramaRecords"])
        project.remove(*(path.relative_to(project.root) for path in project.work.glob("*/reshoot_*")))
    if reached < 0:
        recipe.update(sourceNames=[], panoramaFrames=[])
        project.remove("work/frames", "work/colmap_frames", "work/masks", "work/colmap")
    if first_version:
        reshoot["recipe"] = None


def forget_captures(project, first_version):
    """The state tells of the capture only in its record of the reshoot. Gives what today's state
    knew of the finished project's pictures and of the capture."""
    own, added = project.state.pop("inputs")["sources"]
    for key in "creation", "artifactManifests", "validatedOutput":
        project.state.pop(key, None)
    for key in "featuresComplete", "matchingComplete", "reconstructionComplete":
        project.state[key] = False
    for key in "video", "imageSequence":
        project.state[key] = added[key]
    project.state.update(stage="failed", gps=None, videoProjection=added["projection"])
    batch = "" if first_version else project.state["reshoot"]["recipe"]["batchId"] + "_"
    names = {old: f"reshoot_{batch}{i:010}{pathlib.Path(old).suffix}"
             for i, old in enumerate(added["names"])}
    project.rename_pictures(names)
    added["names"] = list(names.values())
    for record in added["panoramaRecords"]:
        record["preparedName"] = names[record["preparedName"]]
    project.remove("work/inputs", "work/reshoot-snapshot-v3", "work/publish-transaction.json",
                   "work/brush/dataset/inputs-dataset.json", "work/brush/dataset/.kestrano-initialization.json",
                   *(path.relative_to(project.root) for path in project.colmap.glob("sparse-attempt-*")))
    return own, added


def add_masks(project):
    """Every picture had one, also where nothing is masked."""
    with open_database(project.colmap) as database:
        pictures = database.execute(
            "SELECT name, width, height FROM images JOIN cameras USING(camera_id)").fetchall()
    for name, width, height in pictures:
        mask = project.work / "masks" / (name + ".png")
        mask.parent.mkdir(exist_ok=True)
        if not mask.exists():
            mask.write_bytes(white_png(width, height))


def white_png(width, height):
    def chunk(kind, data):
        return struct.pack(">I", len(data)) + kind + data + struct.pack(">I", zlib.crc32(kind + data))
    header = struct.pack(">IIBBBBB", width, height, 8, 0, 0, 0, 0)
    rows = (b"\0" + b"\xff" * width) * height
    return (b"\x89PNG\r\n\x1a\n" + chunk(b"IHDR", header) + chunk(b"IDAT", zlib.compress(rows))
            + chunk(b"IEND", b""))


def forget_new_matches(project):
    with open_database(project.colmap) as database:
        database.execute("ATTACH ? AS base", [str(project.colmap / "base-database.db")])
        for table in "matches", "two_view_geometries":
            database.execute(
                f"DELETE FROM {table} WHERE pair_id NOT IN (SELECT pair_id FROM base.{table})")
        database.commit()


def finished(project, first_version=False):
    """finished, and ready for new captures"""
    project.forget_captures()
    project.move("work/colmap/authoritative", "work/colmap/sparse/0")
    if first_version:
        project.remove("work/colmap_frames", "work/masks")
        project.state["ordinaryImagePreparationVersion"] = None


def imported(project):
    """an imported model whose COLMAP reconstruction lies beside it"""
    own = project.root / "reconstruction"
    model = (project.colmap / "authoritative/cameras.bin").read_bytes()
    project.change_database("UPDATE cameras SET params=?", [[model[struct.calcsize("<QIiQQ"):]]])
    project.move("work/colmap/authoritative", "reconstruction/sparse")
    project.move("work/colmap/database.db", "reconstruction/database.db")
    project.move("work/colmap_frames", "reconstruction/images")
    project.remove("work")
    ply = project.root / "final.ply"
    project.record["imported"] = {
        "sourceModelPath": str(ply), "sourceFormat": "ply", "canonicalModelPath": "final.ply",
        "sourceFingerprint": {"sha256": "", "fileSize": ply.stat().st_size, "modifiedMs": None},
        "colmap": {"rootPath": str(own), "sparseModelPath": str(own / "sparse"),
                   "databasePath": str(own / "database.db"), "imagesPath": str(own / "images"),
                   "registeredImages": 0, "points3d": 0, "cameraCount": 1,
                   "reshootEligible": True, "reshootReason": None}}


def layout(make, description, **options):
    made = functools.partial(make, **options)
    made.__doc__ = description
    return made


LAYOUTS = {
    **{f"reshoot-{last or 'new'}": layout(
        interrupted_after, f"ended after the {last}" if last else "ended before its first step", last=last)
       for last in [None, *dict(STEPS)]},
    **{f"reshoot-first-{last}": layout(
        interrupted_after, f"the same by the first versions: after the {last}", last=last, first_version=True)
       for last in ("snapshot", "reconstruction")},
    "source": finished,
    "source-first": layout(finished, "the same by the first versions", first_version=True),
    "source-imported": imported}
