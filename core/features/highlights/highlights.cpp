/*
 * Reads and changes the highlights of an account through its cache, and offers this to the
 * interface as one client. A change first reads the highlight, which throws if it is missing or
 * deleted, then checks the input, records its edits in one call and reads the highlight again, so
 * that the caller gets what the cache now holds. Input that changes nothing is mostly answered
 * without an edit. The search for the books of unlinked highlights differs: it returns its edits
 * and leaves the recording to its caller.
 */
#include "core/features/highlights/highlights.h"

#include <algorithm>
#include <deque>
#include <map>
#include <set>
#include <unordered_set>
#include <utility>
#include <vector>

#include "core/base/text.h"
#include "core/base/time.h"
#include "core/base/words.h"
#include "core/cache/error.h"
#include "core/features/highlights/daily_review.h"
#include "core/features/highlights/export.h"
#include "core/features/highlights/import.h"
#include "core/features/invalid.h"
#include "core/features/library/library.h"
#include "core/features/library/passages.h"
#include "core/features/makers.h"
#include "core/features/social/quotes.h"
#include "core/sync/collection.h"
#include "core/sync/edits.h"
#include "core/sync/highlight.h"
#include "core/sync/highlight_summary.h"
#include "core/sync/layered.h"
#include "core/sync/op.h"
#include "core/sync/state.h"

