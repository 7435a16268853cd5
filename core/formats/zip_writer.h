#pragma once
#include <cstdint>
#include <string>
#include <string_view>

namespace formats {

// Writes a ZIP archive in memory. The same entries always give the same bytes: their time is 1980-01-01.
class ZipWriter {
 public:
  void store(std::string_view name, std::string_view bytes);    // as it is, as the first entry of an EPUB must be
  void deflate(std::string_view name, std::string_view bytes);  // compressed
  std::string finish();

 private:
  void add(std::string_view name, std::string_view bytes, std::string_view packed, std::uint16_t method);
  std::string archive_, directory_;
  std::uint16_t count_ = 0;
};

}  // namespace formats
