// What ffprobe and ffmpeg may take a user's video for.
#pragma once

namespace torvane::engines {

// For -format_whitelist, before every video. These formats hold all that they show. Without the
// list a playlist that is called garden.mp4 would open files anywhere on the machine.
inline constexpr const char* kVideoFormats = "mov,matroska,avi,mpegts,mpeg,asf,flv,ogg,mxf";

}  // namespace torvane::engines