namespace features {

using core::Id;
using model::Highlight;

namespace {

// What it says of its book.
model::BookMetadata names_of(const Highlight& highlight) {
  // A highlight without a title gives an empty one here, so that it can still be passed to the
  // match as a book's metadata.
  model::BookMetadata names{.title = highlight.source_title.value_or("")};
  for (const std::string& author : highlight.source_authors) names.authors.push_back({author});
  return names;
}

// Records this one field and leaves the others alone, then reads the highlight back. It doesn't
// compare with the old value: callers do that first to avoid an edit without effect.
Highlight set(service::Account& account, const Id& id, std::string_view field, json::Value value) {
  account.cache->record({core::sync::set_field("highlight", id.text(), field, std::move(value))});
  return highlight(account, id);
}

// The book's title and authors stay with the highlight when the book goes. It may have more of them than a highlight
// can keep.
void describe_book(json::Value::Object& fields, const model::BookSummary& book) {
  // The limit counts bytes, not characters, and holds for the title and for each author's name.
  // Authors beyond the greatest number are dropped from the end of the list.
  const auto shortened = [](std::string_view name) { return core::cut_bytes(name, core::sync::longest_detail); };
  json::Value::List authors;
  for (const model::Author& author : book.metadata.authors) {
    if (authors.size() < core::sync::most_source_authors) authors.emplace_back(shortened(author.name));
  }
  fields["book_id"] = book.id.text();
  fields["source_title"] = shortened(book.metadata.title);
  fields["source_authors"] = std::move(authors);
}

}  // namespace

// A deleted highlight counts as not found. Other functions here rely on the throw to end them
// before they record anything.
Highlight highlight(const service::Account& account, const Id& id) {
  auto found = account.cache->highlight(id);
  if (found && !found->deleted) return *std::move(found);
  throw cache::CacheError::not_found("highlight", id);
}

// Trims before it measures, so blanks around a note don't count towards the limit, which is in
// bytes. A note of blanks alone becomes no note, and callers can compare the result directly with
// the stored one.
std::optional<std::string> checked_note(const std::optional<std::string>& note) {
  const std::string_view text = core::trim(note ? std::string_view(*note) : "");
  if (text.size() > core::sync::longest_text) throw invalid("note", "Note is too long.");
  return text.empty() ? std::nullopt : std::optional<std::string>(text);
}

// Expects text and note to be checked already, as create_highlight does. The id is made from the
// clock, and the source key from that id, in one form for what was marked in the reader and in
// another for what was typed in.
Highlight add_highlight(service::Account& account, const core::Clock& clock, const Highlight& made) {
  const std::string id = Id::at(clock.unix_ms()).text();
  json::Value::Object fields{
      {"source", made.source},
      {"source_key", made.source == "reader" ? core::sync::reader_key(id) : core::sync::manual_key(id)},
      {"kind", made.text.empty() ? "note" : "highlight"},
      {"text", made.text},
      {"highlighted_at", core::utc_text(clock.unix_ms() / 1000)}};
  // The book is looked up before anything is recorded, and its title and authors are copied into
  // the fields. Optional values that are missing are left out of the new highlight altogether.
  if (made.book_id) describe_book(fields, library_book(account, *made.book_id));
  if (made.note) fields["note"] = *made.note;
  if (made.colour) fields["colour"] = *made.colour;
  if (made.location) fields["location"] = json::to_value(*made.location);
  account.cache->record({core::sync::create("highlight", id, std::move(fields))});
  return highlight(account, Id::parse(id));
}

Highlight create_highlight(service::Account& account, const core::Clock& clock, const interface::NewHighlight& form) {
  Highlight made;
  made.source = "manual";
  made.book_id = form.book_id;
  made.text = core::trim(form.text);
  made.note = checked_note(form.note);
  // A note is enough without a quote, and a quote without a note. Both are trimmed by now, so a
  // form with nothing but blanks is refused.
  if (made.text.empty() && !made.note) throw invalid("text", "Enter a quote or a note.");
  if (made.text.size() > core::sync::longest_text) throw invalid("text", "Quote is too long.");
  return add_highlight(account, clock, made);
}

Highlight set_highlight_note(service::Account& account, const Id& id, const std::optional<std::string>& note) {
  Highlight before = highlight(account, id);
  const auto wanted = checked_note(note);
  // Compares the cleaned note: " x " over a stored "x" records nothing.
  return wanted == before.note ? before : set(account, id, "note", wanted);
}

Highlight set_highlight_favourite(service::Account& account, const Id& id, bool favourite) {
  Highlight before = highlight(account, id);
  return favourite == before.favourite ? before : set(account, id, "favourite", favourite);
}

// Links a highlight to a book, or unlinks it when `book` is empty, and takes along others that
// name the same title and authors. The edits for all of them are gathered first and recorded in
// one call.
Highlight link_highlight(service::Account& account, const Id& id, const std::optional<Id>& book) {
  Highlight before = highlight(account, id);
  // The result isn't used. The lookup is here so that a book it refuses ends the call before any
  // edit, even when the link would stay the same.
  if (book) library_book(account, *book);
  if (book == before.book_id) return before;
  core::sync::Edits edits;
  const auto link = [&](const Id& one) {
    edits.push_back(
        core::sync::set_field("highlight", one.text(), "book_id", book ? json::Value(book->text()) : json::Value()));
  };
  link(id);
  const auto take_along = [&](const model::HighlightQuery& query) {
    for (const Highlight& other : account.cache->list_highlights(query)) {
      const bool is_of_title =
          other.source_title == before.source_title && other.source_authors == before.source_authors;
      // Another highlight goes along if it has the same title and authors and is either without a
      // book or from the same source. The id itself is left out, as its edit is already in the
      // list.
      if (is_of_title && other.id != id && (!other.book_id || other.source == before.source)) link(other.id);
    }
  };
  const bool was_made_here = before.source == "manual" || before.source == "reader";  // in the book that it has
  // The two queries can't give the same highlight twice: this one lists those without a book, the
  // next those in the former book. Without a title this one is skipped, since highlights that lack
  // one would all seem to be of the same book.
  if (book && before.source_title) take_along({.unmatched_only = true, .include_bookmarks = true});
  // If 12 imported highlights of one source and title lie in the wrong book, moving one moves all
  // 12, and unlinking one unlinks all 12. Those made by hand or in the reader move alone out of
  // their book.
  if (before.book_id && !was_made_here) take_along({.book_id = before.book_id, .include_bookmarks = true});
  account.cache->record(std::move(edits));
  return highlight(account, id);
}

// Makes `tags` the whole set of the highlight's tags, by edits for single members instead of one
// for the full list. A tag that can't be cleaned throws before anything is recorded.
Highlight set_highlight_tags(service::Account& account, const Id& id, std::span<const std::string> tags) {
  const Highlight before = highlight(account, id);
  std::vector<std::string> wanted;
  std::set<std::string> seen;
  for (const std::string& tag : tags) {
    auto cleaned = core::sync::clean_element(tag);
    if (!cleaned) throw invalid("tags", std::move(cleaned.error().message));
    // Tags that differ only in case count as one, and the first spelling stays: "Space", "space"
    // gives "Space".
    if (seen.insert(core::lower(*cleaned)).second) wanted.push_back(*std::move(cleaned));
  }

  // Read once, before the edits. Each call of set_member works from this state, not from the edits
  // already gathered.
  const model::EntityState state = account.cache->entity_state(id.text());
  core::sync::Edits edits;
  const auto put = [&](const std::string& tag, bool is_there) {
    std::ranges::move(core::sync::set_member({"highlight", id, state}, "tags", tag, is_there),
                      std::back_inserter(edits));
  };
  for (const std::string& tag : before.tags) {
    // Compares the exact spelling, unlike the check for duplicates above. If "space" is stored and
    // "Space" is wanted, the old spelling is taken out and the new one put in.
    if (!std::ranges::count(wanted, tag)) put(tag, false);
  }
  for (const std::string& tag : wanted) put(tag, true);  // which one that is there passes over
  if (edits.empty()) return before;
  account.cache->record(std::move(edits));
  return highlight(account, id);
}

void delete_highlight(service::Account& account, const Id& id) {
  // Called for its throw: a highlight that is missing or already deleted gets no second deletion.
  highlight(account, id);
  account.cache->record({core::sync::delete_entity("highlight", id.text())});
}

// Finds books for highlights that have none or whose book was deleted. It first compares titles
// and authors with the library, then, if `reads_texts` is set, looks for the highlighted passages
// in the books. Nothing is recorded here: the edits are for the caller.
core::sync::Edits lost_highlight_links(service::Account& account, const core::Stop& stop, bool reads_texts) {
  const cache::Cache& cache = *account.cache;
  const std::vector<Highlight> unlinked = cache.list_highlights({.unmatched_only = true, .include_bookmarks = true});
  if (unlinked.empty()) return {};
  const MatchIndex library(cache.list_books());
  core::sync::Edits edits;
  const auto link = [&](const Highlight& highlight, const Id& book) {
    edits.push_back(core::sync::set_field("highlight", highlight.id.text(), "book_id", book.text()));
  };

  struct Loose {
    Passages passages;
    std::vector<const Highlight*> highlights;
  };
  // Highlights of one book are searched for together, so that all their texts speak for the same
  // answer. The key is the id of a deleted book, or else title and authors.
  std::map<std::string, Loose> loose;  // by what is known of their book
  const auto leave = [&](const std::string& about, const auto& names, const Highlight& highlight) {
    Loose& all = loose[about];
    // The names are worked out for the first highlight of a group only. The others share its key
    // and add just their text.
    if (all.highlights.empty()) all.passages.names = names();
    all.passages.texts.push_back(highlight.text);
    all.highlights.push_back(&highlight);
  };
  // `loose` keeps pointers to these highlights. A deque leaves its elements in place when it grows
  // at the end, where a vector could move them and break the pointers.
  std::deque<Highlight> lost;  // whose book was deleted
  std::unordered_set<Id> lost_ids;
  for (const Id& gone : cache.lost_books()) {
    const auto known = core::sync::layered_metadata(cache.entity_state(gone.text()));
    // What the file says of itself is tried first, then the metadata in effect, which may have
    // been corrected. Both need a sure match.
    auto again = known ? library.match(known->file).sure() : std::nullopt;
    if (known && !again) again = library.match(known->effective).sure();  // another file under its right title
    for (Highlight& highlight : cache.list_highlights({.book_id = gone, .include_bookmarks = true})) {
      // With metadata of the deleted book, one answer holds for all its highlights. Without it,
      // each is matched by the title and authors that it carries itself.
      const auto book = known ? again : library.match(names_of(highlight)).sure();
      if (book) link(highlight, *book);
      // Noted whether or not a book was found, so that the loop over `unlinked` doesn't treat the
      // same highlight again under another key.
      lost_ids.insert(highlight.id);
      const auto names = [&] { return known ? known->effective : names_of(highlight); };
      if (!book) leave(gone.text(), names, lost.emplace_back(highlight));
    }
  }
  // Without the texts, what was matched by metadata is the whole result, and highlights that never
  // had a book are not looked at.
  if (!reads_texts) return edits;
  for (const Highlight& highlight : unlinked) {
    if (lost_ids.contains(highlight.id)) continue;
    // A line break parts the title from the authors and the authors from each other: title "A"
    // with authors "B" and "C" gives "A\nB\nC".
    const std::string about = highlight.source_title.value_or("") + '\n' + core::joined(highlight.source_authors, "\n");
    leave(about, [&] { return names_of(highlight); }, highlight);
  }

  std::vector<Passages> asked;
  for (const auto& [about, one] : loose) asked.push_back(one.passages);
  const auto books = find_books(account, library, asked, stop);
  // Answers are paired with groups by position. This works because `loose` isn't changed between
  // the two loops, so the map gives the same order, and it needs one answer for each group asked.
  auto book = books.begin();
  for (const auto& [about, one] : loose) {
    if (const auto found = *book++)
      for (const Highlight* highlight : one.highlights)
        if (lost_ids.contains(highlight->id) || !core::sync::has_chosen_book(cache.entity_state(highlight->id.text())))
          link(*highlight, *found);
  }
  return edits;
}

namespace {

// Passes each call to the functions of this namespace. Quick answers come through `now`, other
// reads through `read` and changes through `edit`, while export and import run on the context's
// workers.
class Highlights final : public interface::HighlightsClient {
 public:
  explicit Highlights(const Context& context) : context_(context) {}

