#include "reconstruction/splats/export_format.h"

namespace torvane::reconstruction {

JSON_RECORD(Adjustment, required("center", &Adjustment::center),
            required("scale", &Adjustment::scale));

}  // namespace torvane::reconstruction
