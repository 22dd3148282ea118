#include "pipeline/reshoot/frozen_source.h"

#include "json/record_cases.h"

namespace torvane::pipeline {
namespace {

TEST(FrozenReshootSource, Table) {
  constexpr std::string_view written = R"({
    "sourceIdentity": "a", "names": ["1.jpg"], "panoramaRecords": [],
    "sourceBatches": [{"id": "b", "identity": "c", "names": ["1.jpg"], "projection": "auto",
      "cameraIds": [], "panoramaRecords": [], "video": false}],
    "reshootEligible": true, "generationPolicy": null, "configuration": null, "gps": null,
    "transform": {"position": [0.0, 0.0, 0.0], "rotation": [0.0, 0.0, 0.0], "scale": 1.0}})";
  json::check_record<FrozenBaseContext>({
      {written, written},
      {R"(["a", ["1.jpg"], [], [["b", "c", ["1.jpg"], "auto"]], true, null, null, null,
           [[0, 0, 0], [0, 0, 0], 1]])",
       written},
      {R"({"sourceIdentity": "a", "names": [], "panoramaRecords": [], "sourceBatches": [],
           "reshootEligible": true, "generationPolicy": null, "configuration": null})",
       "missing field `gps`"},
  });
}

}  // namespace
}  // namespace torvane::pipeline
