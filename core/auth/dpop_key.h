#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "core/auth/es256.h"
#include "core/net/url.h"

namespace auth {

// The key pair of one sign-in.
class DpopKey {
 public:
  static DpopKey generate();
  static DpopKey from_secret(std::string_view secret);  // throws AuthError
  std::string export_secret() const;                    // for the stored session, and nowhere else

  std::string proof(std::string_view method, const net::Url& url, std::optional<std::string_view> access_token,
                    const std::optional<std::string>& nonce, std::uint64_t issued_at, std::string_view id) const;

 private:
  explicit DpopKey(Es256Key key);

  Es256Key key_;
  std::string header_;  // the same in every proof
};

}  // namespace auth
