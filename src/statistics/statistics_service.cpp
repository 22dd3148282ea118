#include "statistics/statistics_service.h"

#include <cstdio>

#include "base/version.h"
#include "net/web_address.h"
#include "platform/random.h"
#include "project/document.h"

namespace torvane::statistics {

JSON_RECORD(TelemetryConfig, required("schemaVersion", &TelemetryConfig::schema_version),
            required("installId", &TelemetryConfig::install_id),
            required("analyticsEnabled", &TelemetryConfig::analytics_enabled),
            required("consentDecided", &TelemetryConfig::consent_decided),
            nullable("lastHeartbeatDate", &TelemetryConfig::last_heartbeat_date),
            nullable("lastHeartbeatAppVersion", &TelemetryConfig::last_heartbeat_app_version));

JSON_RECORD(TelemetryStatus, required("analyticsEnabled", &TelemetryStatus::analytics_enabled),
            required("consentDecided", &TelemetryStatus::consent_decided),
            required("deliveryStatus", &TelemetryStatus::delivery_status),
            optional("settingsError", &TelemetryStatus::settings_error));

namespace {

TelemetryDeliveryStatus delivery_by(const StatisticsService::Setup& setup) {
  if (setup.shows_events) return TelemetryDeliveryStatus::kDebug;
  const auto address = net::parse_web_address(setup.address);
  return address && address->is_secure() ? TelemetryDeliveryStatus::kConfigured
                                         : TelemetryDeliveryStatus::kNotConfigured;
}

std::string local_date() {
  const std::string time = local_time_name(now());
  return fmt::format("{}-{}-{}", time.substr(0, 4), time.substr(4, 2), time.substr(6, 2));
}

}  // namespace

StatisticsService::StatisticsService(Setup setup)
    : setup_(std::move(setup)),
      delivery_(delivery_by(setup_)),
      worker_([this](const std::stop_token& over) { work(over); }) {}

StatisticsService::~StatisticsService() {
  ++epoch_;
  closing_.cancel();
}

// Settings

Result<> StatisticsService::load() {
  if (config_) return {};
  const auto loaded = [&]() -> Result<> {
    if (setup_.folder.empty()) return fail("无法初始化匿名统计设置");
    auto config = json::read_file<TelemetryConfig>(setup_.folder / "telemetry.json");
    if (!config && !config.error().is_not_found()) return fail(config.error());
    const bool is_new = !config;
    if (is_new) config = TelemetryConfig{.install_id = platform::random_uuid()};
    const bool is_old = config->schema_version < TelemetryConfig::kCurrentSchema;
    if (is_old) {  // what the user had agreed to was something else
      config->analytics_enabled = false;
      config->schema_version = TelemetryConfig::kCurrentSchema;
    }
    config_ = *std::move(config);
    return is_new || is_old ? save(*config_) : Result<>();
  }();
  if (!loaded) stop_for(loaded.error());
  return loaded;
}

Result<> StatisticsService::save(const TelemetryConfig& config) const {
  if (setup_.folder.empty()) return fail("无法初始化匿名统计设置");
  TRY(platform::create_folders(setup_.folder));
  return project::save_json_document(setup_.folder / "telemetry.json", config);
}

void StatisticsService::stop_for(const Error& failure) {
  suspended_ = true;
  if (config_) config_->analytics_enabled = false;
  settings_error_ = failure.text();
}

bool StatisticsService::may_send(uint64_t epoch) const {
  return !settings_error_ && config_ && config_->analytics_enabled && !suspended_ &&
         epoch == epoch_;
}

TelemetryStatus StatisticsService::status() const {
  return {.analytics_enabled = may_send(epoch_),
          .consent_decided = !config_ || config_->consent_decided,
          .delivery_status = delivery_,
          .settings_error = settings_error_};
}

TelemetryStatus StatisticsService::initialize() {
  std::unique_lock lock(mutex_);
  (void)load();  // a failure stands in the status
  const TelemetryStatus now = status();
  lock.unlock();
  if (now.analytics_enabled) send_heartbeat();
  return now;
}

TelemetryStatus StatisticsService::set_consent(bool enabled) {
  // Whoever waits to send hears of it before this waits for its turn.
  suspended_ = true;
  const uint64_t epoch = ++epoch_;
  std::unique_lock lock(mutex_);
  const bool is_latest = epoch == epoch_;  // or another thread saves what the user wants now
  if (is_latest && load()) {
    TelemetryConfig changed = *config_;
    changed.analytics_enabled = enabled;
    changed.consent_decided = true;
    if (!enabled) config_ = changed;  // also when it can't be saved
    if (const auto saved = save(changed); !saved) {
      stop_for(saved.error());
    } else {
      config_ = changed;
      settings_error_.reset();
      if (enabled && epoch == epoch_) suspended_ = false;
    }
  }
  const TelemetryStatus now = status();
  lock.unlock();
  if (now.analytics_enabled) send_heartbeat();
  return now;
}

// Sending

void StatisticsService::send(EventKind kind, json::Value properties) {
  if (delivery_ == TelemetryDeliveryStatus::kNotConfigured) return;
  work_later([this, kind, properties = std::move(properties), epoch = epoch_.load()] {
    deliver(kind, properties, epoch);
  });
}

void StatisticsService::send_heartbeat() {
  if (delivery_ == TelemetryDeliveryStatus::kNotConfigured) return;
  work_later([this, epoch = epoch_.load()] {
    const std::string today = local_date();
    std::unique_lock lock(mutex_);
    if (!load() ||
        (config_->last_heartbeat_date == today && config_->last_heartbeat_app_version == kVersion))
      return;
    lock.unlock();
    if (!deliver(EventKind::kDailyActive, json::Object(), epoch)) return;
    lock.lock();
    if (!may_send(epoch)) return;
    config_->last_heartbeat_date = today;
    config_->last_heartbeat_app_version = std::string(kVersion);
    (void)save(*config_);  // otherwise it is sent again after a restart
  });
}

bool StatisticsService::deliver(EventKind kind, json::Value properties, uint64_t epoch) {
  std::unique_lock lock(mutex_);
  if (!load() || !may_send(epoch)) return false;
  const Uuid install_id = config_->install_id;
  lock.unlock();
  const auto event = json::to_value(build_event(install_id, kind, std::move(properties)));
  if (!event || !is_anonymous(*event)) return false;
  const auto text = json::compact_text(*event);
  if (!text) return false;

  lock.lock();
  if (!may_send(epoch)) return false;
  lock.unlock();
  if (delivery_ == TelemetryDeliveryStatus::kDebug)
    return std::fputs(("KESTRANO_TELEMETRY_DEBUG " + *text + '\n').c_str(), stderr) >= 0;
  const auto answer =
      net::call_server({.url = setup_.address,
                        .headers = {{"Content-Type", "application/json"},
                                    {"User-Agent", fmt::format("Torvane/{}", kVersion)}},
                        .body = *text,
                        .patience = setup_.patience},
                       closing_);
  return answer && answer->succeeded();
}

// The thread that sends, one event after another

void StatisticsService::work_later(std::function<void()> job) {
  const std::lock_guard lock(jobs_mutex_);
  jobs_.push_back(std::move(job));
  changed_.notify_all();
}

void StatisticsService::work(const std::stop_token& over) {
  std::unique_lock lock(jobs_mutex_);
  while (changed_.wait(lock, over, [&] { return !jobs_.empty(); }) && !over.stop_requested()) {
    const std::function<void()>& job = jobs_.front();  // others are added behind it
    lock.unlock();
    job();
    lock.lock();
    jobs_.pop_front();
    changed_.notify_all();
  }
}

void StatisticsService::wait_until_sent() const {
  std::unique_lock lock(jobs_mutex_);
  changed_.wait(lock, [&] { return jobs_.empty(); });
}

}  // namespace torvane::statistics