  core::Result<Highlight> highlight(const Id& id) override {
    // The lambda holds references to the arguments, so it has to be done when `now` returns. The
    // calls given to `read` and `edit` copy theirs instead.
    return context_.now([&](service::Account& account) { return features::highlight(account, id); });
  }
  core::Call<std::vector<Highlight>> highlights(model::HighlightQuery query) override {
    return context_.read([=](service::Account& account) { return account.cache->list_highlights(query); });
  }
  core::Call<model::HighlightSummary> highlightSummary(std::uint32_t most_books, std::uint32_t most_tags) override {
    // The limits are copied, but the clock is held by reference and has to outlive the call. The
    // time is taken when the work runs, not when it is asked for.
    return context_.read([=, &clock = context_.clock](service::Account& account) {
      const cache::Cache& cache = *account.cache;
      const std::uint64_t now = clock.unix_ms() / 1000;
      return core::sync::summarize(cache.highlight_summary_entries(), cache.review_times(),
                                   {now, most_books, most_tags, daily_review_size(account)},
                                   [&](const Id& book) { return cache.book(book); });
    });
  }
  core::Call<model::HighlightCounts> highlightCounts() override {
    return context_.read([&clock = context_.clock](service::Account& account) {
      model::HighlightCounts counts = account.cache->highlight_counts();
      // Counts the items of the same session that reviewSession gives, so the number and the list
      // follow the same rules.
      counts.due = static_cast<std::uint32_t>(review_session(account, clock).items.size());
      return counts;
    });
  }
  core::Call<std::vector<model::Facet>> highlightTags() override {
    return context_.read([](service::Account& account) { return account.cache->highlight_tags(); });
  }
  core::Call<std::vector<std::pair<Id, std::uint32_t>>> highlightBooks() override {
    return context_.read([](service::Account& account) { return account.cache->highlight_books(); });
  }

