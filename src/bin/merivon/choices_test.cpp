// What the user chooses, in the window's pages or on the command line, has to reach the engines.
// Each choice is made both ways here, and the engines' command lines are looked at.
#include "bin/merivon/test_merivon.h"
#include "commands/commands.h"
#include "engines/graphics_cards/gpu_selection.h"
#include "pipeline/publication/test_source.h"
#include "pipeline/reshoot/base_project/inspection.h"
#include "pipeline/stages/scripted_captures.h"
#include "project/app_settings.h"
#include "project/folders.h"
#include "tasks/generation_work.h"

namespace torvane {
namespace {

using json::Value;
using pipeline::Names;
using testing::HasSubstr;
using testing::Not;

struct Choice {
  std::string name;
  std::function<void(Value& request, Value& capture)> in_window = [](Value&, Value&) {};
  Names options = {};             // of `merivon generate`
  Names expected, unwanted = {};  // parts of the engines' command lines
};

// With two graphics cards, on which COLMAP can adjust even small models.
class Choices : public pipeline::ScriptedCaptures {
 protected:
  Choices() {
    photos("garden", 3, {2000, 1500});
    colmap_knows(garden);
    mapper_makes(1, garden, camera({2000, 1500}));
    script(engines.ffmpeg, "echo ffmpeg version n8.1.3");
    script(engines.ffprobe, "echo ffprobe version n8.1.3");
    nvidia_cards("0, Card A, 581.15, 8.9, 24564\n1, Card B, 581.15, 8.9, 8192");
    write("final.ply", reconstruction::TestModel().add({}).add({}).text());
    script(engines.brush, fmt::format(R"(
adapters='adapters [AdapterInfo {{ name: "Card A", device_type: DiscreteGpu }}, AdapterInfo {{ name: "Card B", device_type: DiscreteGpu }}]'
case "$*" in
  --version) echo brush-cli 1.0.0;;
  *--export-path*)
    echo "brush_app trains on $CUBECL_WGPU_DEFAULT_DEVICE" >> {0}/calls
    [ ! -e {0}/little-memory ] || {{ rm {0}/little-memory; echo 'wgpu error: out of memory' >&2; exit 101; }}
    for word; do [ "$last" != --export-path ] || export=$word; last=$word; done
    cp {0}/final.ply $export/final.ply.tmp;;
  *--help*) echo '{1}';;
  *) echo "$adapters" >&2; exit 101;;
esac)",
                                      folder.native(), kTrainerHelp));
    // The trainer takes the pictures as they are.
    write("manifest.json", fmt::format(R"({{"engines":[{{"name":"COLMAP","cudaCompatibility":
        {{"minimumDriver":"580.00","minimumComputeCapability":"7.5"}}}}],
        "brush":{{"runtimeBinarySha256":"{}","nativeColmapModelIds":[1,2]}}}})",
                                       *sha256_file(engines.brush)));
    write("config.json", config());
    set("KESTRANO_PIPELINE_CONFIG", folder / "config.json");
    cards = *engines::detect_gpu_adapters(engines, true, {});
  }

  // The usual one, but for the sizes from which on COLMAP adjusts on the card.
  static std::string config() {
    std::string text(presets::kEmbeddedPipelineConfig);
    for (const std::string_view least : {"minimumKeypoints", "minimumVerifiedMatches"}) {
      const size_t number = text.find(':', text.find(least)) + 1;
      text.replace(number, text.find_first_of(",\n", number) - number, "1");
    }
    return text;
  }
  static reconstruction::ColmapCameraRecord camera(media::PictureSize size) {
    return {.camera_id = 1,
            .model_id = reconstruction::ColmapCameraModel::kSimpleRadial,
            .width = size.width,
            .height = size.height,
            .params = {double(size.width), size.width / 2.0, size.height / 2.0, 0}};
  }
  process::GpuSelection card(size_t index) const {
    return engines::gpu_selection_for_device(cards.devices.at(index));
  }

  // The command lines by which a model is made, without the questions to the engines before.
  std::string work_of_engines() {
    std::string work;
    for (const std::string& line : command_lines())
      if (line.contains("--database_path") || line.contains("--export-path") ||
          line.starts_with("trains on"))
        work += '\n' + line + ' ';
    return work;
  }

  // As the pages do it.
  std::string choose_in_window(const Choice& choice) {
    (void)command_lines();
    tasks::TaskService tasks(*tasks::generation_setup(*project::app_data_dir(), engines));
    commands::Services services{tasks};
    services.engines = engines;
    const auto call = [&](std::string_view name, const Value& arguments) {
      const auto answer = commands::answer_call(
          services, {.name = std::string(name), .body = *json::compact_text(arguments)});
      EXPECT_FALSE(answer.refused) << name << ": " << answer.body;
      return json::read<Value>(answer.body).value_or(nullptr);
    };
    const Value paths = json::Object{{"paths", json::Array{(folder / "garden").native()}}};
    Value capture = *call("classify_generation_paths", paths).at("/items/0");
    const auto inputs = [&] {
      return json::Object{{"mode", "materials"}, {"items", json::Array{capture}}};
    };
    Value request = json::Object{{"quality", "balanced"}, {"inputs", inputs()}};
    const Value found = call("inspect_material_inputs", request);
    capture.set("identity", *found.at("/materials/0/identity"));
    capture.set("confirmedSmallImages", true);
    capture.set("confirmedImageOrder", true);
    request.set("projectsRoot", (folder / "projects").native());
    request.set("gpuSelection", *json::to_value(card(0)));
    choice.in_window(request, capture);
    request.set("inputs", inputs());
    (void)call("start_gui_inputs", request);
    tasks.wait_until_idle();
    return work_of_engines();
  }

  std::string choose_on_command_line(const Choice& choice) {
    (void)command_lines();
    Names arguments = {"generate",        "--engine-dir", folder.native(),
                       "--projects-root", "projects",     "--accept-small-image-warning",
                       "garden"};
    if (std::ranges::count(choice.options, "--gpu") == 0)
      arguments.insert(arguments.end(), {"--gpu", card(0).local_device_id});
    std::ranges::copy(choice.options, std::back_inserter(arguments));
    const Outcome outcome = run_merivon(arguments, folder);
    EXPECT_NE(outcome.status, 2) << outcome.errors;
    return work_of_engines();
  }

  void expect(const Choice& choice) {
    const auto check = [&](const std::string& commands) {
      for (const std::string& part : choice.expected) EXPECT_THAT(commands, HasSubstr(part));
      for (const std::string& part : choice.unwanted) EXPECT_THAT(commands, Not(HasSubstr(part)));
    };
    for (const auto& choose : {&Choices::choose_in_window, &Choices::choose_on_command_line}) {
      SCOPED_TRACE(choice.name);
      write("run", "0\n");  // COLMAP answers as before
      if (has_little_memory) write("little-memory", "");
      check((this->*choose)(choice));
    }
  }

  bool has_little_memory = false;  // for the first training
  const RunScopeGuard scope =
      presets::enter_config_scope(*presets::parse_pipeline_config(config()));
  process::GpuDeviceList cards;
};

