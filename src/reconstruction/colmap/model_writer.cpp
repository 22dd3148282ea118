#include "reconstruction/colmap/model_writer.h"

#include "platform/files.h"

namespace torvane::reconstruction {
namespace {

class BinaryWriter {
 public:
  // A new file, also where one exists: that may be a second name of the user's own.
  static Result<BinaryWriter> replace(const Path& path) {
    TRY(platform::remove_file(path));
    return BinaryWriter(TRY(platform::File::create_new(path)));
  }

  template <class T>
  void add(const T& value) {
    buffer_.append(reinterpret_cast<const char*>(&value), sizeof value);
  }
  void add_text(const std::string& text) { buffer_.append(text.c_str(), text.size() + 1); }
  template <class T>
  void add_list(const std::vector<T>& list) {
    buffer_.append(reinterpret_cast<const char*>(list.data()), list.size() * sizeof(T));
  }
  // Between records.
  Result<> flush_when_large() {
    if (buffer_.size() < 1 << 20) return {};
    TRY(file_.write(buffer_));
    buffer_.clear();
    return {};
  }
  Result<> close() {
    TRY(file_.write(buffer_));
    return file_.close();
  }

 private:
  explicit BinaryWriter(platform::File file) : file_(std::move(file)) {}
  platform::File file_;
  std::string buffer_;
};

void add(BinaryWriter& file, const ColmapCameraRecord& camera) {
  file.add(camera.camera_id);
  file.add(camera.model_id);
  file.add(camera.width);
  file.add(camera.height);
  file.add_list(camera.params);
}

void add(BinaryWriter& file, const ColmapImage& image) {
  file.add(image.image_id);
  file.add(image.rotation);
  file.add(image.translation);
  file.add(image.camera_id);
  file.add_text(image.name);
  file.add<uint64_t>(image.observations.size());
  file.add_list(image.observations);
}

void add(BinaryWriter& file, const ColmapPoint3D& point) {
  file.add(point.point3d_id);
  file.add(point.position);
  file.add(point.color);
  file.add(point.error);
  file.add<uint64_t>(point.track.size());
  file.add_list(point.track);
}

Result<> write_records(const Path& path, const auto& records) {
  BinaryWriter file = TRY(BinaryWriter::replace(path));
  file.add<uint64_t>(records.size());
  for (const auto& record : records) {
    add(file, record);
    TRY(file.flush_when_large());
  }
  return file.close();
}

}  // namespace

Result<> write_colmap_model_binary(const ColmapSparseModel& model, const Path& folder) {
  TRY(platform::create_folders(folder));
  for (const char* name : {"rigs.bin", "frames.bin", "cameras.txt", "images.txt", "points3D.txt",
                           "rigs.txt", "frames.txt"})
    TRY(platform::remove_file(folder / name));
  TRY(write_records(folder / "cameras.bin", model.cameras));
  TRY(write_records(folder / "images.bin", model.images));
  return write_records(folder / "points3D.bin", model.points);
}

}  // namespace torvane::reconstruction
