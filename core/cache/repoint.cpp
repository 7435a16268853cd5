#include "core/cache/cache.h"
#include "core/cache/error.h"

namespace cache {

std::uint32_t Cache::repoint_highlight(const Id& from, const Id&, const Id&) {
  throw CacheError::corrupt_op("highlight " + from.text() + " cannot go on under another id yet");
}

}  // namespace cache
