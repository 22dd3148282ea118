#include "bin/page_types/typescript.h"

#include <set>

#include "base/failure_name.h"
#include "base/text.h"
#include "json/record.h"
#include "media/accepted_files.h"
#include "pipeline/run/pipeline_result.h"
#include "tasks/requests/generation_choices.h"

namespace torvane::page_types {
namespace {

using commands::Command;
using commands::Content;
using json::Field;
using json::Kind;
using json::Type;
using Presence = json::Field::Presence;

constexpr std::string_view kHead =
    "// Written by src/bin/page_types from the program's own tables whenever it is built.\n";

// Of a record's member. Some are kept as they stand, and yet it is known what they hold.
const Type& type_for_pages(const Field& field) {
  if (field.key == "request_parameters") return json::type_of<tasks::GenerationChoices>();
  if (field.key == "result") return json::type_of<pipeline::PipelineResult>();
  return field.type();
}

class Records {
 public:
  // The type's name in TypeScript. Its declaration, and those of all that it holds, are added.
  std::string name(const Type& type);

  // A type that no command has.
  void add(const Type& type) {
    ++depth_;
    name(type);
    --depth_;
  }

  // From here on only what pages send: they may leave out whatever has a default.
  void continue_with_arguments() { sent_by_pages_ = true; }

  Result<std::string> text() const;
  // Those that were asked for, and not only by other records.
  const std::set<std::string>& names() const { return names_; }

 private:
  std::string declared(const Type& type);
  std::string declaration(const Type& type);
  std::string member(const Field& field);

