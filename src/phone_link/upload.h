// Captures on their way: announced, sent in pieces that go on where the last one ended, and
// complete once every file is here as it was announced.
//
// A file's pieces lie in one part file, whose length is how much has been received. Only a capture
// that is complete has files under their own names.
#pragma once

#include "phone_link/answers.h"

namespace torvane::phone_link {

// POST /v1/sessions
ApiResult<net::HttpResponse> create_capture_session(const Call& call);
// GET /v1/sessions/{id}/files/{index}
ApiResult<net::HttpResponse> get_capture_file_offset(const Call& call);
// PUT /v1/sessions/{id}/files/{index}
ApiResult<net::HttpResponse> upload_capture_file(const Call& call);
// POST /v1/sessions/{id}/complete
ApiResult<net::HttpResponse> complete_capture_session(const Call& call);

}  // namespace torvane::phone_link
