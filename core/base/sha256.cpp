// Apart from the other digests: the widgets use only those, and do not load this library.
#include <openssl/sha.h>

#include "core/base/digest.h"

namespace core {

Digest sha256(std::string_view bytes) {
  Digest digest;
  SHA256(reinterpret_cast<const std::uint8_t*>(bytes.data()), bytes.size(), digest.data());
  return digest;
}

}  // namespace core
