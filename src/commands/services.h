// What the commands work with. The desktop program makes it once; a test fills in what it needs.
// Whatever is here guards itself: commands come from many threads.
#pragma once

#include "commands/desktop/asset_scope.h"
#include "commands/desktop/desktop.h"
#include "commands/editor/editor_browser.h"
#include "commands/events.h"
#include "commands/models/open_models.h"
#include "commands/phone/phone_events.h"
#include "engines/engine_paths.h"
#include "imports/gaussian_imports.h"
#include "mcp/agent_server.h"
#include "mcp/exports/model_exports.h"
#include "phone_link/controller.h"
#include "reports/failure_registry.h"
#include "statistics/statistics_service.h"
#include "tasks/task_service.h"
#include "updates/update_service.h"

namespace torvane::commands {

struct Services;
mcp::DesktopExports exports_for_agents(Services& services);  // agents/export_page.h

struct Services {
  tasks::TaskService& tasks;
  EventSender events;
  Desktop desktop;
  engines::EnginePaths engines = {};
  CancelToken closing = {};  // ends what commands wait for when the program ends
  AssetScope assets = {};
  // A file that the program carries, by its name in the pages' folder.
  std::function<std::optional<std::string>(const std::string&)> web_asset = [](const std::string&) {
    return std::nullopt;
  };
  // These three have addresses; without them they do nothing.
  reports::FailureRegistry reports{""};
  statistics::StatisticsService statistics{{}};
  updates::UpdateService updates{{}};
  OpenModels models = {};
  imports::GaussianImports imports{[this]() -> ServiceResult<std::shared_ptr<const void>> {
    auto hold = tasks.hold_generations(imports::kImportFirst);
    if (!hold && hold.error().code == "TASK_BUSY")
      return fail("TASK_BUSY", "已有生成任务正在运行，请等待完成后再导入");
    return hold;
  }};
  EditorBrowser editor = {};
  phone_link::PhoneLinkController phone_link{
      {.captured =
           [this](const phone_link::CaptureView& capture) { events.send(kPhoneCapture, capture); },
       .cutout =
           [this](const phone_link::CutoutProgress& progress) {
             events.send(kPhoneCutout, progress);
           }}};
  mcp::ModelExports agent_exports{exports_for_agents(*this)};
  mcp::AgentServer agents{tasks, agent_exports, engines};
};

}  // namespace torvane::commands
