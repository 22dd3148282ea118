// snapshot.json: what has been frozen of the finished project that a run adds captures to.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "base/enum_names.h"
#include "base/time.h"
#include "base/uuid.h"
#include "json/type.h"

namespace torvane::pipeline {

// What a file is there for. The order counts: assets are sorted by it.
enum class SnapshotAssetRole {
  kImage,
  kMask,
  kColmapDatabase,
  kSparseModel,
  kSourcePly,
  kGps,
  kTransform,
  kOther,
};
ENUM_NAMES(SnapshotAssetRole, "image", "mask", "colmapDatabase", "sparseModel", "sourcePly", "gps",
           "transform", "other");

struct SnapshotAsset {
  SnapshotAssetRole role = SnapshotAssetRole::kOther;
  std::string relative_path;  // in the snapshot, with "/"
  std::string sha256;
  uint64_t file_size = 0;

  bool operator==(const SnapshotAsset&) const = default;
  static const json::Type& json();
};

// Cameras and images of the frozen sparse model, by COLMAP's numbers.
struct SnapshotCamera {
  uint32_t id = 0;
  int32_t model_id = 0;
  std::string model;
  uint64_t width = 0, height = 0;
  std::vector<double> params;

  bool operator==(const SnapshotCamera&) const = default;
  static const json::Type& json();
};

struct SnapshotRegisteredImage {
  uint32_t id = 0;
  uint32_t camera_id = 0;
  std::string name;

  bool operator==(const SnapshotRegisteredImage&) const = default;
  static const json::Type& json();
};

// The splat model that a training can go on from.
struct SnapshotPly {
  std::string relative_path;
  std::string sha256;
  uint64_t file_size = 0;
  uint64_t splat_count = 0;
  std::optional<uint8_t> sh_degree;

  bool operator==(const SnapshotPly&) const = default;
  static const json::Type& json();
};

struct ReshootSnapshotV3 {
  uint32_t version = 3;
  Uuid snapshot_id;
  std::optional<Uuid> base_project_id;
  Time created_at;
  std::string content_identity;     // of everything below
  std::string coordinate_frame_id;  // of the space that model and splats stand in
  bool has_erp = false;             // a camera takes panoramas
  std::vector<SnapshotCamera> cameras;
  std::vector<SnapshotRegisteredImage> registered_images;
  std::vector<SnapshotAsset> assets;
  std::optional<SnapshotPly> source_ply;

  bool operator==(const ReshootSnapshotV3&) const = default;
  static const json::Type& json();
};

}  // namespace torvane::pipeline
