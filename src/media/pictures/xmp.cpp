#include "media/pictures/xmp.h"

#include <expat.h>

#include <algorithm>
#include <memory>
#include <optional>

namespace torvane::media {
namespace {

// Between namespace and name in what expat hands over; neither can hold it.
constexpr char kSeparator = '\n';

struct Collector {
  XML_Parser parser;
  std::span<const std::string_view> namespaces;
  XmpProperties found;
  // Elements that are properties and not yet ended, with their text so far.
  std::vector<std::pair<std::string, std::string>> open;

  std::optional<std::string> wanted(std::string_view name) const {
    const size_t separator = name.find(kSeparator);
    if (separator == name.npos) return std::nullopt;
    if (std::ranges::find(namespaces, name.substr(0, separator)) == namespaces.end())
      return std::nullopt;
    return std::string(name.substr(separator + 1));
  }
};

Collector& collector(void* data) { return *static_cast<Collector*>(data); }

void on_start(void* data, const char* name, const char** attributes) {
  Collector& self = collector(data);
  for (; *attributes; attributes += 2)
    if (auto property = self.wanted(attributes[0]))
      self.found.values.emplace_back(*std::move(property), attributes[1]);
  if (auto property = self.wanted(name)) self.open.emplace_back(*std::move(property), "");
}

void on_text(void* data, const char* text, int length) {
  Collector& self = collector(data);
  if (!self.open.empty()) self.open.back().second.append(text, length);
}

void on_end(void* data, const char* name) {
  Collector& self = collector(data);
  if (!self.wanted(name)) return;
  self.found.values.push_back(std::move(self.open.back()));
  self.open.pop_back();
}

}  // namespace

XmpProperties read_xmp(std::string_view packet, std::span<const std::string_view> namespaces) {
  // Some cameras end the packet like a C string.
  packet = packet.substr(0, packet.find_last_not_of('\0') + 1);

  const std::unique_ptr<std::remove_pointer_t<XML_Parser>, decltype(&XML_ParserFree)> parser(
      XML_ParserCreateNS(nullptr, kSeparator), &XML_ParserFree);
  if (!parser) return {};
  Collector self{.parser = parser.get(), .namespaces = namespaces, .found = {}, .open = {}};
  XML_SetUserData(parser.get(), &self);
  XML_SetElementHandler(parser.get(), on_start, on_end);
  XML_SetCharacterDataHandler(parser.get(), on_text);
  // A packet has no document type; one could make entities of any size.
  XML_SetStartDoctypeDeclHandler(parser.get(),
                                 [](void* data, const char*, const char*, const char*, int) {
                                   XML_StopParser(collector(data).parser, XML_FALSE);
                                 });
  self.found.well_formed =
      XML_Parse(parser.get(), packet.data(), static_cast<int>(packet.size()), 1) == XML_STATUS_OK;
  return std::move(self.found);
}

}  // namespace torvane::media
