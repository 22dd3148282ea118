// Who this machine is to those that connect to it: a certificate that it has signed itself. Peers
// know it by its digest, which they were told on another way.
#pragma once

#include "base/result.h"

namespace torvane::net {

struct TlsIdentity {
  std::string certificate;  // DER
  std::string private_key;  // DER, PKCS #8

  std::string digest() const;  // SHA-256 of the certificate, in lower-case hexadecimal digits
  // The key belongs to the certificate.
  bool matches() const;
};

// On the curve P-256, and valid for longer than any machine lives. The host is the name under which
// this machine is called.
Result<TlsIdentity> make_tls_identity(const std::string& common_name,
                                      const std::string& host = "torvane.local");

}  // namespace torvane::net
