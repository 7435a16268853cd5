/*
 * Specialises GoogleTest's UniversalPrinter for types it has no better way to show. Concepts sort
 * a type at compile time, and Print takes the first branch that fits, so a JSON form wins over a
 * list of members. For plain structs the number of members is probed, that many names are bound to
 * them, and each member's name is cut out of the compiler's spelling of a pointer to it. Members
 * are printed through UniversalPrint again, so nested values get the same treatment.
 */
#pragma once

// GoogleTest includes this wherever it is included itself. What it would show as bytes becomes text: records their
// JSON, other plain structs their members, enumerators their names.

#include <concepts>
#include <cstddef>
#include <expected>
#include <ostream>
#include <string_view>
#include <tuple>
#include <type_traits>
#include <utility>

#include "core/base/enumeration.h"
#include "core/json/record.h"

namespace json {
// The name is enough here, as HasJson only compares types with it.
class Value;
}

namespace support {

namespace gtest = testing::internal;

// Claims to convert to whatever a member needs. The conversion has no body, since it is used only
// in unevaluated requires expressions.
struct Anything {
  template <class T>
  operator T() const;
};

// What a struct derives from.
template <class T>
struct BaseOf {
  template <class Base>
    requires(std::is_base_of_v<Base, T> && !std::same_as<Base, T>)
  operator Base() const;
};
// The first value in an aggregate's braces goes to its base if it has one. BaseOf converts to
// nothing but a base of T, so this compiles only when there is one to take it.
template <class T>
concept HasBase = requires { T{BaseOf<T>()}; };

// A plain struct can be made of as many values as it has members. One that has an array needs a PrintTo of its own.
template <class T, class... Members>
constexpr std::size_t count_members() {
  // For a struct of two ints, one and two values compile and a third does not, so the result is 2.
  if constexpr (requires { T{Members()..., Anything()}; })
    return count_members<T, Members..., Anything>();
  else
    return sizeof...(Members);
}

// Returns a tuple of references into the given object, which must outlive it. A structured binding
// needs exactly as many names as there are members, hence one case for each count; IsPlain keeps
// to the same limit of 12, so raise both together.
template <class T>
constexpr auto members(const T& of) {
  constexpr std::size_t count = count_members<T>();
#define QVL_MEMBERS(number, ...)    \
  if constexpr (count == number) {  \
    const auto& [__VA_ARGS__] = of; \
    return std::tie(__VA_ARGS__);   \
  }
  QVL_MEMBERS(1, a)
  QVL_MEMBERS(2, a, b)
  QVL_MEMBERS(3, a, b, c)
  QVL_MEMBERS(4, a, b, c, d)
  QVL_MEMBERS(5, a, b, c, d, e)
  QVL_MEMBERS(6, a, b, c, d, e, f)
  QVL_MEMBERS(7, a, b, c, d, e, f, g)
  QVL_MEMBERS(8, a, b, c, d, e, f, g, h)
  QVL_MEMBERS(9, a, b, c, d, e, f, g, h, i)
  QVL_MEMBERS(10, a, b, c, d, e, f, g, h, i, j)
  QVL_MEMBERS(11, a, b, c, d, e, f, g, h, i, j, k)
  QVL_MEMBERS(12, a, b, c, d, e, f, g, h, i, j, k, l)
#undef QVL_MEMBERS
}
// A base is ruled out because it would count as a value in the braces, while the binding gives it
// no name.
template <class T>
concept IsPlain = std::is_aggregate_v<T> && !HasBase<T> && count_members<T>() > 0 && count_members<T>() <= 12;

template <auto named>
constexpr std::string_view name() {  // as the compilers spell it: "with auto named = (& sample<T>.T::title)]"
  // In the example above, the text is first cut to "(& sample<T>.T::title" and then, after the
  // last dot or colon, to "title". An enumerator spelled "Color::red" becomes "red".
  std::string_view text = __PRETTY_FUNCTION__;
  text = text.substr(0, text.find_first_of(";)]", text.find("named = ")));
  return text.substr(text.find_last_of(":.") + 1);
}

// As a union it can be a constant without constructing a T, whatever T's constructors are.
template <class T>
union Sample {  // holds nothing: only the names of its members are asked for
  char nothing;
  T value;
  constexpr Sample() : nothing() {}
  constexpr ~Sample() {}
};
template <class T>
constexpr Sample<T> sample;

template <class T>
void print_members(const T& value, std::ostream& to) {
  // Static, so that the address of each member is a constant and can be a template argument. The
  // names come from the sample, the values from the argument.
  static constexpr auto named = members(sample<T>.value);
  [&]<std::size_t... I>(std::index_sequence<I...>) {
    // The first exchange yields the opening brace and later ones the comma, which gives "{a: 1, b:
    // 2}".
    const char* before = "{";
    ((to << std::exchange(before, ", ") << name<&std::get<I>(named)>() << ": ",
      gtest::UniversalPrint(std::get<I>(members(value)), &to)),
     ...);
    to << '}';
  }(std::make_index_sequence<count_members<T>()>());
}

// Tries the numbers from 0 upwards and stops at the first one without a name. An enumerator that
// is negative or lies after a gap is therefore written as its number.
template <class E, int number = 0>
void print_name(E value, std::ostream& to) {
  if constexpr (number < 256 && core::is_named<E(number)>())
    value == E(number) ? void(to << name<E(number)>()) : print_name<E, number + 1>(value, to);
  else
    to << std::to_underlying(value);
}

template <class T>
concept HasJson = requires(const T* of) { json_type(of); } || std::same_as<T, json::Value>;
template <class T>
concept HasText = requires(const T& value) { std::string_view(value.text()); };  // ids, addresses
template <class T>
concept IsProperty = requires(const T& value) { value.peek(); };  // of a model
template <class T>
concept IsUnion = requires { typename T::variant; };

void PrintTo();  // so that only one beside the type itself is found
template <class T>
concept HasPrintTo = requires(const T& value, std::ostream* to) { PrintTo(value, to); };
// Asks for the first of GoogleTest's printers that can take T. A type with a stream operator, for
// instance, finds that one before the raw bytes and is left alone.
template <class T>
concept IsShownAsBytes =
    std::same_as<gtest::RawBytesPrinter,
                 typename gtest::FindFirstPrinter<
                     T, void, gtest::ContainerPrinter, gtest::FunctionPointerPrinter, gtest::PointerPrinter,
                     gtest::internal_stream_operator_without_lexical_name_lookup::StreamPrinter,
                     gtest::ConvertibleToIntegerPrinter, gtest::RawBytesPrinter, gtest::FallbackPrinter>::type>;

}  // namespace support