TEST_F(Choices, ReachTheEngines) {
  const auto in_request = [](const char* name, Value value) {
    return [=](Value& request, Value&) { request.set(name, value); };
  };
  const Choice choices[] = {
      {.name = "quality fast",
       .in_window = in_request("quality", "fast"),
       .options = {"--quality", "fast"},
       .expected = {"max_image_size 1600 --SiftExtraction.max_num_features 4096 ",
                    "--total-train-iters 7000 --max-resolution 1280 "}},
      {.name = "quality high",
       .in_window = in_request("quality", "high"),
       .options = {"--quality", "high"},
       .expected = {"max_image_size 3200 --SiftExtraction.max_num_features 12288 ",
                    "--total-train-iters 30000 --max-resolution 2000 "}},
      {.name = "the first card",
       .in_window = in_request("gpuSelection", *json::to_value(card(0))),
       .options = {"--gpu", card(0).local_device_id},
       .expected = {"--FeatureExtraction.gpu_index 0 ", "--FeatureMatching.gpu_index 0 ",
                    "--Mapper.ba_global_backend CASPAR --Mapper.ba_gpu_index 0 ",
                    "trains on DiscreteGpu(0)"}},
      {.name = "the second card",
       .in_window = in_request("gpuSelection", *json::to_value(card(1))),
       .options = {"--gpu", card(1).local_device_id},
       .expected = {"--FeatureExtraction.gpu_index 1 ", "--FeatureMatching.gpu_index 1 ",
                    "--Mapper.ba_global_backend CASPAR --Mapper.ba_gpu_index 1 ",
                    "trains on DiscreteGpu(1)"}},
  };
  for (const Choice& choice : choices) expect(choice);
}

