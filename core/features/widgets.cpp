/*
 * Writes what the home and lock screen widgets show into a folder: one snapshot.json and the
 * covers it names. Data flows from the account through small builders for books, highlights,
 * review days and the goal into one WidgetSnapshot, which is compared with the stored file and
 * written only if it differs. New covers are placed before the snapshot and old ones removed after
 * it, so the file on disk doesn't name a cover that this code has yet to bring or has already
 * taken away. If widgets aren't shown or nobody is signed in, the folder is cleared instead.
 */
#include <ranges>
#include <set>
#include <utility>

#include "core/base/files.h"
#include "core/base/gate.h"
#include "core/base/system_text.h"
#include "core/base/text.h"
#include "core/features/highlights/daily_review.h"
#include "core/features/library/covers.h"
#include "core/features/makers.h"
#include "core/features/reading/board.h"
#include "core/features/reading/year.h"
#include "core/interface/widgets.h"
#include "core/model/library/texts.h"
#include "core/model/widgets/snapshot.h"

namespace features {
namespace {

using core::Stop;
using model::LockScreenPrivacy;
using std::filesystem::path;

constexpr std::size_t most_books = 3, longest_text = 360, longest_note = 140;   // characters
constexpr std::uint64_t largest_cover = 1'500'000, largest_snapshot = 1 << 20;  // bytes
constexpr std::uint64_t day_seconds = 86'400;
constexpr std::string_view privacy_key = "widgets.lock_screen";
const std::string scheme = "quarrendel://";

std::string byline(const std::vector<std::string>& names) {  // "A, B & C"
  std::string line;
  // The test for the first name comes before that for the last, so a single name gets no sign in
  // front, and no names give an empty line.
  for (std::size_t i = 0; i < names.size(); ++i)
    line += (i == 0 ? "" : i + 1 == names.size() ? " & " : ", ") + names[i];
  return line;
}

// On one line, cut behind a word unless that would take much more away.
std::string clip(std::string_view text, std::size_t longest) {
  std::string line = core::collapse(text);
  if (core::length(line) <= longest) return line;
  // One character less than allowed, which leaves room for the ellipsis.
  line.resize(core::cut(line, longest - 1).size());
  // The cut moves back to the last space only if that keeps four fifths of the bytes. In a line of
  // 139 bytes the bound is 111: a space at 120 is used, one at 90 is not, and the word is cut
  // through.
  if (const std::size_t space = line.rfind(' '); space != std::string::npos && space >= line.size() * 4 / 5)
    line.resize(space);
  // The dash takes several bytes in UTF-8, so it is compared as a string and not by its last byte.
  // The loop goes on until neither kind is left: "word, —" loses the dash, the space and the
  // comma.
  constexpr std::string_view dash = "—";
  while (!line.empty()) {
    if (line.ends_with(dash))
      line.resize(line.size() - dash.size());
    else if (std::string_view(" ,-.:;").contains(line.back()))
      line.pop_back();
    else
      break;
  }
  return line + "…";
}

// An unset or unknown value falls back to hiding the highlights.
LockScreenPrivacy privacy(const service::Account& account) {
  const auto name = account.cache->get_meta(privacy_key);
  return name == "show_all"   ? LockScreenPrivacy::show_all
         : name == "hide_all" ? LockScreenPrivacy::hide_all
                              : LockScreenPrivacy::hide_highlights;
}

// A small file that shows the book's cover, if one is on this computer.
std::optional<path> cover_of(service::Account& account, const model::BoardCard& card) {
  // Books in the library and works that are only shelved keep their covers apart, but both lookups
  // are called alike.
  const auto find = card.in_library ? cover_path : work_cover_path;
  if (auto thumbnail = find(account, card.id, interface::CoverSize::thumbnail)) return thumbnail;
  auto cover = find(account, card.id, interface::CoverSize::cover);
  std::error_code unread;
  // The full cover stands in for a missing thumbnail, but only up to largest_cover; if its size
  // can't be read, there is none.
  return cover && std::filesystem::file_size(*cover, unread) <= largest_cover && !unread ? cover : std::nullopt;
}

model::WidgetBook widget_book(const model::BoardCard& card) {
  return {.id = card.id,
          .title = card.title,
          .authors = byline(card.authors),
          .percent = card.percent,
          .progress = card.progress_label,
          .link = scheme + (card.in_library ? "books/" : "works/") + card.id.text(),
          .accessibility_label = accessibility_label(card)};
}

model::WidgetHighlight widget_highlight(const service::Account& account, const model::Highlight& highlight) {
  std::string title = highlight.source_title.value_or("");
  std::vector<std::string> authors = highlight.source_authors;
  // While the book is in the library its own title and authors count, as they may have been
  // edited; the source noted in the highlight serves otherwise.
  if (const auto book = highlight.book_id ? account.cache->book(*highlight.book_id) : std::nullopt) {
    title = book->metadata.title;
    authors = model::author_names(book->metadata);
  }
  if (core::trim(title).empty()) title = "Untitled";
  model::WidgetHighlight shown{.id = highlight.id,
                               .text = clip(highlight.text, longest_text),
                               .note = clip(highlight.note.value_or(""), longest_note),
                               .title = title,
                               .authors = byline(authors)};
  // A highlight without text shows its note in that place. The exchange leaves the note empty, and
  // the next line then removes it, so it doesn't appear twice.
  if (shown.text.empty()) shown.text = std::exchange(*shown.note, "");
  if (shown.note->empty()) shown.note.reset();
  shown.accessibility_label = "Highlight from " + title + (shown.authors.empty() ? "" : " by " + shown.authors);
  return shown;
}

model::WidgetReviewDay review_day(const service::Account& account, std::uint64_t now) {
  const model::ReviewSession session = account.cache->review_session(now, daily_review_size(account));
  // Days begin at midnight UTC here: 100000 is taken back by its remainder of 13600 to 86400.
  model::WidgetReviewDay day{.starts_at = core::utc_text(now - now % day_seconds),
                             .remaining = static_cast<std::uint32_t>(session.items.size()),
                             .total = session.total,
                             .link = scheme + "review"};
  if (!session.items.empty()) day.highlight = widget_highlight(account, session.items.front());
  // With 3 items left it reads "3 left today"; with none left, the total tells a finished day from
  // one that had nothing to review.
  day.status = day.remaining > 0 ? std::to_string(day.remaining) + " left today"
               : day.total > 0   ? "Done for today"
                                 : "Nothing to review";
  return day;
}

model::WidgetGoal widget_goal(const model::ReadingYear& year) {
  model::WidgetGoal goal{.year = year.year,
                         .read = static_cast<std::uint32_t>(year.finished.size()),
                         .target = year.goal,
                         .percent = goal_percent(year),
                         .summary = summary(year),
                         .pace = pace_text(year.pace),
                         .link = scheme + "goal"};
  goal.accessibility_label = "Reading goal " + std::to_string(year.year) + ": " + goal.summary;
  if (goal.pace) goal.accessibility_label += ", " + core::lower(*goal.pace);
  return goal;
}

// Runs one step of writing, and says which one failed.
template <class F>
auto step(const char* name, const F& work) {
  const auto failure = [&](const std::string& why) {
    return core::Failure(core::ErrorCategory::internal,
                         "Couldn't write the widget data (" + std::string(name) + "): " + why);
  };
  try {
    return work();
  } catch (const core::FileError& error) {
    throw failure(error.error().message);
  } catch (const std::filesystem::filesystem_error& error) { throw failure(core::system_text(error.code().value())); }
}

// Says whether there was a snapshot; a missing file or folder is no error. The snapshot goes
// first, so it can't be left naming covers that are gone.
bool clear(const path& folder) {
  const bool was_there = step("remove", [&] { return std::filesystem::remove(folder / "snapshot.json"); });
  step("remove covers", [&] { return std::filesystem::remove_all(folder / "covers"); });
  return was_there;
}

// Gives the name under which the cover now stands in `covers`. Files are named by their content, so one that is there
// is the right one.
std::optional<std::string> place_cover(const path& cover, const path& covers, const Stop& stop) {
  // The name runs up to the first dot, so "abc.small.png" becomes "abc.img".
  const std::string file = cover.filename().string(), name = file.substr(0, file.find('.')) + ".img";
  if (std::filesystem::exists(covers / name)) return name;
  try {
    core::NewFile copy(covers / name);
    core::copy_file(cover, copy, stop);
    copy.commit();
    return name;
  } catch (const core::FileError&) { return {}; }  // shown without one
}

std::optional<model::WidgetSnapshot> stored_snapshot(const path& file) {
  try {
    return model::decode_widget_snapshot(core::read_file(file, largest_snapshot));
  } catch (const core::FileError&) { return {}; }  // as one that is not there
}

// Returns true only if a new snapshot was written. Covers are tidied up in either case.
bool write_snapshot(service::Account& account, const core::Clock& clock, const path& folder, const Stop& stop) {
  const std::uint64_t now = clock.unix_ms() / 1'000;
  model::WidgetSnapshot snapshot{
      .version = model::widget_snapshot_version, .generated_at = core::utc_text(now), .lock_screen = privacy(account)};
  const core::Day today = core::local_day(clock.unix_ms());
  const int year = static_cast<int>(std::chrono::year_month_day(today).year());
  // It is written again and again while somebody reads, and a large library would take a second.
  std::vector<ReadingEntry> works = reading_works(account, {{model::Shelf::reading, year}});
  // The goal has to be worked out before the board, which takes the list of works over.
  snapshot.goal = widget_goal(reading_year(account, year, today, works));
  // Runs parallel to snapshot.reading: the source at index i belongs to the book at index i, and
  // an empty one keeps the place of a book without a cover.
  std::vector<std::optional<path>> sources;  // of the books' covers
  for (const model::BoardColumn& column : reading_board(account, model::BoardSort::recent_activity, std::move(works))) {
    if (column.status != model::Shelf::reading) continue;
    // Counts all the books being read, though only the first few are listed: of 7 cards, 3 are
    // shown and the count is 7.
    snapshot.reading_count = static_cast<std::uint32_t>(column.cards.size());
    for (const model::BoardCard& card : column.cards | std::views::take(most_books)) {
      snapshot.reading.push_back(widget_book(card));
      sources.push_back(cover_of(account, card));
    }
  }
  // Today as it stands now, and the day after as it will be at the next UTC midnight: for 100000
  // that is 172800.
  snapshot.review = {review_day(account, now), review_day(account, now - now % day_seconds + day_seconds)};

  const path covers = folder / "covers";
  step("directory", [&] { core::make_private_folder(folder); });
  step("covers", [&] { core::make_private_folder(covers); });
  std::set<std::string> kept;
  for (std::size_t i = 0; i < sources.size(); ++i) {
    const auto name = sources[i] ? place_cover(*sources[i], covers, stop) : std::nullopt;
    if (!name) continue;
    kept.insert(*name);
    snapshot.reading[i].cover = "covers/" + *name;
  }

  std::optional<model::WidgetSnapshot> before = stored_snapshot(folder / "snapshot.json");
  // The time of writing differs on every run, so it is evened out before the comparison. Without a
  // readable old file the two are unequal, and the snapshot is written.
  if (before) before->generated_at = snapshot.generated_at;
  const bool has_changed = before != snapshot;
  if (has_changed)
    step("write", [&] {
      core::NewFile file(covers / "snapshot.json");  // what a killed program leaves there goes with the old covers
      file.write(json::encode_pretty(snapshot));
      file.commit_as(folder / "snapshot.json");
    });

  // Only now: until here the old file named them.
  std::error_code ignored;
  for (const auto& file : std::filesystem::directory_iterator(covers, ignored))
    if (!kept.contains(file.path().filename().string())) std::filesystem::remove_all(file.path(), ignored);
  return has_changed;
}

class Widgets final : public interface::WidgetSnapshotClient {
 public:
  explicit Widgets(const Context& context) : context_(context) {}

