/*
 * Finds stored highlights on a page of the open book, and makes new ones from a selection.
 * `reader_marks` learns the segment from a highlight's place, or without one from `SegmentTexts`,
 * which looks the passage up in the whole book; then `AnchorText` finds the span in the page's
 * text. `create_reader_highlight` goes the other way: it cuts the selection out of the segment's
 * text by UTF-16 offsets and stores it with its surroundings, by which it can be found again.
 * Calls that read or change the stored highlights run within `worded`, which turns failures into
 * what the reader is told.
 */
#include "core/features/reader/highlights.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "core/base/log.h"
#include "core/base/text.h"
#include "core/convert/text.h"
#include "core/features/highlights/highlights.h"
#include "core/features/invalid.h"
#include "core/features/reader/anchor.h"
#include "core/sync/highlight.h"
#include "core/sync/locator.h"
#include "core/sync/op.h"

namespace features {

using core::Id;
using model::Highlight;
using model::ReaderFormat;
using model::ReaderMark;

namespace {

constexpr std::size_t context_length = 200;   // characters on either side of a passage
constexpr std::size_t most_text = 256 << 20;  // bytes; beyond any real book, which a damaged one may pretend to be

// `gone` is what the reader is told when something isn't there any more.
template <class F>
auto worded(const F& operation,
            const char* gone = "That highlight is gone. It may have been deleted on another device.") {
  try {
    return operation();
  } catch (const core::Failure& failure) {
    const core::ErrorCategory category = failure.error().category;
    // A failure that lists issues goes on as it is. The others lose their own message here, which
    // is why the unexpected ones are logged first.
    if (!failure.error().issues.empty()) throw;
    if (category == core::ErrorCategory::not_found) throw core::Failure(category, gone);
    core::log(core::Level::warn, "qvl_core", "reader highlight failed", {{"error", failure}});
    throw core::Failure(category, "Something went wrong saving the highlight. Try again.");
  }
}

// The trimmed name in small letters is what is compared, and what is stored.
std::string checked_colour(std::string_view colour) {
  std::string name = core::lower(core::trim(colour));
  if (!std::ranges::count(model::highlight_colours, name))
    throw invalid("colour", "Choose one of the highlight colours.");
  return name;
}

ReaderMark mark(const Highlight& highlight, TextSpan span) {
  const std::string colour = highlight.colour.value_or("");
  // A missing or unknown colour is shown as yellow; the stored highlight keeps what it has.
  const bool is_known = std::ranges::count(model::highlight_colours, colour) > 0;
  return {highlight.id,   span.start,     span.end,        is_known ? colour : "yellow",
          highlight.note, highlight.text, highlight.source};
}

// As text.find, at a sixth of its time: hundreds of passages may be looked up in a whole book.
std::size_t find_text(std::string_view text, std::string_view passage, std::size_t from = 0) {
  // `from` may be at most the length of the text, or the subtraction wraps. The result counts from
  // the start of `text`, not from `from`.
  const void* const found = memmem(text.data() + from, text.size() - from, passage.data(), passage.size());
  return found ? static_cast<std::size_t>(static_cast<const char*>(found) - text.data()) : text.npos;
}

std::string text_of(char32_t character) {
  std::string text;
  core::append(text, character);
  return text;
}

// The selected letters as the view gives them: it knows where lines end, and leaves out how Japanese words are read.
// But it may show small letters as capitals.
std::string as_shown(std::string_view shown, std::string_view selected) {
  std::string text;
  for (std::size_t at = 0, next = 0; at < shown.size();) {
    const char32_t letter = core::next_character(shown, at);
    char32_t found = letter;
    // What `squash` drops, such as a space, is taken from `shown`. For any other letter `selected`
    // is read on to the same one, whatever its case, and its form there is taken: "THE END" shown
    // for a selected "The End" gives "The End". Letters passed over on the way, such as readings,
    // are left out.
    if (!squash(text_of(letter)).empty()) do {
        if (next == selected.size()) return std::string(core::trim(selected));  // it is another text
        found = core::next_character(selected, next);
      } while (found != letter && core::lower(text_of(found)) != core::lower(text_of(letter)));
    core::append(text, found);
  }
  return std::string(core::trim(squash(text).empty() ? selected : text));
}

std::optional<std::uint32_t> segment_of(const ReaderSession& session, const model::Locator& place) {
  if (session.book.format == ReaderFormat::pdf) return place.page;
  // The page's name goes before its stored number, which counts where the book doesn't know the
  // name.
  const auto known = place.href ? session.publication().spine_index(*place.href) : std::nullopt;
  return known ? known : place.spine;
}

}  // namespace

SegmentTexts::SegmentTexts(const std::vector<std::string>& pages) {
  for (const std::string& page : pages) add(page);
}

SegmentTexts::SegmentTexts(const ReaderSession& session, const core::Stop& stop) {
  const auto& spine = session.publication().spine();
  std::size_t read = 0;
  for (std::uint32_t segment = 0; segment < spine.size(); ++segment) {
    core::check(stop);
    std::string text;
    try {
      // Once this much has been read, the remaining pages are no longer opened and count as empty.
      if (read < most_text) {
        const std::string page = session.resource(spine[segment].href, stop, false).bytes;
        read += page.size();
        text = xhtml_text(convert::decode_text(page));
      }
    } catch (const core::Failure&) {}  // a page that can't be shown says nothing
    // Added even when empty: the index in `ends_` is the segment's number.
    add(text);
  }
}

void SegmentTexts::add(std::string_view text) {
  // `squash` leaves no line feed in a passage, so none can match across the border of two
  // segments.
  text_ += squash(text) + '\n';
  ends_.push_back(text_.size());
}

std::optional<std::uint32_t> SegmentTexts::find(const std::string& text) {
  const std::string passage = squash(text);
  if (passage.empty()) return {};
  {
    // Locked for the look-up and again for storing, but not for the search between. Two threads
    // may thus search for the same passage; they find the same, as the texts no longer change.
    // That nothing was found is remembered too.
    auto found = found_.lock();
    if (const auto known = found->find(passage); known != found->end()) return known->second;
  }
  std::optional<std::uint32_t> segment;
  const std::size_t at = find_text(text_, passage);
  if (at != text_.npos && find_text(text_, passage, at + passage.size()) == text_.npos)
    segment = static_cast<std::uint32_t>(std::ranges::upper_bound(ends_, at) - ends_.begin());
  found_.lock()->emplace(passage, segment);
  return segment;
}

std::vector<ReaderMark> reader_marks(const service::Account& account, const ReaderSession& session,
                                     std::uint32_t segment, const std::string& text, const core::Stop& stop) {
  return worded([&] {
    std::shared_ptr<SegmentTexts> texts;
    const auto find = [&](const std::string& passage) -> std::optional<std::uint32_t> {
      // Fetched for the first highlight without a place, since it may mean waiting for the whole
      // book to be read. If that work isn't there, such highlights are left out.
      if (!texts) {
        const auto work = *session.texts.lock();
        if (!work) return {};
        texts = work->wait(stop);
      }
      return texts->find(passage);
    };

    std::vector<ReaderMark> marks;
    std::optional<AnchorText> page;
    for (const Highlight& highlight : account.cache->list_highlights({.book_id = session.book.id})) {
      core::check(stop);
      // A Kobo calls a passage with a note a note.
      if (highlight.kind == "bookmark" || core::trim(highlight.text).empty()) continue;
      const auto place = highlight.location ? core::sync::locator_of(*highlight.location) : std::nullopt;
      // An empty result equals no segment, so a highlight whose page is unknown is skipped.
      if ((place ? segment_of(session, *place) : find(highlight.text)) != segment) continue;
      const model::TextQuote quote = place ? place->text.value_or(model::TextQuote()) : model::TextQuote();
      const auto progression = place ? std::optional(place->prog) : std::nullopt;
      // Built once, and not at all for a page without highlights.
      if (!page) page.emplace(text);
      std::optional<TextSpan> span;
      // The quote may have just the beginning of the passage, or be empty. If the two fit, the
      // whole passage is sought, with the quote's surroundings.
      if (squash(highlight.text).starts_with(squash(quote.highlight)))
        span = page->find({quote.before, highlight.text, quote.after}, progression);
      const auto turned = span ? std::nullopt : page->find_turned(highlight.text);
      // The page may have more between its letters, as how they are read. So has the quote, but only of its beginning.
      if (!span) span = page->find(quote, progression);
      // A hit of the quote may end too early or too late, so the end is set by following the
      // highlight's own letters from its start. If they don't follow, there is no mark.
      if (span) span = page->span_of(highlight.text, span->start);
      // Goes over what the quote gave: this span was found by the whole passage.
      if (turned) span = turned;
      if (span) marks.push_back(mark(highlight, *span));
    }
    std::ranges::stable_sort(marks, {}, [](const ReaderMark& mark) { return std::pair(mark.start, mark.end); });
    return marks;
  });
}

ReaderMark create_reader_highlight(service::Account& account, const core::Clock& clock, const ReaderSession& session,
                                   const model::ReaderSelection& selection, const std::string& colour,
                                   const std::optional<std::string>& note) {
  const bool is_pdf = session.book.format == ReaderFormat::pdf;
  Highlight made;
  made.source = "reader";
  made.book_id = session.book.id;
  made.colour = checked_colour(colour);
  made.note = checked_note(note);
  if (!is_pdf && selection.segment >= session.publication().spine().size())
    throw invalid("selection", "That page isn't part of this book.");

  const std::string_view all = selection.segment_text, before = up_to(all, selection.start);
  const std::string_view rest = all.substr(before.size());
  // An end before the start is taken as the start. The selection is then empty and is refused
  // below, and the subtraction can't wrap.
  const std::string_view until_end = up_to(all, std::max(selection.start, selection.end));
  const std::string_view selected = rest.substr(0, until_end.size() - before.size());
  if (squash(selected).empty()) throw invalid("selection", "Select some text to highlight.");
  made.text = as_shown(selection.text.value_or(""), selected);
  if (made.text.size() > core::sync::longest_text)
    throw invalid("selection", "That passage is too long to highlight. Select less.");

  const std::size_t start = core::length(before);
  // Cuts off what lies more than `context_length` characters before the selection: with 1000
  // before it the first 800 go, with 50 none. Without `min` the latter would wrap.
  const std::string_view far_before = core::cut(before, start - std::min(start, context_length));
  // The selection isn't empty here, so neither is `all`, and the divisor isn't zero.
  model::PagePosition position{.progression = static_cast<double>(start) / static_cast<double>(core::length(all))};
  // The quote has the passage as the segment's text has it, while `made.text` has it as the view
  // showed it. `reader_marks` compares the two.
  position.quote = {std::string(before.substr(far_before.size())), std::string(selected),
                    std::string(core::cut(rest.substr(selected.size()), context_length))};
  if (is_pdf) {
    position.page = selection.segment;
    position.pages = selection.pages;
  } else {
    position.spine = selection.segment;
  }
  const auto chapter = is_pdf ? std::nullopt : session.publication().chapter_label(selection.segment, selection.anchor);
  made.location = core::sync::reader_location(session.locator(position), chapter);
  // The new mark takes the offsets of the selection as they came, without a search.
  return worded([&] { return mark(add_highlight(account, clock, made), {selection.start, selection.end}); },
                "That book isn't in your library.");
}

void set_reader_highlight_colour(service::Account& account, const Id& id, const std::string& colour) {
  // Checked outside `worded`, so that its message reaches the reader unchanged.
  const std::string name = checked_colour(colour);
  worded([&] {
    // The same colour again records no change, so there is nothing to sync.
    if (highlight(account, id).colour == name) return;
    account.cache->record({core::sync::set_field("highlight", id.text(), "colour", name)});
  });
}

void set_reader_highlight_note(service::Account& account, const Id& id, const std::optional<std::string>& note) {
  worded([&] { set_highlight_note(account, id, note); });
}

void delete_reader_highlight(service::Account& account, const Id& id) {
  worded([&] { delete_highlight(account, id); });
}

}  // namespace features
