#pragma once
#include <string>

struct ssl_ctx_st;

namespace support {

// A fresh certificate for localhost and 127.0.0.1. Nobody trusts it who does not read its file.
class Certificate {
 public:
  Certificate();
  ~Certificate();
  Certificate(const Certificate&) = delete;

  const std::string& file() const { return file_; }  // for net::Options::ca_file
  ssl_ctx_st* context() const { return context_; }   // for servers that show it

 private:
  std::string file_;
  ssl_ctx_st* context_;
};

}  // namespace support
