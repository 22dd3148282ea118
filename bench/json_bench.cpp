// A 20 MB document like state.json: records read and written, against simdjson (its parse alone,
// and code written by hand for these records) and against nlohmann-json.
#include <benchmark/benchmark.h>
#include <fmt/format.h>
#include <simdjson.h>

#include <nlohmann/json.hpp>

#include "json/json.h"
#include "json/record.h"

namespace torvane::json {
namespace {

struct Image {
  uint32_t index = 0;
  std::string name;
  Path source;
  std::string sha256;
  double timestamp = 0;
  float sharpness = 0;
  uint32_t width = 0, height = 0;
  std::optional<uint64_t> camera;
  bool selected = false;
  static const Type& json();
};
JSON_RECORD(Image, required("index", &Image::index), required("name", &Image::name),
            required("source", &Image::source), required("sha256", &Image::sha256),
            required("timestamp", &Image::timestamp), required("sharpness", &Image::sharpness),
            required("width", &Image::width), required("height", &Image::height),
            nullable("camera", &Image::camera), defaulted("selected", &Image::selected));

struct State {
  std::string stage = "matching";
  std::vector<Image> images;
  static const Type& json();
};
JSON_RECORD(State, required("stage", &State::stage), required("images", &State::images));

const State& state() {
  static const State state = [] {
    State made;
    for (uint32_t i = 0; i < 60'000; ++i) {
      made.images.push_back({.index = i,
                             .name = fmt::format("frame_{:06}.jpg", i),
                             .source = fmt::format("/home/anna/Bilder/Spaziergang/{}.mp4", i % 7),
                             .sha256 = fmt::format("{:064x}", i * 0x9e3779b97f4a7c15),
                             .timestamp = i / 29.97,
                             .sharpness = 100.0f / static_cast<float>(i + 3),
                             .width = 3840,
                             .height = 2160,
                             .selected = i % 3 == 0});
    }
    return made;
  }();
  return state;
}
const std::string& text() {
  static const std::string text = *pretty_text(state());
  return text;
}
void count_bytes(benchmark::State& run) {
  run.SetBytesProcessed(static_cast<int64_t>(run.iterations() * text().size()));
}

void read_records(benchmark::State& run) {
  for (auto _ : run) benchmark::DoNotOptimize(read<State>(text()));
  count_bytes(run);
}
void read_values(benchmark::State& run) {
  for (auto _ : run) benchmark::DoNotOptimize(read<Value>(text()));
  count_bytes(run);
}
void read_simdjson_parse_alone(benchmark::State& run) {
  const simdjson::padded_string padded(text());
  for (auto _ : run) {
    simdjson::dom::parser parser;
    benchmark::DoNotOptimize(parser.parse(padded).error());
  }
  count_bytes(run);
}
// What one would write for these records alone, without any check of ours.
void read_simdjson_by_hand(benchmark::State& run) {
  for (auto _ : run) {
    const simdjson::padded_string padded(text());
    simdjson::ondemand::parser parser;
    auto document = parser.iterate(padded);
    State made;
    made.stage = std::string_view(document["stage"]);
    for (auto json : document["images"]) {
      Image& image = made.images.emplace_back();
      image.index = static_cast<uint32_t>(uint64_t(json["index"]));
      image.name = std::string_view(json["name"]);
      image.source = std::string_view(json["source"]);
      image.sha256 = std::string_view(json["sha256"]);
      image.timestamp = json["timestamp"];
      image.sharpness = static_cast<float>(double(json["sharpness"]));
      image.width = static_cast<uint32_t>(uint64_t(json["width"]));
      image.height = static_cast<uint32_t>(uint64_t(json["height"]));
      auto camera = json["camera"];
      if (!camera.is_null()) image.camera = uint64_t(camera);
      image.selected = json["selected"];
    }
    benchmark::DoNotOptimize(made);
  }
  count_bytes(run);
}
void read_nlohmann(benchmark::State& run) {
  for (auto _ : run) benchmark::DoNotOptimize(nlohmann::ordered_json::parse(text()));
  count_bytes(run);
}
BENCHMARK(read_records)->Unit(benchmark::kMillisecond);
BENCHMARK(read_values)->Unit(benchmark::kMillisecond);
BENCHMARK(read_simdjson_parse_alone)->Unit(benchmark::kMillisecond);
BENCHMARK(read_simdjson_by_hand)->Unit(benchmark::kMillisecond);
BENCHMARK(read_nlohmann)->Unit(benchmark::kMillisecond);

void write_records(benchmark::State& run) {
  for (auto _ : run) benchmark::DoNotOptimize(pretty_text(state()));
  count_bytes(run);
}
void write_values(benchmark::State& run) {
  const Value value = *read<Value>(text());
  for (auto _ : run) benchmark::DoNotOptimize(pretty_text(value));
  count_bytes(run);
}
void write_nlohmann(benchmark::State& run) {
  const auto value = nlohmann::ordered_json::parse(text());
  for (auto _ : run) benchmark::DoNotOptimize(value.dump(2));
  count_bytes(run);
}
BENCHMARK(write_records)->Unit(benchmark::kMillisecond);
BENCHMARK(write_values)->Unit(benchmark::kMillisecond);
BENCHMARK(write_nlohmann)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace torvane::json
