// The console program: one command, its result on standard output, everything else on standard
// error. Exit status 0: done; 1: the command failed; 2: it was called wrongly.
#include <cerrno>
#include <csignal>
#include <cstdio>
#include <cstdlib>

#include "base/log.h"
#include "bin/merivon/command_line.h"
#include "bin/merivon/commands.h"
#include "bin/merivon/reader.h"
#include "platform/descriptor.h"
#include "platform/interrupt.h"
#include "presets/current_config.h"

namespace {

torvane::Result<> run(const torvane::merivon::Cli& cli, const torvane::CancelToken& interrupted) {
  const auto output = TRY(torvane::merivon::run_console_command(cli, interrupted));
  const bool written = std::puts(output.document.c_str()) != EOF && std::fflush(stdout) == 0;
  const int error = errno;
  if (!output.remark.empty())
    std::fprintf(stderr, "%s\n", torvane::merivon::for_reader(output.remark).c_str());
  if (written) return {};
  if (error == EPIPE) {  // "merivon ... | head" has seen enough
    std::signal(SIGPIPE, SIG_DFL);
    std::raise(SIGPIPE);
  }
  return torvane::fail(torvane::Error::io(error));  // on a full disk, for one
}

int report(const std::string& failure) {
  std::fprintf(stderr, "%s\n", failure.c_str());
  return EXIT_FAILURE;
}

}  // namespace

int main(int count, char** arguments) {
  using namespace torvane;
  platform::keep_standard_streams();
  // Work of hours doesn't end because nobody reads the progress any more.
  std::signal(SIGPIPE, SIG_IGN);
  const CancelToken interrupted;
  platform::cancel_on_interrupt(interrupted);
  const char* filter = std::getenv("MERIVON_LOG");
  log::set_filter(filter ? filter : "");
  log::show_modules(false);

  const merivon::Cli cli = merivon::parse_command_line(count, arguments);
  // The user's own configuration file is broken: its text says where.
  if (const auto configured = presets::initialize_pipeline_config(); !configured)
    return report(configured.error().detail());
  const Result<> result = run(cli, interrupted);
  const int status = result ? EXIT_SUCCESS : report(merivon::for_reader(result.error()));
  platform::end_if_interrupted();
  return status;
}
