#include "pipeline/gps/gps_manifest.h"

#include "json/record_cases.h"

namespace torvane::pipeline {
namespace {

TEST(GpsManifest, Table) {
  json::check_record<GpsManifest>({
      {R"({"version": 1, "origin": null, "records": [{"name": "1.jpg", "source": "/a.jpg",
           "fix": [48.1, 11.5, null, 5, 10], "sourceIdentity": "b"}]})",
       R"({"version": 1,
           "records": [{"name": "1.jpg",
             "fix": {"latitude": 48.1, "longitude": 11.5, "altitude": null,
               "horizontalStd": 5.0, "verticalStd": 10.0},
             "source": "/a.jpg", "sourceIdentity": "b"}],
           "origin": null})"},
      {R"({"version": 1, "records": []})", "missing field `origin`"},
  });
}

}  // namespace
}  // namespace torvane::pipeline
