#include "net/tls_identity.h"

#include <openssl/evp.h>
#include <openssl/x509.h>
#include <openssl/x509v3.h>

#include "base/sha256.h"

namespace torvane::net {
namespace {

template <auto function>
struct Free {
  template <class T>
  void operator()(T* object) const {
    function(object);
  }
};
using Key = std::unique_ptr<EVP_PKEY, Free<EVP_PKEY_free>>;
using Certificate = std::unique_ptr<X509, Free<X509_free>>;
using KeyInfo = std::unique_ptr<PKCS8_PRIV_KEY_INFO, Free<PKCS8_PRIV_KEY_INFO_free>>;

template <class T>
std::string der(int (*write)(const T*, unsigned char**), const T* object) {
  unsigned char* bytes = nullptr;
  const int size = write(object, &bytes);
  if (size <= 0) return "";
  std::string text(reinterpret_cast<const char*>(bytes), size);
  OPENSSL_free(bytes);
  return text;
}

bool add_host(X509* certificate, const std::string& host) {
  const std::unique_ptr<X509_EXTENSION, Free<X509_EXTENSION_free>> name(
      X509V3_EXT_conf_nid(nullptr, nullptr, NID_subject_alt_name, ("DNS:" + host).c_str()));
  return name && X509_add_ext(certificate, name.get(), -1);
}

bool fill(X509* certificate, EVP_PKEY* key, const std::string& common_name,
          const std::string& host) {
  X509_NAME* name = X509_get_subject_name(certificate);
  return X509_set_version(certificate, X509_VERSION_3) &&
         ASN1_INTEGER_set(X509_get_serialNumber(certificate), 1) &&
         ASN1_TIME_set_string_X509(X509_getm_notBefore(certificate), "19750101000000Z") &&
         ASN1_TIME_set_string_X509(X509_getm_notAfter(certificate), "40960101000000Z") &&
         X509_NAME_add_entry_by_txt(name, "CN", MBSTRING_UTF8,
                                    reinterpret_cast<const unsigned char*>(common_name.data()),
                                    static_cast<int>(common_name.size()), -1, 0) &&
         X509_set_issuer_name(certificate, name) && X509_set_pubkey(certificate, key) &&
         add_host(certificate, host) && X509_sign(certificate, key, EVP_sha256());
}

}  // namespace

std::string TlsIdentity::digest() const { return sha256_text(certificate); }

bool TlsIdentity::matches() const {
  const auto* bytes = reinterpret_cast<const unsigned char*>(certificate.data());
  const Certificate own(d2i_X509(nullptr, &bytes, static_cast<long>(certificate.size())));
  bytes = reinterpret_cast<const unsigned char*>(private_key.data());
  const Key key(d2i_AutoPrivateKey(nullptr, &bytes, static_cast<long>(private_key.size())));
  return own && key && X509_check_private_key(own.get(), key.get()) == 1;
}

Result<TlsIdentity> make_tls_identity(const std::string& common_name, const std::string& host) {
  const Key key(EVP_EC_gen("P-256"));
  const Certificate certificate(X509_new());
  if (!key || !certificate || !fill(certificate.get(), key.get(), common_name, host))
    return fail(Error::io(IoKind::kOther, "A TLS certificate could not be made"));
  const KeyInfo info(EVP_PKEY2PKCS8(key.get()));
  return TlsIdentity{der(i2d_X509, certificate.get()), der(i2d_PKCS8_PRIV_KEY_INFO, info.get())};
}

}  // namespace torvane::net
