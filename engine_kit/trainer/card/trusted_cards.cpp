#include "trainer/card/trusted_cards.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/sha256.h"
#include "base/text.h"
#include "platform/files.h"
#include "platform/user_folders.h"
#include "trainer/card/apart.h"
#include "trainer/card/trial.h"

namespace trainer::card {
namespace {

using std::chrono::milliseconds;
namespace platform = torvane::platform;

std::string_view reason_of(Silence silence) {
  return silence == Silence::kCrashed ? "DriverCrashed" : "NoAnswer";
}

std::string bytes_of(const std::vector<Card>& cards) {
  return {reinterpret_cast<const char*>(cards.data()), cards.size() * sizeof(Card)};
}
std::vector<Card> cards_in(const std::string& bytes) {
  std::vector<Card> cards(bytes.size() / sizeof(Card));
  std::memcpy(cards.data(), bytes.data(), cards.size() * sizeof(Card));
  return cards;
}

// Trials that went well are remembered for the card, its driver and this build of the trainer.
// Others are made again: a driver may have been busy, or was mended.
class Memory {
 public:
  Memory() {
    const auto folder = platform::application_data_folder();
    if (!folder || !platform::create_folders(*folder)) return;
    file_ = *folder / "trusted-graphics-cards.txt";
    known_ = platform::read_file(file_).value_or("");
  }
  bool holds(const Card& card) const { return known_.contains(line_of(card)); }
  void add(const Card& card) const {
    if (file_.empty()) return;
    if (const auto file = platform::File::append(file_)) (void)file->write(line_of(card));
  }

 private:
  static std::string line_of(const Card& card) {
    torvane::Sha256 digest;
    const auto& known = card.properties;
    digest.add(fmt::format("{} {} {} {} {} {} {}", known.vendorID, known.deviceID, known.deviceName,
                           known.driverVersion, known.apiVersion, card.driver.driverName,
                           card.driver.driverInfo));
    const auto program = platform::program_path();
    const auto status = program ? platform::file_status(*program) : torvane::fail("");
    if (status) digest.add_number(status->modified.time_since_epoch().count());
    return digest.hex() + "\n";
  }

  torvane::Path file_;
  std::string known_;
};

// Why each card isn't used; empty when it is.
std::vector<std::string_view> judge(const std::vector<Card>& cards, milliseconds patience) {
  constexpr std::string_view kVerdicts[] = {"", "WrongResults", "DriverFailed"};
  std::vector<Work> trials;
  for (const Card& card : cards) {
    trials.push_back([number = card.number]() -> std::string {
      const auto device = Device::open(number);
      const auto right = device ? computes_right(**device) : torvane::fail(device.error());
      return std::to_string(!right ? 2 : *right ? 0 : 1);
    });
  }
  std::vector<std::string_view> reasons;
  for (const Answer& verdict : ask_apart(trials, patience)) {
    reasons.push_back(verdict ? kVerdicts[verdict->at(0) - '0'] : reason_of(verdict.error()));
  }
  return reasons;
}

bool is_same_place(const Card& a, const Card& b) {
  const auto place_of = [](const Card& card) {
    const auto& place = card.place;
    return std::tuple(place.pciDomain, place.pciBus, place.pciDevice, place.pciFunction);
  };
  return a.has_place && b.has_place && place_of(a) == place_of(b);
}

}  // namespace

Cards find_trusted_cards(bool software, milliseconds patience) {
  const auto end = std::chrono::steady_clock::now() + patience;
  Cards cards;
  const Answer answer = ask_apart({[] { return bytes_of(find_cards()); }}, patience).front();
  if (!answer) {
    cards.refused.push_back({.reason = reason_of(answer.error())});
    return cards;
  }
  std::vector<Card> all = cards_in(*answer), unknown;
  std::erase_if(all, [&](const Card& card) { return card.is_software() != software; });
  const Memory memory;
  std::ranges::copy_if(all, std::back_inserter(unknown),
                       [&](const Card& card) { return !memory.holds(card); });
  const auto reasons =
      judge(unknown, std::chrono::ceil<milliseconds>(end - std::chrono::steady_clock::now()));
  for (auto reason = reasons.begin(); const Card& card : all) {
    const bool is_new = !memory.holds(card);
    const std::string_view refusal = is_new ? *reason++ : "";
    // Some cards have two drivers.
    const auto is_known = [&](const Card& known) { return is_same_place(card, known); };
    if (std::ranges::any_of(cards.trusted, is_known)) continue;
    if (!refusal.empty()) {
      cards.refused.push_back({card.properties.deviceName, card.driver.driverInfo, refusal});
      continue;
    }
    if (is_new) memory.add(card);
    cards.trusted.push_back(card);
  }
  return cards;
}

}  // namespace trainer::card
