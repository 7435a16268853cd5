#pragma once
#include <functional>
#include <memory>
#include <string>
#include <variant>

#include "core/auth/proof_signer.h"
#include "core/base/stop.h"

namespace api_client {

struct Anonymous {};
struct Bearer;
struct ProofBound;

// As whom a request goes out.
using Credential = std::variant<Anonymous, Bearer, ProofBound>;

// Gives what the request goes out with once more when the service refuses its token. Throws why there is nothing.
using Renewal = std::function<Credential(const core::Stop&)>;

struct Bearer {
  std::string access_token;
  Renewal renew = {};
};
// The token is worth nothing without the key, which signs every request.
struct ProofBound {
  std::string access_token;
  std::shared_ptr<auth::ProofSigner> signer;
  Renewal renew = {};
};

}  // namespace api_client