  core::Call<Highlight> createHighlight(interface::NewHighlight form) override {
    return context_.edit(
        [=, &clock = context_.clock](service::Account& account) { return create_highlight(account, clock, form); });
  }
  core::Call<Highlight> setHighlightNote(Id id, std::optional<std::string> note) override {
    return context_.edit([=](service::Account& account) { return set_highlight_note(account, id, note); });
  }
  core::Call<Highlight> setHighlightFavourite(Id id, bool favourite) override {
    return context_.edit([=](service::Account& account) { return set_highlight_favourite(account, id, favourite); });
  }
  core::Call<Highlight> setHighlightTags(Id id, std::vector<std::string> tags) override {
    return context_.edit([=](service::Account& account) { return set_highlight_tags(account, id, tags); });
  }
  core::Call<Highlight> linkHighlight(Id id, std::optional<Id> book) override {
    return context_.edit([=](service::Account& account) { return link_highlight(account, id, book); });
  }
  core::Call<void> deleteHighlight(Id id) override {
    return context_.edit([=](service::Account& account) { delete_highlight(account, id); });
  }

  core::Call<model::ReviewSession> reviewSession() override {
    return context_.read(
        [&clock = context_.clock](service::Account& account) { return review_session(account, clock); });
  }
  core::Call<Highlight> chooseReview(Id id, model::ReviewChoice choice) override {
    return context_.edit(
        [=, &clock = context_.clock](service::Account& account) { return choose_review(account, clock, id, choice); });
  }
  core::Call<Highlight> setHighlightInReview(Id id, bool include) override {
    return context_.edit([=, &clock = context_.clock](service::Account& account) {
      return set_highlight_in_review(account, clock, id, include);
    });
  }
  // Answers directly and has no way to report a failure: the usual size stands in for one.
  std::uint32_t dailyReviewSize() override {
    return context_.now([](service::Account& account) { return daily_review_size(account); })
        .value_or(usual_review_size);
  }
  core::Call<std::uint32_t> setDailyReviewSize(std::uint32_t size) override {
    return context_.edit([=](service::Account& account) { return set_daily_review_size(account, size); });
  }

