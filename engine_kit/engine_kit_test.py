#!/usr/bin/env python3
"""Takes the small sample capture through the engines, from the video to the trained model: through
those of build/engines, and through the older ones, which a wrong address of the packages brings."""

import contextlib
import os
import pathlib
import signal
import sqlite3
import struct
import subprocess
import tempfile
import time
import unittest

KIT = pathlib.Path(__file__).resolve().parent
BUILD = KIT.parent / "build"
BRUSH = BUILD / "engines/brush/brush_app"
VIDEO = BUILD / "sample/small/walk.mp4"
PHOTOS = BUILD / "sample/small/photos"
PLAN = range(2, 60, 5)


def run(*arguments, **environment):
    result = subprocess.run([str(a) for a in arguments], stdin=subprocess.DEVNULL,
                            stdout=subprocess.PIPE, stderr=subprocess.STDOUT, text=True,
                            env={**os.environ, **environment})
    return result.returncode, result.stdout


def children(process_id):
    return pathlib.Path(f"/proc/{process_id}/task/{process_id}/children").read_text().split()


def contents(database):
    with contextlib.closing(sqlite3.connect(database)) as connection:
        return list(connection.iterdump())


def record_count(path):
    return struct.unpack("<Q", path.read_bytes()[:8])[0]


def poses(model):
    """The pose of each image by its name."""
    data = (model / "images.bin").read_bytes()
    place, found = 8, {}
    for _ in range(record_count(model / "images.bin")):
        pose = struct.unpack_from("<7d", data, place + 4)
        end = data.index(b"\0", place + 64)
        found[data[place + 64:end]] = pose
        place = end + 9 + 24 * struct.unpack_from("<Q", data, end + 1)[0]
    return found


def position(pose):
    """Where the camera stands: the pose tells how the world lies before it."""
    w, x, y, z, *moved = pose
    rows = ((1 - 2 * (y * y + z * z), 2 * (x * y - z * w), 2 * (x * z + y * w)),
            (2 * (x * y + z * w), 1 - 2 * (x * x + z * z), 2 * (y * z - x * w)),
            (2 * (x * z - y * w), 2 * (y * z + x * w), 1 - 2 * (x * x + y * y)))
    return [-sum(row[axis] * part for row, part in zip(rows, moved)) for axis in range(3)]


