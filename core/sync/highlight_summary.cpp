/*
 * Counts a list of highlights into one summary: totals, the last seven days, books, tags, sources,
 * colours, the review of today and a highlight of this date in earlier years. summarize drops
 * deleted highlights and bookmarks and passes the others to Summary::add, which gathers everything
 * in one pass. Summary::finish then sorts, cuts and moves the result out, so it comes last and
 * once. Groups keep pointers to highlights of the caller, which must stay in place until finish
 * returns. Ties are broken by name, id or digest, so the order of the input does not decide.
 */
#include "core/sync/highlight_summary.h"

#include <algorithm>
#include <map>
#include <set>
#include <string>
#include <tuple>
#include <unordered_map>
#include <utility>

#include "core/base/digest.h"
#include "core/base/text.h"
#include "core/base/time.h"
#include "core/model/library/texts.h"
#include "core/sync/review.h"

namespace core::sync {
namespace {

using model::Facet;
using model::Highlight;
using std::chrono::days;
using Date = std::chrono::year_month_day;

using Counts = std::unordered_map<std::string, std::uint32_t>;

// The highlights of one book: of the library by its id, or of any other by its title.
struct Group {
  // Compared first, so groups of library books come before the others, and a title that looks like
  // an id can't fall together with a book.
  bool is_unmatched;
  std::string text;
  auto operator<=>(const Group&) const = default;
};
struct Figures {
  const Highlight* sample = nullptr;  // with the smallest id
  std::uint32_t count = 0, notes = 0, favourites = 0, of_week = 0;
  std::uint64_t last_added = 0, last_of_week = 0;
  Counts sources;
};
using Groups = std::map<Group, Figures>;

Group group_of(const Highlight& highlight) {
  if (highlight.book_id) return {false, highlight.book_id->text()};
  // Highlights with neither a book nor a title all share the group with the empty text.
  return {true, std::string(trim(highlight.source_title.value_or("")))};
}

std::vector<Facet> most_first(std::vector<Facet> facets) {
  // The counts are swapped between the two sides and the names are not: higher counts come first,
  // equal ones by name. Without the name, ties would follow the arbitrary order of the hash map.
  std::ranges::sort(
      facets, [](const Facet& a, const Facet& b) { return std::tie(b.count, a.name) < std::tie(a.count, b.name); });
  return facets;
}

std::vector<Facet> facets(const Counts& counts) {
  std::vector<Facet> facets;
  for (const auto& [name, count] : counts) facets.push_back({name, count});
  return most_first(std::move(facets));
}

class Summary {
 public:
  Summary(const SummaryRequest& request,
          const std::function<std::optional<model::BookSummary>(const model::Id&)>& book_of)
      : request_(request), book_of_(book_of), today_(local_day(request.now * 1000)), today_text_(day_text(today_)) {
    // Oldest day first: entry 0 is six days ago and entry 6 is today. All seven are made here, so
    // days without highlights show as 0 and add can index them directly.
    for (int i = 0; i < week; ++i) result_.week.days.push_back({day_text(today_ - days(week - 1 - i))});
  }

