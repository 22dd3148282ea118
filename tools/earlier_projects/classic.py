"""Projects of one video or one folder of photos, whose state knows only which stages are done."""

import functools

# What each stage leaves, and the state's word for it.
STAGES = [("frames", None), ("features", "featuresComplete"), ("matches", "matchingComplete"),
          ("reconstruction", "reconstructionComplete"), ("training", "brushComplete")]


def interrupted_after(project, last):
    """`last` is a stage's name, or nothing for a project whose work has not begun."""
    project.forget_captures()
    reached = [name for name, _ in STAGES].index(last) if last else -1
    for i, (_, flag) in enumerate(STAGES):
        if flag:
            project.state[flag] = i <= reached
    project.state["stage"] = "failed"
    project.record.update(status="interrupted", output=None, outputPath=None, completedAt=None)

    project.move("work/colmap/authoritative", "work/colmap/sparse/0")
    project.move("final.ply", "work/brush/final.ply.tmp")
    project.remove("work/colmap/sparse-attempt-0", "work/brush/collection-training-0")
    if reached < 4:
        project.remove("work/brush")
        project.state["brushTraining"] = {}
    if reached < 3:
        project.remove("work/colmap/sparse")
    if reached < 2:
        project.forget_matches()
    if reached < 1:
        project.remove("work/colmap")
    if reached < 0:
        project.remove("work/frames", "work/colmap_frames", "work/masks")
        project.state["frames"] = None


def layout(last):
    make = functools.partial(interrupted_after, last=last)
    make.__doc__ = f"ended after the {last}" if last else "ended before the frames"
    return make


LAYOUTS = {f"classic-{last or 'new'}": layout(last) for last in [None, *dict(STAGES)]}
