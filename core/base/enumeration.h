#pragma once
#include <cstddef>
#include <string_view>
#include <utility>

namespace core {

// Whether an enumerator has this value: the compiler spells any other one as "(E)7".
template <auto Value>
constexpr bool is_named() {
  const std::string_view spelled = __PRETTY_FUNCTION__;
  return spelled[spelled.find("Value = ") + 8] != '(';
}

// Of a table with a row for each enumerator, in their order. One without a row does not compile.
template <class Row, std::size_t rows, class Kind>
constexpr const Row& row_of(const Row (&table)[rows], Kind kind) {
  static_assert(is_named<Kind(rows - 1)>() && !is_named<Kind(rows)>(), "one row each");
  return table[std::to_underlying(kind)];
}

}  // namespace core
