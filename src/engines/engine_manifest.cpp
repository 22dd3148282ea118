#include "engines/engine_manifest.h"

#include <algorithm>

#include "base/numbers.h"
#include "base/sha256.h"
#include "base/text.h"
#include "json/json.h"
#include "platform/files.h"

namespace torvane::engines {
namespace {

constexpr uint64_t kLargestManifest = 1 << 20;

struct CudaCompatibility {
  std::string minimum_driver;
  std::string minimum_compute_capability;
  static const json::Type& json();
};

struct ManifestEngine {
  std::string name;
  std::optional<CudaCompatibility> cuda_compatibility;
  std::optional<VocabularyIdentity> offline_vocabulary;
  static const json::Type& json();
};

struct EngineManifest {
  std::optional<ManifestEngine> colmap;
  std::vector<ManifestEngine> engines;
  static const json::Type& json();
};

JSON_RECORD(
    CudaCompatibility,
    required("minimumWindowsDriver", &CudaCompatibility::minimum_driver).also("minimumDriver"),
    required("minimumComputeCapability", &CudaCompatibility::minimum_compute_capability));
JSON_RECORD(ManifestEngine, required("name", &ManifestEngine::name),
            optional("cudaCompatibility", &ManifestEngine::cuda_compatibility),
            optional("offlineVocabulary", &ManifestEngine::offline_vocabulary));
JSON_RECORD(EngineManifest, optional("colmap", &EngineManifest::colmap),
            defaulted("engines", &EngineManifest::engines));

Path manifest_path(const Path& engine_folder) { return engine_folder / "manifest.json"; }

Result<EngineManifest> read_manifest(const Path& engine_folder) {
  const Path path = manifest_path(engine_folder);
  const auto text = platform::read_file(path, kLargestManifest);
  if (!text) return fail(fmt::format("无法读取 {}：{}", shown(path), text.error().detail()));
  auto manifest = json::read<EngineManifest>(*text);
  if (!manifest)
    return fail(fmt::format("无法解析 {}：{}", shown(path), manifest.error().detail()));
  return manifest;
}

const ManifestEngine* find_colmap(const EngineManifest& manifest) {
  if (manifest.colmap) return &*manifest.colmap;
  const auto found = std::ranges::find_if(manifest.engines, [](const ManifestEngine& engine) {
    return equal_ignoring_case(engine.name, "colmap");
  });
  return found == manifest.engines.end() ? nullptr : &*found;
}

const json::Value* find_brush(const json::Value& manifest) {
  if (const json::Value* brush = manifest.find("brush")) return brush;
  const json::Value* engines = manifest.find("engines");
  if (!engines || !engines->array()) return nullptr;
  for (const json::Value& engine : *engines->array()) {
    const json::Value* name = engine.find("name");
    if (name && name->string() && *name->string() == "Brush") return &engine;
  }
  return nullptr;
}

bool is_sound(const NativeColmapCapability& capability) {
  const std::vector<uint32_t>& models = capability.native_colmap_model_ids;
  return is_sha256(capability.runtime_binary_sha256) && !models.empty() &&
         std::ranges::adjacent_find(models, std::greater_equal()) == models.end();
}

}  // namespace

JSON_RECORD(VocabularyIdentity, required("path", &VocabularyIdentity::path),
            required("sha256", &VocabularyIdentity::sha256),
            required("bytes", &VocabularyIdentity::bytes));
JSON_RECORD(NativeColmapCapability,
            required("runtimeBinarySha256", &NativeColmapCapability::runtime_binary_sha256),
            required("nativeColmapModelIds", &NativeColmapCapability::native_colmap_model_ids));

std::optional<VersionPair> parse_version_pair(std::string_view text) {
  const std::vector<std::string_view> parts = split(trim(text), '.');
  const auto major = parse_number<uint32_t>(parts[0]);
  const auto minor = parts.size() > 1 ? parse_number<uint32_t>(parts[1]) : 0;
  if (!major || !minor) return std::nullopt;
  return VersionPair{*major, *minor};
}

Result<process::AccelerationRequirements> read_colmap_cuda_requirements(const Path& engine_folder) {
  const EngineManifest manifest = TRY(read_manifest(engine_folder));
  const ManifestEngine* colmap = find_colmap(manifest);
  if (!colmap || !colmap->cuda_compatibility) return fail("引擎清单缺少 COLMAP cudaCompatibility");
  const CudaCompatibility& cuda = *colmap->cuda_compatibility;
  if (!parse_version_pair(cuda.minimum_driver)) return fail("引擎清单中的最低驱动版本无效");
  if (!parse_version_pair(cuda.minimum_compute_capability))
    return fail("引擎清单中的最低 Compute Capability 无效");
  return process::AccelerationRequirements{cuda.minimum_driver, cuda.minimum_compute_capability};
}

Result<VocabularyIdentity> read_vocabulary_identity(const Path& engine_folder) {
  const EngineManifest manifest = TRY(read_manifest(engine_folder));
  const ManifestEngine* colmap = find_colmap(manifest);
  if (!colmap || !colmap->offline_vocabulary) return fail("引擎清单缺少 COLMAP offlineVocabulary");
  if (!is_plain_relative(colmap->offline_vocabulary->path))
    return fail("引擎清单中的 offlineVocabulary 路径无效");
  return *colmap->offline_vocabulary;
}

std::optional<NativeColmapCapability> native_colmap_capability(const Path& engine_folder) {
  const auto text = platform::read_file(manifest_path(engine_folder), kLargestManifest);
  if (!text) return std::nullopt;
  const auto manifest = json::read<json::Value>(*text);
  if (!manifest) return std::nullopt;
  const json::Value* brush = find_brush(*manifest);
  if (!brush) return std::nullopt;
  auto capability = json::from_value<NativeColmapCapability>(*brush);
  if (!capability || !is_sound(*capability)) return std::nullopt;
  return *std::move(capability);
}

}  // namespace torvane::engines
