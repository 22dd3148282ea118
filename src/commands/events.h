// What the program tells the pages by itself. An event reaches them as a DOM event of its name,
// whose `detail` is the payload.
//
//   services.events.send(kTaskUpdate, tasks_page);
#pragma once

#include <functional>

#include "base/log.h"
#include "json/json.h"

namespace torvane::commands {

template <class Payload>
struct Event {
  std::string_view name;
};

// For page_types.
struct EventDescription {
  std::string_view name;
  const json::Type& (*payload)();

  template <class Payload>
  EventDescription(const Event<Payload>& event)
      : name(event.name), payload(&json::type_of<Payload>) {}
};

class EventSender {
 public:
  // Takes the name and the payload as JSON; called from any thread.
  using Send = std::function<void(std::string_view name, std::string payload)>;

  EventSender(Send send = {}) : send_(std::move(send)) {}

  template <class Payload>
  void send(const Event<Payload>& event, const Payload& payload) const {
    if (!send_) return;
    auto text = json::compact_text(payload);
    if (text) return send_(event.name, *std::move(text));
    log::warning("commands", "Event {} can't be sent: {}", event.name, text.error().text());
  }

 private:
  const Send send_;
};

}  // namespace torvane::commands
