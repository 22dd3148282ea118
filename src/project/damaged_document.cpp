#include "project/damaged_document.h"

#include "base/text.h"
#include "platform/files.h"
#include "project/document.h"
#include "project/project_paths.h"

namespace torvane::project {
namespace {

bool begins_part(std::string_view line, size_t indentation) {
  const size_t first = line.find_first_not_of(' ');
  return first == indentation && line[first] != '}' && line[first] != ']';
}

// Each from its first line to that of the next one.
std::vector<std::string> parts_of(std::string_view text, size_t indentation) {
  std::vector<std::string> parts;
  for (const std::string_view line : lines(text)) {
    const bool begins = begins_part(line, indentation);
    if (begins) parts.emplace_back();
    // The rest of the document is no part.
    const bool belongs = begins || line.find_first_not_of(' ') >= indentation;
    if (!parts.empty() && belongs) parts.back().append(line) += '\n';
  }
  return parts;
}

std::string without_comma(std::string_view part) {
  part = trim(part);
  return std::string(part.ends_with(',') ? part.substr(0, part.size() - 1) : part);
}

}  // namespace

std::string readable_document(std::string_view text, const DocumentForm& form,
                              const std::function<bool(const std::string&)>& reads) {
  const auto document = [&](const std::string& parts) {
    return fmt::format("{}\n{}\n{}\n", form.begin, parts, form.end);
  };
  std::vector<std::string> readable;
  for (const std::string& part : parts_of(text, form.indentation))
    if (std::string alone = without_comma(part); reads(document(alone)))
      readable.push_back(std::string(form.indentation, ' ') + alone);
  return document(join(readable, ",\n"));
}

Result<> replace_damaged_document(const Path& document, const std::optional<std::string>& text) {
  const Path kept =
      unique_child_path(document.parent_path(), document.filename().native() + ".damaged");
  if (!text) return platform::move_new(document, kept);
  TRY(platform::link_or_copy_new(document, kept));
  return write_project_json_atomically(document, *text);
}

}  // namespace torvane::project
