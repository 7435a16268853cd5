/*
 * Gives out books made up in memory: each Book keeps its own chapter list but reads saved places,
 * PDF links and planned outcomes from the client that opened it. Places all end in resolve, which
 * writes the label: describe turns a saved position into a locator for it, and locateTotal turns a
 * share of the whole book into a position for describe. Saves go to the client's places, where a
 * later resume of the same book finds them. The client and the library must outlive the books,
 * which hold references to both.
 */
#pragma once
#include "core/base/text.h"
#include "core/interface/reader.h"
#include "tests/fakes/library.h"

namespace fakes {

// Every book has the same three chapters, or three pages when it is a PDF. Offsets count bytes: keep texts ASCII.
class FakeReaderClient final : public interface::ReaderClient {
 public:
  explicit FakeReaderClient(FakeLibrary& library) : library_(library) {}

  std::map<core::Id, model::ReaderSupport> support;  // of books that are not simply readable
  std::map<core::Id, model::PagePosition> places;    // as saved
  std::optional<model::ResumePlan> resume_plan;      // in place of the one that `places` gives
  std::optional<model::SaveOutcome> save_outcome;    // of the next save, which then saves nothing unless "written"
  std::vector<model::Progress> progress;             // that opening reports
  std::filesystem::path pdf;                         // the file to show for a PDF
  std::map<std::uint32_t, std::vector<model::PageLink>> links;  // of its pages
  bool is_right_to_left = false;

  std::optional<model::ReaderSupport> readerSupport(const core::Id& id) override;
  core::Call<std::optional<model::ReaderSupport>> refreshReaderSupport(core::Id book, bool) override;
  core::Call<std::shared_ptr<interface::ReaderBook>> openReader(core::Id id, std::string,
                                                                std::function<void(model::Progress)> report) override;

 private:
  static model::ReaderFormat format(const model::BookSummary& book);

  class Book final : public interface::ReaderBook {
   public:
    Book(FakeReaderClient& client, core::Id id, std::string title, model::ReaderFormat format)
        : client_(client), library_(client.library_), id_(std::move(id)), title_(std::move(title)), format_(format) {
      // A PDF keeps an empty spine and contents list, so resource finds no path in it.
      if (format_ == model::ReaderFormat::pdf) return;
      for (std::uint32_t chapter = 0; chapter < chapters; ++chapter) {
        const std::string number = std::to_string(chapter + 1);
        // The spine entry goes in first because the contents entry copies its href. Both lists
        // grow together, so one index serves for both, and resource counts on that.
        spine_.push_back({"chapter" + number + ".xhtml", "application/xhtml+xml", 1000});
        toc_.push_back({"Chapter " + number, spine_.back().href, {}, chapter, 0});
      }
    }

    const core::Id& id() const override { return id_; }
    const std::string& title() const override { return title_; }
    model::ReaderFormat format() const override { return format_; }
    const std::filesystem::path& path() const override { return client_.pdf; }
    const std::vector<model::SpineEntry>& spine() const override { return spine_; }
    const std::vector<model::TocEntry>& toc() const override { return toc_; }
    bool isRightToLeft() const override { return client_.is_right_to_left; }
    core::Call<model::ReaderResource> resource(std::string path) override {
      return library_.later("resource", [&] {
        // The path must match an href exactly, such as "chapter2.xhtml". Its index in the spine
        // then picks the title from the contents list.
        const auto found = std::ranges::find(spine_, path, &model::SpineEntry::href);
        if (found == spine_.end()) throw core::Failure(core::ErrorCategory::not_found, path + " isn't in this book");
        const std::string title = toc_[static_cast<std::size_t>(found - spine_.begin())].label;
        return model::ReaderResource{"<html xmlns=\"http://www.w3.org/1999/xhtml\"><head><title>" + title +
                                         "</title></head><body><h1>" + title + "</h1><p>The words of " + title +
                                         ".</p></body></html>",
                                     "application/xhtml+xml"};
      });
    }

    core::Call<model::PdfPage> pdfPage(std::uint32_t page) override {
      // A page without links gets an empty list, which operator[] also adds to the client's map.
      return library_.later("pdfPage", [&] { return model::PdfPage{.links = client_.links[page]}; });
    }

