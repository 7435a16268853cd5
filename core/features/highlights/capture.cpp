#include "core/features/highlights/capture.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <set>
#include <unordered_map>
#include <unordered_set>

#include "core/base/ascii.h"
#include "core/base/log.h"
#include "core/base/text.h"
#include "core/base/time.h"
#include "core/base/words.h"
#include "core/features/library/edit.h"
#include "core/features/library/passages.h"
#include "core/kindle/clippings.h"
#include "core/model/library/texts.h"
#include "core/sync/edits.h"
#include "core/sync/highlight.h"
#include "core/sync/op.h"
#include "core/sync/order.h"
#include "core/sync/validate.h"

namespace features {
namespace {

using json::Value;
using model::DeviceAnnotation;
using model::Highlight;
using model::Vendor;

// The keys and ids of stored highlights depend on them: they never change.
constexpr std::string_view salted_label = "quarrendel account source device key v1";
constexpr std::string_view unsalted_label = "quarrendel highlight capture source device v1";
constexpr std::string_view id_label = "quarrendel highlight capture id v1";

std::string hex_of(const core::Digest& digest, std::size_t bytes) { return core::hex(std::span(digest).first(bytes)); }
std::string short_key(std::string_view text) { return hex_of(core::blake3(text), 8); }

// In rising order, so that the database only adds to the ends of its trees.
std::vector<core::Id> new_ids(std::size_t count, std::uint64_t now) {
  std::vector<core::Id> ids;
  while (ids.size() < count) ids.push_back(core::Id::at(now));
  std::ranges::sort(ids);
  return ids;
}

// --- Where on a Kindle a clipping lies

struct Place {
  std::string area;  // book and kind, and the page where there are no locations
  std::uint64_t start = 0, end = 0;
};

Place place_between(std::string area, std::uint64_t one, std::uint64_t other) {
  return {std::move(area), std::min(one, other), std::max(one, other)};
}

bool overlap(const Place& one, const Place& other) { return one.start <= other.end && other.start <= one.end; }

std::optional<std::uint64_t> whole_number(std::string_view text) {
  return core::read_number<std::uint64_t>(core::without_plus(core::trim(text)));
}

std::optional<std::uint64_t> whole_number(const model::Position& position) {
  if (const auto* text = std::get_if<std::string>(&position)) return whole_number(std::string_view(*text));
  const double number = std::get<double>(position);
  if (!(number >= 0)) return {};
  return number < 0x1p64 ? static_cast<std::uint64_t>(number) : UINT64_MAX;
}

// Numbered things by their places.
class Places {
 public:
  void add(const Place& place, std::size_t number) {
    Area& area = areas_[place.area];
    area.ends.emplace(std::pair(place.start, number), place.end);
    area.widest = std::max(area.widest, place.end - place.start);
  }
  void remove(const Place& place, std::size_t number) { areas_[place.area].ends.erase({place.start, number}); }

  // The lowest number that overlaps and fits. Only the last few before the place's end are asked: a passage has not
  // many neighbours, but a prepared file may have all its lines at one place.
  template <class Fits>
  std::optional<std::size_t> first(const Place& place, const Fits& fits) const {
    constexpr int most_asked = 32;
    const auto area = areas_.find(place.area);
    if (area == areas_.end()) return {};
    const auto& [ends, widest] = area->second;
    const std::uint64_t from = place.start - std::min(place.start, widest);
    std::optional<std::size_t> lowest;
    auto at = ends.upper_bound({place.end, SIZE_MAX});
    for (int asked = 0; asked < most_asked && at != ends.begin() && (--at)->first.first >= from; ++asked) {
      const std::size_t number = at->first.second;
      if (at->second >= place.start && number < lowest.value_or(SIZE_MAX) && fits(number)) lowest = number;
    }
    return lowest;
  }

 private:
  struct Area {
    std::map<std::pair<std::uint64_t, std::size_t>, std::uint64_t> ends;  // by start and number
    std::uint64_t widest = 0;
  };
  std::unordered_map<std::string, Area> areas_;
};

// A location holds a line or two, so neighbours often share one. Only their texts tell them from a highlight whose ends
// were moved.
bool is_one_passage(std::string_view one, std::string_view other, bool start_together) {
  if (one.empty() || other.empty()) return start_together;
  return kindle::clippings::is_one_passage(one, other);
}

// --- What the reader has

struct Candidate {
  std::string key, kind, text;
  std::string volume, area;    // on a Kindle: what tells volumes apart; book and kind
  std::optional<Place> place;  // of those that can be moved on a Kindle
  std::optional<std::string> title, note, colour, highlighted_at, modified, device_key;
  std::vector<std::string> authors;
  std::optional<model::Location> location;

