#pragma once
#include <libdeflate.h>

#include <string>
#include <string_view>
#include <vector>

// PDF files put together object by object, without a cross-reference table.
inline std::string pdf_stream(std::string_view entries, std::string_view data) {
  return "<<" + std::string(entries) + "/Length " + std::to_string(data.size()) + ">>stream\n" + std::string(data) +
         "\nendstream";
}

// Objects 1, 2, ...; the first is the catalog.
inline std::string pdf_file(const std::vector<std::string>& objects, std::string_view trailer = {}) {
  std::string file = "%PDF-1.7\n";
  for (std::size_t i = 0; i < objects.size(); ++i)
    file += std::to_string(i + 1) + " 0 obj\n" + objects[i] + "\nendobj\n";
  return (file += "trailer <</Root 1 0 R ").append(trailer).append(">>");
}

inline std::string zlib_packed(std::string_view bytes) {
  auto* compressor = libdeflate_alloc_compressor(6);
  std::string packed(libdeflate_zlib_compress_bound(compressor, bytes.size()), '\0');
  packed.resize(libdeflate_zlib_compress(compressor, bytes.data(), bytes.size(), packed.data(), packed.size()));
  libdeflate_free_compressor(compressor);
  return packed;
}

// An object stream: `places` are pairs of a number and an offset.
inline std::string packed_objects(int count, std::string_view places, std::string_view objects) {
  return pdf_stream(
      "/Type/ObjStm/Filter/FlateDecode/N " + std::to_string(count) + "/First " + std::to_string(places.size()),
      zlib_packed(std::string(places).append(objects)));
}
