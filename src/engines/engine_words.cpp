#include "engines/engine_words.h"

#include <algorithm>
#include <initializer_list>

#include "base/text.h"
#include "engines/colmap/log_line.h"

namespace torvane::engines {
namespace {

using Markers = std::initializer_list<std::string_view>;

bool has_any(std::string_view text, Markers markers) {
  return std::ranges::any_of(markers, [&](std::string_view m) { return text.contains(m); });
}

bool is_out_of_memory_line(std::string_view line) {
  if (has_any(line, {"out_of_host_memory", "host memory", "cpu memory", "system memory"}))
    return false;
  return has_any(line, {"vk_error_out_of_device_memory", "error_out_of_device_memory",
                        "cuda_error_out_of_memory", "dxgi_error_out_of_memory"}) ||
         (has_any(line, {"out of memory", "outofmemory"}) &&
          has_any(line, {"wgpu", "gpu", "vram", "cuda", "vulkan", "metal", "d3d", "显存"}));
}

}  // namespace

bool is_disk_full_text(std::string_view text) {
  return has_any(lower_ascii(text), {"no space", "disk full", "disk is full"});
}

bool is_database_locked_text(std::string_view text) {
  return lower_ascii(text).contains("database is locked");
}

bool is_trainer_out_of_memory_text(std::string_view text) {
  const std::string lower = lower_ascii(text);
  return std::ranges::any_of(lines(lower), is_out_of_memory_line);
}

bool is_buffer_too_big_text(std::string_view text) {
  return has_any(lower_ascii(text), {"buffertoobig", "buffer too big", "exceeds max_buffer_size",
                                     "exceeds the maximum buffer size"});
}

bool is_device_lost_text(std::string_view text) {
  return has_any(lower_ascii(text),
                 {"devicelost", "device lost", "device_lost", "parent device is lost",
                  "vk_error_device_lost", "dxgi_error_device_removed", "显卡设备连接中断"});
}

bool is_unsupported_feature_text(std::string_view text) {
  return lower_ascii(text).contains("requested feature is not available on this device");
}

bool is_storage_failure_text(std::string_view text) {
  const std::string lower = lower_ascii(text);
  return has_any(lower, {"database is locked",
                         "database locked",
                         "unable to open database",
                         "failed to open database",
                         "cannot open database",
                         "read-only database",
                         "readonly database",
                         "no space left",
                         "disk full",
                         "disk is full",
                         "input/output error",
                         "being used by another process",
                         "used by another process",
                         "sharing violation",
                         "access denied",
                         "permission denied",
                         "数据库被锁定",
                         "无法打开数据库",
                         "磁盘空间不足",
                         "磁盘已满",
                         "另一个进程正在使用",
                         "拒绝访问",
                         "权限不足"}) ||
         (has_any(lower, {"io error", "i/o error"}) &&
          has_any(lower, {"database", "sqlite", "filesystem", "project file"}));
}

bool is_dataset_read_failure_text(std::string_view text) {
  return has_any(lower_ascii(text), {"early eof", "failed to load dataset", "no such file",
                                     "file not found", "access denied", "permission denied"});
}

bool is_no_usable_sparse_model_text(std::string_view text) {
  return has_any(lower_ascii(text), {"no initial image pair", "no good initial image pair",
                                     "could not find a good initial image pair",
                                     "failed to find an initial image pair", "no images registered",
                                     "registered 0 images", "failed to create any sparse model"});
}

bool is_non_finite_loss_text(std::string_view text) {
  return has_any(lower_ascii(text),
                 {"non-finite training loss", "training loss became nan", "numerical divergence"});
}

bool is_exception_text(std::string_view text) { return trim(text).starts_with("what():"); }

bool no_sparse_model_error(std::string_view text) {
  text = trim(text);
  while (text.ends_with('.')) text.remove_suffix(1);
  return equal_ignoring_case(text, "Failed to create any sparse model");
}

bool is_diagnostic_line(std::string_view line) {
  const std::string lower = lower_ascii(trim(line));
  if (is_storage_failure_text(lower) || is_dataset_read_failure_text(lower) ||
      is_trainer_out_of_memory_text(lower) || is_buffer_too_big_text(lower) ||
      is_device_lost_text(lower))
    return true;
  if (has_any(lower, {"check failed",
                      "assertion",
                      "fatal error",
                      "segmentation fault",
                      "access violation",
                      "terminate called",
                      "panic",
                      "std::bad_alloc",
                      "out of memory",
                      "out_of_memory",
                      "failed to read",
                      "failed to write",
                      "failed to open",
                      "failed to load",
                      "failed to allocate",
                      "cannot open",
                      "could not open",
                      "cannot read",
                      "could not read",
                      "unexpected eof",
                      "unexpected end of file",
                      "resource exhausted",
                      "out_of_host_memory",
                      "file does not exist",
                      "no such file",
                      "malformed",
                      "database disk image"}))
    return true;
  if (lower.starts_with("error:") && !no_sparse_model_error(std::string_view(lower).substr(6)))
    return true;
  if (const auto logged = parse_log_line(line)) {
    if (logged->severity == 'F') return true;
    if (logged->severity == 'E' && !no_sparse_model_error(logged->message)) return true;
  }
  return lower.contains("sqlite") &&
         has_any(lower, {"error", "busy", "locked", "corrupt", "not a database"});
}

}  // namespace torvane::engines
