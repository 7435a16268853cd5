#pragma once
// What Browse lists, for lazy lists and grids.

#include "app/ui/library/model.h"

namespace app {

// What the covers bring into sight.
struct Revealed final : AccountModel {
  explicit Revealed(LibraryModel&) {}
  Prop<std::string> book{};
};

// Those of one section, or all.
Items listedBooks(const Browse&, std::optional<std::size_t> section,
                  std::function<View(const model::BookSummary&)> make);
Items listedSections(const Browse&, std::function<View(std::size_t, const LibrarySection&)> make);

// That of a series leads to its page. Without `toggle` it stays open.
View SectionTitle(LibraryModel&, const LibrarySection&, bool collapsed = false, Action toggle = {});

}  // namespace app
