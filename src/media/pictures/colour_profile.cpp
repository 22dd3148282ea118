#include "media/pictures/colour_profile.h"

#include <lcms2.h>

#include "media/pictures/exif.h"
#include "media/pictures/jpeg_codec.h"
#include "media/pictures/picture_codec.h"
#include "media/pictures/picture_error.h"
#include "media/pictures/picture_segments.h"
#include "media/pictures/png_codec.h"
#include "media/working_files.h"
#include "platform/files.h"

namespace torvane::media {
namespace {

using namespace std::string_view_literals;

// Those of printers have some 2 MB.
constexpr size_t kLargestProfile = 8 << 20;

using Profile = std::shared_ptr<void>;
Profile owned(cmsHPROFILE profile) {
  return {profile, [](void* open) {
            if (open) cmsCloseProfile(open);
          }};
}

// A JPEG's is spread over numbered segments where it is large.
std::string profile_in_jpeg(SegmentReader& reader) {
  constexpr std::string_view kPrefix = "ICC_PROFILE\0"sv;
  constexpr size_t kHead = kPrefix.size() + 2;  // its number, and how many there are
  std::map<char, std::string> parts;
  for (int i = 0; i < kMaxHeaderSegments; ++i) {
    const auto segment = reader.next();
    if (!segment || segment->last) break;
    if (segment->type != 0xE2 || segment->size <= kHead) continue;
    const auto data = reader.data(*segment);
    if (data && data->starts_with(kPrefix)) parts[(*data)[kPrefix.size()]] = data->substr(kHead);
  }
  std::string profile;
  for (const auto& [number, part] : parts) profile += part;
  return profile;
}

// name \0 method, and the profile packed.
std::string profile_in_png(SegmentReader& reader) {
  for (int i = 0; i < kMaxHeaderSegments; ++i) {
    const auto chunk = reader.next();
    if (!chunk || chunk->last || chunk->type == png_type("IDAT")) break;
    if (chunk->type != png_type("iCCP") || chunk->size > kLargestProfile) continue;
    const std::string data = reader.data(*chunk).value_or("");
    const size_t name = data.find('\0');
    if (name == data.npos || name + 2 > data.size()) break;
    return inflated(std::string_view(data).substr(name + 2), kLargestProfile).value_or("");
  }
  return "";
}

// As cameras say it that write no profile.
bool exif_says_adobe_rgb(const Path& file) {
  return std::ranges::any_of(read_picture_header(file).metadata, [](const MetadataBlock& block) {
    return block.kind == MetadataBlock::Kind::kExif && Exif(block.bytes).has_adobe_rgb();
  });
}

Profile adobe_rgb() {
  const cmsCIExyY white = {0.3127, 0.3290, 1};
  const cmsCIExyYTRIPLE primaries = {{0.64, 0.33, 1}, {0.21, 0.71, 1}, {0.15, 0.06, 1}};
  const std::unique_ptr<cmsToneCurve, decltype(&cmsFreeToneCurve)> curve(
      cmsBuildGamma(nullptr, 563 / 256.), cmsFreeToneCurve);
  cmsToneCurve* const curves[] = {curve.get(), curve.get(), curve.get()};
  return owned(cmsCreateRGBProfile(&white, &primaries, curves));
}

Profile read_profile(const Path& file) {
  auto reader = SegmentReader::open(file);
  if (!reader) return nullptr;
  const bool is_jpeg = reader->format() == SegmentReader::Format::kJpeg;
  const std::string bytes = is_jpeg ? profile_in_jpeg(*reader) : profile_in_png(*reader);
  if (bytes.empty()) return exif_says_adobe_rgb(file) ? adobe_rgb() : nullptr;
  Profile profile = owned(cmsOpenProfileFromMem(bytes.data(), bytes.size()));
  return profile && cmsGetColorSpace(profile.get()) == cmsSigRgbData ? profile : nullptr;
}

// `format` is the library's, of both sides. False where the profile is good for nothing.
bool convert(const Profile& profile, uint32_t format, void* samples, size_t pixels) {
  const Profile srgb = owned(cmsCreate_sRGBProfile());
  const std::unique_ptr<void, decltype(&cmsDeleteTransform)> transform(
      cmsCreateTransform(profile.get(), format, srgb.get(), format, INTENT_RELATIVE_COLORIMETRIC,
                         0),
      cmsDeleteTransform);
  if (transform) cmsDoTransform(transform.get(), samples, samples, pixels);
  return transform != nullptr;
}

// Most photos of a camera that knows nothing else say that they are sRGB, each in its own words.
bool looks_like_srgb(const Profile& profile) {
  constexpr int kLevels = 6, kStep = 255 / (kLevels - 1), kUnseen = 2;
  std::vector<uint8_t> colours;
  for (int colour = 0; colour < kLevels * kLevels * kLevels; ++colour)
    for (const int level :
         {colour / kLevels / kLevels, colour / kLevels % kLevels, colour % kLevels})
      colours.push_back(level * kStep);
  std::vector<uint8_t> converted = colours;
  if (!convert(profile, TYPE_RGB_8, converted.data(), colours.size() / 3)) return true;
  return std::ranges::equal(colours, converted,
                            [](int a, int b) { return std::abs(a - b) <= kUnseen; });
}

}  // namespace

std::optional<ColourProfile> ColourProfile::of(const Path& file) {
  Profile profile = read_profile(file);
  if (!profile || looks_like_srgb(profile)) return std::nullopt;
  return ColourProfile(std::move(profile));
}

void ColourProfile::convert_to_srgb(Picture& picture) const {
  if (picture.channels < 3) return;
  const uint32_t format = COLORSPACE_SH(PT_RGB) | CHANNELS_SH(3) | EXTRA_SH(picture.channels - 3) |
                          BYTES_SH(picture.sample_bytes);
  convert(profile_, format, picture.samples.data(),
          size_t{picture.size.width} * picture.size.height);
}

Result<> write_in_srgb(const Path& picture, const std::optional<ColourProfile>& profile,
                       const Path& destination) {
  const std::string bytes = TRY(platform::read_file(picture, kPictureMemoryLimit));
  auto pixels = decode_picture(bytes);
  if (!pixels)
    return fail(
        picture_error(FailureName::kDamagedPicture, "图片解码失败", picture, pixels.error()));
  if (profile) profile->convert_to_srgb(*pixels);

  const std::vector<MetadataBlock> metadata = read_picture_header(picture).metadata;
  const auto found = std::ranges::find(metadata, MetadataBlock::Kind::kExif, &MetadataBlock::kind);
  const std::string exif = found == metadata.end() ? "" : found->bytes;
  if (!is_png(bytes)) return write_working_file(destination, TRY(encode_jpeg(*pixels, exif)));
  std::vector<PngChunk> chunks;
  if (!exif.empty()) chunks.push_back({.type = "eXIf", .data = exif});
  return write_working_file(destination, TRY(encode_png(*pixels, chunks)));
}

}  // namespace torvane::media
