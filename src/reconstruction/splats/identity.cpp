#include "reconstruction/splats/identity.h"

namespace torvane::reconstruction {

JSON_RECORD(GaussianIdentity, required("sha256", &GaussianIdentity::sha256),
            required("splatCount", &GaussianIdentity::splat_count),
            required("shDegree", &GaussianIdentity::sh_degree));

}  // namespace torvane::reconstruction
