// The exports that agents have ever asked for, as mcp-exports.json in the application's folder
// keeps them. Whoever uses this guards it.
#pragma once

#include <map>

#include "mcp/exports/export_job.h"

namespace torvane::mcp {

class ExportJobs {
 public:
  // Reads the file once. What a killed program was at is interrupted, and leaves nothing behind.
  ServiceResult<> load();
  ServiceResult<> save() const;

  // Null when there is none.
  ExportJob* find(const Uuid& export_id);
  ExportJob* find(const std::function<bool(const ExportJob&)>& is_wanted);
  ExportJob* active();  // there is one at most

  void add(const ExportJob& job) { jobs_[job.export_id] = job; }
  void remove(const Uuid& export_id) { jobs_.erase(export_id); }

 private:
  bool loaded_ = false;
  std::map<Uuid, ExportJob> jobs_;
};

}  // namespace torvane::mcp
