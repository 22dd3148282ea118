#include "activity/redaction.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace torvane::activity {
namespace {

TEST(Redaction, TakesOutWhatIsPrivate) {
  const std::pair<std::string, std::string> cases[] = {
      {"", ""},
      {"a\r\n\x1b[1mb\n", "a\n[1mb\n"},
      {"  kept   as it\tis  ", "  kept   as it\tis"},
      {"Authorization: Bearer abc", "[REDACTED_PRIVATE_LINE]"},
      {R"({"us er" : "ann"})", "[REDACTED_PRIVATE_LINE]"},
      {"GPU UUID 5", "[REDACTED_PRIVATE_LINE]"},
      {"open /home/ann/x failed", "open [REDACTED] failed"},
      {"in (C:\\Scans\\a), or D:/b", "in [REDACTED] or [REDACTED]"},
      {"3/4 of WebGPU/WebGL2 and/or", "3/4 of WebGPU/WebGL2 [REDACTED]"},
      {"600 帧 / 30 FPS", "600 帧 / 30 FPS"},
      {"正在分析画面（12/40）", "正在分析画面（12/40）"},
      {"初始注册=1,230/4,000（30.8%）", "初始注册=1,230/4,000（30.8%）"},
      {"花园2024/05 2024/05-walk （a/3/4）", "[REDACTED] [REDACTED] [REDACTED]"},
      {"正在校验并发布 final.ply", "正在校验并发布 final.ply"},
      {"www.x ann@home a.b", "[REDACTED] [REDACTED] a.b"},
      {"10.0.0.1:80 [::1]:80 host=10.0.0.1 fe80::1 1.2.3",
       "[REDACTED] [REDACTED] [REDACTED] [REDACTED] 1.2.3"},
      {"colmap.exe a.mp4 garden.ply, end.", "colmap.exe a.mp4 [REDACTED] end."},
      {"'my own scan.ply' \"left open.ply", "[REDACTED] [REDACTED]"},
      {"can't open='/a b/c d' now", "can't [REDACTED] now"},
      {"\"left open \u3000", "\"left open"},
      {"中文 /路径/文件", "中文 [REDACTED]"},
      {"无法读取：/路径/文件", "无法读取：[REDACTED]"},
      {"    title           : Our garden", "    title           : [REDACTED]"},
      {"      com.apple.quicktime.author: Ann", "      com.apple.quicktime.author: [REDACTED]"},
      {"                    : and more of it", "                    : [REDACTED]"},
      {"    encoder         : Lavf59", "    encoder         : Lavf59"},
      {"    Residuals : 23652", "    Residuals : 23652"},
      {"  GPS:             LAT=48.208, LON=16.374, ALT=170.000",
       "  GPS:             [REDACTED] [REDACTED] [REDACTED]"},
      {"near +48.2082+016.3738/ at -0.25+1 px", "near [REDACTED] at -0.25+1 px"},
      {"cost 0.12345, GPS error 0.5 m", "cost [REDACTED] GPS error 0.5 m"},
  };
  for (const auto& [text, expected] : cases) EXPECT_EQ(redact_log_text(text, {}), expected);
}

TEST(Redaction, TokensGoEverywhereShortOnesAsWordsOnly) {
  EXPECT_EQ(redact_log_text("Alan al AL_ (al)", {"al"}), "Alan [REDACTED] AL_ ([REDACTED])");
  EXPECT_EQ(redact_log_text("Annabell ANNA", {"anna"}), "[REDACTED]bell [REDACTED]");
  EXPECT_EQ(redact_log_text("花园 in 大花园", {"花园"}), "[REDACTED] in 大花园");
}

TEST(Redaction, TokensNameThePathsTheUserAndTheMachine) {
  setenv("USER", "ann", 1);
  const auto tokens = collect_private_tokens({"/home/ann/My Scans/", "C:\\x", "/50% off"});
  EXPECT_EQ(tokens.front(), "/home/ann/My Scans/");
  EXPECT_THAT(tokens, testing::IsSupersetOf({"My Scans", "ann", "C:/x", "C:\\x", "/50%% off"}));
  EXPECT_TRUE(std::ranges::is_sorted(tokens, std::greater(), &std::string::size));
}

}  // namespace
}  // namespace torvane::activity
