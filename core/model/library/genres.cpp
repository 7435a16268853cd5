/*
 * Finds the genre that a free-text subject of a book names. A subject loses its bracketed text, is
 * split at separators and folded into plain lower-case words, and find_key then offers
 * combinations of those parts until one is in the index made from the table. genre_of also passes
 * over genres that the rest of the subject speaks against, such as a factual one in a subject that
 * says fiction. keys gives the candidates without looking them up. The order of the table's rows
 * carries meaning, as fiction and fact are told apart by position.
 */
#include "core/model/library/genres.h"

#include <unicode/uchar.h>

#include <algorithm>
#include <array>
#include <iterator>
#include <unordered_map>
#include <unordered_set>

#include "core/base/text.h"
#include "core/base/words.h"

namespace model::genres {
namespace {

// clang-format off
constexpr Genre table[] = {
    {"Fantasy", "", "fantasy fiction|fantasy and magic|fantasy literature|magic|sword and sorcery"},
    {"Epic Fantasy", "Fantasy", "epic|high fantasy|fantasy epic"},
    {"Urban Fantasy", "Fantasy", "fantasy urban|contemporary fantasy"},
    {"Dark Fantasy", "Fantasy", "fantasy dark|grimdark"},
    {"Romantasy", "Fantasy", "romantic fantasy|fantasy romance|romance fantasy"},
    {"Science Fiction", "", "sci fi|scifi|sf|science fiction general|speculative fiction|science fiction and fantasy|sf and fantasy"},
    {"Space Opera", "Science Fiction", "science fiction space opera"},
    {"Cyberpunk", "Science Fiction", "science fiction cyberpunk|biopunk"},
    {"Hard Science Fiction", "Science Fiction", "hard sf|science fiction hard science fiction|hard science"},
    {"Military Science Fiction", "Science Fiction", "science fiction military|military sf"},
    {"Dystopian", "Science Fiction", "dystopia|dystopias|dystopian fiction|utopias|dystopias and utopias"},
    {"Post-Apocalyptic", "Science Fiction", "apocalyptic|apocalyptic and post apocalyptic|end of the world"},
    {"Time Travel", "Science Fiction", "time travel fiction"},
    {"Alternate History", "Science Fiction", "alternative history|alternate histories|alternative histories"},
    {"Steampunk", "Science Fiction", ""},
    {"Horror", "", "horror fiction|horror stories|horror tales|ghost stories|ghosts"},
    {"Gothic", "Horror", "gothic fiction|gothic novels"},
    {"Paranormal", "Horror", "paranormal fiction|supernatural|vampires|werewolves|occult"},
    {"Mystery", "", "mysteries|mystery fiction|mystery and detective stories|detective and mystery stories|whodunit|mystery and detective"},
    {"Detective", "Mystery", "detective fiction|detective stories|private investigators|police procedural|procedural|hard boiled|noir"},
    {"Cozy Mystery", "Mystery", "cozy|cosy mystery|cozy mysteries|cosy|amateur sleuth"},
    {"Crime", "", "crime fiction|crime stories|criminals"},
    {"Thriller", "", "thrillers|thriller fiction|thrillers and suspense|suspense|suspense fiction"},
    {"Psychological Thriller", "Thriller", "psychological|psychological fiction|domestic thriller"},
    {"Legal Thriller", "Thriller", "legal|legal stories"},
    {"Spy", "Thriller", "espionage|spy stories|spy fiction|espionage fiction|spies"},
    {"Romance", "", "romance fiction|love stories|romantic fiction|love"},
    {"Historical Romance", "Romance", "romance historical|regency|regency romance"},
    {"Contemporary Romance", "Romance", "romance contemporary"},
    {"Historical", "", "historical fiction|historical novels|historical general|fiction historical|historical stories"},
    {"Literary Fiction", "", "literary|literary fiction general|literature"},
    {"Classics", "", "classic|classic literature|classic fiction|classics general"},
    {"Contemporary Fiction", "", "contemporary|contemporary women|modern fiction"},
    {"Adventure", "", "action and adventure|adventure stories|adventure fiction|action|sea stories|pirates"},
    {"War", "", "war stories|war fiction|war and military|military fiction|military"},
    {"Western", "", "westerns|western stories|western fiction"},
    {"Humor", "", "humour|humorous fiction|humorous stories|comedy|comic fiction|wit and humor|satire"},
    {"Magical Realism", "", "magic realism|magic realism literature"},
    {"Short Stories", "", "short stories single author|short stories anthologies|anthologies|collections|stories"},
    {"Poetry", "", "poems|verse|poetry general"},
    {"Drama", "", "plays|drama general|theater|theatre"},
    {"Mythology", "", "myths|legends|myths and legends|folklore|mythology and folklore|fairy tales|fables"},
    {"Graphic Novels", "", "graphic novel|comics and graphic novels|comics|comic books|comic books strips etc|manga|bandes dessinees"},
    {"Young Adult", "", "young adult fiction|ya|teen|teens|young adult nonfiction"},
    {"Children's", "", "juvenile fiction|juvenile literature|juvenile nonfiction|children|childrens fiction|childrens stories|middle grade|picture books"},
    {"Coming of Age", "", "coming of age fiction|bildungsroman"},
    {"Family Saga", "", "family sagas|sagas|family life|families"},
    {"LGBTQ+", "", "lgbt|lgbtqia|gay|lesbian|queer|gay and lesbian"},
    {"Erotica", "", "erotic fiction|erotic stories"},
    {"Christian Fiction", "", "christian|inspirational|religious fiction"},
    {"Biography", "", "biographies|biography and autobiography|biographical|autobiography"},
    {"Memoir", "Biography", "memoirs|personal memoirs"},
    {"History", "", "world history|history general|historical studies|ancient history|modern history"},
    {"Military History", "History", "history military|military history general|world war 1939 1945|world war 1914 1918|wars"},
    {"Science", "", "sciences|science general|popular science|natural sciences"},
    {"Physics", "Science", "quantum theory|relativity"},
    {"Astronomy", "Science", "space science|cosmology|astrophysics"},
    {"Biology", "Science", "life sciences|evolution|genetics|zoology|botany"},
    {"Mathematics", "Science", "math|maths"},
    {"Nature", "", "natural history|environment|ecology|animals|outdoors"},
    {"Technology", "", "technology and engineering|engineering|inventions"},
    {"Computing", "Technology", "computers|computer science|programming|software|programming languages|internet"},
    {"Business", "", "business and economics|management|leadership|entrepreneurship|marketing"},
    {"Economics", "", "economic history|finance|money"},
    {"Personal Finance", "Economics", "investing|investments"},
    {"Self-Help", "", "personal growth|self improvement|motivational|success|productivity"},
    {"Psychology", "", "psychology general|mental health|behavior"},
    {"Philosophy", "", "philosophy general|ethics|metaphysics|stoicism"},
    {"Religion", "", "religions|theology|spirituality|christianity|buddhism|islam|judaism|bible"},
    {"Politics", "", "political science|political|government|international relations"},
    {"Social Science", "", "social sciences|sociology|anthropology|society|culture"},
    {"True Crime", "", "true crime general|murder|crime true"},
    {"Law", "", "legal studies|jurisprudence"},
    {"Education", "", "teaching|study aids"},
    {"Health", "", "health and fitness|medicine|medical|fitness|diet|nutrition|wellness"},
    {"Food & Drink", "", "cooking|cookery|cookbooks|recipes|wine"},
    {"Travel", "", "travel writing|voyages and travels|description and travel|guidebooks"},
    {"Arts", "", "art|the arts|fine arts"},
    {"Photography", "Arts", ""},
    {"Music", "Arts", "musicians"},
    {"Film", "Arts", "film and television|movies|television|performing arts|cinema"},
    {"Design", "Arts", "graphic design"},
    {"Architecture", "Arts", ""},
    {"Crafts & Hobbies", "", "crafts|hobbies|games|games and activities|puzzles"},
    {"Home & Garden", "", "gardening|house and home|home"},
    {"Parenting", "", "family and relationships|relationships|marriage|child rearing"},
    {"Sports", "", "sports and recreation|sport"},
    {"Essays", "", "essay|literary collections|letters"},
    {"Journalism", "", "reportage|language arts and disciplines journalism"},
    {"Language", "", "language arts|linguistics|foreign language study|language arts and disciplines|grammar"},
    {"Writing", "", "authorship|creative writing|writing skills"},
    {"Literary Criticism", "", "criticism|literary criticism general|criticism and interpretation|history and criticism"},
    {"Reference", "", "dictionaries|encyclopedias|handbooks|manuals"},
    {"Pets", "", "dogs|cats"},
};
// clang-format on

// Folded texts that name no genre by themselves.
bool is_noise(std::string_view part) {
  // Compared as whole parts after folding, so "Non-Fiction" is caught as "non fiction". Noise
  // still counts in the full text and in the last attempt of find_key.
  static const std::unordered_set<std::string_view> noise = {"general",
                                                             "fiction",
                                                             "nonfiction",
                                                             "non fiction",
                                                             "novel",
                                                             "novels",
                                                             "books",
                                                             "book",
                                                             "literature and fiction",
                                                             "fiction and literature",
                                                             "other",
                                                             "miscellaneous",
                                                             "misc",
                                                             "unknown",
                                                             "ebook",
                                                             "ebooks",
                                                             "english",
                                                             "american",
                                                             "british",
                                                             "translations",
                                                             "in english",
                                                             "adult",
                                                             "adults",
                                                             "series",
                                                             "accessible book",
                                                             "protected daisy",
                                                             "in library",
                                                             "large type books",
                                                             "overdrive"};
  return noise.contains(part);
}

// Endings that find_key cuts off a part: "mystery stories" is no key, but its stem "mystery" is.
constexpr std::string_view forms[] = {"fiction", "novels", "stories", "literature"};

// How long the separator is that stands at the start, of those that people and libraries put between categories.
std::size_t separator(std::string_view rest) {
  // Needs at least one byte. A single hyphen is no separator, so "Sci-Fi" stays one part, while
  // "Fiction - Crime" is two.
  switch (rest[0]) {
    case '/':
    case '>':
    case '|':
    case ',':
    case ';':
    case ':': return 1;
    case ' ': return rest.starts_with(" - ") ? 3 : 0;
    case '-': return rest.starts_with("--") ? 2 : 0;
    // Both dashes begin with this byte in UTF-8 and are three bytes long.
    case '\xE2': return rest.starts_with("—") || rest.starts_with("–") ? 3 : 0;
    default: return 0;
  }
}

std::vector<std::string> parts_of(std::string_view text) {
  std::vector<std::string> parts;
  parts.reserve(4);  // few subjects have more
  for (std::size_t begin = 0, at = 0; at <= text.size(); ++at) {
    // The end of the text counts as a separator of one byte, which closes the last part without
    // code of its own.
    const std::size_t length = at < text.size() ? separator(text.substr(at)) : 1;
    if (length == 0) continue;
    // Parts that fold to nothing are dropped, as between two separators in a row. "Fiction /
    // Mystery & Detective" gives "fiction" and "mystery and detective".
    if (std::string part = fold(text.substr(begin, at - begin)); !part.empty()) parts.push_back(std::move(part));
    begin = at + length;
    at = begin - 1;
  }
  return parts;
}

// Lets the index be searched with a view, without making a string for each try; std::equal_to<>
// must go with it.
struct TextHash {
  using is_transparent = void;
  std::size_t operator()(std::string_view text) const { return std::hash<std::string_view>()(text); }
};

std::string without_brackets(std::string_view text) {
  std::string kept(text);
  std::size_t size = 0;
  int depth = 0;
  for (const char c : text) {
    // Round and square brackets share one depth. A closing one too many is dropped and leaves the
    // depth at 0, while one that is never closed drops the rest of the text.
    if (c == '(' || c == '[')
      ++depth;
    else if (c == ')' || c == ']')
      depth = std::max(depth - 1, 0);
    else if (depth == 0)
      kept[size++] = c;
  }
  kept.resize(size);
  return kept;
}

// Gives each key in its order to a function, until that answers true.
template <class Takes>
void find_key(const std::vector<std::string>& parts, const Takes& takes) {
  // The order of tries is the full text, neighbouring parts in both orders, single parts with
  // their stems, and at the end two parts turned round. Pairs and single parts go from the last to
  // the first, so the end of a path, its narrowest category, is preferred.
  std::string key = core::joined(parts, " ");  // the folded text, for separators fold to blanks
  if (takes(key)) return;

  std::vector<std::string_view> kept;
  for (const std::string& part : parts) {
    if (!is_noise(part)) kept.push_back(part);
  }
  const auto takes_both = [&](std::string_view first, std::string_view second) {
    // Reuses one buffer, so a key is valid only during the call; a taker that wants to keep it
    // must copy it.
    key.assign(first).append(" ").append(second);
    return takes(key);
  };
  // Pairs come before single parts: "Fiction / Romance / Historical" gives "historical romance"
  // here, where "historical" alone would lead to Historical. With fewer than two parts the loop
  // does not run.
  for (std::size_t at = kept.size(); at-- > 1;) {
    if (takes_both(kept[at], kept[at - 1]) || takes_both(kept[at - 1], kept[at])) return;
  }
  for (std::size_t at = kept.size(); at-- > 0;) {
    const std::string_view part = kept[at];
    if (takes(part)) return;
    for (const std::string_view form : forms) {
      if (part.size() <= form.size() || !part.ends_with(form)) continue;
      std::string_view stem = part.substr(0, part.size() - form.size());
      while (stem.ends_with(' ')) stem.remove_suffix(1);
      if (!stem.empty() && takes(stem)) return;
    }
  }
  // A first part that is noise was left out of the pairs. "Fiction / Juvenile" is found only here,
  // as "juvenile fiction".
  if (parts.size() == 2 && is_noise(parts[0])) takes_both(parts[1], parts[0]);
}

// Genres that a book of the other kind never has. Those between Humor and Biography may be either.
bool is_fiction(const Genre& genre) { return &genre < lookup("humor") || genre.name.ends_with("Fiction"); }
// Both tests compare addresses in the table, so a new row must go before Humor if it is fiction
// and after Biography if it is factual. "humor" and "biography" must stay keys, or there is no row
// to compare with. Christian Fiction stands after Humor and is caught by its name.
bool is_factual(const Genre& genre) { return &genre >= lookup("biography"); }

// "Murder -- Fiction" is a novel, whatever it is about. So is "Thrillers / Political": a path begins with its widest
// category, and "Biography / Literary" is none. Books about stories say both: "Science fiction -- History and
// criticism".
using IsKind = bool (*)(const Genre&);
// Answers the test for genres to pass over, or null when nothing is ruled out.
IsKind excluded(std::string_view subject, const std::vector<std::string>& parts) {
  const auto says_fiction = [](const std::string& part) {
    // The blank in front lets a bare "fiction" match " fiction" while "nonfiction" does not.
    const std::string words = " " + part;
    return (words.ends_with(" fiction") && !words.ends_with(" non fiction")) || words.ends_with(" novels") ||
           part == "fiction and literature";
  };
  const Genre* const last = parts.empty() ? nullptr : lookup(parts.back());
  // Asked first, for "science fiction" in such a subject would otherwise rule out Literary
  // Criticism, which is factual by its row.
  if (last && (last->name == "Writing" || last->name == "Literary Criticism")) return nullptr;
  if (std::ranges::any_of(parts, says_fiction)) return is_factual;
  // Only these two separators make a path; commas and dashes set parts side by side with no widest
  // one.
  const bool is_path = subject.find_first_of("/>") != subject.npos && !parts.empty();
  // "Juvenile Nonfiction" is a synonym of Children's, which is not factual by its row. Taken as
  // the widest category, it would rule out Science in "Juvenile Nonfiction / Science".
  const Genre* const widest = is_path && !parts[0].ends_with("nonfiction") ? lookup(parts[0]) : nullptr;
  // A widest category that may be either, such as Humor, is treated like fiction here: "Humor /
  // Pets" gives Humor, since Pets is factual.
  return !widest ? nullptr : is_factual(*widest) ? is_fiction : is_factual;
}

}  // namespace

std::string fold(std::string_view text) {
  std::string folded;
  folded.reserve(text.size());
  // A blank is due but written only before the next character, so there are none at the ends and
  // never two together.
  bool gap = false;
  const auto add = [&](auto character) {
    if (gap && !folded.empty()) folded += ' ';
    gap = false;
    if constexpr (std::is_same_v<decltype(character), char>) {
      folded += character;
    } else {
      core::append(folded, character);
    }
  };
  // Decomposing splits accents off their letters for the test for marks below. ASCII has none, so
  // it skips that step.
  const bool is_ascii = std::ranges::all_of(text, [](char c) { return static_cast<unsigned char>(c) < 0x80; });
  const std::string decomposed = is_ascii ? std::string() : core::decomposed(text);
  // `decomposed` stands outside the branch, as `text` points into it from here on.
  if (!is_ascii) text = decomposed;
  for (std::size_t at = 0; at < text.size();) {
    const char c = text[at];
    if (static_cast<unsigned char>(c) < 0x80) {
      ++at;
      if (c >= 'A' && c <= 'Z') {
        add(static_cast<char>(c + 32));
      } else if ((c >= 'a' && c <= 'z') || (c >= '0' && c <= '9')) {
        add(c);
      } else if (c == '&') {
        // "R&B" becomes "r and b": the word needs a gap on both sides.
        gap = true;
        for (const char letter : {'a', 'n', 'd'}) add(letter);
        gap = true;
      } else if (c != '\'') {
        // An apostrophe leaves no gap, so "Children's" becomes "childrens"; other ASCII signs part
        // words.
        gap = true;
      }
      continue;
    }
    const char32_t character = core::next_character(text, at);
    // Combining marks vanish like apostrophes: "dessinées" becomes "dessinees", as the table has
    // it.
    if (character == U'’' || (U_GET_GC_MASK(static_cast<UChar32>(character)) & U_GC_M_MASK)) continue;
    if (core::is_word_character(character)) {
      add(static_cast<char32_t>(u_tolower(static_cast<UChar32>(character))));
    } else {
      gap = true;
    }
  }
  return folded;
}

std::string subject_key(std::string_view text) { return core::lower(core::collapse(text)); }

std::vector<std::string> keys(std::string_view subject) {
  std::vector<std::string> keys;
  // Answering false makes find_key go through to its last try. A key can come twice: "Fantasy" is
  // given as the full text and again as a part.
  find_key(parts_of(without_brackets(subject)), [&](std::string_view key) {
    keys.emplace_back(key);
    return false;
  });
  return keys;
}

const Genre* lookup(std::string_view key) {
  static const auto index = [] {
    std::unordered_map<std::string, const Genre*, TextHash, std::equal_to<>> index;
    for (const Genre& genre : table) {
      // try_emplace leaves an earlier entry in place, so a text that two rows claim belongs to the
      // first.
      index.try_emplace(fold(genre.name), &genre);
      for (std::string_view rest = genre.synonyms; !rest.empty();) {
        const std::size_t end = std::min(rest.find('|'), rest.size());
        // Synonyms go in as written, without fold. One with a capital, a hyphen or an accent would
        // never be found, since the keys from find_key are folded.
        index.try_emplace(std::string(rest.substr(0, end)), &genre);
        // The last synonym has no bar after it, so `end` is the size and one more would be past
        // the end.
        rest.remove_prefix(std::min(end + 1, rest.size()));
      }
    }
    return index;
  }();
  const auto found = index.find(key);
  return found == index.end() ? nullptr : found->second;
}

const Genre* genre_of(std::string_view subject) {
  const std::vector<std::string> parts = parts_of(without_brackets(subject));
  // Needs the subject itself too, since the parts no longer show whether a slash parted them.
  const IsKind is_excluded = excluded(subject, parts);
  const Genre* genre = nullptr;
  find_key(parts, [&](std::string_view key) {
    const Genre* const found = lookup(key);
    // A genre that is ruled out does not end the search. In "Thrillers / Political", "political"
    // gives Politics, which is passed over, and then "thrillers" gives Thriller. "Murder --
    // Fiction" finds only True Crime and so has no genre.
    if (found && !(is_excluded && is_excluded(*found))) genre = found;
    return genre != nullptr;
  });
  return genre;
}

}  // namespace model::genres
