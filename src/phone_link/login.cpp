#include "phone_link/login.h"

#include "base/sha256.h"
#include "phone_link/names.h"

namespace torvane::phone_link {
namespace {

constexpr uint64_t kPairBodyLimit = 64 << 10;  // from anybody in the network

bool is_visible(std::string_view text) {
  return std::ranges::all_of(text, [](char c) { return (c >= 0x20 && c < 0x7F) || c == '\t'; });
}

}  // namespace

ApiResult<Device> authorize_phone(const Call& call) {
  constexpr std::string_view kScheme = "Bearer ";
  std::string header(call.request.header("authorization").value_or(""));
  if (header + ' ' == kScheme) header = kScheme;  // HTTP drops the space that no key follows
  if (!header.starts_with(kScheme) || !is_visible(header))
    return refuse(401, "unauthorized", "Pair this phone first.");
  const std::string digest = sha256_text(header.substr(kScheme.size()));
  for (Device& device : TRY(call.store.load_or_create_phone_link_state()).devices)
    if (is_same_secret(device.key_sha256, digest)) {
      call.request.stay();
      return std::move(device);
    }
  return refuse(401, "unauthorized", "This phone is not paired with this PC.");
}

ApiResult<net::HttpResponse> pair_phone(const Call& call) {
  const auto body = TRY(read_record<PairBody>(call.request, kPairBodyLimit));
  if (!call.store.pairing_code.use(body.pair))
    return refuse(401, "unauthorized",
                  "The pairing code is wrong or expired. Show a new code on the PC.");
  const std::string id = clean_device_id(body.device_id);
  if (id.empty()) return refuse(400, "bad_request", "Missing device id.");

  const std::string key = new_secret();
  LinkState state;
  TRY(call.store.change_link_state([&](LinkState& changed) {
    std::erase_if(changed.devices, [&](const Device& device) { return device.device_id == id; });
    changed.devices.push_back({.device_id = id,
                               .name = clean_device_name(body.device_name),
                               .key_sha256 = sha256_text(key),
                               .paired_at = seconds_since_1970()});
    state = changed;
  }));
  return json_answer({{"deviceKey", key}, {"name", state.pc_name}, {"pcId", state.pc_id}});
}

ApiResult<net::HttpResponse> hello_phone(const Call& call) {
  TRY(authorize_phone(call));
  const LinkState state = TRY(call.store.load_or_create_phone_link_state());
  return json_answer({{"name", state.pc_name}, {"pcId", state.pc_id}, {"v", 1}});
}

}  // namespace torvane::phone_link
