#include "app/program.h"

#include <glib-unix.h>

#include <csignal>
#include <thread>

#include "app/assets.h"
#include "app/damaged_documents.h"
#include "app/desktop.h"
#include "app/main_loop.h"
#include "app/window.h"
#include "app/wording.h"
#include "base/log.h"
#include "commands/models/leftovers.h"
#include "commands/models/preview.h"
#include "commands/tasks/pipeline.h"
#include "commands/tasks/task_update.h"
#include "platform/descriptor.h"
#include "platform/first_instance.h"
#include "presets/current_config.h"
#include "project/app_settings.h"
#include "project/folders.h"
#include "statistics/run_statistics.h"
#include "tasks/generation_work.h"
#include "wording/failure.h"

namespace torvane::app {
namespace {

constexpr std::string_view kNoDisplay =
    "没有可用的显示器，无法打开窗口。请使用控制台程序：merivon --help";

// For whoever wants to see what would be sent.
bool shows_statistics() {
  const char* value = std::getenv("KESTRANO_TELEMETRY_DEBUG");
  return value && std::string_view(value) == "1";
}

struct Program {
  Program(tasks::TaskServiceSetup setup, const engines::EnginePaths& engines, const Path& folder,
          const project::ServiceAddresses& addresses);

  void set_up();
  std::optional<std::string_view> cost_of_closing();
  void stop_generation();

