#include "reconstruction/splats/kept_splats.h"

#include "json/json.h"
#include "reconstruction/splats/test_model.h"

namespace torvane::reconstruction {
namespace {

struct CropCase {
  GaussianTransform placement;
  GaussianCrop crop;
  bool deletes = false;
  std::string kept;

  static const json::Type& json();
};
JSON_RECORD(CropCase, required("placement", &CropCase::placement),
            required("crop", &CropCase::crop), required("deletes", &CropCase::deletes),
            required("kept", &CropCase::kept));

struct CropCases {
  std::vector<double> centres;
  std::vector<CropCase> cases;

  static const json::Type& json();
};
JSON_RECORD(CropCases, required("centres", &CropCases::centres),
            required("cases", &CropCases::cases));

// The pages show what an export will keep, and are tested with the same cases.
TEST_F(SplatTest, TheSameAreKeptAsThePagesShow) {
  const auto file = platform::read_file(CROP_CASES).value();
  const auto [centres, cases] = json::read<CropCases>(file).value();
  TestModel splats;
  for (size_t i = 0; i < centres.size(); i += 3)
    splats.add({{"x", static_cast<float>(centres[i])},
                {"y", static_cast<float>(centres[i + 1])},
                {"z", static_cast<float>(centres[i + 2])}});
  const SplatFile model = SplatFile::open(write("model.ply", splats.text())).value();

  for (const CropCase& c : cases) {
    const auto plan =
        prepare_gaussian_transform(model.header(), to_file_frame_transform(c.placement));
    const std::string deleted =
        c.deletes ? std::string("\x11\x42\0\xf0\x01", 5) : std::string(5, '\0');
    const KeptSplats kept = KeptSplats::find(model, plan, c.crop, deleted, {}, {}).value();
    std::string found(splats.count, '0');
    for (uint64_t k = 0; k < kept.count(); ++k) found[kept.run_from(k, 1).first] = '1';
    EXPECT_EQ(found, c.kept);
  }
}

}  // namespace
}  // namespace torvane::reconstruction