    core::Result<model::ResumePlan> resume(std::optional<std::uint32_t>) override {
      return library_.now("resume", [&]() -> model::ResumePlan {
        // A plan set by the test wins over a saved place, and a book with neither starts at the
        // beginning.
        if (client_.resume_plan) return *client_.resume_plan;
        const auto place = client_.places.find(id_);
        if (place == client_.places.end()) return model::ResumeAtStart();
        return model::ResumeHere{describe(place->second)};
      });
    }
    // Works out how far into the whole book a position lies, then leaves percent and label to
    // resolve. In an EPUB the chapters weigh the same: chapter index 1 at progression 0.5 gives (1
    // + 0.5) / 3 = 0.5.
    model::ReaderPosition describe(const model::PagePosition& at) override {
      model::Locator locator{.spine = at.spine,
                             .prog = at.progression,
                             .page = at.page,
                             .pages = at.pages,
                             .text = at.quote,
                             .at_end = at.at_end};
      if (format_ == model::ReaderFormat::epub) {
        // A missing chapter counts as the first and one past the end as the last, which keeps the
        // index into spine_ in range.
        locator.spine = std::min(at.spine.value_or(0), chapters - 1);
        locator.href = spine_[*locator.spine].href;
        locator.total = (*locator.spine + at.progression) / chapters;
      } else if (at.pages.value_or(0) > 1) {
        // Pages count from 0, so dividing by one less than their number puts the last page at 1:
        // page index 2 of 3 gives 2 / 2. The check for more than one page keeps the divisor from
        // being zero.
        locator.total = double(at.page.value_or(0)) / (*at.pages - 1);
      }
      return resolve(locator, at.pages);
    }
    // Fills in a missing chapter from the href and builds the label. The total is taken as it
    // comes, not worked out again from the chapter or page.
    model::ReaderPosition resolve(const model::Locator& place, std::optional<std::uint32_t> pages) override {
      model::Locator locator = place;
      if (locator.href && !locator.spine) {
        // The generated hrefs are lower case, so lowering the one asked for makes the match ignore
        // case. An unknown href falls back to the first chapter, and the locator's href is changed
        // to agree.
        const auto page = std::ranges::find(spine_, core::lower(*locator.href), &model::SpineEntry::href);
        locator.spine = page == spine_.end() ? 0 : std::uint32_t(page - spine_.begin());
        if (page == spine_.end()) locator.href = spine_.front().href;
      }
      const double percent = locator.total * 100;
      // The cast cuts off the fraction, so a total of 1/3 reads "33%". With chapter index 1 and a
      // total of 0.5 the label becomes "Chapter 2 · 50%".
      std::string label = std::to_string(static_cast<int>(percent)) + "%";
      if (locator.spine) label = "Chapter " + std::to_string(*locator.spine + 1) + " · " + label;
      if (locator.page && pages)
        label = "Page " + std::to_string(*locator.page + 1) + " of " + std::to_string(*pages) + " · " + label;
      return {locator, percent, label, locator.spine};
    }
    model::ReaderPosition locateTotal(double total, std::optional<std::uint32_t> pages) override {
      if (format_ == model::ReaderFormat::pdf) {
        // Treating unknown or zero pages as one page keeps the unsigned subtraction from wrapping.
        // Adding 0.5 rounds to the nearest page: a total of 0.5 over 3 pages gives 0.5 * 2 + 0.5 =
        // 1.5, so page index 1.
        const auto last = static_cast<double>(std::max(pages.value_or(1), 1u) - 1);
        return describe({.page = static_cast<std::uint32_t>(total * last + 0.5), .pages = pages});
      }
      // The whole part picks the chapter and the rest is the progression: 0.5 * 3 = 1.5 is chapter
      // index 1 at 0.5. A total of 1 would give index 3, so it is held at 2 and the progression
      // becomes 1, the end of the last chapter.
      const auto spine = std::min(static_cast<std::uint32_t>(total * chapters), chapters - 1);
      return describe({.spine = spine, .progression = total * chapters - spine});
    }
    core::Call<model::SaveOutcome> savePosition(model::PagePosition position, bool) override {
      return library_.later("savePosition", [&]() -> model::SaveOutcome {
        // Taking the outcome out of the client makes it count for one save only. Any outcome but a
        // written one leaves places alone and keeps the position for flush.
        const auto outcome = std::exchange(client_.save_outcome, {});
        if (outcome && !std::holds_alternative<model::PositionWritten>(*outcome)) {
          deferred_ = position;
          return *outcome;
        }
        return write(position, outcome);
      });
    }
    core::Call<model::SaveOutcome> flush() override {
      return library_.later("flush", [&]() -> model::SaveOutcome {
        // With nothing kept back there is nothing to write. Otherwise the kept position is saved
        // now and a second flush reports no change.
        if (!deferred_) return model::PositionUnchanged();
        return write(*deferred_, {});
      });
    }

