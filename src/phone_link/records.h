// What the phone link keeps, what phones send, and what the pages are shown.
#pragma once

#include <string>
#include <vector>

#include "json/type.h"

namespace torvane::phone_link {

// A paired phone.
struct Device {
  std::string device_id;
  std::string name;
  std::string key_sha256;  // of the key that the phone alone has
  int64_t paired_at = 0;   // seconds since 1970, as all times here
  static const json::Type& json();
};

// state.json
struct LinkState {
  std::string pc_id;
  std::string pc_name;
  std::vector<Device> devices;
  static const json::Type& json();
};

struct SessionFile {
  std::string name;
  uint64_t size = 0;
  std::string sha256;
  static const json::Type& json();
};

inline constexpr std::string_view kReceiving = "receiving";
inline constexpr std::string_view kComplete = "complete";

// .torvane-session.json: a capture, from its announcement on.
struct CaptureSession {
  std::string session_id;
  std::string device_id;
  std::string device_name;
  std::string title;
  std::string mode;  // "turntable" or "walkaround"
  int64_t created_at = 0;
  std::vector<SessionFile> files;
  std::string status;
  Path folder;

  bool is_complete() const { return status == kComplete; }
  static const json::Type& json();
};

struct PairBody {
  std::string pair;
  std::string device_name;
  std::string device_id;
  static const json::Type& json();
};

struct SessionBody {
  std::string title;
  std::string mode;
  std::vector<SessionFile> files;
  static const json::Type& json();
};

struct DeviceView {
  std::string device_id;
  std::string name;
  int64_t paired_at = 0;
  static const json::Type& json();
};

struct CaptureView {
  std::string session_id;
  std::string title;
  std::string mode;
  std::string device_name;
  int64_t created_at = 0;
  uint64_t file_count = 0;
  uint64_t total_bytes = 0;
  std::string folder;
  std::vector<std::string> input_paths;  // what a model is made from
  uint64_t photo_count = 0;
  std::optional<std::string> cutout_folder;  // when every photo has lost its background
  static const json::Type& json();
};

// How far the photos of a capture are on their way to lose their background.
struct CutoutProgress {
  std::string session_id;
  std::string phase;  // "download", "photos", then "done", "cancelled" or "failed"
  uint64_t done = 0;
  uint64_t total = 0;
  std::optional<std::string> message;
  static const json::Type& json();
};

struct PhoneLinkStatus {
  bool running = false;
  std::optional<uint16_t> port;
  std::string pc_name;
  std::vector<std::string> hosts;
  std::optional<std::string> qr_svg;
  uint64_t code_seconds_left = 0;
  std::vector<DeviceView> devices;
  std::vector<CaptureView> captures;  // newest first
  std::string captures_folder;
  bool removes_backgrounds = false;  // the network for it is here, or can be downloaded
  static const json::Type& json();
};

}  // namespace torvane::phone_link
