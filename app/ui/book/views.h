#pragma once
// The parts of the pages of books and works. Each is in the file of its name.

#include "app/ui/book/page_model.h"

namespace app {

inline constexpr double phoneActionWidth = 420;  // the most, of the buttons that a phone stacks

// page.cpp, work_page.cpp. Both need a client for book pages.
std::shared_ptr<Page> bookPage(LibraryModel&, const core::Id& book);
std::shared_ptr<Page> workPage(LibraryModel&, const core::Id& work, const std::string& title);
View BookAwaited(BookPageModel&);                              // while it is loaded, or why it isn't
View BookShareTool(LibraryModel&, const model::BookSummary&);  // nothing without a work to link to
View DeleteBookItem(LibraryModel&, const core::Id& book);

// hero.cpp
View BookHero(BookPageModel&, const model::BookPage&, bool wide);
View HeroCover(BookCover, bool wide);
// The series, the title and the way to each author.
View HeroHeading(LibraryModel&, const std::optional<std::string>& series, const std::string& title,
                 const std::vector<std::string>& authors, const std::vector<model::AuthorLink>&);
View BookHeading(LibraryModel&, const model::BookPage&);  // that, and a line of facts
View HeroProgress(BookPageModel&);                        // of a book that is being read

// sections.cpp
View AboutSection(const std::vector<std::string>& description, std::size_t preview = 2);
View HighlightsPreview(BookPageModel&, const model::BookPage&);
View DetailsColumn(BookPageModel&, const model::BookPage&);

// overview.cpp: the story as far as the reader has read, and the description while there is none
struct BookAbout {
  LibraryModel& library;
  core::Id work;
  View description;
  View body() const;
};

// genres.cpp
struct GenresSection {
  LibraryModel& library;
  model::BookSummary book;
  State<bool> showHidden{false};
  View body() const;
};
View TagCloud(LibraryModel&, const std::vector<std::string>& tags);

// sources.cpp
struct SourcesSummary {
  BookPageModel& page;
  model::MetadataSources sources;
  State<bool> expanded{false};
  View body() const;
};

// match.cpp
View MatchSuggestionCard(BookPageModel&, const model::CatalogSuggestion&);

// rail.cpp
View SeriesRail(LibraryModel&, const model::BookPage&);
View AuthorRail(LibraryModel&, const model::BookPage&);

// buy.cpp: nothing until there is an offer
View BuyButton(LibraryModel&, const std::optional<core::Id>& work);

}  // namespace app
