#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace service {

struct SseEvent {
  std::string name, data;
  bool operator==(const SseEvent&) const = default;
};

// Reads the body of one answer of server-sent events, in whatever pieces it comes. No bytes make it fail.
class SseParser {
 public:
  static constexpr std::size_t longest_line = 65'536, largest_data = 1 << 20;  // what is larger is left out

  explicit SseParser(std::optional<std::string> last_event_id = {})
      : last_event_id_(last_event_id), next_id_(std::move(last_event_id)) {}

  std::vector<SseEvent> push(std::string_view bytes);  // the events that these bytes complete

  // What the service wants to be told to go on behind the events so far.
  const std::optional<std::string>& last_event_id() const { return last_event_id_; }
  std::optional<std::uint64_t> retry_ms() const { return retry_ms_; }  // its wish for the wait before the next try

 private:
  void take_line(std::string line, std::vector<SseEvent>& events);
  void take_field(std::string_view name, std::string_view value);

  std::string line_, name_;
  std::optional<std::string> data_;  // each piece with a line feed
  std::optional<std::string> last_event_id_, next_id_;
  std::optional<std::uint64_t> retry_ms_;
  bool is_first_line_ = true, is_after_return_ = false, is_line_too_long_ = false, is_data_too_large_ = false;
};

}  // namespace service
