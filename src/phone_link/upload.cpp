#include "phone_link/upload.h"

#include "base/numbers.h"
#include "base/sha256.h"
#include "base/text.h"
#include "phone_link/complete.h"
#include "phone_link/login.h"
#include "phone_link/names.h"
#include "platform/files.h"
#include "platform/random.h"

namespace torvane::phone_link {
namespace {

constexpr size_t kMostFiles = 2000;
constexpr uint64_t kLargestFile = 20ull << 30;
constexpr size_t kPiece = 1 << 20;

// A phone sees its own captures only.
ApiResult<CaptureSession> find_device_session(const Call& call, const Device& device) {
  auto session = call.store.find_capture_session(call.session_id);
  if (!session || session->device_id != device.device_id)
    return refuse(404, "not_found", "Unknown upload.");
  return *std::move(session);
}

struct Upload {
  CaptureSession session;
  SessionFile file;
  Path part;
};

ApiResult<Upload> find_upload(const Call& call) {
  Upload upload;
  upload.session = TRY(find_device_session(call, TRY(authorize_phone(call))));
  if (call.index >= upload.session.files.size()) return refuse(404, "not_found", "Unknown file.");
  upload.file = upload.session.files[call.index];
  upload.part = part_file_path(upload.session, call.index);
  return upload;
}

uint64_t received_bytes(const Path& part) {
  const auto status = platform::link_status(part);
  return status ? status->size : 0;
}

net::HttpResponse received_answer(uint64_t bytes) { return json_answer({{"received", bytes}}); }

ApiResult<SessionFile> accept_file(const SessionFile& announced) {
  auto name = safe_capture_file_name(announced.name);
  if (!name) return refuse(415, "bad_type", "Not a supported file: " + announced.name);
  if (announced.size < 1 || announced.size > kLargestFile)
    return refuse(413, "too_large", "File size is not allowed: " + announced.name);
  if (!is_sha256(announced.sha256)) return refuse(400, "bad_request", "Bad file hash.");
  return SessionFile{*std::move(name), announced.size, lower_ascii(announced.sha256)};
}

struct ContentRange {
  uint64_t first, last, total;
  uint64_t length() const { return last - first + 1; }
};

// "bytes 0-99/1000"
std::optional<ContentRange> parse_content_range(std::string_view text) {
  constexpr std::string_view kUnit = "bytes ";
  if (!text.starts_with(kUnit)) return std::nullopt;
  text.remove_prefix(kUnit.size());
  const size_t slash = text.find('/'), hyphen = text.find('-');
  if (slash == text.npos || hyphen > slash) return std::nullopt;
  const auto first = parse_number<uint64_t>(text.substr(0, hyphen));
  const auto last = parse_number<uint64_t>(text.substr(hyphen + 1, slash - hyphen - 1));
  const auto total = parse_number<uint64_t>(text.substr(slash + 1));
  if (!first || !last || !total || *first > *last || *last >= *total) return std::nullopt;
  return ContentRange{*first, *last, *total};
}

// Fills the buffer as far as the body reaches. When the connection breaks, what came before counts.
size_t read_piece(net::HttpBody& body, std::span<char> buffer) {
  size_t size = 0;
  while (size < buffer.size()) {
    const auto read = body.read(buffer.subspan(size));
    if (!read || *read == 0) break;
    size += *read;
  }
  return size;
}

// The answer when the piece isn't the next one: another request may have gone on in the meantime,
// because the phone had given up the connection that this one came on.
ApiResult<std::optional<net::HttpResponse>> append(const Call& call, const Upload& upload,
                                                   uint64_t offset, std::string_view bytes) {
  const auto lock = call.store.lock_session(upload.session.session_id);
  if (offset == 0) {
    const auto now = call.store.find_capture_session(call.session_id);
    if (now && now->is_complete()) return received_answer(upload.file.size);
  }
  const uint64_t received = received_bytes(upload.part);
  if (received != offset)
    return json_answer({{"error", "offset_mismatch"},
                        {"message", "Send from the received offset."},
                        {"received", received}},
                       409);
  const auto part = TRY(platform::File::append(upload.part));
  TRY(part.write(bytes));
  return std::nullopt;
}

}  // namespace

ApiResult<net::HttpResponse> create_capture_session(const Call& call) {
  const Device device = TRY(authorize_phone(call));
  const auto body = TRY(read_record<SessionBody>(call.request));
  if (body.files.empty() || body.files.size() > kMostFiles)
    return refuse(400, "bad_request", "A capture needs 1 to 2000 files.");
  CaptureSession session{.session_id = platform::random_uuid().text(),
                         .device_id = device.device_id,
                         .device_name = device.name,
                         .title = clean_capture_title(body.title),
                         .mode = body.mode == "turntable" ? "turntable" : "walkaround",
                         .created_at = seconds_since_1970(),
                         .status = std::string(kReceiving)};
  for (const SessionFile& file : body.files) session.files.push_back(TRY(accept_file(file)));
  session.folder = call.store.new_session_folder(body.title, session.session_id);
  if (const auto saved = call.store.save_capture_session(session); !saved) {
    (void)platform::remove_tree(session.folder);  // on a full disk, each try would leave one
    return std::unexpected(saved.error());
  }
  return json_answer({{"sessionId", session.session_id}});
}

ApiResult<net::HttpResponse> get_capture_file_offset(const Call& call) {
  const Upload upload = TRY(find_upload(call));
  return received_answer(upload.session.is_complete() ? upload.file.size
                                                      : received_bytes(upload.part));
}

ApiResult<net::HttpResponse> upload_capture_file(const Call& call) {
  const Upload upload = TRY(find_upload(call));
  if (upload.session.is_complete()) return received_answer(upload.file.size);
  const auto range = parse_content_range(call.request.header("content-range").value_or(""));
  if (!range) return refuse(400, "bad_request", "Missing or bad Content-Range.");
  const auto mismatch = [] {
    return refuse(400, "bad_request", "Content-Range does not match the file.");
  };
  if (range->total != upload.file.size ||
      call.request.body_size.value_or(range->length()) != range->length())
    return mismatch();
  if (range->length() > kBodyLimit) return refuse(413, "", "The request is too large");

  std::string buffer(std::min<uint64_t>(range->length(), kPiece), '\0');
  for (uint64_t offset = range->first; offset <= range->last;) {
    const size_t wanted = std::min<uint64_t>(buffer.size(), range->last + 1 - offset);
    const size_t size = read_piece(call.request.body, std::span(buffer).first(wanted));
    if (size == 0) return mismatch();
    if (auto answer = TRY(append(call, upload, offset, std::string_view(buffer).substr(0, size))))
      return *std::move(answer);
    offset += size;
  }
  char more = 0;
  if (call.request.body.read({&more, 1}).value_or(0) > 0) return mismatch();
  return received_answer(range->last + 1);
}

ApiResult<net::HttpResponse> complete_capture_session(const Call& call) {
  const Device device = TRY(authorize_phone(call));
  TRY(find_device_session(call, device));
  const auto lock = call.store.lock_session(call.session_id);
  CaptureSession session = TRY(find_device_session(call, device));
  if (!session.is_complete()) {
    json::Array bad;
    for (const size_t index : find_bad_files(session)) bad.emplace_back(index);
    if (!bad.empty()) return json_answer({{"badFiles", std::move(bad)}}, 422);
    TRY(install_capture(call.store, session));
    if (call.store.captured) call.store.captured(session);
  }
  remove_parts(session);
  return json_answer({{"projectId", session.session_id}, {"status", "imported"}});
}

}  // namespace torvane::phone_link
