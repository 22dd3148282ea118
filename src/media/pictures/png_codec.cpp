#include "media/pictures/png_codec.h"

#include <png.h>
#include <zlib.h>

#include <bit>
#include <csetjmp>

#include "platform/files.h"

namespace torvane::media {
namespace {

// One reading or writing by libpng, which reports a failure by jumping out of its functions.
class Session {
 public:
  enum class Direction { kRead, kWrite };

  explicit Session(Direction direction) : direction_(direction) {
    const auto create = reading() ? png_create_read_struct : png_create_write_struct;
    png = create(PNG_LIBPNG_VER_STRING, this, on_error, [](png_structp, png_const_charp) {});
    if (png) info = png_create_info_struct(png);
  }
  ~Session() {
    if (reading()) {
      png_destroy_read_struct(&png, &info, nullptr);
    } else {
      png_destroy_write_struct(&png, &info);
    }
  }
  Session(const Session&) = delete;
  Session& operator=(const Session&) = delete;

  // Does the work up to libpng's first failure. Nothing that has a destructor may be made in it.
  template <class Work>
  Result<> run(Work work) {
    if (!info) return fail(Error::io(IoKind::kOutOfMemory, "out of memory"));
    if (setjmp(png_jmpbuf(png)) != 0) return fail(Error::io(IoKind::kInvalidData, message_));
    work();
    return {};
  }

  png_structp png = nullptr;
  png_infop info = nullptr;

 private:
  bool reading() const { return direction_ == Direction::kRead; }

  [[noreturn]] static void on_error(png_structp png, png_const_charp message) {
    static_cast<Session*>(png_get_error_ptr(png))->message_ = message;
    png_longjmp(png, 1);
  }

  Direction direction_;
  std::string message_;
};

void take_bytes(png_structp png, png_bytep target, size_t count) {
  auto& rest = *static_cast<std::string_view*>(png_get_io_ptr(png));
  if (rest.size() < count) png_error(png, "unexpected end of file");
  std::memcpy(target, rest.data(), count);
  rest.remove_prefix(count);
}

void add_bytes(png_structp png, png_bytep bytes, size_t count) {
  static_cast<std::string*>(png_get_io_ptr(png))->append(reinterpret_cast<char*>(bytes), count);
}

std::vector<png_bytep> rows_of(Picture& picture) {
  std::vector<png_bytep> rows(picture.size.height);
  for (size_t y = 0; y < rows.size(); ++y)
    rows[y] = picture.samples.data() + y * picture.row_bytes();
  return rows;
}

int colour_type(int channels) {
  constexpr int kTypes[] = {PNG_COLOR_TYPE_GRAY, PNG_COLOR_TYPE_GRAY_ALPHA, PNG_COLOR_TYPE_RGB,
                            PNG_COLOR_TYPE_RGB_ALPHA};
  return kTypes[channels - 1];
}

}  // namespace

Result<Picture> decode_png(std::string_view bytes) {
  Session session(Session::Direction::kRead);
  Picture picture;
  TRY(session.run([&] {
    png_set_read_fn(session.png, &bytes, take_bytes);
    png_set_chunk_cache_max(session.png, 1);  // no texts: packed ones can be of any size
    png_read_info(session.png, session.info);
    png_set_expand(session.png);
    if constexpr (std::endian::native == std::endian::little) png_set_swap(session.png);
    png_set_interlace_handling(session.png);
    png_read_update_info(session.png, session.info);
    picture.size = {.width = png_get_image_width(session.png, session.info),
                    .height = png_get_image_height(session.png, session.info)};
    picture.channels = png_get_channels(session.png, session.info);
    picture.sample_bytes = png_get_bit_depth(session.png, session.info) / 8;
  }));
  const uint64_t size = uint64_t{picture.row_bytes()} * picture.size.height;
  if (size > kPictureMemoryLimit) return fail(Error::io(IoKind::kOutOfMemory, kPictureTooLarge));
  picture.samples.resize(size);
  std::vector<png_bytep> rows = rows_of(picture);
  TRY(session.run([&] {
    png_read_image(session.png, rows.data());
    png_read_end(session.png, nullptr);
  }));
  return picture;
}

Result<Picture> read_png(const Path& path) {
  return decode_png(TRY(platform::read_file(path, kPictureMemoryLimit)));
}

Result<std::string> encode_png(const Picture& picture, const std::vector<PngChunk>& chunks) {
  Session session(Session::Direction::kWrite);
  std::string encoded;
  TRY(session.run([&] {
    png_set_write_fn(session.png, &encoded, add_bytes, nullptr);
    png_set_IHDR(session.png, session.info, picture.size.width, picture.size.height,
                 picture.sample_bytes * 8, colour_type(picture.channels), PNG_INTERLACE_NONE,
                 PNG_COMPRESSION_TYPE_DEFAULT, PNG_FILTER_TYPE_DEFAULT);
    png_set_compression_level(session.png, 1);
    // Photos hardly repeat themselves; looking for more than runs of a byte takes a third longer.
    png_set_compression_strategy(session.png, Z_RLE);
    // Trying every filter on every row costs more time than it saves space.
    png_set_filter(session.png, PNG_FILTER_TYPE_BASE, PNG_FILTER_SUB);
    png_write_info(session.png, session.info);
    for (const PngChunk& chunk : chunks)
      png_write_chunk(session.png, reinterpret_cast<png_const_bytep>(chunk.type.data()),
                      reinterpret_cast<png_const_bytep>(chunk.data.data()), chunk.data.size());
    if constexpr (std::endian::native == std::endian::little) png_set_swap(session.png);
    for (size_t y = 0; y < picture.size.height; ++y)
      png_write_row(session.png, picture.samples.data() + y * picture.row_bytes());
    png_write_end(session.png, nullptr);
  }));
  return encoded;
}

}  // namespace torvane::media
