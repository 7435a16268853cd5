/*
 * Turns bytes that are cut at any place into whole events. `push` gathers a line until its end,
 * `take_line` splits it for `take_field`, and an empty line hands out what the fields have
 * gathered. What is unfinished stays in the parser between calls, so the pieces must come in
 * order.
 */
#include "core/service/event_stream.h"

#include <algorithm>
#include <utility>

#include "core/base/ascii.h"
#include "core/base/text.h"

namespace service {
namespace {

std::string with_damage_replaced(std::string text) {
  if (core::is_utf8(text)) return text;
  std::string readable;
  for (std::size_t at = 0; at < text.size();) core::append(readable, core::next_character(text, at));
  return readable;
}

}  // namespace

std::vector<SseEvent> SseParser::push(std::string_view bytes) {
  std::vector<SseEvent> events;
  while (!bytes.empty()) {
    // The CR has ended the line already. Its LF, even in the next piece, would count as an empty
    // line and end the event early.
    if (std::exchange(is_after_return_, false) && bytes.front() == '\n') {
      bytes.remove_prefix(1);
      continue;
    }
    const std::size_t end = bytes.find_first_of("\r\n");
    const std::string_view piece = bytes.substr(0, end);
    // `line_` never outgrows `longest_line`, so the subtraction can't wrap.
    is_line_too_long_ |= piece.size() > longest_line - line_.size();
    if (!is_line_too_long_) line_ += piece;
    if (end == bytes.npos) break;

    is_after_return_ = bytes[end] == '\r';
    bytes.remove_prefix(end + 1);
    std::string line = std::exchange(line_, {});
    if (!std::exchange(is_line_too_long_, false)) take_line(std::move(line), events);
  }
  return events;
}

void SseParser::take_line(std::string line, std::vector<SseEvent>& events) {
  constexpr std::string_view byte_order_mark = "\xEF\xBB\xBF";
  if (std::exchange(is_first_line_, false) && line.starts_with(byte_order_mark)) line.erase(0, byte_order_mark.size());
  if (!line.empty()) {
    // Done for whole lines, as a character may be cut between two pieces.
    line = with_damage_replaced(std::move(line));
    const std::string_view text = line;
    // A line without a colon is all name with an empty value. One that starts with a colon has an
    // empty name, which `take_field` passes over.
    const std::size_t colon = std::min(text.find(':'), text.size());
    std::string_view value = text.substr(std::min(colon + 1, text.size()));
    if (value.starts_with(' ')) value.remove_prefix(1);
    return take_field(text.substr(0, colon), value);
  }

  // The id counts even when the event has no data.
  last_event_id_ = next_id_;
  std::string name = std::exchange(name_, {});
  auto data = std::exchange(data_, {});
  if (std::exchange(is_data_too_large_, false) || !data) return;
  // Pieces "a" and "b" are stored as "a\nb\n" and come out as "a\nb".
  data->pop_back();
  events.push_back({name.empty() ? "message" : std::move(name), *std::move(data)});
}

void SseParser::take_field(std::string_view name, std::string_view value) {
  if (name == "data") {
    if (!data_) data_.emplace();
    is_data_too_large_ |= data_->size() + value.size() > largest_data;
    if (is_data_too_large_)
      data_->clear();
    else
      data_->append(value) += '\n';
  } else if (name == "event") {
    name_ = value;
  } else if (name == "id") {
    // An id goes back in a header, which takes no control characters.
    if (std::ranges::none_of(value, [](unsigned char c) { return c < ' ' || c == 0x7F; })) next_id_ = value;
  } else if (name == "retry") {
    if (const auto number = core::read_number<std::uint64_t>(value)) retry_ms_ = number;
  }
}

}  // namespace service
