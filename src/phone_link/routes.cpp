#include "phone_link/routes.h"

#include "base/numbers.h"
#include "base/text.h"
#include "phone_link/login.h"
#include "phone_link/upload.h"

namespace torvane::phone_link {
namespace {

struct Route {
  std::string_view method, path;
  ApiResult<net::HttpResponse> (*answer)(const Call&);
};
constexpr Route kRoutes[] = {
    {"POST", "/v1/pair", pair_phone},
    {"GET", "/v1/hello", hello_phone},
    {"POST", "/v1/sessions", create_capture_session},
    {"GET", "/v1/sessions/{id}/files/{index}", get_capture_file_offset},
    {"PUT", "/v1/sessions/{id}/files/{index}", upload_capture_file},
    {"POST", "/v1/sessions/{id}/complete", complete_capture_session},
};

// By the path's parts; what stands in braces is anything.
bool leads_to(const std::string& path, const Route& route) {
  return std::ranges::equal(split(path, '/'), split(route.path, '/'),
                            [](std::string_view part, std::string_view wanted) {
                              return wanted.starts_with('{') ? !part.empty() : part == wanted;
                            });
}

ApiResult<net::HttpResponse> answer(LinkStore& store, const net::HttpRequest& request) {
  const Route* found = nullptr;
  for (const Route& route : kRoutes)
    if (leads_to(request.path, route) && (!found || route.method == request.method)) found = &route;
  if (!found) return refuse(404, "", "");
  if (found->method != request.method) return refuse(405, "", "");
  if (request.body_size.value_or(0) > kBodyLimit)
    return refuse(413, "", "The request is too large");

  Call call{.store = store, .request = request};
  const auto parts = split(request.path, '/');  // "", "v1", "sessions", id, "files", index
  if (parts.size() > 3) call.session_id = parts[3];
  if (parts.size() > 5) {
    const auto index = parse_number<uint64_t>(parts[5]);
    if (!index) return refuse(400, "", "The file's index is not a number");
    call.index = *index;
  }
  return found->answer(call);
}

// A phone that is still sending would miss its answer, and lose its connection.
void read_rest(const net::HttpRequest& request) {
  std::string piece(64 << 10, '\0');
  for (uint64_t size = 0; size <= kBodyLimit;) {
    const auto read = request.body.read(piece);
    if (!read || *read == 0) return;
    size += *read;
  }
}

}  // namespace

net::HttpHandler route_phone_link(std::shared_ptr<LinkStore> store) {
  return [store = std::move(store)](const net::HttpRequest& request) {
    auto answered = answer(*store, request);
    if (request.body_size.value_or(0) <= kBodyLimit) read_rest(request);
    return answered ? *std::move(answered) : error_answer(answered.error());
  };
}

}  // namespace torvane::phone_link
