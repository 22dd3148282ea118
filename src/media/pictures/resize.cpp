#include "media/pictures/resize.h"

#include <zimg.h>

#include <new>

namespace torvane::media {
namespace {

// zimg wants every row to begin at a multiple of this.
constexpr size_t kAlignment = 64;

struct AlignedDelete {
  void operator()(uint8_t* memory) const {
    ::operator delete(memory, std::align_val_t(kAlignment));
  }
};
using AlignedMemory = std::unique_ptr<uint8_t, AlignedDelete>;
AlignedMemory aligned_memory(size_t bytes) {
  return AlignedMemory(static_cast<uint8_t*>(::operator new(bytes, std::align_val_t(kAlignment))));
}

// One channel of a picture.
struct Plane {
  explicit Plane(PictureSize size, int sample_bytes)
      : stride((size_t{size.width} * sample_bytes + kAlignment - 1) / kAlignment * kAlignment),
        memory(aligned_memory(stride * size.height)) {}

  size_t stride;
  AlignedMemory memory;
};

template <class Sample>
void take_channel(const Picture& picture, int channel, Plane& plane) {
  for (size_t y = 0; y < picture.size.height; ++y) {
    const auto* from =
        reinterpret_cast<const Sample*>(picture.samples.data() + y * picture.row_bytes());
    auto* to = reinterpret_cast<Sample*>(plane.memory.get() + y * plane.stride);
    for (size_t x = 0; x < picture.size.width; ++x) to[x] = from[x * picture.channels + channel];
  }
}

template <class Sample>
void put_channel(const Plane& plane, int channel, Picture& picture) {
  for (size_t y = 0; y < picture.size.height; ++y) {
    const auto* from = reinterpret_cast<const Sample*>(plane.memory.get() + y * plane.stride);
    auto* to = reinterpret_cast<Sample*>(picture.samples.data() + y * picture.row_bytes());
    for (size_t x = 0; x < picture.size.width; ++x) to[x * picture.channels + channel] = from[x];
  }
}

zimg_image_format plane_format(PictureSize size, int sample_bytes) {
  zimg_image_format format;
  zimg_image_format_default(&format, ZIMG_API_VERSION);
  format.width = size.width;
  format.height = size.height;
  format.pixel_type = sample_bytes == 1 ? ZIMG_PIXEL_BYTE : ZIMG_PIXEL_WORD;
  format.depth = 8 * sample_bytes;
  format.pixel_range = ZIMG_RANGE_FULL;
  return format;
}

Error resize_error() {
  char text[256] = {};
  zimg_get_last_error(text, sizeof text);
  zimg_clear_last_error();
  return Error::message(std::string("cannot resize picture: ") + text);
}

Result<> resize_plane(const zimg_filter_graph& graph, const Plane& from, Plane& to) {
  zimg_image_buffer_const source = {.version = ZIMG_API_VERSION, .plane = {}};
  source.plane[0] = {from.memory.get(), static_cast<ptrdiff_t>(from.stride), ZIMG_BUFFER_MAX};
  zimg_image_buffer target = {.version = ZIMG_API_VERSION, .plane = {}};
  target.plane[0] = {to.memory.get(), static_cast<ptrdiff_t>(to.stride), ZIMG_BUFFER_MAX};
  size_t working_bytes = 0;
  if (zimg_filter_graph_get_tmp_size(&graph, &working_bytes)) return fail(resize_error());
  const AlignedMemory working = aligned_memory(working_bytes);
  if (zimg_filter_graph_process(&graph, &source, &target, working.get(), nullptr, nullptr, nullptr,
                                nullptr))
    return fail(resize_error());
  return {};
}

}  // namespace

Result<Picture> resized(const Picture& picture, PictureSize size, const CancelToken& cancel,
                        ResizeFilter filter) {
  if (size == picture.size) return picture;
  Picture result = {
      .size = size, .channels = picture.channels, .sample_bytes = picture.sample_bytes};
  result.samples.resize(result.row_bytes() * size.height);

  const zimg_image_format source = plane_format(picture.size, picture.sample_bytes);
  const zimg_image_format target = plane_format(size, picture.sample_bytes);
  zimg_graph_builder_params parameters;
  zimg_graph_builder_params_default(&parameters, ZIMG_API_VERSION);
  parameters.resample_filter =
      filter == ResizeFilter::kLanczos ? ZIMG_RESIZE_LANCZOS : ZIMG_RESIZE_BILINEAR;
  if (filter == ResizeFilter::kLanczos) parameters.filter_param_a = 3;
  const std::unique_ptr<zimg_filter_graph, decltype(&zimg_filter_graph_free)> graph(
      zimg_filter_graph_build(&source, &target, &parameters), &zimg_filter_graph_free);
  if (!graph) return fail(resize_error());

  const bool bytes = picture.sample_bytes == 1;
  Plane from(picture.size, picture.sample_bytes), to(size, picture.sample_bytes);
  for (int channel = 0; channel < picture.channels; ++channel) {
    TRY(cancel.check());
    (bytes ? take_channel<uint8_t> : take_channel<uint16_t>)(picture, channel, from);
    TRY(resize_plane(*graph, from, to));
    (bytes ? put_channel<uint8_t> : put_channel<uint16_t>)(to, channel, result);
  }
  return result;
}

}  // namespace torvane::media
