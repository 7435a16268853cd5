#pragma once
#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "core/base/ids.h"
#include "core/model/social/share.h"

// What is passed on when a reader shares something: a link to the web site, and the texts that go with it.
namespace model {

struct SharedClub {
  core::Id id;
  std::string name, description{};
  std::optional<std::string> emoji{};
  bool is_public = false;
  std::uint32_t members = 0;
  std::optional<std::string> reading{};  // a title
  bool operator==(const SharedClub&) const = default;
};
struct SharedInvite {
  SharedClub club;
  std::string path;  // on the web site
  bool operator==(const SharedInvite&) const = default;
};
struct SharedBook {  // a work
  core::Id id;
  std::string title;
  std::vector<std::string> authors{};
  std::optional<std::int32_t> year{};
  std::string description{};
  bool operator==(const SharedBook&) const = default;
};
struct SharedSeries {
  core::Id id;
  std::string name;
  std::vector<std::string> authors{};
  std::uint32_t books = 0;
  bool operator==(const SharedSeries&) const = default;
};
struct SharedReview {
  core::Id id;
  std::string reviewer, work_title;
  std::optional<std::uint8_t> half_stars{};
  std::optional<std::string> excerpt{};  // from review_excerpt
  bool operator==(const SharedReview&) const = default;
};
struct SharedList {
  core::Id id;
  std::string name, owner;
  std::uint32_t books = 0;
  std::string description{};
  bool operator==(const SharedList&) const = default;
};
struct SharedProfile {
  std::string handle, display_name, bio{};
  bool operator==(const SharedProfile&) const = default;
};
using ShareObject =  // in the order of ShareKind
    std::variant<SharedClub, SharedInvite, SharedBook, SharedSeries, SharedReview, SharedList, SharedProfile>;
using ShareKind = ShareTarget::Kind;

struct ShareCardData {
  ShareKind kind{};
  std::string title, subtitle, description, message, url{};
  std::optional<std::string> emoji{};
  std::uint32_t cloth_index = 0;  // 0 to 7, always the same for one thing
  bool operator==(const ShareCardData&) const = default;
};

std::string public_web_base();  // QVL_PUBLIC_WEB_BASE if that is an address, else the service's web site
std::string public_page(std::string_view path);  // there
ShareCardData share_card(const ShareObject& object, std::string_view base = public_web_base());

std::uint32_t cloth_index(std::string_view id);
std::optional<std::string> share_byline(const std::vector<std::string>& authors);  // "by Ann Lee and 2 others"
std::string star_glyphs(std::uint8_t half_stars);                                  // "★★★½"
std::string clip_line(std::string_view text, std::size_t characters);              // one line, cut at a word

}  // namespace model
