/*
 * Finds a kind of reader by name in one table, from which the list of names is drawn too, so that
 * the two agree.
 */
#include "local/readers/kinds.h"

#include "core/base/words.h"

namespace local {
namespace {

constexpr std::pair<std::string_view, ReaderKind (*)()> kinds[] = {
    {"generic", generic_reader},       {"kobo", kobo_reader},   {"kindle", kindle_reader},
    {"kindle-mtp", kindle_mtp_reader}, {"mtp", android_reader},
};

}  // namespace

ReaderKind reader_kind(std::string_view name) {
  for (const auto& [known, describe] : kinds)
    if (known == name) return describe();
  // An unknown name is answered with the names from the table, in its order.
  throw core::Failure(core::ErrorCategory::invalid_input, "the kinds of readers are " + core::listed(reader_kinds()));
}

std::vector<std::string> reader_kinds() {
  std::vector<std::string> names;
  for (const auto& [name, describe] : kinds) names.emplace_back(name);
  return names;
}

}  // namespace local
