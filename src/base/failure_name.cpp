#include "base/failure_name.h"

#include "base/engine_failure.h"
#include "base/text.h"

namespace torvane {
namespace {

std::optional<FailureName> name_by_kind(const Error& error) {
  switch (error.kind()) {
    case Error::Kind::kCancelled:
      return FailureName::kCancelled;
    case Error::Kind::kUnsupportedInput:
      return error.file().empty() ? FailureName::kNoCapture : FailureName::kUnusableFile;
    case Error::Kind::kUnsupportedPath:
      return FailureName::kUnusableFile;
    case Error::Kind::kEngineMissing:
      return FailureName::kMissingEngine;
    case Error::Kind::kEngineStart:
      return FailureName::kBrokenEngine;
    case Error::Kind::kUnparsableOutput:
      // Nearly all that is read in this way is the program's own.
      if (error.context_value("ffprobe_output")) return std::nullopt;
      return FailureName::kDamagedDocument;
    default:
      return std::nullopt;
  }
}

std::string_view name_of_failure(const EngineFailure& failure) {
  if (failure.final_export) return name_of(FailureName::kModelNotSaved);
  return failure.failure_class ? name_of(*failure.failure_class)
                               : name_of(FailureName::kEngineFailed);
}

}  // namespace

Error named(FailureName name, const Error& error) {
  return error.with_context(fmt::format("{}{}", kNameKey, name_of(name)));
}

std::unexpected<ServiceError> fail(std::string code, const Error& cause) {
  ServiceError error = ServiceError::of(std::move(code), cause.detail());
  error.cause = Error::message(error.text()).about(cause.file()).with_context(cause.context());
  return std::unexpected(std::move(error));
}

bool is_named(const Error& error, FailureName name) {
  const std::vector<std::string_view> names = names_of(error);
  return std::ranges::find(names, name_of(name)) != names.end();
}

Error with_cause(const Error& cause, const Error& error) {
  if (!cause.os_error()) return error;
  return error.with_context(fmt::format("{}{}", kNameKey, name_of(*cause.io_kind())));
}

std::vector<std::string_view> names_of(const Error& error) {
  std::vector<std::string_view> names = names_in(error.context());
  if (const auto name = name_by_kind(error)) names.push_back(name_of(*name));
  if (const auto kind = error.io_kind(); kind && kind != IoKind::kOther)
    names.push_back(name_of(*kind));
  if (const EngineFailure* failure = error.engine_failure())
    names.push_back(name_of_failure(*failure));
  return names;
}

std::vector<std::string_view> names_in(std::string_view text) {
  std::vector<std::string_view> names;
  for (const std::string_view line : lines(text))
    if (line.starts_with(kNameKey)) names.push_back(line.substr(kNameKey.size()));
  return names;
}

}  // namespace torvane
