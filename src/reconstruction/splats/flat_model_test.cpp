#include "reconstruction/splats/flat_model.h"

#include "reconstruction/splats/test_model.h"

namespace torvane::reconstruction {
namespace {

class Flat : public SplatTest {};

TEST_F(Flat, ModelsHaveAllButWhatDependsOnTheDirection) {
  TestModel model(45), flat;
  model.names.push_back("nx");  // others stay, behind the harmonics, too
  flat.names.push_back("nx");
  for (int i = 0; i < 10'000; ++i) {  // more than a block
    const float value = static_cast<float>(i);
    model.add({{"x", value}, {"f_rest_0", 7}, {"f_rest_44", 8}, {"rot_3", -value}, {"nx", 0.5f}});
    flat.add({{"x", value}, {"rot_3", -value}, {"nx", 0.5f}});
  }
  const auto source = FlatModel::open(write("model.ply", model.text())).value();
  EXPECT_EQ(source.size(), flat.text().size());
  ASSERT_TRUE(source.write_to(platform::File::create_new(folder / "flat.ply").value()));
  EXPECT_TRUE(platform::read_file(folder / "flat.ply").value() == flat.text());
}

}  // namespace
}  // namespace torvane::reconstruction
