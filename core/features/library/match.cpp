/*
 * Turns a book's metadata into normalised traits and looks them up in sorted tables of hashes, to
 * tell which book of a library it is. The library's books and the one asked about go through the
 * same Traits constructor, so both sides are normalised alike. A hash only proposes candidates:
 * match() then compares the real strings, and kin() the real words, before either names a book.
 * The tables hold positions in books_, so they are filled and sorted once, in the constructor, and
 * only read afterwards. KeptMatchIndex makes a whole new index when the state of the library has
 * changed.
 */
#include "core/features/library/match.h"

#include <algorithm>
#include <array>
#include <functional>
#include <iterator>
#include <ranges>
#include <tuple>

#include "core/base/ascii.h"
#include "core/base/graphemes.h"
#include "core/base/text.h"
#include "core/base/words.h"
#include "core/cache/meta.h"
#include "core/cache/text.h"
#include "core/model/library/texts.h"
#include "core/sync/highlight.h"

namespace features {
namespace {

using core::Id;

constexpr std::size_t longest_name = 2'000;  // bytes; a damaged file may hold whole pages there

// "Enríquez" is "Enriquez".
std::string without_accents(std::string_view text) {
  if (std::ranges::all_of(text, [](char c) { return static_cast<unsigned char>(c) < 0x80; })) return std::string(text);
  std::string plain;
  // The last character that is no accent. Marks are dropped only after one below U+0400: "é" comes
  // apart into "e" and U+0301 and leaves "e", while the mark of "й" stays and is joined to its
  // letter again at the end.
  char32_t letter = 0;
  const std::string apart = core::decomposed(text);
  for (std::size_t at = 0; at < apart.size();) {
    const char32_t c = core::next_character(apart, at);
    const bool is_accent = c >= 0x300 && c < 0x370;
    if (is_accent && letter < 0x400) continue;  // "й" is no "и"
    if (!is_accent) letter = c;
    core::append(plain, c);
  }
  return core::composed(plain);
}

std::string short_form(std::string_view name) {
  return without_accents(core::cut_bytes(core::trim(name), longest_name));
}

// Empty for what tells no book from another: the number of a magazine, one without a letter or digit, or what some
// programs write for none, such as "bookid".
std::string key_of(const model::Identifier& identifier) {
  const std::string value = identifier_key(identifier.value), &scheme = identifier.scheme.name;
  // find_first_not_of finds nothing both in "0000" and in an empty value, so this one test refuses
  // the two.
  if (value == "unknown" || value.find_first_not_of('0') == value.npos) return {};
  // "bookid" has six characters, too few for an identifier of unknown scheme.
  if (scheme == "issn" || (scheme == "unknown" && value.size() < 8)) return {};
  // The scheme is part of the key, so equal digits under two schemes are no match.
  return value + ':' + std::to_string(identifier.scheme.kind) + identifier.scheme.name;
}

// What the ISBNs of ten and of thirteen digits have in common. Empty for anything else.
std::string isbn_core(const model::Identifier& identifier) {
  const std::string value = identifier_key(identifier.value);
  if (identifier.scheme.kind != model::IdentifierScheme::isbn || (value.size() != 10 && value.size() != 13)) return {};
  // Drops the last digit, and of thirteen also the first three: "0306406152" and "9780306406157"
  // both give "030640615".
  return value.substr(value.size() - 10, 9);
}

// Sorted and without duplicates, as includes, set_union, set_intersection and binary_search need
// it further down.
std::vector<std::string> words_of(std::string_view normalised) {
  std::vector<std::string> words;
  for (const auto word : std::views::split(normalised, ' '))
    if (!word.empty()) words.emplace_back(word.begin(), word.end());
  std::ranges::sort(words);
  words.erase(std::ranges::unique(words).begin(), words.end());
  return words;
}

// All names become one set of words, so neither their order nor who bears which word counts: "Ann
// Lee" with "Bo Kim" equals "Kim Bo" with "Lee Ann".
std::vector<std::string> author_words(std::vector<std::string> names) {
  for (std::string& name : names) {
    // Erases four of the five characters, so that one space still parts the two names.
    if (const auto last = name.find(" and "); last != name.npos) name.erase(last, 4);  // Readwise names all in one
    if (!cache::may_lack_spaces(name)) continue;
    name = core::collapse(name);
    std::erase_if(name, [](char c) { return c == ' ' || c == ','; });
  }
  const std::string all = core::joined(names, " ");
  return words_of(core::sync::normalise_author(without_accents(core::cut_bytes(all, 5 * longest_name))));
}

// Of a tag such as "en" or "pt-BR". Empty for what may be another word for the same language: "ger" and "deu".
std::string language_key(std::string_view tag) {
  // An empty result means unknown, and compare_names() then sees no translation.
  const std::string_view language = tag.substr(0, tag.find_first_of("-_"));
  return language.size() == 2 ? core::lower_ascii(language) : "";
}

// "C++" and "C#" are not "C", and "&" is read as "and".
std::string with_signs(std::string_view title) {
  std::string text;
  for (std::size_t i = 0; i < title.size(); ++i) {
    const char before = i ? title[i - 1] : ' ', after = i + 1 < title.size() ? title[i + 1] : ' ';
    // Looks at the title, not at the text made so far, so both signs of "C++" count: "Cplusplus".
    // A sign before a digit stays, as in "Book#1".
    const bool is_in_word = (core::is_letter(before) || before == '+') && !core::is_digit(after);
    if (is_in_word && title[i] == '+')
      text += "plus";
    else if (is_in_word && title[i] == '#')
      text += "sharp";
    else if (title[i] == '&')
      text += " and ";
    else
      text += title[i];
  }
  return text;
}

// Every edit and everything from the service moves one of the first four on; hiding a book, the last.
std::string library_state(const service::Account& account) {
  // Stands in for comparing the whole list. KeptMatchIndex::of() compares the joined string, so a
  // kind of change that moves none of these values would leave the old index in use.
  const cache::Cache& cache = *account.cache;
  return core::joined({std::to_string(account.generation), cache.get_meta(cache::meta::newest_stamp).value_or(""),
                       cache.cursor().value_or(""), std::to_string(cache.pending_summary().queued),
                       std::to_string(cache.count_books())});
}

}  // namespace

// A value of signs alone gives an empty key, which key_of() refuses.
std::string identifier_key(std::string_view value) {
  std::string key;
  for (const char c : value)
    if (core::is_letter(c) || core::is_digit(c)) key += core::lower_letter(c);
  return key;
}

// Each way to look for a book.
template <class Traits, class See>
static void for_each_key(const Traits& book, const See& see) {
  constexpr std::hash<std::string> hash;
  for (const std::string& one : book.identifiers) see(hash(one));
  if (!book.title.empty()) see(hash(book.title));
  // Skipped when equal to the title, or the book would stand twice under one hash.
  if (!book.name.empty() && book.name != book.title) see(hash(book.name));
}

// A word in both title and authors is passed once, so in words_ the number of entries for a hash
// is the number of books, which kin() takes as the word's rarity. A template, since Traits is
// private to MatchIndex: a free function can't name it, but can have it deduced.
template <class Traits, class See>
static void for_each_word(const Traits& book, const See& see) {
  std::vector<std::string> all;
  std::ranges::set_union(book.words, book.authors, std::back_inserter(all));
  for (const std::string& word : all) see(std::hash<std::string>()(word));
}

// A binary search, so the table must be sorted by then. The range points into it and is empty for
// an unknown hash.
static auto same(const std::vector<std::pair<std::size_t, std::uint32_t>>& hashes, std::size_t hash) {
  return std::ranges::equal_range(hashes, hash, {}, &std::pair<std::size_t, std::uint32_t>::first);
}

// The name, and what stands behind it: "Emma (Penguin): A Novel" has two additions. All normalised.
static std::vector<std::string> parts_of(std::string_view title) {
  std::vector<std::string> parts;
  while (true) {
    const std::size_t dash = title.find(" - "), end = std::min(title.find_first_of("([:)]"), dash);
    std::string part = core::sync::normalise_title(title.substr(0, end));
    // The first part is kept even when empty, so callers may use front(). Later empty ones, such
    // as that between ")" and ":", are dropped.
    if (!part.empty() || parts.empty()) parts.push_back(std::move(part));
    if (end == std::string_view::npos) return parts;
    title.remove_prefix(end + (end == dash ? 3 : 1));
  }
}

// Of an addition that says nothing else: "vol 2", "第2巻", "band iv". A year is none.
static std::optional<double> volume_in(std::string_view part) {
  constexpr std::string_view words[] = {"vol",   "volume",  "book",    "part",     "no",   "band", "bd",
                                        "teil",  "buch",    "tome",    "libro",    "tomo", "том",  "книга",
                                        "часть", "chapter", "kapitel", "chapitre", "issue"};
  constexpr std::string_view romans[] = {"i", "ii", "iii", "iv", "v", "vi", "vii", "viii", "ix", "x", "xi", "xii"};
  std::optional<double> volume;
  while (!part.empty()) {
    const std::string_view word = part.substr(0, part.find(' '));
    part.remove_prefix(std::min(word.size() + 1, part.size()));
    if (std::ranges::count(words, word)) continue;
    const auto digit = std::ranges::find_if(word, core::is_digit);
    const std::string_view from_digit(digit, word.end());
    const std::string_view digits(digit, std::ranges::find_if_not(from_digit, core::is_digit));
    const auto* const roman = std::ranges::find(romans, word);
    // A second number, a year such as "1984" with its four digits, or more than two characters
    // around the digits make it no volume. "第2巻" has just two around its "2".
    if (volume || digits.size() > 3 || core::length(word) > digits.size() + 2) return {};
    if (digits.empty() && roman == std::end(romans)) return {};
    volume =
        digits.empty() ? static_cast<double>(roman - romans + 1) : core::read_number<std::uint32_t>(digits).value();
  }
  return volume;
}

MatchIndex::Traits::Traits(const model::BookMetadata& book) : authors(author_words(model::author_names(book))) {
  for (const model::Identifier& identifier : book.identifiers) {
    if (std::string key = key_of(identifier); !key.empty()) identifiers.push_back(std::move(key));
    // These serve only compare_names(), to rule a guess out; sharing one makes no match by itself.
    if (std::string isbn = isbn_core(identifier); !isbn.empty()) isbns.push_back(std::move(isbn));
  }

  const auto is_unknown = [](const model::Author& author) { return model::is_unknown(author.name); };
  if (std::ranges::all_of(book.authors, is_unknown)) authors.clear();  // as files and readers say
  language = language_key(book.language.value_or(""));
  std::string text = with_signs(short_form(book.title));
  for (const std::string_view article : {", the", ", an", ", a"})  // "Orchard, The", as names of files have it
    if (core::is_same_ascii(std::string_view(text).substr(text.size() - std::min(text.size(), article.size())),
                            article))
      text.resize(text.size() - article.size());
  const std::vector<std::string> parts = parts_of(text);
  // The name is the part before any addition; the title takes in the additions too.
  title = name = parts.front();
  has_addition = parts.size() > 1;
  if (has_addition) {  // file names have other signs there
    std::ranges::replace_if(text, [](char c) { return std::string_view("([:)]-").contains(c); }, ' ');
    title = core::sync::normalise_title(text);
  }
  words = words_of(title), first_words = words_of(name);
  // "Orchard: Vol 2" gives volume 2 of the series "orchard". What the title says goes before the
  // series in the metadata.
  for (std::size_t i = 1; i < parts.size() && !volume; ++i) volume = volume_in(parts[i]);
  if (volume) {
    series = name;
  } else if (book.series && book.series->index) {
    series = parts_of(short_form(book.series->name)).front();
    volume = book.series->index;
  }
  if (std::ranges::all_of(parts, [](const auto& part) { return volume_in(part).has_value(); })) {
    // "Volume 1" names no book without its series.
    const std::string of = book.series ? core::sync::normalise_title(short_form(book.series->name)) : "";
    // "Volume 1" of the series "Orchard" becomes "orchard volume 1". Without a series both are
    // empty, so the book gets no key by title.
    title = name = of.empty() ? "" : of + ' ' + title;
  }
  // Otherwise a plain "Orchard" would be taken for "Orchard: Vol 2". The title stays, so the
  // volume is still found by its full one.
  if (volume && volume != 1 && series == name) name.clear();  // the first volume often has no other name
}

bool MatchIndex::Traits::is_by_same(const Traits& other) const {
  // An empty set is included in every other, so without this first test a book without authors
  // would be by the same as any.
  return authors.empty() == other.authors.empty() &&
         (std::ranges::includes(authors, other.authors) || std::ranges::includes(other.authors, authors));
}

bool MatchIndex::are_copies(const Traits& one, const Traits& other) {
  // Translations of one work are no copies, as their languages differ.
  return one.work && one.work == other.work && one.language == other.language;
}

bool MatchIndex::are_volumes(const Traits& here, const Traits& asked) {
  // A volume unknown on either side rules nothing out.
  return here.volume && asked.volume && here.volume != asked.volume && here.series == asked.series;
}

// Not symmetric: an asked book without authors may still be a likeness of one that has them, but
// not the other way round.
Match::Sign MatchIndex::compare_names(const Traits& here, const Traits& asked) {
  const bool is_by_same = here.is_by_same(asked);
  if (asked.title.empty() || (!asked.authors.empty() && !is_by_same)) return Match::none;
  const bool is_titled = here.title == asked.title;
  const bool is_translation = !here.language.empty() && !asked.language.empty() && here.language != asked.language;
  // Equal titles are not enough when one side had its name cleared as a later volume: "Orchard"
  // with index 2 in the series "Orchard" is only a likeness of a plain "Orchard".
  const bool is_whole = here.has_addition || asked.has_addition || here.name.empty() == asked.name.empty();
  if (is_titled && !is_translation && is_by_same && is_whole) return Match::names;
  // With different titles, just one side may have an addition: "Emma" is like "Emma: A Novel", but
  // "Emma: A Novel" is not like "Emma: Annotated".
  if (!is_titled && (here.has_addition == asked.has_addition || here.name.empty() || here.name != asked.name))
    return Match::none;
  // Only guesses get here. Two books that both have ISBNs but share none are different ones.
  const bool can_be_one = here.isbns.empty() || asked.isbns.empty() ||
                          std::ranges::find_first_of(here.isbns, asked.isbns) != here.isbns.end();
  return can_be_one ? Match::likeness : Match::none;
}

MatchIndex::MatchIndex(std::span<const model::BookSummary> library) {
  books_.reserve(library.size());
  protections_.reserve(library.size());
  for (const model::BookSummary& book : library) {
    const auto number = static_cast<std::uint32_t>(books_.size());
    Traits& traits = books_.emplace_back(book.id, Traits(book.metadata)).second;
    // Comes from the summary, not the metadata, so the traits of an asked book have none.
    traits.work = book.work_id;
    for_each_key(traits, [&](std::size_t key) { keys_.emplace_back(key, number); });
    for_each_word(traits, [&](std::size_t word) { words_.emplace_back(word, number); });
    protections_.emplace(book.id, book.protection);
  }
  // same() needs this order. Within one hash the books stay in the order of the library.
  std::ranges::sort(keys_);
  std::ranges::sort(words_);
}

Match MatchIndex::match(const model::BookMetadata& book) const { return match(Traits(book)); }

Match MatchIndex::match(const MatchIndex& other, const Id& book) const {
  // Goes through the other index book by book, unlike the look-up that follows.
  const auto known = std::ranges::find(other.books_, book, &std::pair<Id, Traits>::first);
  return known == other.books_.end() ? Match() : match(known->second);
}

Match MatchIndex::match(const Traits& asked) const {
  // One slot for each sign before none. That of file stays empty here, as metadata says nothing of
  // bytes.
  std::array<Match, Match::none> found;  // by what says so
  std::array<const Traits*, Match::none> first{};
  const auto add = [&](Match::Sign sign, const Id& id, const Traits& traits) {
    if (sign == Match::none) return;
    Match& match = found[sign];
    if (!match) match = {sign, id}, first[sign] = &traits;
    // A second book that is no copy of the first turns the slot to several, which is not sure, so
    // it stays that way with the first book's id. The same book met under another key changes
    // nothing, and of likenesses the first stays.
    if (match.any() != id && match.sure() && !are_copies(*first[sign], traits)) match = {Match::several, match.any()};
  };
  for_each_key(asked, [&](std::size_t key) {
    for (const auto& [_, number] : same(keys_, key)) {
      const auto& [id, traits] = books_[number];
      // Comes before the identifiers, so another volume is refused even if it shares one.
      if (are_volumes(traits, asked)) continue;
      if (std::ranges::find_first_of(traits.identifiers, asked.identifiers) != traits.identifiers.end())
        add(Match::identifier, id, traits);
      add(compare_names(traits, asked), id, traits);
    }
  });
  // A sure answer of a lower sign goes before an unsure one of a higher: if two books share the
  // identifier but one alone has the title and authors, that one is it.
  const auto* match = std::ranges::find_if(found, [](const Match& one) { return one.sure().has_value(); });
  if (match == found.end()) match = std::ranges::find_if(found, &Match::operator bool);
  return match == found.end() ? Match() : *match;
}

Match MatchIndex::match(std::string_view title, const std::vector<std::string>& authors) const {
  model::BookMetadata book{.title = std::string(title)};
  for (const std::string& name : authors) book.authors.push_back({name});
  return match(book);
}

std::vector<Id> MatchIndex::kin(const model::BookMetadata& book) const {
  constexpr std::size_t most = 12, common = 500, rare = 12;  // books
  const Traits asked(book);
  std::vector<std::string> all;
  std::ranges::set_union(asked.words, asked.authors, std::back_inserter(all));
  std::vector<std::string> rare_words;
  std::unordered_map<std::uint32_t, double> shared;  // the rarer the words, the more
  for (const std::string& word : all) {
    const auto books = same(words_, std::hash<std::string>()(word));
    const std::size_t count = books.size();
    // Words in over 500 books tell too little and would bring in too many candidates.
    if (count > common) continue;
    if (count <= rare) rare_words.push_back(word);
    // A word in two books adds 0.5 to each, one in a hundred only 0.01.
    for (const auto& [_, number] : books) shared[number] += 1 / static_cast<double>(count);
  }

  const auto has_all = [](const auto& words, const auto& of) {
    // The empty set is included in any, so a book without words would else fit all.
    return !of.empty() && std::ranges::includes(words, of);
  };
  std::vector<std::tuple<bool, double, std::uint32_t>> found;
  for (const auto& [number, weight] : shared) {
    const Traits& here = books_[number].second;
    // Looks among the asked authors' words too, for sources that mix up title and author.
    const bool is_titled = has_all(all, here.first_words) || has_all(here.words, asked.first_words);
    std::vector<std::string> names;
    std::ranges::set_intersection(here.authors, all, std::back_inserter(names));
    // Two shared words of the authors are enough; a single one, perhaps just a first name, must be
    // in at most 12 books.
    const bool is_by_same =
        names.size() > 1 || (names.size() == 1 && std::ranges::binary_search(rare_words, names.front()));
    if (is_titled || is_by_same) found.emplace_back(is_titled, weight, number);
  }
  // Those fitting by title come first, then by weight, so the cut to twelve drops the least
  // likely.
  std::ranges::sort(found, std::greater());
  found.resize(std::min(found.size(), most));
  std::vector<Id> books;
  for (const auto& [titled, weight, number] : found) books.push_back(books_[number].first);
  return books;
}

// Empty both for an unknown book and for one without protection; contains() tells them apart.
std::optional<std::string> MatchIndex::protection(const Id& book) const {
  const auto found = protections_.find(book);
  return found == protections_.end() ? std::nullopt : found->second;
}

std::shared_ptr<const MatchIndex> KeptMatchIndex::of(const service::Account& account, const core::Stop& stop) {
  const auto alone = one_at_a_time_.enter(stop);
  std::string state = library_state(account);  // before the list, so that a change between the two is seen next time
  if (state != state_) {
    index_ = std::make_shared<const MatchIndex>(of_ == library ? account.cache->list_books()
                                                               : account.cache->deleted_books());
    // Set only once the index is made: if listing throws, the next call tries again. Callers still
    // holding the former index keep it alive through their shared_ptr.
    state_ = std::move(state);
  }
  return index_;
}

}  // namespace features