  void add(const model::DatedHighlight& entry) {
    const Highlight& highlight = entry.highlight;
    ++result_.total;
    result_.favourites += highlight.favourite;
    result_.with_notes += highlight.note.has_value();
    result_.unmatched += !highlight.book_id;
    candidates_.push_back({highlight.review, highlight.favourite});

    Figures& book = groups_[group_of(highlight)];
    ++book.count;
    book.notes += highlight.note.has_value();
    book.favourites += highlight.favourite;
    ++book.sources[highlight.source];
    book.last_added = std::max(book.last_added, entry.created);
    // The smallest id gives the same sample for any order of the input. describe relies on each
    // group having one.
    if (!book.sample || highlight.id < book.sample->id) book.sample = &highlight;

    // The time of the passage itself counts if it can be read, else the time the entry was
    // created. parse_time gives milliseconds, the rest here is in seconds.
    const auto read = parse_time(highlight.highlighted_at.value_or(""));
    const std::uint64_t made = read ? *read / 1000 : entry.created;
    // Where keeps_its_day holds, the date is taken straight from the time as in UTC; otherwise it
    // is the local date of that moment.
    const Day day = read && keeps_its_day(highlight)
                        ? std::chrono::floor<days>(std::chrono::sys_seconds(std::chrono::seconds(made)))
                        : local_day(made * 1000);
    // A day in the future gives a negative number and is left out. Today is 0 and goes to entry 6,
    // six days ago goes to entry 0.
    if (const auto ago = (today_ - day).count(); ago >= 0 && ago < week) {
      ++result_.week.days[static_cast<std::size_t>(week - 1 - ago)].count;
      ++result_.week.total;
      // The old count is tested and then raised, so a book adds to book_count only with its first
      // highlight of the week.
      result_.week.book_count += book.of_week++ == 0;
      book.last_of_week = std::max(book.last_of_week, made);
    }
    consider_for_today(highlight, day);

    for (const std::string& tag : highlight.tags) {
      // Spellings that differ in case share one facet, which shows the smallest of them: "history"
      // and "History" are counted together as "History", as capitals sort first.
      Facet& facet = tags_.try_emplace(lower(tag), tag).first->second;
      facet.name = std::min(facet.name, tag);
      ++facet.count;
    }
    ++sources_[highlight.source];
    if (std::string colour = lower(trim(highlight.colour.value_or(""))); !colour.empty()) ++colours_[std::move(colour)];
  }

  model::HighlightSummary finish(const std::vector<std::uint64_t>& reviews) {
    result_.book_count = static_cast<std::uint32_t>(groups_.size());
    std::vector<Facet> tags;
    for (auto& [folded, facet] : tags_) tags.push_back(std::move(facet));
    result_.tags = most_first(std::move(tags));
    // Cut only after sorting, so the most used remain. The minimum keeps resize from filling up
    // with empty facets.
    result_.tags.resize(std::min<std::size_t>(result_.tags.size(), request_.most_tags));
    result_.sources = facets(sources_);
    result_.colours = facets(colours_);
    const ReviewChoices review = choose_for_review(candidates_, request_.now, request_.daily_size);
    std::tie(result_.review.done, result_.review.total) = std::tie(review.done, review.total);
    count_streak(reviews);
    list_books();
    return std::move(result_);
  }

 private:
  static constexpr int week = 7;

  // One highlight of this date in earlier years, the same one all day.
  void consider_for_today(const Highlight& highlight, Day day) {
    const Date today(today_), made(day);
    // Month and day must both match, so a highlight made on 29 February comes up in leap years
    // only.
    if (made.year() >= today.year() || made.month() != today.month() || made.day() != today.day()) return;
    // The smallest digest wins. With the date in it the choice changes from day to day, and with
    // the id it does not depend on the order of the input.
    const Digest key = sha256(today_text_ + ":" + highlight.id.text());
    // best_key_ means something only once a highlight has been chosen, hence the first test.
    if (result_.on_this_day && key >= best_key_) return;
    best_key_ = key;
    result_.on_this_day = {static_cast<std::uint32_t>(int(today.year()) - int(made.year())), highlight};
  }

  // Days in a row with a review. Today's may still come.
  void count_streak(const std::vector<std::uint64_t>& reviews) {
    // A set, so that several reviews on one day count as one day.
    std::set<Day> reviewed;
    for (const std::uint64_t time : reviews) reviewed.insert(local_day(time * 1000));
    result_.review.reviewed_today = reviewed.contains(today_);
    // With reviews on Monday to Wednesday, Thursday shows 3 until its own review makes it 4. If
    // Thursday passes without one, Friday starts at 0.
    for (Day day = result_.review.reviewed_today ? today_ : today_ - days(1); reviewed.contains(day); day -= days(1))
      ++result_.review.streak_days;
  }

