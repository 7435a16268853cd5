#pragma once
#include "local/http_server.h"
#include "tests/support/certificate.h"

namespace support {

using local::Visit;

// A server whose every answer the test decides. With a certificate it speaks TLS.
class ScriptedServer : public local::HttpServer {
 public:
  explicit ScriptedServer(Script script, const Certificate* certificate = nullptr, int port = 0)
      : HttpServer(std::move(script), certificate ? certificate->context() : nullptr, port) {}
};

}  // namespace support