  core::Call<bool> writeWidgetSnapshot(path folder, bool is_shown) override {
    return {context_.workers, [=, this](Stop stop) {
              const auto alone = writing_.enter(stop);
              // Looked up behind the gate, so a call that had to wait goes by whether somebody is
              // signed in now, not when it was made.
              if (!is_shown || !context_.core.session.is_signed_in()) return clear(folder);
              return write_snapshot(*context_.accounts.current(), context_.clock, folder, stop);
            }};
  }
  LockScreenPrivacy widgetLockScreenPrivacy() override {
    return context_.now([](service::Account& account) { return privacy(account); })
        .value_or(LockScreenPrivacy::hide_highlights);
  }
  core::Call<void> setWidgetLockScreenPrivacy(LockScreenPrivacy chosen) override {
    // Stores the JSON name of the choice, which privacy() compares with its own texts; a name
    // changed on one side only would be read as hide_highlights.
    return context_.edit(
        [=](service::Account& account) { account.cache->set_meta(privacy_key, *json::to_value(chosen).text()); });
  }

 private:
  const Context context_;
  core::Gate writing_;  // one at a time: two would take away each other's covers
};

}  // namespace

std::unique_ptr<interface::WidgetSnapshotClient> make_widgets(const Context& context) {
  return std::make_unique<Widgets>(context);
}

}  // namespace features
