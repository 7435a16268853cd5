#include "core/features/highlights/capture.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <unordered_map>
#include <unordered_set>

#include "core/base/ascii.h"
#include "core/base/log.h"
#include "core/base/text.h"
#include "core/base/words.h"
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

// The keys of stored highlights depend on both: they never change.
constexpr std::string_view salted_label = "quarrendel account source device key v1";
constexpr std::string_view unsalted_label = "quarrendel highlight capture source device v1";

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
  std::string area;  // the front of its key: book and kind, and the page where there are no locations
  std::uint64_t start = 0, end = 0;
};

Place place_between(std::string area, std::uint64_t one, std::uint64_t other) {
  return {std::move(area), std::min(one, other), std::max(one, other)};
}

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

  // The lowest number that overlaps and fits.
  template <class Fits>
  std::optional<std::size_t> first(const Place& place, const Fits& fits) const {
    const auto area = areas_.find(place.area);
    if (area == areas_.end()) return {};
    const auto& [ends, widest] = area->second;
    std::optional<std::size_t> lowest;
    for (auto at = ends.lower_bound({place.start - std::min(place.start, widest), 0});
         at != ends.end() && at->first.first <= place.end; ++at) {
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

bool ends_as_begins(std::string_view front, std::string_view back) {
  constexpr std::size_t least = 12;  // bytes; neighbours share a word or two by chance
  if (back.size() < least) return false;
  const std::string_view beginning = back.substr(0, least);
  for (auto at = front.find(beginning); at != front.npos; at = front.find(beginning, at + 1))
    if (back.starts_with(front.substr(at))) return true;
  return false;
}

// A location holds a line or two, so neighbours often share one. Only their texts tell them from a highlight whose ends
// were moved.
bool is_one_passage(std::string_view one, std::string_view other, bool start_together) {
  if (one.empty() || other.empty()) return start_together;
  return one.contains(other) || other.contains(one) || ends_as_begins(one, other) || ends_as_begins(other, one);
}

// --- What the reader has

struct Candidate {
  std::string key, kind, text;
  std::optional<Place> place;  // of those that can be moved on a Kindle
  std::optional<std::string> title, note, colour, highlighted_at, device_key;
  std::vector<std::string> authors;
  std::optional<model::Location> location;

  // Its key alone does not tell it from others.
  bool is_passage() const { return place && kind == "highlight"; }
};

std::optional<std::string> kind_of(const DeviceAnnotation& annotation) {
  switch (annotation.kind) {
    case model::AnnotationKind::highlight: return "highlight";
    case model::AnnotationKind::note: return "note";
    case model::AnnotationKind::bookmark: return "bookmark";
    case model::AnnotationKind::other: break;
  }
  return annotation.other_kind == "clip" ? std::optional<std::string>("highlight") : std::nullopt;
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

void locate_on_kindle(Candidate& candidate, const DeviceAnnotation& annotation, const std::string& source) {
  const std::string area = core::sync::kindle_key(source, candidate.title.value_or(""),
                                                  core::joined(candidate.authors, " "), candidate.kind, "");
  const std::string_view location = annotation.location;
  if (location.starts_with("loc:")) {
    const std::string_view range = location.substr(4);
    const auto dash = range.find('-');
    const auto one = whole_number(range.substr(0, dash)), other = whole_number(range.substr(dash + 1));
    if (one && other) {
      const Place place = place_between(area, *one, *other);
      candidate.key = area + std::to_string(place.start);
      candidate.location = {"kindle_location", static_cast<double>(place.start), static_cast<double>(place.end)};
      if (candidate.kind != "bookmark") candidate.place = place;
      return;
    }
  }
  if (location.starts_with("page:")) {
    const std::string page(location.substr(5));
    candidate.key = area + "p" + page;
    candidate.location = {"page", page};
    if (candidate.kind == "highlight") candidate.place = {candidate.key};
  } else {
    candidate.key = area + "t" + short_key(spelled_out(annotation.text) + spelled_out(annotation.note));
  }
}

// The same of one that is stored under `key`.
std::optional<Place> stored_place(const std::string& key, const std::optional<model::Location>& location) {
  if (!key.starts_with("kc:") || !location) return {};
  const std::string area = key.substr(0, key.rfind(':') + 1);
  if (const auto* page = std::get_if<std::string>(&location->start); page && location->scheme == "page")
    return Place{area + "p" + *page};
  const auto start = whole_number(location->start);
  if (!start) return {};
  return place_between(area, *start, whole_number(location->end.value_or(location->start)).value_or(*start));
}

class Merge {
 public:
  Merge(const HighlightCapture& capture, const MatchIndex& library) : capture_(capture), library_(library) {
    for (const model::DeviceBook& book : capture.books) {
      books_by_key_.emplace(book.device_key, &book);
      const auto [titled, is_first] = books_by_title_.emplace(core::sync::normalise_title(book.metadata.title), &book);
      if (!is_first) titled->second = nullptr;
    }
    books_by_title_.erase("");
  }

  void run(const cache::Cache& cache, std::uint64_t now) {
    gather();
    read_stored(cache, capture_.source.id);
    if (capture_.source.former) read_stored(cache, *capture_.source.former);
    const auto matches = match();
    const std::vector<core::Id> ids = new_ids(candidates_.size(), now);
    for (std::size_t i = 0; i < candidates_.size(); ++i)
      matches[i] ? update(stored_[*matches[i]].highlight, candidates_[i]) : create(ids[i], candidates_[i]);
    if (!is_kindle()) hide_the_rest();  // a Kindle's file is often emptied

    const std::vector<core::Id> op_ids = new_ids(edits.size(), now);
    for (std::size_t i = 0; i < edits.size(); ++i) edits[i].op_id = op_ids[i];
  }

  core::sync::Edits edits;
  model::HighlightCaptureReport report;

 private:
  struct Stored {
    Highlight highlight;
    std::optional<Place> place;
    bool is_claimed = false;
  };
  using Books = std::unordered_map<std::string, const model::DeviceBook*>;

  bool is_kindle() const { return capture_.vendor == Vendor::amazon; }
  std::string prefix(const std::string& source) const { return (is_kindle() ? "kc:" : "kobo:") + source + ":"; }
  static const model::DeviceBook* find(const Books& books, const std::string& key) {
    const auto found = books.find(key);
    return found == books.end() ? nullptr : found->second;
  }

  Candidate candidate_of(const DeviceAnnotation& annotation, std::string kind) const {
    Candidate candidate{.kind = std::move(kind),
                        .text = annotation.text.value_or(""),
                        .colour = annotation.colour,
                        .highlighted_at = device_timestamp(annotation.created),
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
    if (const auto* book = find(books_by_key_, annotation.device_key.value_or(""))) {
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
      const auto kind = kind_of(annotation);
      if (!kind) {
        ++report.skipped;
        continue;
      }
      Candidate later = candidate_of(annotation, *kind);
      std::size_t number = candidates_.size();
      if (later.place) {
        const auto fits = [&](std::size_t earlier) {
          return is_same(later, candidates_[earlier].text, candidates_[earlier].place);
        };
        number = places.first(*later.place, fits).value_or(number);
      }
      if (!later.is_passage()) {
        if (const auto same = by_key.find(later.key); same != by_key.end()) number = std::min(number, same->second);
        if (number == candidates_.size()) by_key.emplace(later.key, number);
      }

      if (number == candidates_.size()) {
        candidates_.emplace_back();
      } else if (const Candidate& earlier = candidates_[number]; is_kindle()) {
        if (earlier.place) places.remove(*earlier.place, number);
        later.key = earlier.key;
        if (earlier.highlighted_at) later.highlighted_at = earlier.highlighted_at;
        if (later.text.empty()) later.text = earlier.text;
      }
      if (later.place) places.add(*later.place, number);
      candidates_[number] = std::move(later);
    }
  }

  // Asked of what has its key or overlaps it.
  static bool is_same(const Candidate& candidate, const std::string& text, const std::optional<Place>& place) {
    return !candidate.is_passage() ||
           is_one_passage(candidate.text, text, !place || place->start == candidate.place->start);
  }

  void read_stored(const cache::Cache& cache, const std::string& source) {
    const std::string then = prefix(source), now = prefix(capture_.source.id);
    for (Highlight& highlight : cache.highlights_with_key_prefix(then)) {
      const std::string key = now + highlight.source_key.substr(then.size());
      auto place = stored_place(key, highlight.location);
      if (place) stored_places_.add(*place, stored_.size());
      stored_by_key_.emplace(key, stored_.size());
      keys_.insert(key);
      stored_.push_back({std::move(highlight), std::move(place)});
    }
  }

  // The surest matches first, so that no candidate takes the highlight of a later one.
  std::vector<std::optional<std::size_t>> match() {
    enum class By { text, key, overlap };
    std::vector<std::optional<std::size_t>> matches(candidates_.size());
    for (const By by : {By::text, By::key, By::overlap}) {
      for (std::size_t i = 0; i < candidates_.size(); ++i) {
        const Candidate& candidate = candidates_[i];
        if (matches[i] || (by == By::text && !candidate.is_passage())) continue;
        const auto fits = [&](std::size_t number) {
          const auto& [highlight, place, is_claimed] = stored_[number];
          return !is_claimed && (by != By::text || highlight.text == candidate.text) &&
                 is_same(candidate, highlight.text, place);
        };
        if (by == By::key) {
          for (auto [at, end] = stored_by_key_.equal_range(candidate.key); at != end && !matches[i]; ++at)
            if (fits(at->second)) matches[i] = at->second;
        } else if (candidate.place) {
          matches[i] = stored_places_.first(*candidate.place, fits);
        }
        if (matches[i]) stored_[*matches[i]].is_claimed = true;
      }
    }
    return matches;
  }

  void set(const Highlight& highlight, std::string_view field, Value value) {
    if (!core::sync::check_highlight_field(field, value))
      edits.push_back(core::sync::set_field("highlight", highlight.id.text(), field, std::move(value)));
  }

  void update(const Highlight& stored, const Candidate& read) {
    const std::size_t before = edits.size();
    if (!stored.deleted) {
      if (!read.text.empty() && read.text != stored.text) set(stored, "text", read.text);
      if (read.location && read.location != stored.location) set(stored, "location", json::to_value(*read.location));
      if (read.colour && read.colour != stored.colour) set(stored, "colour", *read.colour);
      if (read.note && !stored.note) set(stored, "note", *read.note);
      if (stored.hidden_at_source) set(stored, "hidden_at_source", false);
    }
    ++(edits.size() == before ? report.unchanged : report.updated);
  }

  std::optional<core::Id> library_book(const Candidate& read) const {
    const model::DeviceBook* book = read.device_key ? find(books_by_key_, *read.device_key) : nullptr;
    if (!book && read.title) book = find(books_by_title_, core::sync::normalise_title(*read.title));
    if (!book) return library_.match_library_book({}, read.title.value_or(""), read.authors);
    return library_.match_library_book(book->metadata.identifiers, read.title.value_or(book->metadata.title),
                                       read.authors);
  }

  void create(const core::Id& id, const Candidate& read) {
    std::string key = read.key;
    if (keys_.contains(key)) key += "t" + short_key(read.text);  // another passage starts there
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

    Value value(std::move(fields));
    if (core::sync::check_new_highlight(value) || !keys_.insert(key).second) {
      ++report.skipped;
      return;
    }
    edits.push_back(core::sync::create("highlight", id.text(), std::move(value)));
    ++report.added;
    if (!book) ++report.unmatched;
  }

  void hide_the_rest() {
    for (const auto& [highlight, place, is_claimed] : stored_) {
      if (is_claimed || highlight.deleted || highlight.hidden_at_source) continue;
      set(highlight, "hidden_at_source", true);
      ++report.hidden;
    }
  }

  const HighlightCapture& capture_;
  const MatchIndex& library_;
  Books books_by_key_, books_by_title_;  // null for a title that several have
  std::vector<Candidate> candidates_;
  std::vector<Stored> stored_;
  std::multimap<std::string, std::size_t> stored_by_key_;  // as under the reader's present id
  Places stored_places_;
  std::unordered_set<std::string> keys_;  // that are taken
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

model::HighlightCaptureReport capture_highlights(service::Account& account, const core::Clock& clock,
                                                 const HighlightCapture& capture, const MatchIndex& library) {
  // A new tolino is a Kobo, with its database.
  if (capture.vendor != Vendor::amazon && capture.vendor != Vendor::kobo && capture.vendor != Vendor::tolino)
    throw core::Failure(core::ErrorCategory::invalid_input, "Highlights can be imported from Kindle and Kobo readers.");
  Merge merge(capture, library);
  merge.run(*account.cache, clock.unix_ms());
  account.cache->record(std::move(merge.edits));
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