  std::string key_beside() const { return core::sync::key_beside(key, text + note.value_or("") + title.value_or("")); }
};

const std::string& words_of(const auto& mark) { return mark.note && mark.kind == "note" ? *mark.note : mark.text; }

std::optional<std::string> kind_of(const DeviceAnnotation& annotation) {
  switch (annotation.kind) {
    case model::AnnotationKind::highlight: return "highlight";
    case model::AnnotationKind::note: return "note";
    case model::AnnotationKind::bookmark: return "bookmark";
    case model::AnnotationKind::other: break;
  }
  const bool is_in_unknown_language = annotation.other_kind == "unknown" && annotation.text;
  return annotation.other_kind == "clip" || is_in_unknown_language ? std::optional<std::string>("highlight")
                                                                   : std::nullopt;
}

std::optional<std::string> device_timestamp(const std::optional<std::string>& created) {
  std::string text(core::trim(created.value_or("")));
  if (text.size() < 16) return {};
  if (const auto blank = text.find(' '); blank != text.npos) text[blank] = 'T';
  if (text.size() == 16) text += ":00";
  const char sign = text[text.size() - 6];
  if (core::upper_letter(text.back()) != 'Z' && sign != '+' && sign != '-') text += 'Z';
  return core::sync::has_time_form(text) ? std::optional(text) : std::nullopt;
}

std::string spelled_out(const std::optional<std::string>& text) {
  return text ? "Some(" + json::encode(Value(*text)) + ")" : "None";
}

// The keys of volumes of a series may be the same. What follows their names tells them apart.
std::string volume_of(const std::optional<std::string>& title) {
  return core::sync::normalise_addition(title.value_or("")) + '\n';
}

void locate_on_kindle(Candidate& candidate, const DeviceAnnotation& annotation, const std::string& source) {
  const std::string front = core::sync::kindle_key(source, candidate.title.value_or(""),
                                                   core::joined(candidate.authors, " "), candidate.kind, "");
  candidate.volume = volume_of(candidate.title);
  candidate.area = candidate.volume + front;
  const std::string_view location = annotation.location;
  if (location.starts_with("loc:")) {
    const std::string_view range = location.substr(4);
    const auto dash = range.find('-');
    const auto one = whole_number(range.substr(0, dash)), other = whole_number(range.substr(dash + 1));
    if (one && other) {
      const Place place = place_between(candidate.area, *one, *other);
      candidate.key = front + std::to_string(place.start);
      candidate.location = {"kindle_location", static_cast<double>(place.start), static_cast<double>(place.end)};
      if (candidate.kind != "bookmark") candidate.place = place;
      return;
    }
  }
  const std::string words = "t" + short_key(spelled_out(annotation.text) + spelled_out(annotation.note));
  candidate.key = front + words;
  if (!location.starts_with("page:")) return;
  const std::string page(location.substr(5));
  candidate.location = {"page", page};
  candidate.key = front + "p" + page;
  if (candidate.kind == "note") candidate.key += words;  // a page may have several
  if (candidate.kind == "highlight")
    candidate.place = {(candidate.area + "p").append(kindle::clippings::first_page(page))};
}

// "kc:reader:title/authors:kind:"
std::string_view front_of(std::string_view key) {
  std::size_t end = 0;
  for (int part = 0; part < 4; ++part) end = key.find(':', end) + 1;
  return key.substr(0, end);
}

// Of a place that is known no better.
std::optional<std::string> page_of(const std::optional<model::Location>& location) {
  const auto* page = location && location->scheme == "page" ? std::get_if<std::string>(&location->start) : nullptr;
  if (!page || !kindle::clippings::is_page(*page)) return {};
  return std::string(kindle::clippings::first_page(*page));
}

// A bookmark needs no words. Of a passage that the Kindle has withheld, nothing is left to read.
bool says_nothing(const auto& mark) {
  return mark.kind != "bookmark" && !mark.note && kindle::clippings::without_notice(mark.text).empty();
}

// To what a highlight can hold: the beginning of a chapter is better than nothing of it.
void shorten(Candidate& candidate) {
  const auto cut = [](std::string& text, std::size_t most) { text.resize(core::cut_bytes(text, most).size()); };
  cut(candidate.text, core::sync::longest_text);
  if (candidate.note) cut(*candidate.note, core::sync::longest_text);
  if (candidate.title) cut(*candidate.title, core::sync::longest_detail);
  if (candidate.authors.size() > core::sync::most_source_authors)
    candidate.authors.resize(core::sync::most_source_authors);
  for (std::string& author : candidate.authors) cut(author, core::sync::longest_detail);
  if (!candidate.location) return;
  if (candidate.location->chapter) cut(*candidate.location->chapter, core::sync::longest_detail);
  const auto* start = std::get_if<std::string>(&candidate.location->start);
  if (start && start->size() > core::sync::longest_detail) candidate.location.reset();
}

// Former versions took "23 March 12" for a day of the year 12.
std::optional<std::string> date_of(const Highlight& stored) {
  auto date = stored.highlighted_at;
  if (date && date->starts_with("00")) date->replace(0, 2, "20");
  return date;
}

class Merge {
 public:
  Merge(const HighlightCapture& capture, const MatchIndex& library, service::Account& account, const core::Clock& clock,
        const core::Stop& stop)
      : capture_(capture), library_(library), account_(account), clock_(clock), stop_(stop) {
    std::vector<model::BookSummary> books;
    for (const model::DeviceBook& book : capture.books) {
      books_by_key_.emplace(book.device_key, &book);
      const auto known = capture.library_books.find(book.device_key);
      // Two copies of one book are no two books for who asks by title.
      books.emplace_back().id = known == capture.library_books.end() ? core::Id::random() : known->second;
      books.back().metadata = book.metadata;
      books_by_id_.emplace(books.back().id, &book);
    }
    on_reader_.emplace(books);
  }

