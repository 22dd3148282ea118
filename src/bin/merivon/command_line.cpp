#include "bin/merivon/command_line.h"

#include <CLI/CLI.hpp>
#include <cstdlib>
#include <iostream>

#include "base/numbers.h"
#include "base/text.h"
#include "base/version.h"
#include "bin/merivon/reader.h"

namespace torvane::merivon {
namespace {

// The option parser's words are texts; read() gives them types as they come in. False when a text
// is no such value.
template <class T>
bool take(const std::optional<T>& read, T& value) {
  if (read) value = *read;
  return read.has_value();
}
bool read(const std::string& text, Path& value) {
  value = text;
  return !text.empty();
}
bool read(const std::string& text, std::string& value) {
  value = text;
  return true;
}
bool read(const std::string& text, bool& value) {
  value = text == "true";
  return true;
}
bool read(const std::string& text, double& value) {
  return take(parse_number<double>(text), value);
}
bool read(const std::string& text, Uuid& value) { return take(Uuid::parse(text), value); }
template <class E>
requires std::is_enum_v<E>
bool read(const std::string& text, E& value) { return take(value_of<E>(text), value); }
template <class T>
bool read(const std::string& text, std::optional<T>& value) {
  return read(text, value.emplace());
}

template <class T>
void read_or_refuse(const std::string& name, const std::string& text, T& value) {
  if (!read(text, value)) throw CLI::ValidationError(name, "invalid value '" + text + "'");
}

template <class T>
CLI::Option* add(CLI::App& app, const std::string& name, T& value, const std::string& help = "") {
  CLI::Option* option = app.add_option_function<std::string>(
      name, [&value, name](const std::string& text) { read_or_refuse(name, text, value); }, help);
  if (!name.starts_with('-')) return option->type_name("");
  std::string kind = name.substr(2);
  std::ranges::transform(kind, kind.begin(), [](char c) {
    return c == '-' ? '_' : static_cast<char>(std::toupper(c));
  });
  return option->type_name(kind);
}

void add_flag(CLI::App& app, const std::string& name, bool& value, const std::string& help = "") {
  app.add_flag(name, value, help)
      ->multi_option_policy(CLI::MultiOptionPolicy::Throw)
      ->disable_flag_override();
}

CLI::Option* one_of(CLI::Option* option, std::span<const std::string_view> names) {
  return option->check(CLI::IsMember(std::vector<std::string>(names.begin(), names.end())));
}

template <class T>
CLI::Option* add_choice(CLI::App& app, const std::string& name, T& value) {
  if constexpr (std::is_enum_v<T>) {
    return one_of(add(app, name, value), enum_names(T{}))->default_str(std::string(name_of(value)));
  } else {
    return one_of(add(app, name, value), enum_names(typename T::value_type{}));
  }
}

void add_policy(CLI::App& app, PolicyArgs& policy) {
  constexpr std::string_view kBooleans[] = {"true", "false"};
  one_of(add(app, "--auto-retry", policy.auto_retry), kBooleans)->default_str("true");
  CLI::Option* ratio = add(app, "--frame-sampling-ratio", policy.frame_sampling_ratio,
                           "Fraction of source frames for the first extraction (0.001..=1)");
  add(app, "--frame-sampling-fps", policy.frame_sampling_fps,
      "Shared video target FPS. Mutually exclusive with the legacy ratio")
      ->excludes(ratio);
}

void add_generate(CLI::App& app, Generate& generate) {
  add_policy(app, generate.policy);
  CLI::Option* input = app.add_option_function<std::vector<std::string>>(
                              "INPUT",
                              [&generate](const std::vector<std::string>& paths) {
                                for (const std::string& path : paths)
                                  read_or_refuse("INPUT", path, generate.input.emplace_back());
                              })
                           ->type_name("");
  CLI::Option* manifest =
      add(app, "--input-manifest", generate.input_manifest,
          "Ordered shared input JSON, including per-set projections and confirmed answers")
          ->excludes(input);
  CLI::Option* model = add(app, "--colmap-model", generate.colmap_model,
                           "Temporarily unavailable: direct COLMAP imports are disabled")
                           ->excludes(input)
                           ->excludes(manifest);
  CLI::Option* images = add(app, "--images", generate.images)->needs(model);
  model->needs(images);
  add(app, "--database", generate.database)->needs(model);
  add_choice(app, "--image-order", generate.image_order);
  add_flag(app, "--accept-small-image-warning", generate.accept_small_image_warning);
  add(app, "--source-project", generate.base_project);
  add_choice(app, "--model-condition", generate.model_condition);
  add_choice(app, "--camera-relation", generate.camera_relation);
  add_flag(app, "--inspect", generate.inspect,
           "Print metadata/plans only; no task or generation process is created");
  add(app, "--projects-root", generate.projects_root,
      "Override the remembered projects root (useful for diagnostics)");
  add(app, "--gpu", generate.gpu,
      "Select a concrete Brush-compatible GPU by the opaque device ID reported by `generate "
      "--inspect`");
  add_choice(app, "--quality", generate.quality);
  add_choice(app, "--video-projection", generate.video_projection);
}

// Last one first, as the parser wants them. It would take a folder named "[a,b]" for a list of two
// paths, but not the same folder as "./[a,b]".
std::vector<std::string> parser_input(int count, const char* const* arguments) {
  std::vector<std::string> texts(arguments + 1, arguments + count);
  // After "--" nothing is an option. The parser itself would add no path there to a list that has
  // one already.
  if (const auto mark = std::ranges::find(texts, "--"); mark != texts.end()) {
    for (auto path = mark + 1; path != texts.end(); ++path)
      if (path->starts_with('-')) path->insert(0, "./");
    texts.erase(mark);
  }
  for (std::string& text : texts)
    if (text.starts_with('[') && text.ends_with(']')) text.insert(0, "./");
  std::ranges::reverse(texts);
  return texts;
}

[[noreturn]] void show_help_and_exit(CLI::App& app, const std::string& topic) {
  const CLI::App* subject = topic.empty() ? &app : app.get_subcommand(topic);
  std::cout << app.get_formatter()->make_help(subject,
                                              topic.empty() ? "merivon" : "merivon " + topic,
                                              CLI::AppFormatMode::Normal)
            << std::flush;
  std::exit(std::cout ? EXIT_SUCCESS : EXIT_FAILURE);
}

// The parser's own words, except where they are no sentence.
std::string what_is_wrong(const CLI::App& app, const CLI::Error& error) {
  // It names what it doesn't know backwards, and not at all when that is the subcommand.
  if (const std::vector<std::string> unknown = app.remaining(true); !unknown.empty())
    return "Not understood: " + join(unknown, " ");
  const std::string text = error.what();
  // What somebody has typed stays out of it: it could be taken for a word to translate.
  constexpr std::string_view kNotIn = " not in ";
  if (const size_t choices = text.find(kNotIn); choices != text.npos)
    return text.substr(0, text.find(':')) + " takes one of " + text.substr(choices + kNotIn.size());
  if (error.get_name() == "OptionNotFound") return "There is no such command";
  if (const size_t end = text.find(" was given a disallowed flag override"); end != text.npos)
    return "--" + text.substr(0, end) + " takes no value";
  if (error.get_name() != "ArgumentMismatch") return text;
  const std::string option = text.substr(0, text.find(':'));
  return option + (text.ends_with("missing") ? " needs a value" : " can be given only once");
}

}  // namespace

Cli parse_command_line(int count, const char* const* arguments) {
  Cli cli;
  Probe probe;
  Plan plan;
  Extract extract;
  Generate generate;

  CLI::App app("Torvane local pipeline CLI", "merivon");
  app.require_subcommand(1);
  app.set_version_flag("-V,--version", fmt::format("merivon {}", kVersion));
  CLI::App* health = app.add_subcommand("health", "Validate FFmpeg, FFprobe, CPU COLMAP and Brush");
  CLI::App* probing =
      app.add_subcommand("probe", "Read video metadata or image-sequence information");
  add(*probing, "INPUT", probe.input)->required();
  CLI::App* planning =
      app.add_subcommand("plan", "Show the video frame plan or image-sequence plan");
  add_policy(*planning, plan.policy);
  add(*planning, "INPUT", plan.input)->required();
  add_choice(*planning, "--quality", plan.quality);
  CLI::App* extracting = app.add_subcommand(
      "extract", "Prepare video frames or an image sequence and optional COLMAP masks");
  add_policy(*extracting, extract.policy);
  add(*extracting, "INPUT", extract.input)->required();
  add(*extracting, "OUTPUT", extract.output)->required();
  add_choice(*extracting, "--quality", extract.quality);
  CLI::App* generating = app.add_subcommand(
      "generate", "Run the end-to-end pipeline after all fixed engine CLIs are verified");
  add_generate(*generating, generate);
  for (CLI::App* takes_engines : {&app, health, probing, planning, extracting, generating}) {
    add(*takes_engines, "--engine-dir", cli.engine_dir,
        "Override the bundled engine directory (also supports KESTRANO_ENGINE_DIR)");
  }
  std::string help_topic;
  CLI::App* help =
      app.add_subcommand("help", "Print this message or the help of the given subcommand");
  help->add_option("COMMAND", help_topic);

  if (count <= 1) {
    std::cerr << app.help();
    std::exit(2);
  }
  try {
    app.parse(parser_input(count, arguments));
    if (help->parsed()) show_help_and_exit(app, help_topic);
  } catch (const CLI::Success& asked_for_help) {
    const int status = app.exit(asked_for_help);
    std::exit(std::cout.flush() ? status : EXIT_FAILURE);
  } catch (const CLI::Error& error) {
    std::cerr << for_reader(what_is_wrong(app, error) + "\nRun with --help for more information.")
              << '\n';
    std::exit(2);
  }

  if (health->parsed()) cli.command = Health();
  if (probing->parsed()) cli.command = std::move(probe);
  if (planning->parsed()) cli.command = std::move(plan);
  if (extracting->parsed()) cli.command = std::move(extract);
  if (generating->parsed()) cli.command = std::move(generate);
  return cli;
}

Result<presets::GenerationPolicy> policy_from_args(const PolicyArgs& args) {
  const presets::GenerationPolicy policy{.auto_retry_enabled = args.auto_retry,
                                         .frame_sampling_ratio = args.frame_sampling_ratio,
                                         .frame_sampling_fps = args.frame_sampling_fps};
  if (const auto valid = validate_generation_policy(policy); !valid)
    return fail(valid.error().with_advice(
        "--frame-sampling-ratio takes 0.001 to 1, --frame-sampling-fps 0.1 or more."));
  return policy;
}

}  // namespace torvane::merivon
