#include "reconstruction/colmap/panorama_manifest.h"

#include <cmath>
#include <limits>

#include "json/record.h"

namespace torvane::reconstruction {

// What only the making of the faces needs may be missing.
JSON_RECORD(PanoramaFace, required("face", &PanoramaFace::face),
            required("image_name", &PanoramaFace::image_name),
            defaulted("image_id", &PanoramaFace::image_id),
            defaulted("erp_image_id", &PanoramaFace::erp_image_id),
            defaulted("erp_name", &PanoramaFace::erp_name),
            defaulted("batch_id", &PanoramaFace::batch_id),
            defaulted("source_name", &PanoramaFace::source_name),
            defaulted("source_sha256", &PanoramaFace::source_sha256),
            required("source_frame_index", &PanoramaFace::source_frame_index),
            nullable("source_image_index", &PanoramaFace::source_image_index),
            nullable("timestamp_seconds", &PanoramaFace::timestamp_seconds),
            nullable("pts", &PanoramaFace::pts),
            nullable("orientation", &PanoramaFace::orientation),
            defaulted("qvec", &PanoramaFace::qvec), defaulted("tvec", &PanoramaFace::tvec));

JSON_RECORD(PanoramaManifest, defaulted("recipeVersion", &PanoramaManifest::recipe_version),
            nullable("reference_image", &PanoramaManifest::reference_image),
            required("faces", &PanoramaManifest::faces));

const PanoramaFace* reference_face(const PanoramaManifest& manifest) {
  const auto place = [](const PanoramaFace& face) {
    return std::tuple(face.source_image_index.value_or(std::numeric_limits<uint64_t>::max()),
                      face.timestamp_seconds.value_or(INFINITY), face.source_frame_index);
  };
  const PanoramaFace* best = nullptr;
  for (const PanoramaFace& face : manifest.faces) {
    if (face.face != "front") continue;
    if (manifest.reference_image) {
      if (face.image_name == *manifest.reference_image) return &face;
    } else if (face.source_image_index || std::isfinite(face.timestamp_seconds.value_or(NAN))) {
      if (!best || place(face) < place(*best)) best = &face;
    }
  }
  return best;
}

}  // namespace torvane::reconstruction
