#include "phone_link/store.h"

#include "base/text.h"
#include "phone_link/names.h"
#include "platform/network.h"
#include "platform/random.h"
#include "platform/user_folders.h"
#include "project/document.h"

namespace torvane::phone_link {
namespace {

constexpr std::string_view kSessionFile = ".torvane-session.json";

LinkState new_state() {
  const std::string name = to_utf8(platform::host_name());
  return {.pc_id = platform::random_uuid().text(),
          .pc_name = name.empty() ? "Torvane PC" : std::string(first_characters(name, 60))};
}

// It holds keys.
Result<> create_link_folder(const Path& folder) {
  TRY(platform::create_folders(folder.parent_path()));
  return platform::create_private_folder(folder);
}

// Nothing where there is no such file.
Result<std::optional<std::string>> read_if_present(const Path& path) {
  auto content = platform::read_file(path);
  if (content) return *std::move(content);
  if (content.error().is_not_found()) return std::nullopt;
  return fail(content.error().about(path));
}

std::string folder_ending(std::string_view session_id) {
  return '_' + std::string(session_id.substr(0, 8));
}

}  // namespace

Result<LinkFolders> LinkFolders::of_user() {
  const Path data = TRY(platform::local_data_folder()) / "app.torvane.desktop";
  std::error_code unknown;
  const Path documents =
      platform::documents_folder().value_or(std::filesystem::temp_directory_path(unknown));
  return LinkFolders{.link = data / "phone-link",
                     .captures = documents / "Torvane/Phone captures",
                     .models = data / "models"};
}

LinkStore::LinkStore(LinkFolders folders, Captured captured, PairingCode::Clock clock)
    : folders(std::move(folders)), captured(std::move(captured)), pairing_code(std::move(clock)) {}

Result<LinkState> LinkStore::load_state() {
  const Path file = folders.link / "state.json";
  auto state = json::read_file<LinkState>(file);
  if (state || !state.error().is_not_found()) return state;
  const LinkState created = new_state();
  TRY(create_link_folder(folders.link));
  TRY(project::save_json_document(file, created));
  return created;
}

Result<LinkState> LinkStore::load_or_create_phone_link_state() {
  std::lock_guard lock(mutex_);
  return load_state();
}

Result<> LinkStore::change_link_state(const std::function<void(LinkState&)>& change) {
  std::lock_guard lock(mutex_);
  LinkState state = TRY(load_state());
  change(state);
  return project::save_json_document(folders.link / "state.json", state);
}

Result<net::TlsIdentity> LinkStore::load_or_create_link_certificate() {
  std::lock_guard lock(mutex_);
  const Path certificate_file = folders.link / "cert.der", key_file = folders.link / "key.der";
  auto certificate = TRY(read_if_present(certificate_file));
  auto key = TRY(read_if_present(key_file));
  if (certificate && key) {
    net::TlsIdentity kept{*std::move(certificate), *std::move(key)};
    if (kept.matches()) return kept;
  }
  const net::TlsIdentity made = TRY(net::make_tls_identity("Torvane"));
  TRY(create_link_folder(folders.link));
  TRY(project::write_project_json_atomically(key_file, made.private_key));
  TRY(project::write_project_json_atomically(certificate_file, made.certificate));
  return made;
}

Path LinkStore::new_session_folder(std::string_view title, std::string_view session_id) const {
  return folders.captures /
         (local_time_name(now()) + '_' + clean_capture_title(title) + folder_ending(session_id));
}

Result<> LinkStore::save_capture_session(const CaptureSession& session) {
  TRY(platform::create_folders(session.folder));
  return project::save_json_document(session.folder / kSessionFile, session);
}

Result<CaptureSession> LinkStore::read_capture_session(const Path& folder) {
  auto session = json::read_file<CaptureSession>(folder / kSessionFile);
  if (session && !platform::path_exists(session->folder)) session->folder = folder;
  return session;
}

std::vector<CaptureSession> LinkStore::list_capture_sessions() const {
  std::vector<CaptureSession> sessions;
  for (const std::string& name :
       platform::list_folder(folders.captures).value_or(std::vector<std::string>())) {
    auto session = read_capture_session(folders.captures / name);
    if (!session) continue;
    const auto known =
        std::ranges::find(sessions, session->session_id, &CaptureSession::session_id);
    if (known == sessions.end())
      sessions.push_back(*std::move(session));
    else if (known->folder == folders.captures / name)  // that was read in a copy of this folder
      *known = *std::move(session);
  }
  std::ranges::stable_sort(sessions, std::greater(), &CaptureSession::created_at);
  return sessions;
}

std::optional<CaptureSession> LinkStore::find_capture_session(std::string_view session_id) const {
  // Asked for each piece that comes, so the folder's name is tried first.
  for (const std::string& name :
       platform::list_folder(folders.captures).value_or(std::vector<std::string>())) {
    if (!name.ends_with(folder_ending(session_id))) continue;
    auto session = read_capture_session(folders.captures / name);
    if (session && session->session_id == session_id) return *std::move(session);
  }
  for (CaptureSession& session : list_capture_sessions())
    if (session.session_id == session_id) return std::move(session);
  return std::nullopt;
}

std::unique_lock<std::mutex> LinkStore::lock_session(const std::string& session_id) {
  std::unique_lock lock(sessions_mutex_);
  std::mutex& session = sessions_[session_id];
  lock.unlock();
  return std::unique_lock(session);
}

Path part_file_path(const CaptureSession& session, size_t index) {
  return session.folder / fmt::format(".part-{}", index);
}

}  // namespace torvane::phone_link