class Engines(unittest.TestCase):
    """What build/engines holds."""
    engines = BUILD / "engines"

    def setUp(self):
        self.ffmpeg = self.engines / "ffmpeg/ffmpeg"
        self.colmap_program = self.engines / "colmap/bin/colmap"
        folder = tempfile.TemporaryDirectory()
        self.addCleanup(folder.cleanup)
        self.folder = pathlib.Path(folder.name)
        self.database = self.folder / "database.db"

    def extract_frames(self):
        frames = self.folder / "frames"
        frames.mkdir()
        script = self.folder / "frames.ffscript"
        script.write_text("select='" + "+".join(rf"eq(n\,{n})" for n in PLAN) + "'")
        code, output = run(self.ffmpeg, "-hide_banner", "-nostdin", "-nostats", "-y", "-i", VIDEO,
                           "-/filter:v", script, "-fps_mode", "passthrough",
                           "-stats_enc_pre", self.folder / "frames.stats", "-stats_enc_pre_fmt",
                           "{n}\t{ni}\t{ptsi}\t{tbi}", "-q:v", "2", frames / "frame_%06d.jpg")
        self.assertEqual(code, 0, output)
        return frames

    def colmap(self, *arguments):
        # It leaves its own log among the temporary files.
        code, output = run(self.colmap_program, *arguments, TMPDIR=str(self.folder))
        self.assertEqual(code, 0, output)
        return output

    def test_from_video_to_trained_model(self):
        frames = self.extract_frames()
        statistics = (self.folder / "frames.stats").read_text().splitlines()
        self.assertEqual(statistics, [f"{i}\t{n}\t{512 * n}\t1/15360" for i, n in enumerate(PLAN)])

        output = self.colmap("feature_extractor", "--database_path", self.database, "--image_path",
                             frames, "--ImageReader.single_camera", 1, "--FeatureExtraction.use_gpu",
                             0, "--FeatureExtraction.num_threads", 4,
                             "--SiftExtraction.max_num_features", 500)
        self.assertIn(f"] Processed file [{len(PLAN)}/{len(PLAN)}]", output)
        output = self.colmap("sequential_matcher", "--database_path", self.database,
                             "--FeatureMatching.use_gpu", 0, "--FeatureMatching.num_threads", 4,
                             "--SequentialMatching.overlap", 3,
                             "--SequentialMatching.loop_detection", 1,
                             "--SequentialMatching.loop_detection_num_images", 2,
                             "--SequentialMatching.vocab_tree_path", 
                             next(self.engines.glob("colmap/lib/colmap/*.bin")))
        self.assertIn(f"] Indexing image [{len(PLAN)}/{len(PLAN)}]", output)
        with sqlite3.connect(self.database) as database:
            for table in ("images", "frames", "frame_data"):
                count = database.execute(f"SELECT COUNT(*) FROM {table}").fetchone()[0]
                self.assertEqual(count, len(PLAN), table)
        database.close()

        before = contents(self.database)
        sparse, grown = self.folder / "sparse", self.folder / "grown"
        sparse.mkdir()
        grown.mkdir()
        names = sorted(frame.name for frame in frames.iterdir())
        (self.folder / "first.txt").write_text("\n".join(names[:8]))
        (self.folder / "all.txt").write_text("\n".join(names))
        (self.folder / "cameras.txt").write_text("1")
        mapper = ("mapper", "--database_path", self.database, "--image_path", frames,
                  "--Mapper.ba_local_backend", "CERES", "--Mapper.ba_global_backend", "CERES",
                  "--Mapper.num_threads", 2)
        self.colmap(*mapper, "--output_path", sparse, "--Mapper.random_seed", 0,
                    "--Mapper.min_model_size", 3, "--Mapper.image_list_path",
                    self.folder / "first.txt")
        first = poses(sparse / "0")
        self.assertEqual(len(first), 8)
        output = self.colmap(*mapper, "--input_path", sparse / "0", "--output_path", grown,
                             "--Mapper.image_list_path", self.folder / "all.txt",
                             "--Mapper.fix_existing_frames", 1,
                             "--Mapper.constant_camera_list_path", self.folder / "cameras.txt")
        self.assertIn(f"(num_reg_frames={len(PLAN) - 1})", output)
        self.assertEqual(contents(self.database), before)
        for name, pose in poses(grown).items():
            for before, after in zip(first.get(name, pose), pose):
                self.assertAlmostEqual(before, after, places=12)
        self.assertEqual((grown / "cameras.bin").read_bytes(),
                         (sparse / "0/cameras.bin").read_bytes())
        self.assertEqual(record_count(grown / "frames.bin"), len(PLAN))
        self.assertEqual(record_count(grown / "rigs.bin"), 1)

        flat = self.folder / "flat"
        output = self.colmap("image_undistorter", "--image_path", frames, "--input_path",
                             grown, "--output_path", flat, "--output_type", "COLMAP",
                             "--copy_policy", "copy", "--max_image_size", -1, "--max_scale", 1)
        self.assertIn(f"Undistorting image [{len(PLAN)}/{len(PLAN)}]", output)
        self.assertEqual(len(list((flat / "images").iterdir())), len(PLAN))
        self.assertEqual(record_count(flat / "sparse/frames.bin"), len(PLAN))

        (flat / "sparse").rename(flat / "0")
        (flat / "sparse").mkdir()
        (flat / "0").rename(flat / "sparse/0")
        train = (BRUSH, "--total-train-iters", 20, "--max-resolution", 100, "--export-every", 20,
                 "--export-path", self.folder, "--export-name", "model.ply", flat)
        code, output = run(*train)
        self.assertEqual(code, 0, output)
        self.assertTrue((self.folder / "model.ply").read_bytes().startswith(b"ply\n"))
        cut_off = flat / "images" / names[3]
        os.truncate(cut_off, cut_off.stat().st_size // 2)
        code, output = run(*train)
        self.assertEqual(code, 1, output)
        self.assertIn(f"Failed to load dataset: {cut_off}: Corrupt JPEG data", output)

    def test_panoramas_and_positions(self):
        if self.engines != BUILD / "engines" or "engine kit" in self.colmap("version"):
            self.skipTest("the older COLMAP knows neither")
        wide = self.folder / "wide"
        wide.mkdir()
        code, output = run(self.ffmpeg, "-i", VIDEO, "-vf", "scale=512:256", "-frames:v", 3,
                           wide / "%d.jpg")
        self.assertEqual(code, 0, output)
        self.colmap("feature_extractor", "--database_path", self.folder / "wide.db", "--image_path",
                    wide, "--ImageReader.camera_model", "EQUIRECTANGULAR",
                    "--FeatureExtraction.use_gpu", 0)

        files = ("--database_path", self.database, "--image_path", PHOTOS)
        self.colmap("feature_extractor", *files, "--ImageReader.single_camera", 1,
                    "--FeatureExtraction.use_gpu", 0)
        self.colmap("exhaustive_matcher", *files[:2], "--FeatureMatching.use_gpu", 0)
        self.colmap("mapper", *files, "--output_path", self.folder)
        # The same places, measured in another unit from another origin.
        measured = {name: [10 * part + 100 for part in position(pose)]
                    for name, pose in poses(self.folder / "0").items()}
        self.assertEqual(len(measured), len(list(PHOTOS.iterdir())))
        with contextlib.closing(sqlite3.connect(self.database)) as database, database:
            for name, place in measured.items():
                database.execute(
                    "UPDATE pose_priors SET position = ?, coordinate_system = 1 WHERE corr_data_id ="
                    " (SELECT image_id FROM images WHERE name = ?)",
                    (struct.pack("<3d", *place), name.decode()))
        (self.folder / "placed").mkdir()
        self.colmap("pose_prior_mapper", *files, "--output_path", self.folder / "placed",
                    "--overwrite_priors_covariance", 1)
        for name, pose in poses(self.folder / "placed/0").items():
            for expected, found in zip(measured[name], position(pose)):
                self.assertAlmostEqual(expected, found, delta=0.5)


class Manifest(unittest.TestCase):
    def test_a_broken_program_is_named(self):
        with tempfile.TemporaryDirectory() as name:
            program = pathlib.Path(name) / "colmap/bin/colmap"
            program.parent.mkdir(parents=True)
            for text in ("#!/bin/sh\nexit 3\n", "not a program"):
                program.write_text(text)
                program.chmod(0o755)
                code, output = run(KIT.parent / "tools/engine-manifest", name)
                self.assertEqual(code, 1)
                self.assertTrue(output.startswith(f"{program} doesn't say what it is"), output)
                self.assertFalse((pathlib.Path(name) / "manifest.json").exists())


class OlderEngines(Engines):
    """What takes over when the packages can't be had."""

    @classmethod
    def setUpClass(cls):
        version = run("dpkg-query", "--show", "--showformat", "${Version}", "colmap")[1]
        if not version.startswith("3.8"):
            raise unittest.SkipTest(f"they are those of Debian 12, and this system has {version}")
        folder = tempfile.TemporaryDirectory()
        cls.addClassCleanup(folder.cleanup)
        cls.engines = pathlib.Path(folder.name) / "engines"
        code, output = run(KIT / "fill_engines.py", cls.engines, BUILD / "release/older_engines",
                           MERIVON_PACKAGE_SOURCE="http://127.0.0.1:9/", XDG_CACHE_HOME=folder.name)
        if code != 0 or "so the system's older ones take their place" not in output:
            raise AssertionError(output)

    def test_photos_with_16_bits(self):
        photos = self.folder / "photos"
        (photos / "more").mkdir(parents=True)
        photo = PHOTOS / "IMG_0001.jpg"
        for name, pixels in (("8.png", "rgb24"), ("more/16.png", "rgb48be")):
            code, output = run(self.ffmpeg, "-i", photo, "-pix_fmt", pixels, photos / name)
            self.assertEqual(code, 0, output)
        before = (photos / "more/16.png").read_bytes()
        self.colmap("feature_extractor", "--database_path", self.database, "--image_path", photos)
        with sqlite3.connect(self.database) as database:
            counts = dict(database.execute(
                "SELECT name, rows FROM images JOIN keypoints USING (image_id)"))
        database.close()
        self.assertEqual(counts.keys(), {"8.png", "more/16.png"})
        self.assertAlmostEqual(counts["more/16.png"] / counts["8.png"], 1, delta=0.05)
        self.assertEqual((photos / "more/16.png").read_bytes(), before)

    def test_what_it_cannot_do_fails(self):
        extract = ("feature_extractor", "--database_path", self.database, "--image_path", PHOTOS)
        match = ("sequential_matcher", "--database_path", self.database)
        mapper = ("mapper", "--database_path", self.database, "--image_path", PHOTOS,
                  "--output_path", self.folder)
        tree = self.folder / "tree.bin"
        tree.write_bytes(bytes(1000))
        cases = [
            ((*mapper, "--Mapper.ba_global_backend", "CASPAR"), "CASPAR is not supported"),
            ((*mapper, "--Mapper.constant_camera_list_path", tree), "is not supported"),
            ((*extract, "--FeatureExtraction.use_gpu", 1), "is not supported"),
            ((*extract, "--ImageReader.camera_model", "EQUIRECTANGULAR"), "CameraModel"),
            ((*extract, "--Nothing.known", 1), "unrecognised option '--Nothing.known'"),
            ((*extract, "--image_path", PHOTOS), "cannot be specified more than once"),
            ((*match, "--SequentialMatching.loop_detection", 1,
              "--SequentialMatching.vocab_tree_path", tree), "vocabulary tree"),
            (("pose_prior_mapper", "-h"), "not recognized"),
        ]
        for arguments, reason in cases:
            with self.subTest(reason=reason, arguments=arguments):
                code, output = run(self.colmap_program, *arguments)
                self.assertEqual(code, 1, output)
                self.assertIn(reason, output)

        self.colmap(*extract, "--SiftExtraction.max_num_features", 10)
        code, output = run(self.colmap_program, *mapper)
        self.assertEqual(code, 1, output)
        self.assertRegex(output, r"E\d{8} .*\] Failed to create any sparse model\n")

    def test_nothing_outlives_a_front(self):
        photos, temporary = self.folder / "photos", self.folder / "temporary"
        photos.mkdir()
        temporary.mkdir()
        code, output = run(self.ffmpeg, "-i", PHOTOS / "IMG_0001.jpg", "-pix_fmt", "rgb48be", "-vf",
                           "scale=4000:-1", photos / "1.png")
        self.assertEqual(code, 0, output)
        for number in (signal.SIGTERM, signal.SIGKILL):
            with self.subTest(number=number):
                front = subprocess.Popen(
                    [self.colmap_program, "feature_extractor", "--database_path", self.database, "--image_path",
                     photos], stdout=subprocess.DEVNULL, stderr=subprocess.DEVNULL,
                    env={**os.environ, "TMPDIR": str(temporary)})
                # One works, the other waits to remove the copies that it works on.
                while len(working := children(front.pid)) < 2:
                    self.assertIsNone(front.poll())
                    time.sleep(0.01)
                os.kill(front.pid, number)
                self.assertEqual(front.wait(), -number)
                deadline = time.monotonic() + 60
                while (any(pathlib.Path(f"/proc/{child}").exists() for child in working)
                       or any(temporary.iterdir())):
                    self.assertLess(time.monotonic(), deadline)
                    time.sleep(0.01)


if __name__ == "__main__":
    unittest.main()
