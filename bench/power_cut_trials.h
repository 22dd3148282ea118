// What power_cut.cpp tries: what users do, and how to see afterwards whether it is still there.
#pragma once

#include "commands/exports/model_file.h"
#include "commands/exports/ply_copies.h"
#include "commands/models/edits.h"
#include "commands/models/preview.h"
#include "commands/models/test_project.h"
#include "phone_link/test_phone.h"
#include "pipeline/publication/publication_check.h"
#include "pipeline/publication/publish_output.h"
#include "project/app_settings.h"
#include "project/project_model.h"
#include "reconstruction/splats/deletion_bitmap.h"
#include "reconstruction/splats/splat_file.h"

namespace torvane {
namespace {

using namespace commands;

// Caught where it is known whether the power was cut already.
[[noreturn]] void give_up(const std::string& reason) { throw std::runtime_error(reason); }
template <class T, class E>
T must(std::expected<T, E> result) {
  if (!result) give_up(result.error().text());
  if constexpr (!std::is_void_v<T>) return *std::move(result);
}

// What is done before and after a cut. Each runs in a process of its own, with the disk's folder.
struct Trial {
  const char* name;
  // Calls `begin` when all that was there before is safe. Whoever used the program has been told
  // what this returns.
  std::string (*work)(const Path& disk, const std::function<void()>& begin);
  // What is wrong, or nothing. Where nobody had been told anything, `told` is empty.
  std::string (*find_fault)(const Path& disk, const std::string& told);
  bool disk_has_links = true;
};

// The desktop program without its window.
struct Program {
  explicit Program(const Path& disk)
      : tasks({.folder = disk / "data/Merivon",
               .generation_lock = disk / "data/Merivon/generation.lock"}) {}
  tasks::TaskService tasks;
  Services services{tasks};
};

Uuid only_project() {
  const auto projects = must(project::load_project_index());
  return projects.empty() ? Uuid() : projects[0].id;
}
std::string fault_of_model(const Uuid& id) {
  const auto model = project::resolve_preview_model(id);
  if (!model) return model.error().text();
  const auto splats = reconstruction::SplatFile::open(model->model);
  return splats ? "" : splats.error().text();
}

// --- settings, edits, exports ---

std::string change_settings(const Path& disk, const std::function<void()>& begin) {
  const auto set_root = [&](const char* name) {
    must(project::update_app_settings([&](project::AppSettings& settings) {
      settings.projects_root = disk / name;
      return true;
    }));
  };
  set_root("old");
  begin();
  set_root("new");
  return "new";
}
std::string fault_of_settings(const Path& disk, const std::string& told) {
  const auto settings = project::load_app_settings();
  if (!settings) return settings.error().text();
  const Path root = settings->projects_root;
  return root == disk / "new" || (told.empty() && root == disk / "old") ? "" : "the old settings";
}

std::string edit_model(const Path& disk, const std::function<void()>& begin) {
  Program program(disk);
  const std::string id = add_finished_project(disk, "garden").id.text();
  must(prepare_gaussian_preview(program.services, {id}));
  begin();
  const auto begun = must(begin_gaussian_edit_save(program.services, {id, {}}));
  must(commit_gaussian_edit_save(program.services, {begun.edit_id}, std::string("\5\0", 2)));
  return "saved";
}
std::string fault_of_edits(const Path&, const std::string& told) {
  const auto model = project::resolve_preview_model(only_project());
  if (!model) return model.error().text();
  const reconstruction::GaussianEditing& editing = model->metadata.editing;
  if (editing.revision == 0) return told.empty() ? "" : "the edits are gone";
  const auto bitmap = reconstruction::read_deletion_bitmap(model->folder, editing);
  if (!bitmap) return bitmap.error().text();
  return *bitmap == std::string("\5\0", 2) ? "" : "other edits";
}

const std::string kEncoded(200'000, 'e');

std::string export_models(const Path& disk, const std::function<void()>& begin) {
  Program program(disk);
  Services& services = program.services;
  const FinishedProject garden = add_finished_project(disk, "garden");
  const std::string id = garden.id.text();
  must(prepare_gaussian_preview(services, {id}));
  begin();
  must(export_transformed_gaussian(services, {id, {}, {}}));
  must(export_ply(services, {garden.model, disk / "copy.ply"}));
  const Uuid session = must(begin_gaussian_model_export(services, {id, {}, 0, ModelFormat::kSpz}));
  must(prepare_gaussian_model_export(services, {session}));
  must(start_gaussian_model_encoding(services, {session, ModelFormat::kSpz}));
  must(write_gaussian_model_export_chunk(services, {session, 0}, kEncoded));
  must(complete_gaussian_model_export(services, {session, ModelValidation{9, 0}}));
  return "exported";
}
std::string fault_of_exports(const Path& disk, const std::string& told) {
  const std::pair<const char*, std::string> files[] = {{"garden/edit.ply", nine_splats()},
                                                       {"copy.ply", nine_splats()},
                                                       {"garden/edit.spz", kEncoded}};
  for (const auto& [name, content] : files) {
    const auto found = platform::read_file(disk / name);
    if (!found && (!told.empty() || !found.error().is_not_found()))
      return fmt::format("{}: {}", name, found.error().text());
    if (found && *found != content) return fmt::format("{} has {} bytes", name, found->size());
  }
  return "";
}

// --- trash, publication ---

std::string delete_project(const Path& disk, const std::function<void()>& begin) {
  Program program(disk);
  const Uuid id = add_finished_project(disk, "garden").id;
  begin();
  must(program.tasks.delete_project(id));
  return "deleted";
}
std::string fault_of_trash(const Path& disk, const std::string& told) {
  const Path trash = disk / "data/Trash";
  const bool is_there = platform::path_exists(disk / "garden");
  if (is_there && !told.empty()) return "the project is there again";
  const Path folder = is_there ? disk / "garden" : trash / "files/garden";
  if (platform::read_file(folder / "final.ply").value_or("") != nine_splats())
    return "the project is gone";
  if (is_there) return fault_of_model(only_project());
  const auto info = platform::read_file(trash / "info/garden.trashinfo").value_or("");
  return info.contains("Path=" + (disk / "garden").native()) ? "" : "nobody knows where it was";
}

std::string new_model() { return reconstruction::TestModel().add({{"x", 1}}).text(); }

std::string publish(const Path& disk, const std::function<void()>& begin) {
  const FinishedProject garden = add_finished_project(disk, "garden");
  const Path candidate = garden.folder / "work/brush/final.ply.tmp";
  must(platform::create_folders(candidate.parent_path()));
  must(platform::write_new_file(candidate, new_model()));
  begin();
  auto transaction = must(pipeline::prepare_publication(
      garden.folder, {.file = candidate, .identity = {.attempt_id = "training"}}, {}));
  must(pipeline::publish_final_output(garden.folder, transaction, {}));
  return "published";
}
std::string fault_of_publication(const Path& disk, const std::string& told) {
  const Path project = disk / "garden";
  if (told.empty()) {
    const std::string model = platform::read_file(project / "final.ply").value_or("");
    if (model != new_model() && model != nine_splats()) return "neither model is there";
    const auto finished = pipeline::finish_interrupted_publication(project, {});
    return finished ? "" : finished.error().text();
  }
  const auto published = must(pipeline::check_published_output(project));
  if (published.failure) return published.failure->text();
  return published.state == pipeline::PublishedState::kVerified ? "" : "not published";
}

// --- imports ---

std::string import_model(const Path& disk, const std::function<void()>& begin, bool converted) {
  Program program(disk);
  imports::GaussianImports& imports = program.services.imports;
  must(project::update_app_settings([&](project::AppSettings& settings) {
    settings.projects_root = disk / "projects";
    return true;
  }));
  must(platform::create_folders(disk / "projects"));
  const Path source = disk / (converted ? "vase.splat" : "vase.ply");
  must(platform::write_new_file(source, converted ? "packed" : nine_splats()));
  begin();
  const auto [probe, found] = must(imports.probe(imports.select(source), {}));
  const auto begun = must(imports.begin({.probe_id = probe, .model_id = found.models.at(0).id}));
  if (converted) must(imports.write(begun.import_id, 0, nine_splats()));
  must(imports.complete({.import_id = begun.import_id}));
  return "imported";
}
std::string import_in_place(const Path& disk, const std::function<void()>& begin) {
  return import_model(disk, begin, false);
}
std::string import_converted(const Path& disk, const std::function<void()>& begin) {
  return import_model(disk, begin, true);
}
std::string fault_of_import(const Path& disk, const std::string& told) {
  const Uuid id = only_project();
  if (id != Uuid()) return fault_of_model(id);
  if (!told.empty()) return "the project is gone";
  return platform::path_exists(disk / "projects/vase/project.json") ||
                 !platform::path_exists(disk / "projects/vase")
             ? ""
             : "half a project";
}

// --- phone ---

const std::string kPhoto(300'000, 'p'), kVideo(3'000'000, 'v');

struct Link {
  explicit Link(const Path& disk)
      : store(std::make_shared<phone_link::LinkStore>(
            phone_link::LinkFolders{.link = disk / "link", .captures = disk / "captures"})) {}
  // The same whether or not there was a cut before.
  bool send_capture(const std::string& capture) const {
    phone.upload(capture, 0, kPhoto);
    phone.upload(capture, 1, kVideo);
    phone.upload(capture, 2, kPhoto);
    return phone.send("POST", capture + "/complete").status == 200;
  }
  std::shared_ptr<phone_link::LinkStore> store;
  phone_link::TestPhone phone{store, "phone-1"};
};

std::string send_from_phone(const Path& disk, const std::function<void()>& begin) {
  Link link(disk);
  link.phone.pair();
  must(platform::write_new_file(disk / "key", link.phone.authorization));
  begin();
  const std::string capture = link.phone.announce({phone_link::announced("a.jpg", kPhoto),
                                                   phone_link::announced("b.mp4", kVideo),
                                                   phone_link::announced("a.jpg", kPhoto)});
  if (!link.send_capture(capture)) give_up("The phone was refused");
  return "imported";
}
std::string fault_of_capture(const Path& disk, const std::string& told) {
  Link link(disk);
  link.phone.authorization = must(platform::read_file(disk / "key"));
  const auto sessions = link.store->list_capture_sessions();
  if (sessions.empty()) return told.empty() ? "" : "the capture is gone";
  if (!told.empty() && !sessions[0].is_complete()) return "the capture isn't complete";
  // The phone goes on with what it had begun.
  if (told.empty())
    for (int tries = 0; !link.send_capture("/v1/sessions/" + sessions[0].session_id); ++tries)
      if (tries == 2) return "the phone can't go on";
  for (const auto& [name, content] :
       {std::pair("a.jpg", &kPhoto), {"a (2).jpg", &kPhoto}, {"b.mp4", &kVideo}})
    if (const auto found = platform::read_file(sessions[0].folder / name).value_or("");
        found != *content)
      return fmt::format("a file of the capture has {} bytes", found.size());
  const auto names = must(platform::list_folder(sessions[0].folder));
  const auto shown = std::ranges::count_if(names, [](auto& name) { return name[0] != '.'; });
  return shown == 3 ? "" : "files that the phone never sent";
}

constexpr Trial kTrials[] = {
    {"settings", change_settings, fault_of_settings},
    {"edits", edit_model, fault_of_edits},
    {"exports", export_models, fault_of_exports},
    {"trash", delete_project, fault_of_trash},
    {"publication", publish, fault_of_publication},
    {"import", import_in_place, fault_of_import},
    {"converted-import", import_converted, fault_of_import},
    {"phone", send_from_phone, fault_of_capture},
    {"phone-no-links", send_from_phone, fault_of_capture, false},
};

}  // namespace
}  // namespace torvane
