// What the desktop pages hear while a model is exported.
#pragma once

#include <chrono>
#include <functional>
#include <string>
#include <string_view>

#include "reconstruction/splats/kept_splats.h"

namespace torvane::reconstruction {

// Takes the name of an event and its payload, a JSON document.
using SendEvent = std::function<void(std::string_view name, const std::string& payload)>;

// "gaussian-export-progress", for each step of writing edit.ply.
SplatProgress edit_export_progress(SendEvent send, std::string project_id);

// "gaussian-html-export-progress", when the phase or the whole percent has changed.
class HtmlExportProgress {
 public:
  HtmlExportProgress(SendEvent send, std::string export_id)
      : send_(std::move(send)), export_id_(std::move(export_id)) {}
  void report(std::string_view phase, double percent);

 private:
  const SendEvent send_;
  const std::string export_id_;
  std::string phase_;
  double percent_ = 0;
};

// "gaussian-model-export-progress", at most every 50 ms, and at the end of a phase.
class ModelExportProgress {
 public:
  ModelExportProgress(SendEvent send, std::string export_id, std::string project_id)
      : send_(std::move(send)),
        export_id_(std::move(export_id)),
        project_id_(std::move(project_id)) {}
  void report(std::string_view phase, uint64_t done, uint64_t total);

 private:
  const SendEvent send_;
  const std::string export_id_, project_id_;
  std::chrono::steady_clock::time_point sent_;
};

}  // namespace torvane::reconstruction
