/*
 * Decides what a handle is and finds handles in text. lookup_handle is the base: it checks the
 * form and gives lower case, and both normalize_handle and mentions build on it. Choosing a handle
 * adds the reserved words; finding someone does not. trailing_mention and complete_mention work
 * together while the reader types, the first finding the unfinished name and the second replacing
 * it. The rules for the bio and the people search are here too.
 */
#include "core/model/social/handle.h"

#include <algorithm>

#include "core/base/ascii.h"
#include "core/base/text.h"
#include "core/model/social/controls.h"

namespace model {
namespace {

// The messages of normalize_handle and validate_bio spell out their limits, so they must change
// along with these.
constexpr std::size_t shortest_handle = 3, longest_handle = 30, longest_bio = 500, longest_query = 64;
constexpr std::size_t most_mentions = 10;

// The service has the same table.
constexpr std::string_view reserved_whole[] = {"about",      "admin", "administrator", "morvenhale", "api",
                                               "help",       "me",    "mod",           "moderation", "moderator",
                                               "quarrendel", "null",  "official",      "root",       "security",
                                               "settings",   "staff", "support",       "system",     "undefined"};
// The underscore in "mod_" keeps names such as "modern" free.
constexpr std::string_view reserved_first[] = {"admin",    "morvenhale", "mod_",    "quarrendel",
                                               "official", "staff",      "support", "system"};
// Likewise "_team" reserves "book_team" but not "steam".
constexpr std::string_view reserved_last[] = {"_admin", "_mod", "_official", "_staff", "_support", "_team"};
// These count in the middle of a name as well, so "xadminx" is reserved.
constexpr std::string_view reserved_anywhere[] = {"admin", "morvenhale", "moderator", "quarrendel"};

bool is_word(char c) { return core::is_letter(c) || core::is_digit(c) || c == '_'; }

std::string_view without_at(std::string_view text) {
  // Drops all leading @ signs. If there is nothing else, find_first_not_of gives npos, and the
  // minimum turns that into an empty rest.
  return text.substr(std::min(text.find_first_not_of('@'), text.size()));
}

}  // namespace

std::optional<std::string> lookup_handle(std::string_view typed) {
  const std::string_view name = without_at(typed);
  // The size is in bytes, which equals characters here since only ASCII passes is_word. Blanks are
  // not trimmed, so they fail.
  if (name.size() < shortest_handle || name.size() > longest_handle || !std::ranges::all_of(name, is_word)) return {};
  return core::lower_ascii(name);
}

// Compares exactly, so the handle must already be in lower case, as lookup_handle returns it.
bool is_reserved(std::string_view handle) {
  using std::ranges::any_of;
  return any_of(reserved_whole, [&](auto word) { return handle == word; }) ||
         any_of(reserved_first, [&](auto word) { return handle.starts_with(word); }) ||
         any_of(reserved_last, [&](auto word) { return handle.ends_with(word); }) ||
         any_of(reserved_anywhere, [&](auto word) { return handle.contains(word); });
}

Checked<> normalize_handle(std::string_view typed) {
  const auto handle = lookup_handle(core::trim(typed));
  if (!handle) return std::unexpected("handles are 3 to 30 characters: letters, digits and underscores");
  if (is_reserved(*handle)) return std::unexpected("that handle is reserved");
  return *handle;
}

Checked<> validate_bio(std::string_view typed) {
  std::string bio(core::trim(typed));
  // Erases the \r and steps past the \n that moved into its place. A \r on its own stays and is
  // then refused as a control character.
  for (std::size_t at = 0; (at = bio.find("\r\n", at)) != bio.npos;) bio.erase(at++, 1);
  if (has_control(bio) || turns_direction(bio)) return std::unexpected(control_refusal);
  if (core::length(bio) > longest_bio) return std::unexpected("bio must be at most 500 characters");
  return bio;
}

std::vector<std::string> mentions(std::string_view text) {
  std::vector<std::string> found;
  for (auto at = text.begin(); at != text.end() && found.size() < most_mentions; ++at) {
    // An @ right after a letter, digit or underscore is no mention, as in "name@host".
    if (*at != '@' || (at != text.begin() && is_word(at[-1]))) continue;
    // The piece starts with the @ itself, which lookup_handle drops. It runs to the end of the
    // word, so a name of more than 30 characters is no mention instead of being cut.
    const auto handle = lookup_handle({at, std::find_if_not(at + 1, text.end(), is_word)});
    // Handles are in lower case by now, so "@Ann" and "@ann" are one and use up one of the ten
    // places.
    if (handle && std::ranges::find(found, *handle) == found.end()) found.push_back(*handle);
  }
  return found;
}

std::optional<std::string> trailing_mention(std::string_view text) {
  const std::size_t at = text.rfind('@');
  if (at == text.npos) return {};
  const std::string_view before = text.substr(0, at), name = text.substr(at + 1);
  // There is no shortest length: right after the @ the name is empty, which is still a mention
  // being typed.
  if (name.size() > longest_handle || !std::ranges::all_of(name, is_word)) return {};
  // Starts as a blank so that an @ at the very beginning counts.
  char32_t last = ' ';
  // Read from the front because a character may take several bytes, and the one before the @ may
  // be a white space outside ASCII.
  for (std::size_t read = 0; read < before.size();) last = core::next_character(before, read);
  return last == '(' || core::is_white_space(last) ? std::optional(std::string(name)) : std::nullopt;
}

std::string complete_mention(std::string_view text, std::string_view handle) {
  const auto typed = trailing_mention(text);
  if (!typed) return std::string(text);
  // Keeps the typed @ and replaces only the name: "hi @an" with "@anna" becomes "hi @anna" and a
  // blank.
  return std::string(text.substr(0, text.size() - typed->size())).append(without_at(handle)) + ' ';
}

std::optional<std::string> normalize_people_query(std::string_view typed) {
  const std::string words = core::collapse(typed);
  // Only @ signs and blanks make no query.
  const std::size_t first = words.find_first_not_of("@ ");
  if (first == words.npos) return {};
  // The cut can leave a blank at the end, so the trim comes after it.
  return std::string(core::trim(core::cut(std::string_view(words).substr(first), longest_query)));
}

}  // namespace model
