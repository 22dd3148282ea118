// From paths that the user dropped, picked or typed to the captures of a generation, and back to
// the files that the captures use.
#pragma once

#include "base/result.h"
#include "pipeline/inputs/generation_inputs.h"

namespace torvane::pipeline {

// What one dropped path is. A folder's content is looked at later.
Result<ProjectInputType> classify_dropped_input(const Path& path);

// One capture for each folder and each video, in their order, then one for all single pictures
// together. COLMAP data is refused as kColmapDisabled, other files as an unsupported path.
Result<std::vector<CaptureInput>> classify_input_paths(const std::vector<Path>& paths);
// Classifies what was dropped on the window, which refuses more: screen_material_paths().
Result<std::vector<CaptureInput>> classify_material_paths(const std::vector<Path>& paths);

// The paths as the user knows them: a folder is one of them, not its pictures.
std::vector<Path> given_paths(const CaptureFiles& source);
// One of them at least, or its drive.
bool has_vanished(const CaptureFiles& source);

// The video, or the folder of the photos, also of those that were picked by hand. Empty where there
// are none.
Path place_of_capture(const CaptureFiles& source);

// The source's files as they are given: a video, or pictures in the order in which they are
// numbered.
Result<std::vector<Path>> list_capture_files(const CaptureFiles& source);

// Fails with kColmapDisabled when the inputs are a reconstruction or hold one, and with
// kUnsupportedInput when there are none or a list has a single picture.
Result<> refuse_colmap_inputs(const GenerationInputs& inputs);

// By which they can be told apart, from each other and from a project that they join.
bool have_own_ids(const std::vector<CaptureInput>& captures);

// Every path that the inputs use, as it was given: videos, folders and single pictures; of a
// reconstruction also each picture in it. Refuses ids that can't be told apart, files that come
// twice, and videos of other kinds.
Result<std::vector<Path>> list_distinct_paths(const GenerationInputs& inputs);

// For whoever takes paths from a person: relative ones are meant from the working folder. An empty
// path is refused.
Result<> make_input_paths_absolute(GenerationInputs& inputs);

// A video or a folder of photos that was named without further choices.
GenerationInputs single_input(const Path& path);

// Where the first capture lies; empty when there is none.
Path primary_input_path(const GenerationInputs& inputs);

}  // namespace torvane::pipeline