  // Finds what is new or changed. That may take long, and the reader's edits go on meanwhile.
  void compare() {
    gather();
    read_stored();
    const auto matches = match();
    find_library_books(matches);
    const std::vector<core::Id> ids = new_ids(candidates_.size(), clock_.unix_ms());
    for (std::size_t i = 0; i < candidates_.size(); ++i) {
      core::check(stop_);
      if (matches[i])
        ++(consider(stored_[*matches[i]], &candidates_[i]) ? report.updated : report.unchanged);
      else if (is_imported(candidates_[i]))
        ++report.unchanged;
      else
        create(ids[i], i);
    }
    for (Stored& stored : stored_) {
      if (stored.is_claimed) continue;
      if (is_kindle())  // its file is often emptied
        was_withheld(stored.highlight) && consider(stored, nullptr);
      else if (!stored.is_of_another)
        report.hidden += consider(stored, nullptr);
    }
    std::ranges::sort(changes_, {}, &Change::id);  // as the database keeps them
  }

  bool has_more() const { return recorded_ < changes_.size(); }

  // On the thread of edits, which is soon free again.
  void record_some() {
    constexpr std::size_t at_once = 200;  // highlights
    core::sync::Edits edits;
    for (const std::size_t end = std::min(changes_.size(), recorded_ + at_once); recorded_ < end; ++recorded_) {
      Change& change = changes_[recorded_];
      if (change.made) {
        edits.push_back(*std::move(change.made));
      } else if (auto stored = cache_.highlight(change.id)) {  // it may have been edited since it was compared
        change.known->highlight = *std::move(stored);
        std::ranges::move(edits_for(*change.known, change.read), std::back_inserter(edits));
      }
    }
    const std::vector<core::Id> op_ids = new_ids(edits.size(), clock_.unix_ms());
    for (std::size_t i = 0; i < edits.size(); ++i) edits[i].op_id = op_ids[i];
    cache_.record(std::move(edits));
  }

  model::HighlightCaptureReport report;

 private:
  struct Stored {
    Highlight highlight;
    std::optional<Place> place;
    bool is_of_another = false;  // reader
    bool is_claimed = false;
  };

  struct Change {
    core::Id id;
    std::optional<model::SyncOp> made;  // else `known` is to be as it was `read`
    Stored* known = nullptr;
    const Candidate* read = nullptr;  // null when the reader no longer has it
  };

  bool is_kindle() const { return capture_.vendor == Vendor::amazon; }
  const model::DeviceBook* find(const std::string& key) const {
    const auto found = books_by_key_.find(key);
    return found == books_by_key_.end() ? nullptr : found->second;
  }