TEST_F(Choices, OfTheSettingsReachTheEngines) {
  ASSERT_TRUE(project::update_app_settings([](project::AppSettings& settings) {
    settings.planner_enabled = false;
    return true;
  }));
  expect({.name = "no automatic optimisation",
          .expected = {"--Mapper.ba_global_backend CERES", "--total-train-iters 15000 "},
          .unwanted = {"CASPAR", "--max-splats"}});
}

TEST_F(Choices, OfRetriesReachTheEngines) {
  has_little_memory = true;
  expect({.name = "tried again", .expected = {"--total-train-iters 7000 "}});
  expect({.name = "not tried again",
          .in_window =
              [](Value& request, Value&) {
                request.set("generationPolicy", json::Object{{"autoRetryEnabled", false}});
              },
          .options = {"--auto-retry", "false"},
          .expected = {"--total-train-iters 15000 "},
          .unwanted = {"--total-train-iters 7000 "}});
}

TEST_F(Choices, OfAnOrderReachTheEngines) {
  constexpr int kMany = 101;  // of fewer photos all are compared in any case
  Names names;
  for (int i = 0; i < kMany; ++i) names.push_back(picture(0, i));
  photos("garden", kMany, {40, 30});
  colmap_knows(names);
  mapper_makes(1, names, camera({40, 30}));
  for (const std::string order : {"sequential", "exhaustive"})
    expect(
        {.name = order,
         .in_window = [&](Value&, Value& capture) { capture.set("imageMatchingStrategy", order); },
         .options = {"--image-order", order},
         .expected = {"\n" + order + "_matcher "}});
}

// Of a finished model that captures are added to.
TEST_F(Choices, OfAModelsConditionReachTheEngines) {
  const pipeline::TestSource finished(folder);
  const std::string project = finished.paths.id.text();
  Names names = {picture(0, 0), picture(0, 1)};
  // Other photos than the finished model has.
  for (int i = 0; i < 3; ++i)
    write_file(folder / "garden" / fmt::format("{}.jpg", i),
               media::fixtures::jpeg(
                   {64, 48}, media::fixtures::exif_segment(media::fixtures::orientation(1))));
  auto model = *read_colmap_sparse_model(pipeline::authoritative_model(finished.paths),
                                         reconstruction::ModelForm::kBinary);
  for (uint32_t i = 0; i < 3; ++i) {
    names.push_back(picture(0, i, 1));
    reconstruction::ColmapImage added = model.images[0];
    added.image_id = 3 + i;
    added.name = names.back();
    model.images.push_back(added);
    for (auto& point : model.points)
      point.track.push_back({added.image_id, point.track[0].image_id == 1
                                                 ? point.track[0].point2d_index
                                                 : point.track[1].point2d_index});
  }
  colmap_knows(names);
  ASSERT_TRUE(write_colmap_model_binary(model, folder / "model-1"));
  const auto inspection = *pipeline::inspect_base_project(finished.paths.id, {});
  const struct {
    std::string condition;
    bool model_stays;
  } cases[] = {{"good", true}, {"appearance", true}, {"unsure", true}, {"geometry", false}};
  for (const auto& [condition, model_stays] : cases) {
    Choice choice{.name = condition,
                  .in_window =
                      [&](Value& request, Value& capture) {
                        capture.set("cameraRelation", "unsure");
                        request.set("sourceProjectId", project);
                        const json::Array identities = {*capture.find("identity")};
                        request.set(
                            "reshootOptions",
                            json::Object{{"condition", condition},
                                         {"allowFallback", false},
                                         {"sourceIdentity", inspection.source_identity},
                                         {"inputIdentity", *json::compact_text(Value(identities))},
                                         {"projection", name_of(inspection.projection)}});
                        request.set("generationPolicy", json::Object{{"autoRetryEnabled", false}});
                      },
                  .options = {"--source-project", project, "--model-condition", condition,
                              "--camera-relation", "unsure", "--auto-retry", "false"}};
    choice.expected = {"\nmapper "};
    (model_stays ? choice.expected : choice.unwanted).push_back("--Mapper.fix_existing_frames 1 ");
    // Only a good one is trained on. Its splats say how rich the colours are.
    choice.expected.push_back("--total-train-iters 15000 ");
    (condition == "good" ? choice.expected : choice.unwanted)
        .push_back("--growth-start-iter 0 --sh-degree 0 ");
    expect(choice);
  }
}

}  // namespace
}  // namespace torvane
