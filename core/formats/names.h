#pragma once
#include <algorithm>
#include <cstddef>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>

#include "core/base/ascii.h"
#include "core/base/graphemes.h"
#include "core/base/text.h"

namespace formats {

// Finds the files of a book by their names. Where none has exactly the one asked for, a name will do that differs in
// the case of its letters, in how their accents are written, or in "\" for "/": to the systems that some books come
// from, all that is the same.
class Names {
 public:
  void reserve(std::size_t count) { exact_.reserve(count), alike_.reserve(count); }
  // The name must outlive this. Of equal ones the first counts.
  void add(std::string_view name, std::size_t number) {
    exact_.emplace(name, number);
    alike_.emplace(name, number);
  }
  std::optional<std::size_t> find(std::string_view name) const {
    if (const auto found = exact_.find(name); found != exact_.end()) return found->second;
    if (const auto found = alike_.find(name); found != alike_.end()) return found->second;
    return {};
  }

 private:
  struct Alike {
    static std::string key(std::string_view name) {
      constexpr std::size_t longest = 500;  // the time that accents take grows with the square of their number
      const bool is_plain = std::ranges::all_of(name, [](char c) { return (c & 0x80) == 0; });  // as most are
      std::string key = is_plain || name.size() > longest ? core::lower_ascii(name) : core::lower(core::composed(name));
      std::ranges::replace(key, '\\', '/');
      return key;
    }
    std::size_t operator()(std::string_view name) const { return std::hash<std::string>()(key(name)); }
    bool operator()(std::string_view a, std::string_view b) const { return key(a) == key(b); }
  };

  std::unordered_map<std::string_view, std::size_t> exact_;
  std::unordered_map<std::string_view, std::size_t, Alike, Alike> alike_;
};

}  // namespace formats
