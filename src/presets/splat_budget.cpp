#include "presets/splat_budget.h"

#include "json/record.h"

namespace torvane::presets {

JSON_RECORD(
    FineSplatBudget, required("version", &FineSplatBudget::version),
    required("coefficient", &FineSplatBudget::coefficient),
    required("registeredImages", &FineSplatBudget::registered_images),
    required("effectivePixels", &FineSplatBudget::effective_pixels),
    required("sparsePoints", &FineSplatBudget::sparse_points),
    required("trackedPoints", &FineSplatBudget::tracked_points),
    required("observations", &FineSplatBudget::observations),
    required("meanTrackLength", &FineSplatBudget::mean_track_length),
    required("requestedMaxSplats", &FineSplatBudget::requested_max_splats),
    optional("quality", &FineSplatBudget::quality).by_position(),
    optional("trainingMaxResolution", &FineSplatBudget::training_max_resolution).by_position());

}  // namespace torvane::presets
