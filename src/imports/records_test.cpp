#include "imports/import_requests.h"
#include "json/record_cases.h"

namespace torvane::imports {
namespace {

using json::check_record;

TEST(ImportRecords, Requests) {
  constexpr std::string_view id = "8c7e5e1e-7b6f-4f0e-9d57-0f4a5b0c1d2e";
  check_record<BeginGaussianImportRequest>({
      {fmt::format(R"(["{0}", "{0}", null, "Garden"])", id),
       fmt::format(R"({{"probeId": "{0}", "modelId": "{0}", "colmapId": null,
                        "projectName": "Garden"}})",
                   id)},
      {fmt::format(R"({{"probeId": "{0}", "modelId": "{0}"}})", id), "missing field `projectName`"},
  });
  check_record<CompleteGaussianImportRequest>({
      {fmt::format(R"({{"importId": "{0}", "splatCount": 7, "shBands": 3}})", id),
       fmt::format(R"({{"importId": "{0}", "splatCount": 7, "shBands": 3, "model": null}})", id)},
      {fmt::format(R"(["{0}", 7, 3])", id), "invalid length "},
      {fmt::format(R"({{"importId": "{0}", "splatCount": 7, "shBands": 256}})", id),
       "integer out of range"},
  });
}

}  // namespace
}  // namespace torvane::imports
