#include "presets/resolution_plan.h"

#include "json/record.h"

namespace torvane::presets {

JSON_RECORD(PlannerResolutionPlan,
            required("policyVersion", &PlannerResolutionPlan::policy_version),
            required("workingWidth", &PlannerResolutionPlan::working_width),
            required("workingHeight", &PlannerResolutionPlan::working_height),
            required("sfmMaxImageSize", &PlannerResolutionPlan::sfm_max_image_size),
            required("brushInitialMaxResolution",
                     &PlannerResolutionPlan::brush_initial_max_resolution),
            required("brushInitialProfile", &PlannerResolutionPlan::brush_initial_profile));

}  // namespace torvane::presets
