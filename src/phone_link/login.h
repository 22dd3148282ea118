// How a phone becomes known, and how it is known again.
#pragma once

#include "phone_link/answers.h"

namespace torvane::phone_link {

// The phone whose key the request carries.
ApiResult<Device> authorize_phone(const Call& call);

// POST /v1/pair: trades the code on the screen for a key, which is told only here.
ApiResult<net::HttpResponse> pair_phone(const Call& call);
// GET /v1/hello: whether the key is good, and whose machine this is.
ApiResult<net::HttpResponse> hello_phone(const Call& call);

}  // namespace torvane::phone_link
