// The properties of one XMP packet.
#pragma once

#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace torvane::media {

struct XmpProperties {
  // Local name and value, in the packet's order; a name can come again.
  std::vector<std::pair<std::string, std::string>> values;
  // False for damaged XML and for one that declares a document type. The values are then those
  // before the fault.
  bool well_formed = false;
};

// Attributes and elements whose name is in one of the namespaces.
XmpProperties read_xmp(std::string_view packet, std::span<const std::string_view> namespaces);

}  // namespace torvane::media
