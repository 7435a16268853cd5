/*
 * Makes a P-256 key and a self-signed certificate valid for a day, loads both into a server
 * context and writes the certificate alone to a temporary file. A client that takes this file as
 * its authority can then verify a server that uses the context. The file and the context last as
 * long as the object.
 */
#include "tests/support/certificate.h"

#include <openssl/pem.h>
#include <openssl/ssl.h>
#include <openssl/x509v3.h>
#include <unistd.h>

#include <cstdio>
#include <stdexcept>

namespace support {

Certificate::Certificate() : file_("/tmp/certificate-XXXXXX"), context_(SSL_CTX_new(TLS_server_method())) {
  EVP_PKEY* key = EVP_EC_gen("P-256");
  X509* certificate = X509_new();
  X509_set_version(certificate, X509_VERSION_3);
  ASN1_INTEGER_set(X509_get_serialNumber(certificate), 1);
  // Starting an hour back keeps a small clock difference from making it not yet valid.
  X509_gmtime_adj(X509_getm_notBefore(certificate), -3600);
  X509_gmtime_adj(X509_getm_notAfter(certificate), 24 * 3600);
  X509_NAME* name = X509_get_subject_name(certificate);
  X509_NAME_add_entry_by_txt(name, "CN", MBSTRING_ASC, reinterpret_cast<const unsigned char*>("localhost"), -1, -1, 0);
  // Issuer and subject are the same, as the certificate is signed with its own key.
  X509_set_issuer_name(certificate, name);
  X509_set_pubkey(certificate, key);
  X509_EXTENSION* hosts = X509V3_EXT_conf_nid(nullptr, nullptr, NID_subject_alt_name, "DNS:localhost,IP:127.0.0.1");
  X509_add_ext(certificate, hosts, -1);
  X509_EXTENSION_free(hosts);
  const bool signs = X509_sign(certificate, key, EVP_sha256()) && SSL_CTX_use_certificate(context_, certificate) == 1 &&
                     SSL_CTX_use_PrivateKey(context_, key) == 1;

  // mkstemp replaces the X's within file_, which holds the real path from here on.
  std::FILE* file = fdopen(mkstemp(file_.data()), "w");
  const bool writes = file && PEM_write_X509(file, certificate);
  if (file) std::fclose(file);
  // The context took references of its own to both, so these can go.
  X509_free(certificate);
  EVP_PKEY_free(key);
  if (!signs || !writes) throw std::runtime_error("no certificate could be made");
}

Certificate::~Certificate() {
  unlink(file_.c_str());
  SSL_CTX_free(context_);
}

}  // namespace support
