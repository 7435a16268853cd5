/*
 * Builds the description, highlights and details sections of a book's page as plain functions from
 * loaded data to views. They keep no state of their own: the highlights come from the page model,
 * while their total and the details come from the BookPage passed in. Parts without data are left
 * out through If, so a sparse book gets a shorter column rather than empty captions.
 */
#include "app/ui/book/views.h"
#include "app/ui/design/looks.h"
#include "app/ui/design/page_frame.h"
#include "app/ui/devices/views.h"
#include "app/ui/highlights/style.h"
#include "app/ui/highlights/views.h"
#include "core/base/text.h"
#include "core/base/words.h"
#include "core/model/highlights/place.h"

namespace app {

View AboutSection(const std::vector<std::string>& description, std::size_t preview) {
  return VStack({.gap = 16, .align = Leading}, {PageSectionTitle("About this book"), Paragraphs{description, preview}});
}

// Builds one highlight from up to three parts: the marked text with an accent bar at its leading
// edge, the reader's note, and a line with place and source. The text or the note is left out when
// empty, but the last line stays, because it names the source even without a place.
static View quote(const model::Highlight& highlight) {
  const std::string place = highlightPlace(highlight);
  const std::string note = highlight.note.value_or("");
  const View text = If(!highlight.text.empty(), [&] {
    return Text(highlight.text)
        .serif(Body)
        .italic()
        .color(QvlColor::ink)
        .fixed(false, true)
        .padding(Leading, 16)
        .overlay(Filled(capsule(), QvlColor::accent.opacity(0.7)).frame(3, Ideal), Leading, false);
  });
  return VStack({.gap = 8, .align = Leading},
                {text,
                 If(!note.empty(),
                    [&] {
                      return HStack({.gap = 6, .align = Top}, {Icon("note.text").silent(), Text(note)})
                          .font(Callout)
                          .color(QvlColor::inkSecondary);
                    }),
                 Text(place + (place.empty() ? "" : " · ") + std::string(model::source_label(highlight.source)))
                     .font(Caption)
                     .color(QvlColor::inkSecondary)})
      .combine()
      .id(highlight.id.text());
}

View HighlightsPreview(BookPageModel& page, const model::BookPage& data) {
  const std::string count = std::to_string(data.highlight_count);
  const View link = If(data.highlight_count > 0 && page.library.clients.highlights, [&] {
    // The page may hold fewer highlights than the book has. With 3 loaded of 12 the link reads
    // "Show all 12 highlights"; with 3 of 3 it reads "Open in Highlights", since there is nothing
    // more to reveal. Both lead to the same place.
    const bool hasMore = page.highlights->size() < data.highlight_count;
    return Button(hasMore ? "Show all " + count + " highlights" : "Open in Highlights",
                  showHighlightsOf(page.library, page.bookID))
        .buttonLook(PlainButton)
        .font(Subheadline, Weight::medium)
        .color(QvlColor::accent);
  });
  return VStack({.gap = 24, .align = Leading},
                {PageSectionTitle("Your highlights", count), ForEach(*page.highlights, quote), link});
}

View DetailsColumn(BookPageModel& page, const model::BookPage& data) {
  const model::BookSummary& book = data.book;
  const auto captioned = [](const char* caption, const View& content) {
    return VStack({.gap = 8, .align = Leading}, {DetailCaption(caption), content});
  };
  // Each entry is one grid row of two cells, caption and value, in the order the data gives them.
  std::vector<Views> facts;
  for (const auto& [label, value] : data.facts)
    facts.push_back({DetailCaption(label), Text(value).color(QvlColor::ink).selectable().fixed(false, true)});
  return VStack(
      {.gap = 24, .align = Leading},
      {PageSectionTitle("Details"), Grid(16, 12, facts).font(Callout),
       If(data.sources, [&] { return SourcesSummary{page, *data.sources}; }),
       If(!book.genres.empty() || !book.hidden_genres.empty(), [&] { return GenresSection{page.library, book}; }),
       If(!book.metadata.tags.empty(), [&] { return captioned("Tags", TagCloud(page.library, book.metadata.tags)); }),
       If(!book.other_subjects.empty(),
          [&] {
            const View subjects = Text(core::joined(book.other_subjects, " · "));
            return captioned("Other subjects",
                             subjects.font(Caption).color(QvlColor::inkSecondary).selectable().fixed(false, true));
          }),
       OnYourReaders(page.library, book.id)});
}

}  // namespace app
