#include "phone_link/records.h"

#include "json/record.h"

namespace torvane::phone_link {

JSON_RECORD(Device, required("deviceId", &Device::device_id), required("name", &Device::name),
            required("keySha256", &Device::key_sha256), required("pairedAt", &Device::paired_at));

JSON_RECORD(LinkState, required("pcId", &LinkState::pc_id), required("pcName", &LinkState::pc_name),
            defaulted("devices", &LinkState::devices));

JSON_RECORD(SessionFile, required("name", &SessionFile::name), required("size", &SessionFile::size),
            required("sha256", &SessionFile::sha256));

JSON_RECORD(CaptureSession, required("sessionId", &CaptureSession::session_id),
            required("deviceId", &CaptureSession::device_id),
            required("deviceName", &CaptureSession::device_name),
            required("title", &CaptureSession::title), required("mode", &CaptureSession::mode),
            required("createdAt", &CaptureSession::created_at),
            required("files", &CaptureSession::files), required("status", &CaptureSession::status),
            required("folder", &CaptureSession::folder));

JSON_RECORD(PairBody, required("pair", &PairBody::pair),
            required("deviceName", &PairBody::device_name),
            required("deviceId", &PairBody::device_id));

JSON_RECORD(SessionBody, required("title", &SessionBody::title),
            required("mode", &SessionBody::mode), required("files", &SessionBody::files));

JSON_RECORD(DeviceView, required("deviceId", &DeviceView::device_id),
            required("name", &DeviceView::name), required("pairedAt", &DeviceView::paired_at));

JSON_RECORD(CaptureView, required("sessionId", &CaptureView::session_id),
            required("title", &CaptureView::title), required("mode", &CaptureView::mode),
            required("deviceName", &CaptureView::device_name),
            required("createdAt", &CaptureView::created_at),
            required("fileCount", &CaptureView::file_count),
            required("totalBytes", &CaptureView::total_bytes),
            required("folder", &CaptureView::folder),
            required("inputPaths", &CaptureView::input_paths),
            required("photoCount", &CaptureView::photo_count),
            nullable("cutoutFolder", &CaptureView::cutout_folder));

JSON_RECORD(CutoutProgress, required("sessionId", &CutoutProgress::session_id),
            required("phase", &CutoutProgress::phase), required("done", &CutoutProgress::done),
            required("total", &CutoutProgress::total),
            nullable("message", &CutoutProgress::message));

JSON_RECORD(PhoneLinkStatus, required("running", &PhoneLinkStatus::running),
            nullable("port", &PhoneLinkStatus::port), required("pcName", &PhoneLinkStatus::pc_name),
            required("hosts", &PhoneLinkStatus::hosts), nullable("qrSvg", &PhoneLinkStatus::qr_svg),
            required("codeSecondsLeft", &PhoneLinkStatus::code_seconds_left),
            required("devices", &PhoneLinkStatus::devices),
            required("captures", &PhoneLinkStatus::captures),
            required("capturesFolder", &PhoneLinkStatus::captures_folder),
            required("removesBackgrounds", &PhoneLinkStatus::removes_backgrounds));

}  // namespace torvane::phone_link
