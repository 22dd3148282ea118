#include "commands/commands.h"

#include "base/log.h"
#include "commands/agents/agent_settings.h"
#include "commands/agents/export_page.h"
#include "commands/desktop/files_dropped.h"
#include "commands/desktop/paths.h"
#include "commands/editor/editor_browser.h"
#include "commands/exports/model_file.h"
#include "commands/exports/ply_copies.h"
#include "commands/exports/video.h"
#include "commands/exports/web_page.h"
#include "commands/failures/explain.h"
#include "commands/failures/report.h"
#include "commands/imports/gaussian_import.h"
#include "commands/inputs/captures.h"
#include "commands/inputs/picked_paths.h"
#include "commands/inputs/plan.h"
#include "commands/inputs/reshoot.h"
#include "commands/inputs/start.h"
#include "commands/inputs/start_reshoot.h"
#include "commands/models/edits.h"
#include "commands/models/preview.h"
#include "commands/phone/phone_events.h"
#include "commands/phone/phone_link.h"
#include "commands/program/program.h"
#include "commands/projects/delete_project.h"
#include "commands/projects/detail.h"
#include "commands/projects/estimate_runtime.h"
#include "commands/projects/open_location.h"
#include "commands/projects/overview.h"
#include "commands/projects/runtime_status.h"
#include "commands/settings/engine_health.h"
#include "commands/settings/graphics_cards.h"
#include "commands/settings/preferences.h"
#include "commands/tasks/create_gui_task.h"
#include "commands/tasks/pipeline.h"
#include "commands/tasks/run_tasks.h"
#include "commands/tasks/shared_tasks.h"
#include "commands/tasks/task_logs.h"
#include "commands/tasks/task_update.h"
#include "commands/texts/translate.h"

namespace torvane::commands {
namespace {

#define COMMAND(function) command<function>(#function)

const Command kCommands[] = {
    // agents/
    COMMAND(get_mcp_settings),
    COMMAND(mcp_export_executor_ready),
    COMMAND(mcp_export_executor_stopped),
    COMMAND(set_mcp_settings),
    COMMAND(update_mcp_model_export),
    // desktop/
    COMMAND(choose_paths),
    COMMAND(reveal_file),
    // editor/
    COMMAND(open_editor_in_browser),
    // exports/
    COMMAND(begin_gaussian_html_export),
    COMMAND(begin_gaussian_model_export),
    COMMAND(begin_gaussian_video_export),
    COMMAND(cancel_gaussian_html_export),
    COMMAND(cancel_gaussian_model_export),
    COMMAND(cancel_gaussian_video_export),
    COMMAND(commit_gaussian_html_export),
    COMMAND(commit_gaussian_video_export),
    COMMAND(complete_gaussian_model_export),
    COMMAND(export_ply),
    COMMAND(export_transformed_gaussian),
    COMMAND(prepare_editor_model),
    COMMAND(prepare_gaussian_model_export),
    COMMAND(read_gaussian_model_export_chunk),
    COMMAND(start_gaussian_model_encoding),
    COMMAND(write_gaussian_model_export_chunk),
    // failures/
    COMMAND(explain_failure),
    COMMAND(offers_error_report),
    COMMAND(prepare_error_report),
    COMMAND(send_error_report),
    // imports/
    COMMAND(begin_gaussian_import),
    COMMAND(cancel_gaussian_import),
    COMMAND(complete_gaussian_import),
    COMMAND(probe_gaussian_import),
    COMMAND(read_gaussian_import_chunk),
    COMMAND(relink_imported_project),
    COMMAND(restore_imported_model),
    COMMAND(select_gaussian_import_source),
    COMMAND(write_gaussian_import_chunk),
    // inputs/
    COMMAND(analyze_input),
    COMMAND(classify_dropped_input),
    COMMAND(classify_generation_paths),
    COMMAND(classify_material_paths),
    COMMAND(detect_image_gps),
    COMMAND(detect_material_gps),
    COMMAND(estimate_material_inputs),
    COMMAND(inspect_material_inputs),
    COMMAND(inspect_reshoot_source),
    COMMAND(probe_and_plan),
    COMMAND(probe_reshoot_input),
    COMMAND(start_gui_inputs),
    COMMAND(start_gui_reshoot),
    COMMAND(start_incremental_reshoot_pipeline),
    // models/
    COMMAND(apply_gaussian_cleanup),
    COMMAND(begin_gaussian_edit_save),
    COMMAND(commit_gaussian_edit_save),
    COMMAND(is_model_as_published),
    COMMAND(prepare_gaussian_preview),
    COMMAND(read_gaussian_preview_chunk),
    COMMAND(release_gaussian_preview),
    COMMAND(reset_gaussian_edits),
    COMMAND(save_gaussian_transform),
    // phone/
    COMMAND(phone_link_cutout),
    COMMAND(phone_link_cutout_cancel),
    COMMAND(phone_link_new_code),
    COMMAND(phone_link_remove_device),
    COMMAND(phone_link_start),
    COMMAND(phone_link_status),
    COMMAND(phone_link_stop),
    // program/
    COMMAND(check_app_update),
    COMMAND(get_program_info),
    COMMAND(initialize_telemetry),
    COMMAND(set_telemetry_consent),
    // projects/
    COMMAND(delete_project),
    COMMAND(estimate_project_runtime),
    COMMAND(get_app_runtime_status),
    COMMAND(get_project_overview),
    COMMAND(get_project_task_detail),
    COMMAND(open_project_location),
    // settings/
    COMMAND(check_colmap_acceleration),
    COMMAND(check_engines),
    COMMAND(get_gpu_settings),
    COMMAND(set_gpu_settings),
    COMMAND(set_planner_enabled),
    COMMAND(set_projects_root),
    // tasks/
    COMMAND(cancel_pipeline),
    COMMAND(cancel_shared_task),
    COMMAND(create_gui_task),
    COMMAND(delete_shared_task),
    COMMAND(get_shared_task),
    COMMAND(get_shared_tasks),
    COMMAND(read_shared_task_logs),
    COMMAND(resume_gui_task),
    COMMAND(resume_pipeline),
    COMMAND(start_gui_task),
    COMMAND(start_pipeline),
    // texts/
    COMMAND(translate_texts),
};

const EventDescription kEvents[] = {
    kEditExportProgress,  kFilesDragged,    kFilesDropped, kHtmlExportProgress, kModelExportControl,
    kModelExportProgress, kModelExportWork, kPhoneCapture, kPhoneCutout,        kTaskUpdate,
};

}  // namespace

std::span<const Command> all_commands() { return kCommands; }
std::span<const EventDescription> all_events() { return kEvents; }

Answer answer_call(Services& services, const Call& call) {
  const auto command = std::ranges::find(kCommands, call.name, &Command::name);
  if (command == std::end(kCommands))
    return refuse({fmt::format("Command {} not found", call.name)});
  try {
    return command->run(*command, services, call);
  } catch (const std::exception& exception) {  // no memory, for one
    log::error("commands", "{}: {}", call.name, exception.what());
    return refuse(refusal(Error::message(exception.what())));
  }
}

}  // namespace torvane::commands
