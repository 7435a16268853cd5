#pragma once
// The pages of authors and series, and what other pages show of them. All need a client for book pages.

#include "app/ui/library/model.h"
#include "core/model/catalog/pages.h"

namespace app {

// author_page.cpp, series_page.cpp
std::shared_ptr<Page> authorPage(LibraryModel&, const std::string& name, const std::optional<core::Id>& author);
std::shared_ptr<Page> seriesPage(LibraryModel&, const core::Id& series, const std::string& name);
View AuthorPageView(LibraryModel&, const std::string& name);  // with a model of its own, for the sidebar's authors

// series_block.cpp: where a work or book stands in its series. Loads by itself, and anew for other ids.
View SeriesBlockView(LibraryModel&, const core::Id& series, const std::optional<core::Id>& work,
                     const std::optional<core::Id>& book);

// bibliography.cpp
View Bibliography(Navigation&, const std::vector<model::BibliographyGroup>&, const std::string& author, bool wide);

}  // namespace app
