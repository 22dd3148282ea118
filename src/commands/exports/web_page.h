// The model as one page that opens in any browser, without a network.
#pragma once

#include "commands/exports/web_page_html.h"
#include "commands/services.h"
#include "reconstruction/splats/export_progress.h"

namespace torvane::commands {

inline constexpr Event<reconstruction::HtmlExportStep> kHtmlExportProgress{
    "gaussian-html-export-progress"};

struct BeginHtmlExport {
  std::string project_id;
  uint64_t edit_revision = 0;
  HtmlView view;
  HtmlLocale locale = HtmlLocale::kZhCn;
  static const json::Type& json();
};
struct BegunExport {
  std::string export_id;
  Path destination_path;  // the name that it will have if nobody takes it meanwhile
  static const json::Type& json();
};
Result<BegunExport> begin_gaussian_html_export(Services& services, const BeginHtmlExport& request);

struct ExportToken {
  std::string export_id;
  static const json::Type& json();
};
struct ExportedPage {
  Path path;
  uint64_t file_size = 0;
  uint64_t splat_count = 0;
  static const json::Type& json();
};
Result<ExportedPage> commit_gaussian_html_export(Services& services, const ExportToken& request);
// An export that has ended is no failure.
Result<> cancel_gaussian_html_export(Services& services, const ExportToken& request);

}  // namespace torvane::commands
