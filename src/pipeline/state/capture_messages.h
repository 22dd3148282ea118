// What the user is told about one of the inputs.
#pragma once

#include "pipeline/state/bridge_backfill.h"
#include "pipeline/state/input_checkpoint.h"
#include "reconstruction/colmap/registration.h"

namespace torvane::pipeline {

// The name of the capture's file or folder (of several pictures the first); the id where the
// request has no capture with it.
std::string source_display_name(const InputCheckpoint& checkpoint, std::string_view source_id);

// A source that joined the model with too few of its frames; nothing for all others.
std::optional<std::string> supplemental_source_line(const InputCheckpoint& checkpoint,
                                                    const CaptureAdoption& adoption);

// What a finished model lacks: captures that did not join it, and pictures that were added to a
// project and found too little of it. Nothing when all is there.
std::optional<std::string> partial_capture_warning(const InputCheckpoint& checkpoint);

// Photos that were left out because they are damaged, by name, as long as the captures are the
// same.
std::optional<std::string> damaged_photos_warning(const InputCheckpoint& checkpoint);
std::optional<std::string> incomplete_videos_warning(const InputCheckpoint& checkpoint);
std::optional<std::string> other_formats_warning(const InputCheckpoint& checkpoint);
// Photos that are stored as in a mirror, and so show nothing that the others in this model show.
// The working pictures in `frames` tell it: the photos may be away.
std::optional<std::string> mirrored_photos_warning(const InputCheckpoint& checkpoint,
                                                   const Path& frames, const Path& model);

// What there is to say of captures that did not join the model is said above.
reconstruction::SparseRegistration registration_of_joined(const InputCheckpoint& checkpoint,
                                                          reconstruction::SparseRegistration found);

// The model holds fewer of these pictures than the configuration in force wants.
std::optional<std::string> low_registration_warning(
    const reconstruction::SparseRegistration& found);

// A part of a video is missing, and extra frames did not join it, were not enough, or there were
// none.
std::optional<std::string> failed_bridge_warning(const InputCheckpoint& checkpoint,
                                                 const BridgeBackfillCheckpoint& bridge,
                                                 const reconstruction::SparseRegistration& found);

// The pictures whose matches this database has were taken by turning on the spot. Nothing where
// that can't be told.
std::optional<std::string> one_place_warning(const Path& database);

}  // namespace torvane::pipeline
