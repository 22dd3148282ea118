#include "model_file.h"

#include <fstream>
#include <iterator>

namespace colmap {

torvane::Result<ModelFile> ModelFile::read(const torvane::Path& path) {
  std::ifstream stream(path, std::ios::binary);
  if (!stream) return torvane::fail("cannot read " + torvane::shown(path));
  ModelFile file;
  file.bytes_.assign(std::istreambuf_iterator<char>(stream), {});
  return file;
}

torvane::Result<> ModelFile::write(const torvane::Path& path) const {
  std::ofstream stream(path, std::ios::binary);
  stream << bytes_;
  stream.close();
  if (stream.fail()) return torvane::fail("cannot write " + torvane::shown(path));
  return {};
}

}  // namespace colmap
