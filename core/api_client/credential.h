#pragma once
#include <memory>
#include <string>
#include <variant>

#include "core/auth/proof_signer.h"

namespace api_client {

struct Anonymous {};
struct Bearer {
  std::string access_token;
};
// The token is worth nothing without the key, which signs every request.
struct ProofBound {
  std::string access_token;
  std::shared_ptr<auth::ProofSigner> signer;
};

// As whom a request goes out.
using Credential = std::variant<Anonymous, Bearer, ProofBound>;

}  // namespace api_client
