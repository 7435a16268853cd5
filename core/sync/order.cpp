/*
 * Sorts reading events and progress so that the newest come first, by keys made from their time
 * texts. instant_key reads only strict UTC times and makes fractions of different lengths
 * comparable, while has_time_form is a looser test that also admits offsets and lower-case
 * letters. Both sorts use sort_by_falling and settle equal times by further fields.
 */
#include "core/sync/order.h"

#include "core/base/ascii.h"

namespace core::sync {
namespace {

// By a key that is made once for each element.
template <class T, class Key>
void sort_by_falling(std::vector<T>& list, Key key_of) {
  std::vector<std::pair<decltype(key_of(list[0])), std::size_t>> keys;
  for (std::size_t at = 0; at < list.size(); ++at) keys.emplace_back(key_of(list[at]), at);
  // The index breaks ties, so elements with equal keys keep their order.
  std::ranges::sort(
      keys, [](const auto& a, const auto& b) { return a.first != b.first ? a.first > b.first : a.second < b.second; });
  // Elements are moved out only after all the keys are made and sorted, since making a key needs
  // the whole element.
  std::vector<T> sorted;
  for (const auto& [key, at] : keys) sorted.push_back(std::move(list[at]));
  list = std::move(sorted);
}

}  // namespace

InstantKey instant_key(std::string_view time) {
  constexpr std::string_view form = "0000-00-00T00:00:00";
  // The text must be longer than the form, to leave room for the Z. Offsets such as +02:00 give an
  // empty key.
  if (time.size() <= form.size() || !time.ends_with('Z')) return {};
  for (std::size_t at = 0; at < form.size(); ++at) {
    if (form[at] == '0' ? !is_digit(time[at]) : time[at] != form[at]) return {};
  }
  std::string_view fraction = time.substr(form.size(), time.size() - form.size() - 1);
  std::uint32_t nanoseconds = 0;
  if (!fraction.empty()) {
    if (fraction[0] != '.' || fraction.size() < 2 || fraction.size() > 10) return {};
    fraction.remove_prefix(1);
    if (!std::ranges::all_of(fraction, is_digit)) return {};
    // Fills up to nine digits, so ".5" and ".500" both give 500000000 and compare as equal.
    for (std::size_t at = 0; at < 9; ++at) {
      nanoseconds = nanoseconds * 10 + (at < fraction.size() ? static_cast<std::uint32_t>(fraction[at] - '0') : 0);
    }
  }
  return std::pair(std::string(time.substr(0, form.size())), nanoseconds);
}

bool has_time_form(std::string_view text) {
  constexpr std::string_view form = "0000-00-00T00:00:00";
  if (text.size() < 20 || text.size() > 40) return false;
  for (std::size_t at = 0; at < form.size(); ++at) {
    const char c = text[at];
    if (form[at] == '0' ? c < '0' || c > '9' : form[at] == 'T' ? !std::string_view("Tt ").contains(c) : c != form[at])
      return false;
  }
  // The sign of an offset like +02:00 stands six characters from the end; the least length of 20
  // keeps this index in range.
  const char zone = text[text.size() - 6];
  return text.ends_with('Z') || text.ends_with('z') || zone == '+' || zone == '-';
}

void sort_newest_first(std::vector<model::ReadingEvent>& events) {
  sort_by_falling(events, [](const auto& event) { return std::pair(instant_key(event.at), event.id); });
}

void sort_newest_first(std::vector<ProgressField>& fields) {
  sort_by_falling(fields, [](const auto& field) {
    // At equal times the greater stamp comes first, then the greater operation id.
    return std::tuple(instant_key(field.progress.updated_at), field.hlc, field.op_id);
  });
}

}  // namespace core::sync