  Candidate candidate_of(const DeviceAnnotation& annotation, std::string kind) const {
    Candidate candidate{.kind = std::move(kind),
                        .text = annotation.text.value_or(""),
                        .colour = annotation.colour,
                        .highlighted_at = device_timestamp(annotation.created),
                        .modified = annotation.modified,
                        .device_key = annotation.device_key,
                        .authors = annotation.authors};
    if (annotation.title != "") candidate.title = annotation.title;
    if (annotation.note && !core::trim(*annotation.note).empty()) candidate.note = annotation.note;
    if (is_kindle()) {
      locate_on_kindle(candidate, annotation, capture_.source.id);
      return candidate;
    }
    candidate.key = core::sync::kobo_key(capture_.source.id,
                                         annotation.id ? *annotation.id : "loc" + short_key(annotation.location));
    candidate.location = {.scheme = "kobo_span", .start = annotation.location, .chapter = annotation.chapter};
    if (const auto* book = find(annotation.device_key.value_or(""))) {
      if (!candidate.title && !book->metadata.title.empty()) candidate.title = book->metadata.title;
      if (candidate.authors.empty()) candidate.authors = model::author_names(book->metadata);
    }
    return candidate;
  }

  // A Kindle notes each change of a highlight as another one. The last says how it is now.
  void gather() {
    std::unordered_map<std::string, std::size_t> by_key;
    Places places;
    for (const DeviceAnnotation& annotation : capture_.annotations) {
      core::check(stop_);
      report.unreadable += annotation.other_kind == kindle::clippings::unreadable;
      const auto kind = kind_of(annotation);
      if (!kind) {
        ++report.skipped;
        continue;
      }
      Candidate later = candidate_of(annotation, *kind);
      if (is_kindle() && says_nothing(later)) {
        ++report.skipped;
        continue;
      }
      shorten(later);
      std::size_t number = candidates_.size();
      if (later.place) {
        const auto fits = [&](std::size_t earlier) {
          return is_same(later, words_of(candidates_[earlier]), candidates_[earlier].place);
        };
        number = places.first(*later.place, fits).value_or(number);
      } else {
        const std::string key = later.volume + later.key;
        if (const auto same = by_key.find(key); same != by_key.end()) number = std::min(number, same->second);
        if (number == candidates_.size()) by_key.emplace(key, number);
      }

      if (number == candidates_.size()) {
        candidates_.emplace_back();
      } else if (const Candidate& earlier = candidates_[number]; is_kindle()) {
        if (earlier.place) places.remove(*earlier.place, number);
        later.key = earlier.key;
        if (earlier.highlighted_at) later.highlighted_at = earlier.highlighted_at;
        if (later.text.empty()) later.text = earlier.text;
        if (!later.note) later.note = earlier.note;
      }
      if (later.place) places.add(*later.place, number);
      candidates_[number] = std::move(later);
    }
  }

  // Asked of what has its key or overlaps it.
  static bool is_same(const Candidate& candidate, const std::string& text, const std::optional<Place>& place) {
    if (!candidate.place) return true;
    if (candidate.kind == "note") return kindle::clippings::is_same_note(words_of(candidate), text);
    return is_one_passage(candidate.text, text, !place || place->start == candidate.place->start);
  }

  // Those of all readers of the maker, since a new one may have what the old one had.
  void read_stored() {
    const std::string all = is_kindle() ? "kc:" : "kobo:";
    for (Highlight& highlight : cache_.highlights_with_key_prefix("")) {
      core::check(stop_);
      if (!highlight.source_key.starts_with(all)) {
        if (highlight.source.starts_with("import_")) add_imported(highlight);
        continue;
      }
      const std::size_t end = std::min(highlight.source_key.find(':', all.size()), highlight.source_key.size());
      const std::string source = highlight.source_key.substr(all.size(), end - all.size());
      const bool is_of_another = source != capture_.source.id && source != capture_.source.former;
      const std::string key = all + capture_.source.id + highlight.source_key.substr(end);
      if (!is_of_another) keys_.insert(key);
      ids_.insert(highlight.id);
      if (highlight.deleted && was_withheld(highlight)) continue;  // nobody has deleted what is there now
      std::string volume = is_kindle() ? volume_of(highlight.source_title) : "";
      stored_by_key_.emplace(volume + key, stored_.size());
      auto place = is_kindle() ? add_place(volume.append(front_of(key)), highlight) : std::nullopt;
      stored_.push_back({std::move(highlight), std::move(place), is_of_another});
    }
  }

  static std::string saying(std::string_view kind, std::string_view title, std::string_view words) {
    return std::string(kind) + '\n' + core::sync::normalise_title(title) + '\n' + core::collapse(words);
  }

  void add_imported(const Highlight& highlight) {
    const std::string title = highlight.source_title.value_or("");
    if (!highlight.text.empty()) imported_.emplace(saying("highlight", title, highlight.text), highlight);
    if (highlight.note) imported_.emplace(saying("note", title, *highlight.note), highlight);
  }

