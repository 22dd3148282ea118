#include "imports/import_requests.h"

#include "json/record.h"

namespace torvane::imports {

JSON_RECORD(BeginGaussianImportRequest, required("probeId", &BeginGaussianImportRequest::probe_id),
            required("modelId", &BeginGaussianImportRequest::model_id),
            nullable("colmapId", &BeginGaussianImportRequest::colmap_id),
            required("projectName", &BeginGaussianImportRequest::project_name));

JSON_RECORD(CompleteGaussianImportRequest,
            required("importId", &CompleteGaussianImportRequest::import_id),
            required("splatCount", &CompleteGaussianImportRequest::splat_count),
            required("shBands", &CompleteGaussianImportRequest::sh_bands),
            nullable("model", &CompleteGaussianImportRequest::model).by_position());

}  // namespace torvane::imports
