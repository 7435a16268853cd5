/*
 * Builds the words and the address of the card shown for a shared club, invitation, book, series,
 * review, list or profile. share_card picks the card_of overload for the object's type; each one
 * starts from a common card and fills in subtitle, description and message. Until then the address
 * is a bare path, and share_card joins it to the web base as its last step. The helpers at the end
 * shorten texts, word authors and stars, and choose a cloth from the id.
 */
#include "core/model/social/share_card.h"

#include <algorithm>
#include <cstdlib>

#include "core/base/ascii.h"
#include "core/base/text.h"
#include "core/base/words.h"
#include "core/model/social/markdown.h"
#include "core/model/web_site.h"
#include "core/net/url.h"

namespace model {
namespace {

constexpr std::size_t longest_description = 200;
// A power of two, which cloth_index relies on: a sum that wraps at 32 bits still leaves the same
// remainder.
constexpr std::uint32_t cloths = 8;
constexpr char on_service[] = " on Quarrendel";

std::string trimmed(std::string_view text) { return std::string(core::trim(text)); }

// Takes its own copy, as it erases from it. Callers pass "" for a part that doesn't apply, and no
// stray separator appears.
std::string dotted(std::vector<std::string> parts) {  // without the empty ones
  std::erase(parts, "");
  return core::joined(parts, " · ");
}

std::string described(std::string_view description, const std::string& otherwise) {
  return core::trim(description).empty() ? otherwise : clip_line(description, longest_description);
}

// With its address still a path.
ShareCardData card_of(ShareKind kind, const std::string& id, std::string_view title) {
  // The title stays as given by the caller, only trimmed; a kind that words it differently
  // replaces it afterwards.
  return {.kind = kind,
          .title = trimmed(title),
          .subtitle = {},
          .description = {},
          .message = {},
          .url = ShareTarget{kind, id}.path(),
          .cloth_index = cloth_index(id)};
}

ShareCardData card_of(const SharedClub& club) {
  ShareCardData card = card_of(ShareKind::club, club.id.text(), club.name);
  const std::string reading = trimmed(club.reading.value_or(""));
  card.subtitle = dotted({club.is_public ? "Book club" : "Private book club", core::counted(club.members, "member"),
                          reading.empty() ? "" : "reading " + reading});
  const auto document = parse_post(club.description);
  // A description that can't be parsed as a post is used as it stands.
  const std::string description = document ? document->plain_text(true) : club.description;
  // A private club's description is held back, and the subtitle takes its place.
  card.description = described(club.is_public ? description : "", card.subtitle);
  card.message = "Join " + card.title + on_service;
  card.emoji = club.emoji;
  return card;
}

ShareCardData card_of(const SharedInvite& invite) {
  ShareCardData card = card_of(invite.club);
  // Copied before the title changes, because the later sentences need the bare name.
  const std::string name = card.title;
  card.kind = ShareKind::club_invite;
  card.url = invite.path;
  card.title = "Join " + name;
  card.message = "Join my book club " + name + on_service;
  // The club's card already names its members and current book, so for a private club both lines
  // are replaced.
  if (!invite.club.is_public) {
    card.subtitle = "An invitation to a book club";
    card.description = "You're invited to join " + name + ", a book club" + on_service + ".";
  }
  return card;
}

ShareCardData card_of(const SharedBook& work) {
  ShareCardData card = card_of(ShareKind::work, work.id.text(), work.title);
  const auto byline = share_byline(work.authors);
  card.subtitle = dotted({byline.value_or(""), work.year ? std::to_string(*work.year) : ""});
  // Has to be settled before the next line, which falls back on the subtitle.
  if (card.subtitle.empty()) card.subtitle = "Book";
  card.description = described(work.description, card.subtitle);
  // With an author this reads "A Long Road by Ann Lee, on Quarrendel"; without one the comma goes
  // too.
  card.message = card.title + (byline ? " " + *byline + "," : "") + on_service;
  return card;
}

ShareCardData card_of(const SharedSeries& series) {
  ShareCardData card = card_of(ShareKind::series, series.id.text(), series.name);
  // A count of zero books is left out rather than shown.
  card.subtitle = card.description = dotted(
      {"Series", series.books ? core::counted(series.books, "book") : "", share_byline(series.authors).value_or("")});
  card.message = "The " + card.title + " series" + on_service;
  return card;
}

ShareCardData card_of(const SharedReview& review) {
  ShareCardData card = card_of(ShareKind::review, review.id.text(), "");
  card.title = trimmed(review.reviewer) + "’s review of " + trimmed(review.work_title);
  card.subtitle = dotted({review.half_stars ? star_glyphs(*review.half_stars) : "", "Review"});
  // A missing excerpt is taken to mean spoilers, so whoever fills in the review leaves it out to
  // hide the text.
  card.description = review.excerpt ? clip_line(*review.excerpt, longest_description) : "Contains spoilers.";
  card.message = card.title + on_service;
  return card;
}

ShareCardData card_of(const SharedList& list) {
  ShareCardData card = card_of(ShareKind::list, list.id.text(), list.name);
  card.subtitle = dotted({"List by " + trimmed(list.owner), core::counted(list.books, "book")});
  card.description = described(list.description, card.subtitle);
  card.message = card.title + ", a list" + on_service;
  return card;
}

ShareCardData card_of(const SharedProfile& profile) {
  const std::string handle = trimmed(profile.handle);
  // The handle serves as the id, without its "@", since path() adds that.
  ShareCardData card = card_of(ShareKind::profile, handle, profile.display_name);
  card.subtitle = "@" + handle + on_service;
  card.description = described(profile.bio, "Follow " + card.title + on_service);
  card.message = "Follow " + card.title + " (@" + handle + ")" + on_service;
  return card;
}

// Slashes at the end of the base are dropped and one is added if the path lacks it, so "base//"
// and "works" give "base/works".
std::string page_of(std::string_view base, std::string_view path) {
  return std::string(base.substr(0, base.find_last_not_of('/') + 1))
      .append(path.starts_with('/') ? "" : "/")
      .append(path);
}

}  // namespace

std::string public_web_base() {
  const char* const named = std::getenv("QVL_PUBLIC_WEB_BASE");
  // getenv gives null for an unset name, and a string view must not be made from null. A value
  // that doesn't parse as an address leads to the built-in site.
  const auto url = net::Url::parse(named ? named : "");
  return url ? url->text() : web_page("");
}

std::string public_page(std::string_view path) { return page_of(public_web_base(), path); }

ShareCardData share_card(const ShareObject& object, std::string_view base) {
  ShareCardData card = std::visit([](const auto& shared) { return card_of(shared); }, object);
  card.url = page_of(base, card.url);
  return card;
}

// The same id gives the same cloth each time. Its hexadecimal digits are taken in pairs: the bytes
// 1 and 2 give 1 * 31 + 2 = 33, so cloth 1. An id that doesn't parse, as a handle may not, is
// summed byte by byte instead: "abc" gives 294, so cloth 6.
std::uint32_t cloth_index(std::string_view id) {
  std::string digits = core::Id::parse(id).text();
  std::erase(digits, '-');
  std::uint32_t sum = 0;  // may wrap: only its lowest bits count
  if (digits.empty())
    for (const char byte : id) sum += static_cast<unsigned char>(byte);
  for (std::size_t at = 0; at < digits.size(); at += 2)
    sum = sum * 31 + core::read_number<std::uint32_t>(digits.substr(at, 2), 16).value_or(0);
  return sum % cloths;
}

std::optional<std::string> share_byline(const std::vector<std::string>& authors) {
  std::vector<std::string> names;
  for (const std::string& author : authors) names.push_back(trimmed(author));
  std::erase(names, "");
  if (names.empty()) return {};
  // One or two names are listed in full; of three, the first stays, followed by a count of the 2
  // others. The new list is built before the old one is replaced, so front() is still valid.
  if (names.size() > 2) names = {names.front(), core::counted(names.size() - 1, "other")};
  return "by " + core::listed(names);
}

// Shows at least one star and at most five: 7 gives "★★★½", and 0 gives "★". A caller that wants
// nothing for an unrated work has to test that first.
std::string star_glyphs(std::uint8_t half_stars) {
  const int halves = std::clamp<int>(half_stars, 2, 10);
  std::string text;
  for (int star = 0; star < halves / 2; ++star) text += "★";
  return halves % 2 ? text + "½" : text;
}

std::string clip_line(std::string_view text, std::size_t characters) {
  std::string line = core::collapse(text);
  if (core::length(line) <= characters) return line;
  // Leaves one character for the ellipsis. With a limit of 12, "one two, three four" is cut to
  // "one two, th"; the last blank, at 8, lies beyond 6, so the broken word goes, then the comma,
  // and "one two…" is left.
  std::string_view kept = core::cut(line, characters > 0 ? characters - 1 : 0);
  if (const std::size_t blank = kept.rfind(' '); blank != kept.npos && blank > characters / 2)
    kept = kept.substr(0, blank);
  return std::string(kept.substr(0, kept.find_last_not_of(",. :;") + 1)) + "…";
}

}  // namespace model
