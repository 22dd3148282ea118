#pragma once

#include "phone_link/records.h"

namespace torvane::phone_link {

// Of a capture that is complete: what the pages show, and what a model is made from.
CaptureView build_capture_view(const CaptureSession& session);

// Where the photos without their background are, one PNG for each.
Path cutout_folder(const CaptureSession& session);
// The user may have removed some, damaged ones for instance.
bool is_photo_to_cut_out(const CaptureSession& session, const SessionFile& file);

}  // namespace torvane::phone_link
