#pragma once
#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "core/formats/zip.h"

namespace convert {

// Throws ConvertError when the book is protected. To be asked before anything else of the book is read.
void check_protection(const formats::ZipArchive& archive);

bool epub_drm(formats::ByteView file);  // never fails

// The fonts of a book that are obfuscated, in one of the two ways that anybody can undo.
class ScrambledFonts {
 public:
  ScrambledFonts() = default;
  // Of a book that is not protected. `identifiers` as its package has them, the unique one first.
  ScrambledFonts(const formats::ZipArchive& archive, const std::vector<std::string>& identifiers);

  void unscramble(std::size_t entry, std::string& bytes) const;  // leaves other files as they are

 private:
  struct Key {
    std::string bytes;
    std::size_t reach = 0;  // so many bytes at the front of a font are scrambled
  };
  std::map<std::size_t, Key> keys_;  // by the archive's entries
};

}  // namespace convert