  // A file from Readwise, say, has brought what that service had from this reader. Also a deleted one counts, so that
  // it does not come back.
  bool is_imported(const Candidate& read) {
    if (words_of(read).empty() || !read.title) return false;
    const auto [first, end] = imported_.equal_range(saying(read.kind, *read.title, words_of(read)));
    const auto same = std::find_if(first, end, [&](const auto& entry) {
      const Highlight& highlight = entry.second;
      const bool has_note = !read.note || core::collapse(*read.note) == core::collapse(highlight.note.value_or(""));
      return has_note && !are_volumes(highlight.source_title.value_or(""), *read.title);
    });
    if (same == end) return false;
    imported_.erase(same);
    return true;
  }

  std::optional<Place> add_place(const std::string& area, const Highlight& highlight) {
    std::optional<Place> place;
    if (highlight.location && highlight.location->scheme == "kindle_location") {
      const model::Location& location = *highlight.location;
      const auto start = whole_number(location.start), end = whole_number(location.end.value_or(location.start));
      if (start) place = place_between(area, *start, end.value_or(*start));
      // Its key may be older than its place.
      if (start && highlight.kind == "bookmark") stored_by_key_.emplace(area + std::to_string(*start), stored_.size());
    } else {
      stored_by_key_.emplace(key_of_words(area, words_of(highlight)), stored_.size());
      if (const auto date = date_of(highlight)) stored_by_key_.emplace(key_of_time(area, *date), stored_.size());
      if (const auto page = page_of(highlight.location)) place = {area + "p" + *page};
    }
    if (!place) return {};
    stored_places_.add(*place, stored_.size());
    stored_by_key_.emplace(key_of_passage(*place, words_of(highlight)), stored_.size());
    return place;
  }

  // The surest matches first, so that no candidate takes the highlight of a later one. The last two find what was
  // stored when its place could not be read, or only its page.
  enum class By { text, key, overlap, words, time };

  bool fits(const Candidate& candidate, const Stored& stored, By by) const {
    const Highlight& highlight = stored.highlight;
    const bool has_words =
        candidate.kind == "note" ? highlight.note == candidate.note : highlight.text == candidate.text;
    const bool has_time = candidate.highlighted_at && date_of(highlight) == candidate.highlighted_at;
    if (by == By::words || by == By::time) {
      const auto page = page_of(candidate.location), stored_page = page_of(highlight.location);
      return !page || !stored_page || page == stored_page;
    }
    if (by == By::text && (!has_words || (candidate.place && !overlap(*candidate.place, *stored.place)))) return false;
    if (stored.is_of_another && !has_words && !has_time) return false;
    if (candidate.kind != "note") return is_same(candidate, highlight.text, stored.place);
    // The reader may have edited it in the library.
    return has_time || !candidate.highlighted_at || is_same(candidate, highlight.note.value_or(""), stored.place);
  }

  std::vector<std::optional<std::size_t>> match() {
    std::vector<std::optional<std::size_t>> matches(candidates_.size());
    for (const bool of_another : {false, true})
      for (const By by : {By::text, By::key, By::overlap, By::words, By::time})
        for (std::size_t i = 0; i < candidates_.size(); ++i) {
          core::check(stop_);
          if (!matches[i]) matches[i] = claim(candidates_[i], by, of_another);
        }
    return matches;
  }

  static std::string key_of_passage(const Place& place, const std::string& words) { return place.area + '\r' + words; }
  static std::string key_of_words(const std::string& area, const std::string& words) { return area + '\n' + words; }
  static std::string key_of_time(const std::string& area, const std::string& time) { return area + '\t' + time; }

  static std::optional<std::string> key_for(const Candidate& candidate, By by) {
    switch (by) {
      case By::text:
        return candidate.place ? key_of_passage(*candidate.place, words_of(candidate))
                               : candidate.volume + candidate.key_beside();
      case By::key: return candidate.volume + candidate.key;
      case By::words: return key_of_words(candidate.area, words_of(candidate));
      case By::time:
        if (candidate.highlighted_at) return key_of_time(candidate.area, *candidate.highlighted_at);
      case By::overlap: break;
    }
    return {};
  }

  std::optional<std::size_t> claim(const Candidate& candidate, By by, bool of_another) {
    const auto is_it = [&](std::size_t number) {
      const Stored& stored = stored_[number];
      return !stored.is_claimed && stored.is_of_another == of_another && fits(candidate, stored, by);
    };
    std::optional<std::size_t> found;
    if (by == By::overlap) {
      if (candidate.place) found = stored_places_.first(*candidate.place, is_it);
    } else if (const auto key = key_for(candidate, by)) {
      const auto [first, end] = stored_by_key_.equal_range(*key);
      const auto one = std::find_if(first, end, [&](const auto& entry) { return is_it(entry.second); });
      if (one != end) found = one->second;
    }
    if (found) stored_[*found].is_claimed = true;
    return found;
  }

