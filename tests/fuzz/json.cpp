// Random and mutated JSON for json::Value and for every record that is linked in: nothing crashes, and what reads is
// written and read back the same.

#include <cstdlib>
#include <cstring>
#include <memory>

#include "tests/core/json/sample_records.h"
#include "tests/support/json_types.h"

extern "C" std::size_t LLVMFuzzerMutate(std::uint8_t* data, std::size_t size, std::size_t limit);

namespace {

void check(const json::Listed& listed, std::string_view text) {
  const json::Type& type = *listed.type;
  const std::unique_ptr<void, void (*)(void*)> value(listed.make(), listed.drop), again(listed.make(), listed.drop);
  json::Error error;
  if (!json::read_whole(text, type, value.get(), error)) {
    if (error.message.empty()) std::abort();
    return;
  }
  const std::string written = json::write_whole(type, value.get(), false);
  if (!json::read_whole(written, type, again.get(), error)) std::abort();
  if (!json::equal(type, value.get(), again.get())) std::abort();
}

const json::Listed& chosen(std::uint8_t first) {
  const auto all = support::listed_json_types();
  return *all[first % all.size()];
}

}  // namespace

// The first byte chooses the record.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  if (size == 0) return 0;
  const std::string text(reinterpret_cast<const char*>(data) + 1, size - 1);
  check(chosen(data[0]), text);
  static const json::Listed any{&json::TypeOf<json::Value>::get(), json::make<json::Value>, json::drop<json::Value>};
  check(any, text);
  return 0;
}

// Now and then starts again from a text that the record reads.
extern "C" std::size_t LLVMFuzzerCustomMutator(std::uint8_t* data, std::size_t size, std::size_t limit, unsigned seed) {
  std::mt19937_64 random(seed);
  if (size > 0 && random() % 8 == 0) {
    const std::string text = support::random_json(*chosen(data[0]).type, random);
    size = std::min(limit, text.size() + 1);
    std::memcpy(data + 1, text.data(), size - 1);
  }
  return random() % 64 == 0 ? size : LLVMFuzzerMutate(data, size, limit);
}
