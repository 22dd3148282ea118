#include "media/pictures/image_projection.h"

#include "base/numbers.h"
#include "base/text.h"
#include "base/threads.h"
#include "media/pictures/exif.h"
#include "media/pictures/picture_advice.h"
#include "media/pictures/picture_error.h"
#include "media/pictures/picture_segments.h"
#include "media/pictures/xmp.h"

namespace torvane::media {
namespace {

// More threads gain nothing on a disk and slow down a card reader.
constexpr size_t kThreads = 4;

constexpr std::string_view kPanoramaNamespaces[] = {
    "http://ns.google.com/photos/1.0/panorama/",   // Photo Sphere
    "http://ns.google.com/videos/1.0/spherical/",  // Spherical Video V1
};

// What all XMP packets of a picture say together.
struct PanoramaMetadata {
  PanoramaProperties properties;
  bool incomplete = false;
  bool unsupported = false;

  void add(std::string_view packet) {
    const XmpProperties found = read_xmp(packet, kPanoramaNamespaces);
    PanoramaProperties own;
    bool conflict = false;
    for (const auto& [name, value] : found.values) {
      const auto [known, is_new] = own.try_emplace(name, value);
      conflict = !is_new && known->second != value;
      if (conflict) break;
    }
    if (conflict) {
      own["ProjectionType"] = "conflicting";
    } else if (!found.well_formed) {
      incomplete = true;
      return;
    }
    unsupported |= has_unsupported_panorama_properties(own);
    for (const auto& [name, value] : own) {
      const auto [known, is_new] = properties.try_emplace(name, value);
      if (is_new || known->second == value) continue;
      incomplete = unsupported = true;
      known->second = value;
    }
  }

  template <class T>
  std::optional<T> number(std::string_view name) const {
    const auto found = properties.find(std::string(name));
    if (found == properties.end()) return std::nullopt;
    return parse_number<T>(found->second);
  }

  bool covers(PictureSize size) const {
    const auto is = [&](std::string_view name, uint64_t value) {
      return number<uint64_t>(name) == value;
    };
    return size.width == uint64_t{size.height} * 2 && is("CroppedAreaLeftPixels", 0) &&
           is("CroppedAreaTopPixels", 0) && is("CroppedAreaImageWidthPixels", size.width) &&
           is("FullPanoWidthPixels", size.width) &&
           is("CroppedAreaImageHeightPixels", size.height) &&
           is("FullPanoHeightPixels", size.height);
  }
};

}  // namespace

Result<ImageProjectionInfo> read_image_projection_info(const Path& path) {
  const PictureHeader header = read_picture_header(path);
  if (header.failure) return fail(*header.failure);
  if (header.size.width == 0 || header.size.height == 0)
    return fail(unsupported_panorama_folder_error());

  ImageProjectionInfo info{.path = path,
                           .stored_size = header.size,
                           .has_alpha = header.has_alpha,
                           .has_inks = header.has_inks};
  PanoramaMetadata panorama;
  for (const MetadataBlock& block : header.metadata) {
    switch (block.kind) {
      case MetadataBlock::Kind::kExif:
        info.exif_orientation = Exif(block.bytes).orientation();
        break;
      case MetadataBlock::Kind::kXmp:
        panorama.add(block.bytes);
        break;
      case MetadataBlock::Kind::kUnread:
        panorama.incomplete = true;
        break;
    }
  }
  info.unsupported_panorama_metadata =
      panorama.unsupported || has_unsupported_panorama_properties(panorama.properties);
  const auto projection = panorama.properties.find("ProjectionType");
  info.gpano_full_erp = header.complete && !panorama.incomplete &&
                        !info.unsupported_panorama_metadata &&
                        projection != panorama.properties.end() &&
                        projection->second == "equirectangular" && panorama.covers(header.size);
  return info;
}

Result<std::vector<ImageProjectionInfo>> scan_image_headers_parallel(
    const std::vector<Path>& paths, const CancelToken& cancel, const HeaderProgress& progress) {
  std::vector<ImageProjectionInfo> infos(paths.size());
  std::mutex reporting;
  uint64_t done = 0;
  const auto report = [&] {
    const std::lock_guard lock(reporting);
    ++done;
    if (progress && done * 100 / paths.size() != (done - 1) * 100 / paths.size())
      progress(done, paths.size());
  };
  if (progress) progress(0, paths.size());
  TRY(parallel_for(
      paths.size(), cancel,
      [&](size_t i) -> Result<> {
        if (is_cut_off(paths[i]))
          return fail(named(FailureName::kIncompletePicture,
                            Error::message("图片不完整，可能没有复制完。请重新复制或移除后重试：" +
                                           shown(paths[i]))
                                .about(paths[i])));
        auto info = read_image_projection_info(paths[i]);
        if (!info)
          return fail(picture_error(FailureName::kUnreadablePicture, "无法读取图片头", paths[i],
                                    info.error())
                          .with_advice(advice_for_picture(paths[i])));
        infos[i] = *std::move(info);
        report();
        return {};
      },
      kThreads));
  return infos;
}

bool has_unsupported_panorama_properties(const PanoramaProperties& properties) {
  const auto value = [&](const char* name) -> const std::string* {
    const auto found = properties.find(name);
    return found == properties.end() ? nullptr : &found->second;
  };
  const auto is_false = [&](const char* name) {
    return value(name) && equal_ignoring_case(*value(name), "false");
  };
  const auto number = [&](const char* name) {
    return value(name) ? parse_number<int64_t>(*value(name)) : std::nullopt;
  };
  const auto differ = [&](const char* a, const char* b) {
    return number(a) && number(b) && number(a) != number(b);
  };

  if (is_false("Stitched") || is_false("Spherical")) return true;
  if (number("CroppedAreaLeftPixels").value_or(0) != 0 ||
      number("CroppedAreaTopPixels").value_or(0) != 0)
    return true;
  if (differ("CroppedAreaImageWidthPixels", "FullPanoWidthPixels") ||
      differ("CroppedAreaImageHeightPixels", "FullPanoHeightPixels"))
    return true;
  if (value("ProjectionType") && !equal_ignoring_case(*value("ProjectionType"), "equirectangular"))
    return true;
  return std::ranges::any_of(properties, [](const auto& property) {
    if (!lower_ascii(property.first).starts_with("stereo")) return false;
    const std::string layout = lower_ascii(property.second);
    return layout != "0" && layout != "mono" && layout != "none" && layout != "monoscopic";
  });
}

}  // namespace torvane::media
