// Anonymous statistics, for those who want to send them: whether the user agrees, and the sending.
//
//   statistics.send(StageCompleted{.stage = Stage::kMatching, .duration_ms = 1200});
//
// Nothing leaves this machine unless the settings could be read, the user has agreed and an address
// is set. An event that can't be delivered is forgotten. Calls may come from any thread.
#pragma once

#include <condition_variable>
#include <deque>
#include <thread>

#include "base/cancel_token.h"
#include "json/json.h"
#include "net/http_client.h"
#include "statistics/event.h"

namespace torvane::statistics {

// telemetry.json in the application's folder.
struct TelemetryConfig {
  static constexpr uint32_t kCurrentSchema = 4;

  uint32_t schema_version = kCurrentSchema;
  Uuid install_id;
  bool analytics_enabled = false;
  bool consent_decided = true;
  std::optional<std::string> last_heartbeat_date;  // "2027-01-31", in local time
  std::optional<std::string> last_heartbeat_app_version;
  static const json::Type& json();
};

// For the pages.
struct TelemetryStatus {
  bool analytics_enabled = false;  // and nothing stands in the way
  bool consent_decided = true;
  TelemetryDeliveryStatus delivery_status = TelemetryDeliveryStatus::kNotConfigured;
  std::optional<std::string> settings_error;
  static const json::Type& json();
};

class StatisticsService {
 public:
  struct Setup {
    Path folder = {};           // the application's own; without one nothing is sent
    std::string address;        // an https one; otherwise nothing is sent
    bool shows_events = false;  // on standard error, in place of sending them
    net::Patience patience = {std::chrono::seconds(4), std::chrono::seconds(4)};
  };
  explicit StatisticsService(Setup setup);
  ~StatisticsService();  // what waits to be sent is forgotten

  // To be called when the window opens. Tells the makers, once a day, that the program is used.
  TelemetryStatus initialize();
  // A refusal holds at once, also for events that wait to be sent.
  TelemetryStatus set_consent(bool enabled);

  // Returns at once. The event is one of the records of event.h.
  template <class T>
  void send(const T& event) {
    if (auto properties = json::to_value(event)) send(T::kKind, *std::move(properties));
  }
  void wait_until_sent() const;

 private:
  void send(EventKind kind, json::Value properties);
  void send_heartbeat();

  // With the mutex held.
  Result<> load();
  Result<> save(const TelemetryConfig& config) const;
  void stop_for(const Error& failure);
  bool may_send(uint64_t epoch) const;
  TelemetryStatus status() const;

  void work_later(std::function<void()> job);
  void work(const std::stop_token& over);
  bool deliver(EventKind kind, json::Value properties, uint64_t epoch);

  const Setup setup_;
  const TelemetryDeliveryStatus delivery_;

  // The user's decisions are counted: an event goes out only under the one under which it was made.
  std::atomic<uint64_t> epoch_ = 0;
  std::atomic<bool> suspended_ = false;

  mutable std::mutex mutex_;  // over the next two members
  std::optional<TelemetryConfig> config_;
  std::optional<std::string> settings_error_;

  mutable std::mutex jobs_mutex_;  // over the next two members
  mutable std::condition_variable_any changed_;
  std::deque<std::function<void()>> jobs_;  // the first one is being done

  const CancelToken closing_;
  std::jthread worker_;
};

}  // namespace torvane::statistics