  // Records hold each other: a name is taken before its declaration is made.
  struct Declaration {
    const void* table;  // tells types of the same name apart
    std::string text;
  };
  std::map<std::string, Declaration, std::less<>> declarations_;
  std::vector<std::string> ambiguous_;
  std::set<std::string> names_;
  size_t depth_ = 0;
  bool sent_by_pages_ = false;
};

std::string Records::name(const Type& type) {
  switch (type.kind) {
    case Kind::kBool:
      return "boolean";
    case Kind::kUnsigned:
    case Kind::kSigned:
    case Kind::kInt128:
    case Kind::kFloat:
    case Kind::kDouble:
      return "number";
    case Kind::kString:
    case Kind::kPath:
    case Kind::kUuid:
    case Kind::kTime:
      return "string";
    case Kind::kValue:
      return "unknown";
    case Kind::kOptional:
      return name(type.element()) + " | null";
    case Kind::kList:
      return fmt::format("Array<{}>", name(type.element()));
    case Kind::kArray: {
      const Type& element = type.element();
      return fmt::format("[{}]", join(std::vector(type.size / element.size, name(element)), ", "));
    }
    case Kind::kMap:
      return fmt::format("Record<string, {}>", name(type.element()));
    case Kind::kEnum:
    case Kind::kRecord:
    case Kind::kTagged:
      return declared(type);
  }
  return "never";
}

std::string Records::declared(const Type& type) {
  const void* table = type.kind == Kind::kEnum     ? static_cast<const void*>(type.names.data())
                      : type.kind == Kind::kRecord ? static_cast<const void*>(type.record)
                                                   : type.tagged;
  const std::string name(type.name);
  if (depth_ == 0) names_.insert(name);
  const auto [known, is_new] = declarations_.try_emplace(name, Declaration{table, ""});
  if (is_new) {
    ++depth_;
    known->second.text = declaration(type);
    --depth_;
  } else if (known->second.table != table) {
    ambiguous_.push_back(name);
  }
  return name;
}

std::string Records::declaration(const Type& type) {
  if (type.kind == Kind::kEnum)
    return fmt::format("export type {} = '{}';\n", type.name, join(type.names, "' | '"));
  std::string text;
  if (type.kind == Kind::kRecord) {
    text = fmt::format("export interface {} {{\n", type.name);
    for (const Field& field : type.record->fields) text += member(field);
    return text + "}\n";
  }
  text = fmt::format("export type {} =", type.name);
  for (size_t i = 0; i < type.tagged->names.size(); ++i)
    text += fmt::format("\n  | ({{ {}: '{}' }} & {})", type.tagged->key.name, type.tagged->names[i],
                        name(type.tagged->alternative(i)));
  return text + ";\n";
}

std::string Records::member(const Field& field) {
  const Type& type = type_for_pages(field);
  const bool may_be_null = field.null_allowed || field.presence == Presence::kNullable;
  const bool is_certain = field.presence == Presence::kRequired ||
                          (!sent_by_pages_ && (field.presence == Presence::kDefaulted ||
                                               field.presence == Presence::kNullable));
  const std::string key =
      field.key.contains('-') ? fmt::format("'{}'", field.key) : std::string(field.key);
  return fmt::format("  {}{}: {}{};\n", key, is_certain && !field.read_only ? "" : "?",
                     name(type.kind == Kind::kOptional ? type.element() : type),
                     may_be_null ? " | null" : "");
}

Result<std::string> Records::text() const {
  if (!ambiguous_.empty())
    return fail("Pages would see different records as " + join(ambiguous_, ", "));
  std::string text(kHead);
  for (const auto& [name, declaration] : declarations_) text += "\n" + declaration.text;
  return text;
}

std::string type_of(Records& records, const Content& content) {
  switch (content.kind) {
    case Content::Kind::kNothing:
      return "null";
    case Content::Kind::kBytes:
      return "ArrayBuffer";
    case Content::Kind::kJson:
      return records.name(content.type());
  }
  return "never";
}

std::string function(const Command& command, const std::string& arguments,
                     const std::string& reply) {
  std::string parameters =
      command.arguments.kind == Content::Kind::kNothing ? "" : fmt::format("args: {}", arguments);
  if (command.takes_body) parameters += ", body: BufferSource";
  std::string call;
  if (!command.is_raw()) {
    call = fmt::format("call('{}'{})", command.name, parameters.empty() ? "" : ", args");
  } else {
    call = fmt::format("call_raw('{}', headers(args){})", command.name,
                       command.takes_body ? ", body" : "");
    if (command.reply.kind != Content::Kind::kBytes) call += fmt::format(".then(json<{}>)", reply);
  }
  return fmt::format("\nexport function {}({}): Promise<{}> {{\n  return {};\n}}\n", command.name,
                     parameters, reply, call);
}

constexpr std::string_view kRawCalls = R"(
// Arguments beside bytes: { previewToken } is the header x-kestrano-preview-token.
function headers(args: object): Record<string, string> {
  const given = Object.entries(args).filter(([, value]) => value != null);
  const name = (key: string) => key.replace(/[A-Z]/g, '-$&').toLowerCase();
  return Object.fromEntries(given.map(([key, value]) => [`x-kestrano-${name(key)}`, `${value}`]));
}

function json<Reply>(reply: ArrayBuffer): Reply {
  return JSON.parse(new TextDecoder().decode(reply));
}
)";

constexpr std::string_view kListen = R"(
// Calls `heard` with each such event until the returned function is called.
export function listen<Name extends keyof Events>(
  name: Name,
  heard: (payload: Events[Name]) => void,
): () => void {
  const listener = (event: Event) => heard((event as CustomEvent<Events[Name]>).detail);
  addEventListener(name, listener);
  return () => removeEventListener(name, listener);
}
)";

}  // namespace

Result<Typescript> describe_for_pages(std::span<const Command> commands,
                                      std::span<const commands::EventDescription> events) {
  Records records;
  records.add(json::type_of<FailureName>());  // by which pages recognise refusals
  std::string payloads;
  for (const auto& event : events)
    payloads += fmt::format("  '{}': {};\n", event.name, records.name(event.payload()));
  std::vector<std::string> replies;
  for (const Command& command : commands) replies.push_back(type_of(records, command.reply));
  records.continue_with_arguments();
  std::string functions;
  for (size_t i = 0; i < commands.size(); ++i)
    functions += function(commands[i], type_of(records, commands[i].arguments), replies[i]);

  const bool any_raw = std::ranges::any_of(commands, &Command::is_raw);
  std::string text(kHead);
  text += fmt::format("import {{ call{} }} from './call';\n", any_raw ? ", call_raw" : "");
  text +=
      fmt::format("import type {{\n  {},\n}} from './records';\n", join(records.names(), ",\n  "));
  text += fmt::format("\nexport const photo_extensions = ['{}'];\n",
                      join(media::kPhotoExtensions, "', '"));
  text += fmt::format("export const video_extensions = ['{}'];\n",
                      join(media::kVideoExtensions, "', '"));
  text += fmt::format("\nexport interface Events {{\n{}}}\n", payloads);
  text += kListen;
  if (any_raw) text += kRawCalls;
  return Typescript{TRY(records.text()), text + functions};
}

}  // namespace torvane::page_types
