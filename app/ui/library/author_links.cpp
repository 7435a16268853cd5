/*
 * Writes the authors of a book as one line of text in which each name is a link, with the author's
 * id where the links hold exactly that name.
 */
#include "app/ui/library/author_links.h"

#include <algorithm>

namespace app {

std::optional<core::Id> authorID(const std::vector<model::AuthorLink>& links, const std::string& name) {
  const auto found = std::ranges::find(links, name, &model::AuthorLink::name);
  return found == links.end() ? std::nullopt : std::optional(found->author_id);
}

View AuthorLinks(Navigation& navigation, const std::vector<std::string>& names,
                 const std::vector<model::AuthorLink>& ids, const std::string& prefix) {
  if (names.empty()) return {};
  std::vector<Run> runs;
  if (!prefix.empty()) runs.push_back({.text = prefix + ' ', .color = QvlColor::inkSecondary});
  for (std::size_t i = 0; i < names.size(); ++i) {
    const std::string& name = names[i];
    const auto id = authorID(ids, name);
    // The separator depends on the position: two names give "A and B", three give "A, B, and C".
    if (i > 0) runs.push_back({.text = i + 1 < names.size() ? ", " : i == 1 ? " and " : ", and "});
    // A name without an id can still be pressed. The name and id are copied, as the action
    // outlives this loop.
    runs.push_back({.text = name, .color = QvlColor::accent, .action = [&navigation, name, id] {
                      navigation.openAuthor(name, id);
                    }});
  }
  return Text(std::move(runs)).fixed(false, true).hint("Opens the author's page");
}

}  // namespace app
