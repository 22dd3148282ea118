#include "phone_link/capture_view.h"

#include "media/accepted_files.h"
#include "platform/files.h"

namespace torvane::phone_link {
namespace {

constexpr uint64_t kFewestPictures = 2;  // of a folder that a model can be made from

uint64_t count_pictures(const Path& folder) {
  const auto names = platform::list_folder(folder).value_or(std::vector<std::string>());
  return std::ranges::count_if(names, [](const Path& name) { return name.extension() == ".png"; });
}

}  // namespace

Path cutout_folder(const CaptureSession& session) { return session.folder / "cutout"; }

bool is_photo_to_cut_out(const CaptureSession& session, const SessionFile& file) {
  return media::is_supported_image_file(file.name) &&
         platform::path_exists(session.folder / file.name);
}

CaptureView build_capture_view(const CaptureSession& session) {
  CaptureView view{.session_id = session.session_id,
                   .title = session.title,
                   .mode = session.mode,
                   .device_name = session.device_name,
                   .created_at = session.created_at,
                   .file_count = session.files.size(),
                   .folder = shown(session.folder)};
  uint64_t to_cut_out = 0;
  for (const SessionFile& file : session.files) {
    to_cut_out += is_photo_to_cut_out(session, file);
    view.total_bytes += file.size;
    view.photo_count += media::is_supported_image_file(file.name);
    if (media::is_supported_video_file(file.name))
      view.input_paths.push_back(shown(session.folder / file.name));
  }
  if (const uint64_t cut = count_pictures(cutout_folder(session)); cut > 0 && cut >= to_cut_out)
    view.cutout_folder = shown(cutout_folder(session));
  // Beside videos, a folder that no model can be made from would only stop them.
  if (view.input_paths.empty() || view.photo_count >= kFewestPictures)
    view.input_paths.push_back(view.cutout_folder.value_or(view.folder));
  return view;
}

}  // namespace torvane::phone_link
