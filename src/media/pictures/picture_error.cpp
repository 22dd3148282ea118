#include "media/pictures/picture_error.h"

namespace torvane::media {

Error picture_error(FailureName name, std::string_view what, const Path& picture,
                    const Error& cause) {
  const Error error =
      Error::message(fmt::format("{} {}：{}", what, shown(picture), cause.detail()));
  return with_cause(cause, named(name, error.about(picture)));
}

}  // namespace torvane::media
