#include "activity/safe_message.h"

#include <cmath>

#include "base/numbers.h"
#include "wording/template.h"

namespace torvane::activity {
namespace {

constexpr std::string_view kPatience = "。此步骤可能耗时较长，请耐心等待";

constexpr std::string_view kPhrases[] = {
    "正在准备训练图片",
    "正在准备全景图片",
    "正在准备原项目文件",
    "正在准备补拍画面",
    "正在整理补拍画面",
    "正在检查画面与蒙版",
    "正在校验训练图片和相机数据",
    "正在检查可复用结果",
    "正在保存生成检查点",
    "正在检查图片焦距信息",
    "正在准备原模型训练副本",
    "正在恢复结果发布",
    "正在校验并发布 final.ply",
    "素材分析",
    "画面准备",
    "特征提取",
    "图像匹配",
    "相机重建",
    "Splat 训练",
};

// A "{}" stands for a number. Numbers come as pairs, part and whole.
constexpr std::string_view kOnePair[] = {
    "补拍画面已加入：{}/{}",
    "当前模型已注册 {}/{} 张原始画面",
    "当前模型已注册 {}/{} 张原始图片",
    "六面训练缓存 {}/{} 个全景时刻",
    "正在还原拍摄场景（{}/{}）",
    "正在生成高斯泼溅（{}/{}）",
    "补拍画面已加入 {}/{} 张，部分新增画面未能找到与原场景的联系，效果可能受影响。",
    "补拍画面成功加入 {}/{}，结果已生成，但部分补拍画面未能找到与原项目的联系。",
};
// Panoramas, then their six faces.
constexpr std::string_view kPanoramas[] = {
    "正在准备训练图片：全景图片 {}/{}，六面图片 {}/{}",
    "正在准备训练图片：全景帧 {}/{}，六面图片 {}/{}",
    "已校验并复用训练缓存：全景帧 {}/{}，六面图片 {}/{}",
};
constexpr std::string_view kAnalysis = "正在分析画面（{}/{}）";
constexpr std::string_view kBridge =
    "Bridge Backfill "
    "已触发：初始注册={}/{}（{percent}%），剩余预算={}，补帧={}，内部桥接={}，边缘延伸={}";

bool is_digit(char c) { return c >= '0' && c <= '9'; }

// "1234", "+1234" or "1,234".
std::optional<uint64_t> read_count(std::string_view text) {
  std::string digits;
  size_t group = 0;  // digits since the last comma
  bool grouped = false;
  for (const char c : text.starts_with('+') ? text.substr(1) : text) {
    if (c == ',') {
      if (group == 0 || group > 3 || (grouped && group != 3)) return std::nullopt;
      grouped = true;
      group = 0;
    } else {
      if (!is_digit(c)) return std::nullopt;
      digits += c;
      ++group;
    }
  }
  if (grouped && group != 3) return std::nullopt;
  return parse_number<uint64_t>(digits);
}

struct Numbers {
  std::vector<uint64_t> counts;
  double percent = 0;
};

// The numbers of a sentence that was made from this pattern and holds nothing else.
std::optional<Numbers> match(std::string_view text, std::string_view pattern) {
  const auto values = wording::Template(pattern).match(text);
  if (!values) return std::nullopt;
  Numbers found;
  for (const auto& [place, value] : *values) {
    if (place == "percent") {
      const auto percent = parse_number<double>(value);
      if (!percent || !std::isfinite(*percent)) return std::nullopt;
      found.percent = *percent;
    } else {
      const auto count = read_count(value);
      if (!count) return std::nullopt;
      found.counts.push_back(*count);
    }
  }
  return found;
}

// What an event counts is what its sentence says.
bool agrees(const PipelineEvent& event, uint64_t part, uint64_t whole) {
  if (part > whole) return false;
  if (!event.current) return !event.total;
  return event.total && *event.current == part && *event.total == whole;
}

std::optional<std::string> bridge_sentence(const PipelineEvent& event, std::string_view text) {
  if (event.kind != EventKind::kLog || event.stage != PipelineStage::kValidatingReconstruction ||
      (event.substage && *event.substage != "frames"))
    return std::nullopt;
  const auto found = match(text, kBridge);
  if (!found) return std::nullopt;
  const auto& n = found->counts;
  const uint64_t joined = n[0], images = n[1], budget = n[2], frames = n[3], inner = n[4],
                 outer = n[5];
  const double percent = images == 0 ? 0 : 100.0 * static_cast<double>(joined) / images;
  if (joined > images || std::abs(found->percent - percent) > 0.05 || frames < inner ||
      frames - inner != outer || !agrees(event, frames, budget))
    return std::nullopt;
  return std::string(text);
}

std::optional<std::string> analysis_sentence(const PipelineEvent& event, std::string_view text) {
  if (event.kind != EventKind::kProgress || !event.current ||
      (event.substage && *event.substage != "images") ||
      (event.stage != PipelineStage::kExtractingFeatures &&
       event.stage != PipelineStage::kValidatingReconstruction))
    return std::nullopt;
  const auto found = match(text, kAnalysis);
  if (!found || !agrees(event, found->counts[0], found->counts[1])) return std::nullopt;
  return std::string(text);
}

std::optional<std::string> safe_sentence(const PipelineEvent& event, std::string_view text) {
  if (auto sentence = bridge_sentence(event, text)) return sentence;
  if (auto sentence = analysis_sentence(event, text)) return sentence;
  if (std::ranges::find(kPhrases, text) != std::end(kPhrases)) return std::string(text);
  for (const std::string_view pattern : kOnePair)
    if (const auto found = match(text, pattern))
      if (agrees(event, found->counts[0], found->counts[1])) return std::string(text);
  for (const std::string_view pattern : kPanoramas) {
    const auto found = match(text, pattern);
    if (!found) continue;
    const auto& n = found->counts;
    if (n[0] <= n[1] && n[2] / 6 == n[0] && n[3] / 6 == n[1] && agrees(event, n[2], n[3]))
      return std::string(text);
  }
  return std::nullopt;
}

}  // namespace

std::optional<std::string> safe_activity_message(const PipelineEvent& event) {
  if (event.kind > EventKind::kLog) return std::nullopt;
  std::string_view text = event.message;
  const bool asks_for_patience = text.ends_with(kPatience);
  if (asks_for_patience) text.remove_suffix(kPatience.size());
  auto sentence = safe_sentence(event, text);
  if (sentence && asks_for_patience) sentence->append(kPatience);
  return sentence;
}

}  // namespace torvane::activity