  core::Call<interface::HighlightExportFile> exportHighlights(interface::HighlightExportFormat format,
                                                              std::optional<Id> book) override {
    // The job reaches the context through `this`, so this client has to exist until the job has
    // ended. The same holds for the import calls below.
    return {context_.workers, [=, this](core::Stop stop) { return export_highlights(context_, format, book, stop); }};
  }
  core::Call<model::HighlightImport> startHighlightImport(std::string bytes, std::string filename) override {
    // The file's bytes are moved into the job, which spares a second copy of what may be a large
    // import.
    return {context_.workers, [this, bytes = std::move(bytes), filename](core::Stop stop) {
              return start_highlight_import(context_, bytes, filename, stop);
            }};
  }
  core::Call<model::HighlightImport> waitForHighlightImport(Id job, ImportReport report) override {
    return {context_.workers,
            [=, this](core::Stop stop) { return wait_for_highlight_import(context_, job, report, stop); }};
  }

  core::Result<model::QuotePreview> quotePreview(const Id& id, const std::string& comment,
                                                 std::uint32_t max_chars) override {
    return context_.now([&](service::Account& account) { return quote_preview(account, id, comment, max_chars); });
  }
  core::Call<std::uint32_t> quoteMaxChars() override { return asking(context_, quote_max_chars); }
  core::Call<model::Quote> shareQuote(Id id, std::optional<model::Audience> audience,
                                      std::optional<std::string> comment, bool spoiler, Id attempt) override {
    // Captures by value, as the arguments are gone once this method has returned.
    return asking(context_,
                  [=](const Asking& service) { return share_quote(service, id, audience, comment, spoiler, attempt); });
  }

 private:
  const Context context_;
};

}  // namespace

std::unique_ptr<interface::HighlightsClient> make_highlights(const Context& context) {
  return std::make_unique<Highlights>(context);
}

}  // namespace features