  // Whether there is something to record.
  bool consider(Stored& known, const Candidate* read) {
    if (edits_for(known, read).empty()) return false;
    changes_.push_back({known.highlight.id, {}, &known, read});
    return true;
  }

  core::sync::Edits edits_for(const Stored& known, const Candidate* read) {
    const Highlight& stored = known.highlight;
    core::sync::Edits edits;
    const auto set = [&](std::string_view field, Value value) {
      if (!core::sync::check_highlight_field(field, value))
        edits.push_back(core::sync::set_field("highlight", stored.id.text(), field, std::move(value)));
    };
    if (stored.deleted) return edits;
    if (!read && is_kindle()) {
      const bool is_used = stored.favourite || !stored.tags.empty();
      if (was_withheld(stored) && !is_used) edits.push_back(core::sync::delete_entity("highlight", stored.id.text()));
      return edits;
    }
    if (!read) {
      if (!stored.hidden_at_source) set("hidden_at_source", true);
      return edits;
    }
    if (!(known.is_of_another && is_kindle())) {  // a Kobo's are known by their ids
      if (!read->text.empty() && read->text != stored.text) set("text", read->text);
      if (read->location && read->location != stored.location) set("location", json::to_value(*read->location));
      if (has_new_colour(stored, *read)) set("colour", *read->colour);
      const bool has_more = has_more_to_note(stored, *read);
      if (has_more) set("note", *read->note);
      const bool has_date = stored.highlighted_at && stored.highlighted_at == date_of(stored);
      if (read->highlighted_at && read->highlighted_at != stored.highlighted_at && (has_more || !has_date))
        set("highlighted_at", *read->highlighted_at);
      if (stored.hidden_at_source) set("hidden_at_source", false);
    }
    if (const auto book = new_book(stored, *read)) set("book_id", book->text());
    return edits;
  }

  // Former versions have stored what says nothing, too. A note that somebody has emptied is something else.
  bool was_withheld(const Highlight& stored) const {
    return is_kindle() && says_nothing(stored) && !cache_.entity_state(stored.id.text()).fields.contains("note");
  }

  // What was written on the reader since. A note that was edited here loses nothing to it.
  bool has_more_to_note(const Highlight& stored, const Candidate& read) const {
    if (!read.note || !stored.note) return read.note.has_value();
    if (read.note == stored.note || !read.note->contains(*stored.note)) return false;
    if (!read.modified) return read.highlighted_at != date_of(stored);  // a Kindle writes another entry
    const auto fields = cache_.entity_state(stored.id.text()).fields;
    const auto note = fields.find("note");
    return note != fields.end() && is_newer(read, note->second);
  }

  // One that was chosen here stays: most Kobos know no colours and call every highlight yellow.
  bool has_new_colour(const Highlight& stored, const Candidate& read) const {
    if (!read.colour || read.colour == stored.colour) return false;
    const auto fields = cache_.entity_state(stored.id.text()).fields;
    const auto colour = fields.find("colour"), made = fields.find("source_key");
    const bool is_as_made =
        colour == fields.end() || made == fields.end() || colour->second.op_id == made->second.op_id;
    return is_as_made || is_newer(read, colour->second);
  }

  static bool is_newer(const Candidate& read, const model::FieldState& stored) {
    return core::parse_time(read.modified.value_or("")).value_or(0) > stored.hlc.ms;
  }

  // Its book may have come after it, or it was taken for another volume.
  std::optional<core::Id> new_book(const Highlight& stored, const Candidate& read) {
    const auto book = library_book(read);
    if (!book || book == stored.book_id || (stored.book_id && !is_other_volume(*stored.book_id, read))) return {};
    return core::sync::has_chosen_book(cache_.entity_state(stored.id.text())) ? std::nullopt : book;
  }

  bool is_other_volume(const core::Id& id, const Candidate& read) const {
    const auto book = cache_.book(id);
    return are_volumes(book ? book->metadata.title : "", read.title.value_or(""));
  }

  static bool are_volumes(const std::string& here, const std::string& there) {
    using core::sync::normalise_addition, core::sync::normalise_title;
    return normalise_title(here) == normalise_title(there) && !normalise_addition(here).empty() &&
           !normalise_addition(there).empty() && normalise_addition(here) != normalise_addition(there);
  }

  std::optional<core::Id> library_book(const Candidate& read) const { return library_books_.at(about(read)); }