    void setPageTexts(std::vector<std::string>) override {}
    core::Call<std::vector<model::ReaderMark>> highlightMarks(std::uint32_t, std::string text) override {
      return library_.later("highlightMarks", [&] {
        std::vector<model::ReaderMark> marks;
        for (const model::Highlight& highlight : library_.highlights) {
          // Highlights are found again by their text, not by a stored offset, so the first
          // occurrence in this text is the one marked. Highlights of other books are passed over.
          const std::size_t start = text.find(highlight.text);
          if (highlight.book_id == id_ && start != text.npos) marks.push_back(mark(highlight, start));
        }
        return marks;
      });
    }
    core::Call<model::ReaderMark> createHighlight(model::ReaderSelection selection, std::string colour,
                                                  std::optional<std::string> note) override {
      return library_.later("createHighlight", [&] {
        model::Highlight highlight;
        highlight.id = library_.new_id();
        highlight.book_id = id_;
        highlight.source = "reader";
        highlight.kind = "highlight";
        // The end is exclusive: start 4 and end 9 take five bytes. The offset itself goes only
        // into the returned mark, since the stored highlight keeps just the text.
        highlight.text = selection.segment_text.substr(selection.start, selection.end - selection.start);
        highlight.colour = colour;
        highlight.note = note;
        library_.highlights.push_back(highlight);
        return mark(highlight, selection.start);
      });
    }
    core::Call<void> setHighlightColour(core::Id id, std::string colour) override {
      return library_.later("setHighlightColour", [&] { find(id).colour = colour; });
    }
    core::Call<void> setHighlightNote(core::Id id, std::optional<std::string> note) override {
      return library_.later("setHighlightNote", [&] { find(id).note = note; });
    }
    core::Call<void> deleteHighlight(core::Id id) override {
      return library_.later("deleteHighlight", [&] { std::erase(library_.highlights, find(id)); });
    }

   private:
    static constexpr std::uint32_t chapters = 3;

    model::SaveOutcome write(const model::PagePosition& position, const std::optional<model::SaveOutcome>& outcome) {
      // The copy must come before the reset, because flush passes a reference to the very value
      // that deferred_ holds. The reset also means that a save that goes through drops an older
      // position still waiting.
      client_.places[id_] = position;
      deferred_.reset();
      return outcome.value_or(model::PositionWritten());
    }
    model::Highlight& find(const core::Id& id) {
      return FakeLibrary::find(library_.highlights, id,
                               "That highlight is gone. It may have been deleted on another device.");
    }
    static model::ReaderMark mark(const model::Highlight& from, std::size_t start) {
      // The end follows from the length of the text in bytes: "words" found at 4 spans 4 to 9. A
      // highlight without a colour is shown as yellow.
      return {.highlight_id = from.id,
              .start = static_cast<std::uint32_t>(start),
              .end = static_cast<std::uint32_t>(start + from.text.size()),
              .colour = from.colour.value_or("yellow"),
              .note = from.note,
              .text = from.text,
              .source = from.source};
    }

    FakeReaderClient& client_;
    FakeLibrary& library_;
    const core::Id id_;
    const std::string title_;
    const model::ReaderFormat format_;
    std::vector<model::SpineEntry> spine_;
    std::vector<model::TocEntry> toc_;
    // The position from the last save that was not written, until flush or a later save writes
    // one.
    std::optional<model::PagePosition> deferred_;
  };

  FakeLibrary& library_;
};

}  // namespace fakes
