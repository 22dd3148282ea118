// What the desktop pages hear while a model is exported.
#pragma once

#include <chrono>
#include <functional>
#include <string>
#include <string_view>

#include "json/type.h"
#include "reconstruction/splats/kept_splats.h"

namespace torvane::reconstruction {

// For each step of writing edit.ply.
struct EditExportProgress {
  std::string project_id;
  uint64_t processed_splats = 0, total_splats = 0;
  double progress = 0;  // percent
  static const json::Type& json();
};
SplatProgress edit_export_progress(std::function<void(const EditExportProgress&)> send,
                                   std::string project_id);

// When the phase or the whole percent has changed.
struct HtmlExportStep {
  std::string export_id;
  std::string phase;
  double progress = 0;
  static const json::Type& json();
};
class HtmlExportProgress {
 public:
  using Send = std::function<void(const HtmlExportStep&)>;
  HtmlExportProgress(Send send, std::string export_id)
      : send_(std::move(send)), last_{std::move(export_id)} {}
  void report(std::string_view phase, double percent);

 private:
  const Send send_;
  HtmlExportStep last_;
};

// At most every 50 ms, and at the end of a phase.
struct ModelExportStep {
  std::string export_id;
  std::string project_id;
  std::string phase;
  double progress = 0;
  static const json::Type& json();
};
class ModelExportProgress {
 public:
  using Send = std::function<void(const ModelExportStep&)>;
  ModelExportProgress(Send send, std::string export_id, std::string project_id)
      : send_(std::move(send)),
        export_id_(std::move(export_id)),
        project_id_(std::move(project_id)) {}
  void report(std::string_view phase, uint64_t done, uint64_t total);

 private:
  const Send send_;
  const std::string export_id_, project_id_;
  std::chrono::steady_clock::time_point sent_;
};

}  // namespace torvane::reconstruction
