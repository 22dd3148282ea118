#include "trainer/card/trusted_cards.h"

#include <fmt/format.h>

#include <algorithm>
#include <cmath>

#include "base/numbers.h"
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

// What a trial has shown of a card.
enum class Verdict : char { kRight = 'r', kSlow = 's', kWrong = 'w', kFailed = 'f', kFull = 'm' };

// Trials that went well are remembered for the card, its driver and this build of the trainer.
// Others are made again: a driver may have been busy, or was mended. So may a card that was slow.
class Memory {
 public:
  Memory() {
    const auto folder = platform::application_data_folder();
    if (!folder || !platform::create_folders(*folder)) return;
    file_ = *folder / "trusted-graphics-cards.txt";
    known_ = platform::read_file(file_).value_or("");
  }
  std::optional<Verdict> find(const Card& card) const {
    for (const Verdict verdict : {Verdict::kRight, Verdict::kSlow}) {
      if (known_.contains(line_of(card, verdict))) return verdict;
    }
    return std::nullopt;
  }
  void add(const Card& card, Verdict verdict) const {
    if (file_.empty()) return;
    if (const auto file = platform::File::append(file_)) (void)file->write(line_of(card, verdict));
  }

 private:
  static std::string line_of(const Card& card, Verdict verdict) {
    torvane::Sha256 digest;
    const auto& known = card.properties;
    digest.add(fmt::format("{} {} {} {} {} {} {}", known.vendorID, known.deviceID, known.deviceName,
                           known.driverVersion, known.apiVersion, card.driver.driverName,
                           card.driver.driverInfo));
    const auto program = platform::program_path();
    const auto status = program ? platform::file_status(*program) : torvane::fail("");
    if (status) digest.add_number(status->modified.time_since_epoch().count());
    return digest.hex() + (verdict == Verdict::kSlow ? " slow\n" : "\n");
  }

  torvane::Path file_;
  std::string known_;
};

// The verdict, and after that of a slow one its slowness.
std::string judge(const Card& card) {
  const auto text = [](Verdict verdict) { return std::string(1, char(verdict)); };
  const auto judge_open = [&]() -> Result<std::string> {
    const auto device = TRY(Device::open(card.number));
    if (!TRY(computes_right(*device))) return text(Verdict::kWrong);
    // A driver that computes on the processor is never chosen for its speed.
    const double slowness = card.is_software() ? 0 : TRY(find_slowness(*device));
    return slowness > 1 ? text(Verdict::kSlow) + fmt::format("{}", slowness)
                        : text(Verdict::kRight);
  };
  const auto verdict = judge_open();
  if (verdict) return *verdict;
  return text(is_memory_full(verdict.error()) ? Verdict::kFull : Verdict::kFailed);
}

std::string_view refusal(Verdict verdict) {
  switch (verdict) {
    case Verdict::kWrong:
      return "WrongResults";
    case Verdict::kFailed:
      return "DriverFailed";
    case Verdict::kFull:
      return "MemoryFull";
    default:
      return "";
  }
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
  std::vector<Card> all = cards_in(*answer);
  std::erase_if(all, [&](const Card& card) { return card.is_software() != software; });
  const Memory memory;
  std::vector<Work> trials;
  for (const Card& card : all) {
    if (memory.find(card) == Verdict::kRight) continue;
    trials.push_back([&] { return judge(card); });
  }
  const auto answers =
      ask_apart(trials, std::chrono::ceil<milliseconds>(end - std::chrono::steady_clock::now()));
  for (auto next = answers.begin(); Card & card : all) {
    const auto known = memory.find(card);
    const Answer trial = known == Verdict::kRight ? std::string(1, char(*known)) : *next++;
    // Some cards have two drivers.
    const auto is_known = [&](const Card& other) { return is_same_place(card, other); };
    if (std::ranges::any_of(cards.trusted, is_known)) continue;
    auto verdict = trial ? Verdict(trial->at(0)) : Verdict::kFailed;
    const std::string_view reason = trial ? refusal(verdict) : reason_of(trial.error());
    if (known && !reason.empty() && verdict != Verdict::kWrong) {
      verdict = *known;  // it has computed right before, and is only busy
    } else if (!reason.empty()) {
      cards.refused.push_back({card.properties.deviceName, card.driver.driverInfo, reason});
      continue;
    }
    if (known != verdict) memory.add(card, verdict);
    if (verdict == Verdict::kSlow) {
      // One that is too busy now was slow before.
      const auto slowness = torvane::parse_number<float>(trial.value_or("").substr(trial ? 1 : 0));
      card.slowness = slowness.value_or(INFINITY);
    }
    cards.trusted.push_back(card);
  }
  return cards;
}

}  // namespace trainer::card
