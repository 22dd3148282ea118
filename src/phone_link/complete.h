// The end of an upload: every file is checked, and gets its own name beside its part. The parts go
// only when the capture is known to be complete, so a failure or a crash in between loses and
// doubles nothing: the next try finds all as it was.
#pragma once

#include "phone_link/store.h"

namespace torvane::phone_link {

// The positions of those that are not as announced. They have to be sent again: nothing is left of
// them.
std::vector<size_t> find_bad_files(const CaptureSession& session);

// Gives the files their names and saves the capture as complete, or changes nothing.
Result<> install_capture(LinkStore& store, CaptureSession& session);

void remove_parts(const CaptureSession& session);

}  // namespace torvane::phone_link
