"""Projects that add new captures to a finished one."""

LAYOUTS = {}