  static std::string about(const Candidate& read) {
    std::string about = read.device_key.value_or("") + '\n' + read.title.value_or("");
    for (const std::string& author : read.authors) about += '\n' + author;
    return about;
  }

  struct Unknown {
    const Candidate* read = nullptr;
    Passages passages;
    std::set<core::Id> linked;  // where those that are stored have gone
    bool has_loose = false;
  };

  // What was marked under one title is of one book. Texts are read only for what has none yet.
  void find_library_books(const std::vector<std::optional<std::size_t>>& matches) {
    std::map<std::string, Unknown> unknown;  // by what is said of their books
    for (std::size_t i = 0; i < candidates_.size(); ++i) {
      const Candidate& read = candidates_[i];
      const auto [known, is_new] = library_books_.try_emplace(about(read));
      if (is_new) known->second = copy_on_reader(read, unknown[known->first].passages);
      if (known->second) continue;
      Unknown& one = unknown[known->first];
      one.read = &read;
      one.passages.texts.push_back(read.text);
      const auto book = matches[i] ? stored_[*matches[i]].highlight.book_id : std::nullopt;
      book ? void(one.linked.insert(*book)) : void(one.has_loose = true);
    }

    std::vector<std::optional<core::Id>*> found;
    std::vector<Passages> asked;
    for (auto& [about, one] : unknown) {
      if (!one.read) continue;
      std::optional<core::Id>& book = library_books_.at(about);
      const std::size_t wrong =
          std::erase_if(one.linked, [&](const auto& id) { return is_other_volume(id, *one.read); });
      if (one.linked.size() == 1 && cache_.book(*one.linked.begin())) book = *one.linked.begin();
      if (book || (!one.has_loose && wrong == 0)) continue;
      found.push_back(&book);
      asked.push_back(std::move(one.passages));
    }
    const auto books = find_books(account_, library_, asked, stop_);
    for (std::size_t i = 0; i < books.size(); ++i) *found[i] = books[i];
  }

  // The library's book of which the reader has a copy, else the names by which it can be found.
  std::optional<core::Id> copy_on_reader(const Candidate& read, Passages& passages) const {
    model::BookMetadata& names = passages.names;
    names.title = read.title.value_or("");
    for (const std::string& author : read.authors) names.authors.push_back({author});
    const model::DeviceBook* book = read.device_key ? find(*read.device_key) : nullptr;
    if (!book) {
      const Match there = on_reader_->match(names);
      passages.has_namesake = there.sign() == Match::several;  // a book and its translation, say
      if (!there.sure()) return {};
      book = books_by_id_.at(*there.sure());
    }
    names = book->metadata;
    if (read.title) names.title = *read.title;
    const auto known = capture_.library_books.find(book->device_key);
    return known == capture_.library_books.end() ? std::nullopt : std::optional(known->second);
  }

  // The same on all computers, which may take it in before they hear of each other. It stays the same highlight when
  // one of them has deleted it.
  core::Id common_id(const Candidate& read) const {
    const std::size_t source = read.key.find(':', read.key.find(':') + 1);
    return core::Id::from_digest(core::Blake3::derive_key(id_label)
                                     .add(json::encode(Value(Value::List{read.volume, read.key.substr(source),
                                                                         read.text, read.note.value_or("")})))
                                     .digest());
  }

