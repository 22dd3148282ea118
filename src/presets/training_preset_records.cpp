#include "presets/training_preset.h"

#include "json/record.h"

namespace torvane::presets {

JSON_RECORD(BrushDensificationPreset,
            required("growthGradThreshold", &BrushDensificationPreset::growth_grad_threshold),
            required("growthSelectFraction", &BrushDensificationPreset::growth_select_fraction),
            required("growthStopIter", &BrushDensificationPreset::growth_stop_iter));

JSON_RECORD(BrushTrainingPreset, required("totalSteps", &BrushTrainingPreset::total_steps),
            required("maxResolution", &BrushTrainingPreset::max_resolution),
            required("refineEvery", &BrushTrainingPreset::refine_every),
            optional("maxSplats", &BrushTrainingPreset::max_splats),
            optional("densification", &BrushTrainingPreset::densification));

JSON_RECORD(PanoramaTrainingSnapshot,
            required("recipeVersion", &PanoramaTrainingSnapshot::recipe_version),
            required("quality", &PanoramaTrainingSnapshot::quality),
            required("automaticOptimization", &PanoramaTrainingSnapshot::automatic_optimization),
            nullable("memoryMaxSplats", &PanoramaTrainingSnapshot::memory_max_splats),
            required("initialPoints", &PanoramaTrainingSnapshot::initial_points),
            required("initialPointsOverride", &PanoramaTrainingSnapshot::initial_points_override));

JSON_RECORD(ResolvedBrushTrainingPreset, required("profile", &ResolvedBrushTrainingPreset::profile),
            nullable("detectedTotalMemoryMb",
                     &ResolvedBrushTrainingPreset::detected_total_memory_mb),
            nullable("configuredMaxSplats", &ResolvedBrushTrainingPreset::configured_max_splats),
            optional("panorama", &ResolvedBrushTrainingPreset::panorama),
            required("preset", &ResolvedBrushTrainingPreset::preset));

}  // namespace torvane::presets