namespace testing::internal {

// Const types are left out because GoogleTest has a specialisation of its own for them, which
// leads back to the one for the bare type.
template <class T>
  requires(!std::is_const_v<T> && !support::HasPrintTo<T> && support::IsShownAsBytes<T> &&
           (support::HasJson<T> || support::HasText<T> || support::IsProperty<T> || support::IsUnion<T> ||
            std::is_enum_v<T> || support::IsPlain<T>))
class UniversalPrinter<T> {
 public:
  static void Print(const T& value, std::ostream* to) {
    if constexpr (support::HasJson<T>) {
      *to << json::encode(value);
      if constexpr (std::is_aggregate_v<T> && support::HasBase<T>) {  // that was the base
        *to << " in a ";
        // A pointer to a derived struct also fits the base's json_type, so the JSON may lack the
        // derived members; the bytes still show them.
        RawBytesPrinter::PrintValue(value, to);
      }
    } else if constexpr (support::HasText<T>) {
      UniversalPrint(std::string_view(value.text()), to);
    } else if constexpr (support::IsProperty<T>) {
      UniversalPrint(value.peek(), to);
    } else if constexpr (support::IsUnion<T>) {
      // Seen as its variant base, the value gets GoogleTest's printer for variants.
      UniversalPrint(static_cast<const typename T::variant&>(value), to);
    } else if constexpr (std::is_enum_v<T>) {
      support::print_name(value, *to);
    } else {
      support::print_members(value, *to);
    }
  }
};

// Shows a failure as "error " and the error, a success as the bare value; a success without a
// value prints nothing.
template <class T, class Error>
class UniversalPrinter<std::expected<T, Error>> {
 public:
  static void Print(const std::expected<T, Error>& value, std::ostream* to) {
    if (!value) return UniversalPrint(value.error(), &(*to << "error "));
    if constexpr (!std::is_void_v<T>) UniversalPrint(*value, to);
  }
};

}  // namespace testing::internal