  void list_books() {
    const Groups::value_type* top = nullptr;
    // The pointers lead into groups_, which no longer changes once the listing begins.
    std::vector<const Groups::value_type*> books;
    for (const auto& book : groups_) {
      books.push_back(&book);
      const auto weight = [](const Groups::value_type& of) {
        return std::tie(of.second.of_week, of.second.last_of_week);
      };
      // The most highlights this week win, then the latest of them. The comparison is strict, so
      // on a full tie the group that comes first in the map stays.
      if (book.second.of_week && (!top || weight(book) > weight(*top))) top = &book;
    }
    if (top) {
      auto [id, title, authors] = describe(*top);
      result_.week.top_book = {std::move(id), std::move(title)};
    }
    const auto count = std::min<std::size_t>(books.size(), request_.most_books);
    // Only the first `count` places are put in order, and the rest is cut off below. Books go by
    // count, then by the latest addition, both downwards; the group settles what is left.
    std::ranges::partial_sort(books, books.begin() + static_cast<std::ptrdiff_t>(count),
                              [](const auto* a, const auto* b) {
                                return std::tie(b->second.count, b->second.last_added, a->first) <
                                       std::tie(a->second.count, a->second.last_added, b->first);
                              });
    books.resize(count);
    for (const auto* book : books) {
      const Figures& figures = book->second;
      model::HighlightBookStats& stats = result_.books.emplace_back();
      std::tie(stats.book_id, stats.title, stats.authors) = describe(*book);
      std::tie(stats.count, stats.notes, stats.favourites) = std::tie(figures.count, figures.notes, figures.favourites);
      // Of the sources only the names are kept, with the most frequent first.
      for (Facet& source : facets(figures.sources)) stats.sources.push_back(std::move(source.name));
      stats.last_added_at = utc_text(figures.last_added);
    }
  }

  // As the library has it, else as the source of the highlights does.
  std::tuple<std::optional<model::Id>, std::string, std::vector<std::string>> describe(
      const Groups::value_type& book) const {
    const Highlight& sample = *book.second.sample;
    if (sample.book_id) {
      // A book that is not found, or whose title is blank, falls through to the title and authors
      // of the sample, but keeps its id.
      if (const auto found = book_of_(*sample.book_id); found && !trim(found->metadata.title).empty())
        return {sample.book_id, found->metadata.title, model::author_names(found->metadata)};
    }
    const std::string title = sample.source_title.value_or("");
    return {sample.book_id, trim(title).empty() ? "Unknown book" : title, sample.source_authors};
  }

  // This and book_of_ are references, so what they refer to must outlive the Summary.
  const SummaryRequest& request_;
  const std::function<std::optional<model::BookSummary>(const model::Id&)>& book_of_;
  // Must stay declared before today_text_, which is made from it: members are initialised in the
  // order of their declaration.
  const Day today_;
  const std::string today_text_;
  model::HighlightSummary result_;
  Groups groups_;
  std::unordered_map<std::string, Facet> tags_;  // by their lower case
  Counts sources_, colours_;
  std::vector<ReviewCandidate> candidates_;
  Digest best_key_{};  // of the highlight of this day
};

}  // namespace

model::HighlightSummary summarize(const std::vector<model::DatedHighlight>& highlights,
                                  const std::vector<std::uint64_t>& reviews, const SummaryRequest& request,
                                  const std::function<std::optional<model::BookSummary>(const model::Id&)>& book_of) {
  Summary summary(request, book_of);
  // The filter stands before add, so what it drops is missing from the review candidates and the
  // highlight of the day too, not just from the counts.
  for (const model::DatedHighlight& entry : highlights)
    if (!entry.highlight.deleted && entry.highlight.kind != "bookmark") summary.add(entry);
  return summary.finish(reviews);
}

}  // namespace core::sync
