#include "pipeline/training/initialization_receipt.h"

#include "json/record_cases.h"

namespace torvane::pipeline {
namespace {

TEST(InitializationReceipt, Table) {
  json::check_record<InitializationReceipt>({
      {R"([1, {"transform": {"scale": 1}}, [["a", 18446744073709551615, 3]]])",
       R"({"version": 1,
           "binding": {"source_sha256": null, "coordinate_frame_id": null,
             "transform": {"scale": 1}, "dataset_identity": null},
           "owned": [{"sha256": "a", "splatCount": 18446744073709551615, "shDegree": 3}]})"},
      {R"({"version": 1, "owned": []})", "missing field `binding`"},
  });
}

}  // namespace
}  // namespace torvane::pipeline
