// Documents: whatever is accepted can be written, and what is written reads back as the same.
#include <cstdlib>
#include <map>

#include "base/enumerations.h"
#include "json/json.h"
#include "json/record.h"

using namespace torvane;

namespace {

struct Video {
  Path path;
  std::optional<float> progress;
  static const json::Type& json();
};
JSON_RECORD(Video, required("path", &Video::path), nullable("progress", &Video::progress));

struct Images {
  std::vector<Path> paths;
  std::array<double, 2> size = {};
  static const json::Type& json();
};
JSON_RECORD(Images, kRefuseUnknown, required("paths", &Images::paths),
            defaulted("size", &Images::size));

struct Source {
  std::variant<Video, Images> value;
  static const json::Type& json();
};
JSON_TAGGED(Source, "kind", "video", "images");

// One member of each kind.
struct Document {
  Quality quality = Quality::kFast;
  std::optional<uint8_t> small;
  __int128 large = 0;
  Time time;
  std::map<Uuid, Source> sources;
  std::optional<json::Value> free;
  std::map<std::string, std::string> texts;
  std::vector<std::string> pending;
  bool flag = false;
  static const json::Type& json();
};
JSON_RECORD(Document, required("quality", &Document::quality), optional("small", &Document::small),
            defaulted("large", &Document::large), defaulted("time", &Document::time),
            defaulted("sources", &Document::sources), nullable("free", &Document::free),
            defaulted("texts", &Document::texts), sparse("pending", &Document::pending),
            sparse("flag", &Document::flag));

template <class T>
void check(std::string_view text) {
  const auto value = json::read<T>(text);
  if (!value) return;
  const auto written = json::compact_text(*value);
  if (!written) std::abort();
  const auto again = json::read<T>(*written);
  if (!again || *json::compact_text(*again) != *written) std::abort();
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  const std::string_view text(reinterpret_cast<const char*>(data), size);
  check<Document>(text);
  check<Source>(text);
  check<json::Value>(text);
  return 0;
}
