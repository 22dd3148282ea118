// A command: what the pages can ask the program for. It is a plain function and one line in the
// table of commands.cpp; pages get a typed function of the same name for it.
//
//   Result<> open_project_location(Services&, const OpenProjectLocation&);
//
// The arguments are a record whose members are the keys that the page sends. What is returned is
// the answer: a record, a list, nothing, or Bytes for what is too large for JSON. A failure refuses
// the call (refusal.h tells how). A command that takes a page's bytes has them as a third
// parameter, `std::string_view body`.
//
// Every call runs on a thread of its own, so a command may take its time, and guards what it
// shares.
#pragma once

#include <functional>

#include "commands/bytes.h"
#include "commands/refusal.h"
#include "commands/services.h"
#include "json/json.h"

namespace torvane::commands {

struct Call {
  std::string name;
  std::string body;  // the arguments as a JSON object, unless the command is raw
  // Raw commands have their arguments here; the names are lower-case.
  std::function<std::optional<std::string>(const std::string& name)> header;
};

struct Answer {
  bool refused = false;
  bool is_json = true;
  std::string body;
  std::string facts = {};  // of a refusal, as JSON
};

// What is sent one way: nothing, JSON of this type, or bytes.
struct Content {
  enum class Kind { kNothing, kJson, kBytes } kind = Kind::kNothing;
  const json::Type& (*type)() = nullptr;  // kJson
};

struct Command {
  std::string_view name;
  Content arguments;
  Content reply;
  bool takes_body = false;
  Answer (*run)(const Command&, Services&, const Call&) = nullptr;

  // Bytes go one way or the other, so the arguments are in headers.
  bool is_raw() const { return takes_body || reply.kind == Content::Kind::kBytes; }
};

// Reads the arguments into a record of this type; the error names the command and the key.
Result<> read_arguments(const Command& command, const json::Type& type, const Call& call,
                        void* arguments);

Answer refuse(const Refusal& refusal);

namespace detail {

template <class T>
Content content_of() {
  if constexpr (std::is_void_v<T>)
    return {};
  else if constexpr (std::is_same_v<T, Bytes>)
    return {Content::Kind::kBytes};
  else
    return {Content::Kind::kJson, &json::type_of<T>};
}

template <class Reply, class Failure>
Answer answer(std::expected<Reply, Failure> result) {
  if (!result) return refuse(refusal(result.error()));
  if constexpr (std::is_void_v<Reply>) {
    return {.body = "null"};
  } else if constexpr (std::is_same_v<Reply, Bytes>) {
    return {.is_json = false, .body = std::move(result->data)};
  } else {
    auto text = json::compact_text(*result);
    if (!text) return refuse(refusal(text.error()));
    return {.body = *std::move(text)};
  }
}

template <auto function, class Result, class... Parameters>
struct Run;
template <auto function, class Reply, class Failure>
struct Run<function, std::expected<Reply, Failure>> {
  static constexpr bool takes_body = false;
  static Content arguments() { return {}; }
  static Content reply() { return content_of<Reply>(); }
  static Answer run(const Command&, Services& services, const Call&) {
    return answer(function(services));
  }
};
template <auto function, class Reply, class Failure, class Arguments, class... Body>
struct Run<function, std::expected<Reply, Failure>, const Arguments&, Body...> {
  static constexpr bool takes_body = sizeof...(Body) > 0;
  static Content arguments() { return content_of<Arguments>(); }
  static Content reply() { return content_of<Reply>(); }
  static Answer run(const Command& command, Services& services, const Call& call) {
    Arguments arguments{};
    const auto read = read_arguments(command, json::type_of<Arguments>(), call, &arguments);
    if (!read) return refuse({read.error().detail()});
    return answer(function(services, arguments, Body(call.body)...));
  }
};

template <auto function, class Result, class... Parameters>
Command command(std::string_view name, Result (*)(Services&, Parameters...)) {
  using R = Run<function, Result, Parameters...>;
  return {name, R::arguments(), R::reply(), R::takes_body, &R::run};
}

}  // namespace detail

template <auto function>
Command command(std::string_view name) {
  return detail::command<function>(name, function);
}

}  // namespace torvane::commands
