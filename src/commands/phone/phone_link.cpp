#include "commands/phone/phone_link.h"

#include "json/record.h"

namespace torvane::commands {

using phone_link::PhoneLinkStatus;

JSON_RECORD(RemovePhone, required("deviceId", &RemovePhone::device_id));
JSON_RECORD(CutOutCapture, required("sessionId", &CutOutCapture::session_id));

Result<PhoneLinkStatus> phone_link_start(Services& services) { return services.phone_link.start(); }

Result<PhoneLinkStatus> phone_link_stop(Services& services) { return services.phone_link.stop(); }

Result<PhoneLinkStatus> phone_link_status(Services& services) {
  return services.phone_link.status();
}

Result<PhoneLinkStatus> phone_link_new_code(Services& services) {
  return services.phone_link.new_code();
}

Result<PhoneLinkStatus> phone_link_remove_device(Services& services, const RemovePhone& request) {
  return services.phone_link.remove_device(request.device_id);
}

Result<> phone_link_cutout(Services& services, const CutOutCapture& request) {
  return services.phone_link.cut_out(request.session_id);
}

Result<> phone_link_cutout_cancel(Services& services) {
  services.phone_link.cancel_cutout_job();
  return {};
}

}  // namespace torvane::commands
