"""Projects of one video that were getting more frames where their reconstruction had gaps."""

LAYOUTS = {}