  tasks::TaskService tasks;
  const std::shared_ptr<commands::Services> services;
  Window window;
  const tasks::TaskNews::Following following;
};

Program::Program(tasks::TaskServiceSetup setup, const engines::EnginePaths& engines,
                 const Path& folder, const project::ServiceAddresses& addresses)
    : tasks([&] {
        // What hears of the runs is made below, and long before the first one.
        setup.observers = {
            [this](const tasks::TaskRecord& task) { return services->reports.observe(task); },
            [this](const tasks::TaskRecord& task) {
              return statistics::observe_run(services->statistics, task);
            }};
        return std::move(setup);
      }()),
      services(new commands::Services{
          .tasks = tasks,
          .events = commands::EventSender([this](std::string_view event, std::string payload) {
            on_main_loop([this, event = std::string(event), payload = std::move(payload)] {
              window.send(event, payload);
            });
          }),
          .desktop = gtk_desktop([this] { return window.widget(); }),
          .engines = engines,
          .web_asset = [](const std::string& name) { return web_asset_text(name); },
          .reports = reports::FailureRegistry(addresses.statistics_and_reports),
          .statistics =
              statistics::StatisticsService({.folder = project::app_data_dir().value_or(""),
                                             .address = addresses.statistics_and_reports,
                                             .shows_events = shows_statistics()}),
          .updates = updates::UpdateService({.address = addresses.updates,
                                             .cloud_drive = addresses.cloud_drive,
                                             .cache_file = folder / "update-notice.json"})}),
      window({.services = services,
              .data_folder = folder,
              .cost = [this] { return cost_of_closing(); },
              .closed = gtk_main_quit}),
      following(tasks.follow([this](const tasks::TaskUpdate& update) {
        services->events.send(commands::kTaskUpdate, commands::task_events_page(update));
      })) {}

// The page is loaded meanwhile, and what it asks for waits where it must.
void Program::set_up() {
  std::thread([this] {
    commands::remove_unfinished_models();
    for (const std::string& sentence : unlisted_projects())
      on_main_loop([this, sentence] { window.tell(sentence); });
    services->agents.start();
    if (const auto known = tasks.find_active(); !known)
      log::error("torvane_lib", "Task registry initialization failed code={}", known.error().code);
    if (const auto adopted = tasks.adopt_projects(); !adopted)
      log::warning("torvane_lib", "Some legacy projects could not be imported code={}",
                   adopted.error().code);
  }).detach();
}

std::optional<std::string_view> Program::cost_of_closing() {
  if (!tasks.is_running()) return std::nullopt;
  const auto task = tasks.find_active();
  if (task && *task && (*task)->stage == PipelineStage::kTrainingSplats)
    return "关闭会停止生成。之后可以继续，训练要从头开始。之前的步骤会保留。";
  return "关闭会停止生成。已完成的步骤会保留，之后可以继续。";
}

// Its engines end with it, and its task says so.
void Program::stop_generation() {
  if (!tasks.is_running()) return;
  (void)commands::cancel_pipeline(*services);
  tasks.wait_until_idle();
}

gboolean quit(gpointer) {
  gtk_main_quit();
  return G_SOURCE_CONTINUE;
}

Result<> run() {
  const Path folder = project::app_data_dir().value_or(".");
  // Never destroyed, like the program below: whoever is started next waits until all is free.
  const auto& become = *new auto(platform::FirstInstance::become(folder));
  if (!become) return fail(become.error().about(folder));
  const auto& first = *become;
  if (!first) return {};

  if (!settle_damaged_documents(folder)) return {};

  const engines::EnginePaths engines = engines::resolve_engine_dir();
  auto setup = TRY(tasks::generation_setup(folder, engines));
  setup.shows_other_programs = true;
  // Never destroyed: a command that hangs on an engine still uses it.
  const auto settings = project::load_app_settings();
  const auto addresses = settings ? settings->addresses : std::nullopt;
  auto& program = *new Program(std::move(setup), engines, folder,
                               addresses.value_or(project::ServiceAddresses()));
  program.set_up();
  const std::function<void()> show = [&] {
    if (first->take_requests()) program.window.raise();
  };
  g_unix_fd_add(
      first->descriptor(), G_IO_IN,
      [](int, GIOCondition, gpointer show) -> gboolean {
        (*static_cast<const std::function<void()>*>(show))();
        return G_SOURCE_CONTINUE;
      },
      const_cast<std::function<void()>*>(&show));
  for (const int signal : {SIGINT, SIGTERM, SIGHUP}) g_unix_signal_add(signal, quit, nullptr);
  gtk_main();
  program.window.keep_size();
  program.services->agents.stop();  // or they begin a generation when the last one has ended
  program.services->agent_exports.retire_page();
  commands::close_models(*program.services);
  program.services->imports.cancel_running();
  program.stop_generation();
  return {};
}

int report(const std::string& failure) {
  std::fprintf(stderr, "%s\n", failure.c_str());
  return EXIT_FAILURE;
}

// Who starts the program from a menu sees no terminal.
int report_in_window(const Error& failure) {
  const int status = report("failed to run Torvane: " + failure.text());
  const wording::Failure told = wording::explain(failure, wording::system_language());
  GtkWidget* window = gtk_message_dialog_new(nullptr, GTK_DIALOG_MODAL, GTK_MESSAGE_ERROR,
                                             GTK_BUTTONS_CLOSE, "%s", told.sentence.c_str());
  gtk_message_dialog_format_secondary_text(GTK_MESSAGE_DIALOG(window), "%s",
                                           told.next_step.c_str());
  gtk_window_set_title(GTK_WINDOW(window), "Torvane");
  gtk_dialog_run(GTK_DIALOG(window));
  return status;
}

}  // namespace

int run_desktop_program(int count, char** arguments) {
  platform::keep_standard_streams();
  std::signal(SIGPIPE, SIG_IGN);
  const char* filter = std::getenv("MERIVON_LOG");
  log::set_filter(filter ? filter : "");
  if (const auto configured = presets::initialize_pipeline_config(); !configured)
    return report(configured.error().detail());
  // Names the window for the desktop, which finds its icon by that.
  g_set_prgname("app.torvane.desktop");
  g_set_application_name("Torvane");  // dialogs without a title of their own
  if (!gtk_init_check(&count, &arguments)) return report(in_words(kNoDisplay));
  const Result<> result = run();
  const int status = result ? EXIT_SUCCESS : report_in_window(result.error());
  std::fflush(nullptr);
  std::_Exit(status);  // threads of commands may still work, and nothing waits for them
}

}  // namespace torvane::app
