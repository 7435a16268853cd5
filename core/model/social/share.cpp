/*
 * Turns links that a reader pastes or a widget opens into typed targets, and targets back into
 * paths of the web site. parse_share_link tries an invitation first, then strips scheme or host,
 * query and outer slashes, and reads the rest as a handle or as a folder with an id. Widget links
 * have a smaller set of forms of their own. Input that fits no form gives an empty optional.
 */
#include "core/model/social/share.h"

#include <algorithm>
#include <utility>

#include "core/base/ascii.h"
#include "core/base/ids.h"
#include "core/base/text.h"
#include "core/model/social/handle.h"

namespace model {

static constexpr std::string_view scheme = "quarrendel://", invitation = "/clubs/join/";
// Read in both directions: by name when parsing, by kind when path() writes a link.
static constexpr std::pair<std::string_view, ShareTarget::Kind> folders[] = {{"clubs", ShareTarget::club},
                                                                             {"works", ShareTarget::work},
                                                                             {"series", ShareTarget::series},
                                                                             {"reviews", ShareTarget::review},
                                                                             {"lists", ShareTarget::list}};

// Neither ':' nor '/' is in this set, so a whole link can't be mistaken for a bare code.
static bool is_code(std::string_view text) {
  return text.size() >= 16 && text.size() <= 64 && std::ranges::all_of(text, [](char c) {
           return core::is_letter(c) || core::is_digit(c) || c == '-' || c == '_';
         });
}

static std::string_view without_end_slashes(std::string_view path) {
  while (path.ends_with('/')) path.remove_suffix(1);
  return path;
}

// "works" and an id, of "works/ID".
static std::pair<std::string_view, std::string> folder_and_id(std::string_view path) {
  const std::size_t slash = path.find('/');
  if (slash == path.npos) return {};
  // The folder is a view into the path given, the id a copy. Both callers take an empty id as no
  // link.
  return {path.substr(0, slash), core::Id::parse_hyphenated(path.substr(slash + 1)).text()};
}

std::optional<std::string> parse_club_link(std::string_view input) {
  input = core::trim(input);
  if (is_code(input)) return std::string(input);
  const std::size_t found = input.find(invitation);
  if (found == input.npos) return {};
  input.remove_prefix(found + invitation.size());
  const std::string_view code = input.substr(0, input.find_first_of("#/?")), rest = input.substr(code.size());
  // After the code may come nothing, a single slash, a query or a fragment; a slash with more
  // behind it is refused.
  const bool ends = rest.empty() || rest == "/" || rest.front() != '/';
  return ends && is_code(code) ? std::optional(std::string(code)) : std::nullopt;
}

std::optional<ShareTarget> parse_share_link(std::string_view input) {
  // Without a good code the link is not given up, but read like the others below.
  if (input.contains(invitation))
    if (const auto code = parse_club_link(input)) return ShareTarget{ShareTarget::club_invite, *code};
  std::string_view path = core::trim(input);
  // The program's own scheme has no host: the folder follows at once. In a web link the host is
  // dropped up to the next slash, and when there is none the path becomes empty.
  if (path.starts_with(scheme)) {
    path.remove_prefix(scheme.size());
  } else if (const std::size_t host = path.find("://"); host != path.npos) {
    path.remove_prefix(host + 3);
    path.remove_prefix(std::min(path.find('/'), path.size()));
  }
  // The query has to go first, or the slash in "works/ID/?x" would not stand at the end.
  path = without_end_slashes(path.substr(0, path.find_first_of("?#")));
  path.remove_prefix(std::min(path.find_first_not_of('/'), path.size()));
  if (path.starts_with('@')) {
    const auto name = lookup_handle(path);
    return name ? std::optional(ShareTarget{ShareTarget::profile, *name}) : std::nullopt;
  }
  const auto [folder, id] = folder_and_id(path);
  const auto kind = std::ranges::find(folders, folder, [](const auto& entry) { return entry.first; });
  if (id.empty() || kind == std::end(folders)) return {};
  return ShareTarget{kind->second, id};
}

std::string ShareTarget::path() const {
  if (kind == profile) return "/@" + id;
  if (kind == club_invite) return std::string(invitation) + id;
  // The search can't fail, because the two kinds without a folder have returned above. A new kind
  // needs a row in folders or a branch of its own, or this would read past the table.
  return '/' + std::string(std::ranges::find(folders, kind, [](const auto& entry) { return entry.second; })->first) +
         '/' + id;
}

std::optional<WidgetLink> parse_widget_link(std::string_view input) {
  input = core::trim(input);
  // Unlike shared links, widget links are taken with the program's own scheme only.
  if (!input.starts_with(scheme)) return {};
  input.remove_prefix(scheme.size());
  const std::string_view path = without_end_slashes(input.substr(0, input.find_first_of("?#")));
  if (path == "review") return WidgetLink{WidgetLink::daily_review};
  if (path == "goal") return WidgetLink{WidgetLink::reading_goal};
  const auto [folder, id] = folder_and_id(path);
  // "books" is a folder for widgets alone; the table of shared links has no such entry.
  if (id.empty() || (folder != "books" && folder != "works")) return {};
  return WidgetLink{folder == "books" ? WidgetLink::book : WidgetLink::work, id};
}

}  // namespace model
