#include "engines/video_info.h"

#include "json/record_cases.h"

namespace torvane::engines {
namespace {

TEST(VideoInfo, ReadsWhatOlderVersionsSaved) {
  json::check_record<VideoInfo>({
      {R"({"duration":10,"width":1920,"height":1080,"fps":29.97,"totalFrames":300,"codec":"h264","rotation":-90})",
       R"({"duration":10.0,"width":1920,"height":1080,"fps":29.97,"totalFrames":300,"codec":"h264","rotation":-90,"pixelFormat":"","hasAlpha":false})"},
      {R"({"duration":10,"width":1,"height":1,"fps":1,"totalFrames":1,"codec":""})",
       "missing field `rotation`"},
      {R"([10,1920,1080,25,250,"h264",0,""])", "invalid length 8"},
  });
}

}  // namespace
}  // namespace torvane::engines
