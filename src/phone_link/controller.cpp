#include "phone_link/controller.h"

#include "engines/engine_paths.h"
#include "json/json.h"
#include "json/value.h"
#include "phone_link/capture_view.h"
#include "phone_link/pairing_qr.h"
#include "phone_link/routes.h"
#include "platform/files.h"

namespace torvane::phone_link {
namespace {

constexpr auto kStrangerTime = std::chrono::seconds(10);  // for whoever in the network has no key

// What the code on the screen says.
Result<std::string> pairing_payload(const PhoneLinkStatus& status, const std::string& certificate,
                                    const std::string& code) {
  json::Array hosts(status.hosts.begin(), status.hosts.end());
  return json::compact_text(json::Value(json::Object{{"app", "torvane"},
                                                     {"cert", certificate},
                                                     {"hosts", std::move(hosts)},
                                                     {"name", status.pc_name},
                                                     {"pair", code},
                                                     {"port", *status.port},
                                                     {"v", 1}}));
}

// Among the engines, else where the system has its libraries.
Path find_onnx_runtime() {
  const Path name = "libonnxruntime.so.1";
  const Path own = engines::resolve_engine_dir().root / "onnxruntime" / name;
  return platform::is_file(own) ? own : name;
}

}  // namespace

Result<std::shared_ptr<LinkStore>> PhoneLinkController::open_link_store() {
  if (!store_)
    store_ = std::make_shared<LinkStore>(
        TRY(setup_.folders()), [captured = setup_.captured](const CaptureSession& session) {
          if (captured) captured(build_capture_view(session));
        });
  return store_;
}

Result<> PhoneLinkController::start_server() {
  const auto store = TRY(open_link_store());
  const auto identity =
      std::make_shared<const net::TlsIdentity>(TRY(store->load_or_create_link_certificate()));
  auto server = net::HttpServer::start({.ports = setup_.ports,
                                        .callers = net::Callers::kNetwork,
                                        .identity = identity,
                                        .stranger_time = kStrangerTime},
                                       route_phone_link(store));
  if (!server && server.error().os_error())
    return fail(fmt::format("No free network port between {} and {}.", setup_.ports.front(),
                            setup_.ports.back()));
  server_ = RunningServer{TRY(std::move(server)), identity->digest()};
  store->pairing_code.renew();
  return {};
}

Result<PhoneLinkStatus> PhoneLinkController::start() {
  std::lock_guard lock(mutex_);
  if (!server_) TRY(start_server());
  return phone_link_status_view();
}

Result<PhoneLinkStatus> PhoneLinkController::stop() {
  std::lock_guard lock(mutex_);
  server_.reset();
  if (store_) store_->pairing_code.forget();
  return phone_link_status_view();
}

Result<PhoneLinkStatus> PhoneLinkController::status() {
  std::lock_guard lock(mutex_);
  return phone_link_status_view();
}

Result<PhoneLinkStatus> PhoneLinkController::new_code() {
  std::lock_guard lock(mutex_);
  if (server_) store_->pairing_code.renew();
  return phone_link_status_view();
}

Result<PhoneLinkStatus> PhoneLinkController::remove_device(std::string_view device_id) {
  std::lock_guard lock(mutex_);
  TRY(TRY(open_link_store())->change_link_state([&](LinkState& state) {
    std::erase_if(state.devices, [&](const Device& each) { return each.device_id == device_id; });
  }));
  return phone_link_status_view();
}

Result<> PhoneLinkController::cut_out(std::string_view session_id) {
  std::unique_lock lock(mutex_);
  const auto store = TRY(open_link_store());
  lock.unlock();
  const auto session = store->find_capture_session(session_id);
  if (!session) return fail("Unknown capture.");
  return cutouts_.run_cutout_jobs(
      {.library = find_onnx_runtime(), .models = store->folders.models, .progress = setup_.cutout},
      *session);
}

Result<PhoneLinkStatus> PhoneLinkController::phone_link_status_view() {
  const auto store = TRY(open_link_store());
  const LinkState state = TRY(store->load_or_create_phone_link_state());
  PhoneLinkStatus status{.running = server_.has_value(),
                         .pc_name = state.pc_name,
                         .hosts = setup_.hosts(),
                         .captures_folder = shown(store->folders.captures),
                         .removes_backgrounds = can_get_cutout_model(store->folders.models)};
  if (server_) status.port = server_->server->port();
  const auto code = store->pairing_code.shown();
  if (server_ && code && !status.hosts.empty()) {
    status.qr_svg =
        render_pairing_qr(TRY(pairing_payload(status, server_->certificate_digest, code->value)));
    status.code_seconds_left = code->left.count();
  }
  for (const Device& device : state.devices)
    status.devices.push_back({device.device_id, device.name, device.paired_at});
  for (const CaptureSession& session : store->list_capture_sessions())
    if (session.is_complete()) status.captures.push_back(build_capture_view(session));
  return status;
}

}  // namespace torvane::phone_link