  // Older than all that anybody did with the highlight, so that it undoes none of it. A reader's clock may show the
  // time of any zone.
  std::string first_stamp(std::uint64_t made, std::size_t number) const {
    constexpr std::uint64_t day = 86'400'000;
    const auto counter = static_cast<std::uint32_t>(number % 65'536);
    return model::Hlc{std::max(std::min(made, clock_.unix_ms()), day) - day, counter, cache_.replica_id()}.text();
  }

  void create(core::Id id, std::size_t number) {
    const Candidate& read = candidates_[number];
    std::string stamp;
    if (const auto made = core::parse_time(read.highlighted_at.value_or("")))
      if (const core::Id common = common_id(read); ids_.insert(common).second)
        id = common, stamp = first_stamp(*made, number);
    std::string key = read.key;
    if (keys_.contains(key))  // another passage starts there, or one of another volume
      key = read.key_beside();
    const auto book = library_book(read);
    Value::Object fields{{"source", is_kindle() ? "kindle_clippings" : "kobo"},
                         {"source_key", key},
                         {"kind", read.kind},
                         {"text", read.text},
                         {"book_id", book ? Value(book->text()) : Value()}};
    if (read.title) fields["source_title"] = *read.title;
    if (read.note) fields["note"] = *read.note;
    if (read.colour) fields["colour"] = *read.colour;
    if (read.highlighted_at) fields["highlighted_at"] = *read.highlighted_at;
    if (!read.authors.empty()) fields["source_authors"] = Value::List(read.authors.begin(), read.authors.end());
    if (read.location) fields["location"] = json::to_value(*read.location);

    model::SyncOp edit = core::sync::create("highlight", id.text(), std::move(fields));
    if (would_be_refused(edit, cache_, clock_.unix_ms()) || !keys_.insert(key).second) {
      ++report.skipped;
      return;
    }
    edit.hlc = std::move(stamp);
    changes_.push_back({id, std::move(edit)});
    ++report.added;
    if (!book && read.kind != "bookmark") ++report.unmatched;
  }

  const HighlightCapture& capture_;
  const MatchIndex& library_;
  service::Account& account_;
  cache::Cache& cache_ = *account_.cache;
  const core::Clock& clock_;
  const core::Stop& stop_;
  std::optional<MatchIndex> on_reader_;
  std::unordered_map<std::string, const model::DeviceBook*> books_by_key_;
  std::unordered_map<core::Id, const model::DeviceBook*> books_by_id_;      // those of `on_reader_`
  std::unordered_map<std::string, std::optional<core::Id>> library_books_;  // by what clippings say of their books
  std::vector<Candidate> candidates_;
  std::vector<Stored> stored_;
  // As under the reader's present id, and each with what tells its volume. Those without a location also by `key_for`.
  std::multimap<std::string, std::size_t> stored_by_key_;
  Places stored_places_;
  std::unordered_multimap<std::string, Highlight> imported_;  // from files, by what they say
  std::unordered_set<std::string> keys_;                      // that are taken
  std::unordered_set<core::Id> ids_;                          // of all in `stored_`, and of new ones that are common
  std::vector<Change> changes_;
  std::size_t recorded_ = 0;  // of them
};

}  // namespace

// How ids spell the maker of their reader: the former ones, then those of today. It never changes.
static std::pair<std::string_view, std::string_view> spellings(Vendor vendor) {
  switch (vendor) {
    case Vendor::amazon: return {"Amazon", "amazon"};
    case Vendor::kobo: return {"Kobo", "kobo"};
    case Vendor::pocket_book: return {"PocketBook", "pocketbook"};
    case Vendor::tolino: return {"Tolino", "tolino"};
    case Vendor::boox: return {"Boox", "boox"};
    case Vendor::barnes_noble: return {"BarnesNoble", "barnes_noble"};
    case Vendor::other: return {"Other", "other"};
  }
  return {};
}

SourceIds source_device_ids(Vendor vendor, const std::optional<std::string>& serial, std::string_view stable_id,
                            const std::optional<core::Digest>& salt) {
  const auto [name, word] = spellings(vendor);
  const std::string_view number = serial ? core::trim(*serial) : "";
  if (number.empty()) {
    std::string id = "i";
    for (const char c : stable_id)
      if (id.size() <= 24 && (core::is_letter(c) || core::is_digit(c))) id += c;
    return {id};
  }
  std::string unsalted = hex_of(core::Blake3::derive_key(unsalted_label).add(name).add("|").add(number).digest(), 12);
  if (!salt) return {unsalted};
  const core::Digest key = core::Blake3::derive_key(salted_label).add(std::string(salt->begin(), salt->end())).digest();
  return {"k" + hex_of(core::Blake3::keyed(key).add(word).add("|").add(number).digest(), 12), unsalted};
}

model::HighlightCaptureReport capture_highlights(core::Workers& edits, service::Account& account,
                                                 const core::Clock& clock, const HighlightCapture& capture,
                                                 const MatchIndex& library, const core::Stop& stop) {
  // A new tolino is a Kobo, with its database.
  if (capture.vendor != Vendor::amazon && capture.vendor != Vendor::kobo && capture.vendor != Vendor::tolino)
    throw core::Failure(core::ErrorCategory::invalid_input, "Highlights can be imported from Kindle and Kobo readers.");
  Merge merge(capture, library, account, clock, stop);
  merge.compare();
  while (merge.has_more()) {
    core::check(stop);
    edits.start([&](const core::Stop&) { merge.record_some(); }).wait({});
  }
  const model::HighlightCaptureReport& report = merge.report;
  core::log(core::Level::info, "qvl_core::capture", "device highlights captured",
            {{"new", report.added},
             {"updated", report.updated},
             {"unchanged", report.unchanged},
             {"unmatched", report.unmatched},
             {"hidden", report.hidden}});
  return report;
}

}  // namespace features
