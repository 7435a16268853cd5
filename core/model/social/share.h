#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

// Links into the program, as readers paste or open them.
namespace model {

// What a shared link leads to: a page of the web site that the program may show itself.
struct ShareTarget {
  enum Kind : std::uint8_t { club, club_invite, work, series, review, list, profile } kind{};
  std::string id;  // or the code of an invitation, or a handle
  bool operator==(const ShareTarget&) const = default;
  std::string path() const;  // on the web site
};
std::optional<ShareTarget> parse_share_link(std::string_view input);
std::optional<std::string> parse_club_link(std::string_view input);  // the code of an invitation, also a bare one

struct WidgetLink {
  enum Kind : std::uint8_t { book, work, daily_review, reading_goal } kind{};
  std::string id{};  // of a book or a work
  bool operator==(const WidgetLink&) const = default;
};
std::optional<WidgetLink> parse_widget_link(std::string_view input);

}  // namespace model
