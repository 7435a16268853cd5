/*
 * Turns a parsed book query into one SQL condition on a row of "books b", with the values it
 * binds. Translation walks the query tree, and each node gives back a Part: its SQL and a count of
 * the parentheses in it. Values gather in values_ on the way and are named in the SQL by their
 * number, so pieces can be joined or moved freely. Pieces that nest too deeply move into steps_,
 * which end up in a WITH clause around the result. Comparisons that could yield NULL are made to
 * yield 0, because a negation around them depends on it.
 */
#include "core/cache/shelf_sql.h"

#include <algorithm>
#include <iterator>
#include <optional>
#include <span>
#include <utility>

#include "core/base/ascii.h"
#include "core/cache/text.h"
#include "core/model/library/texts.h"

namespace cache::shelf {
namespace {

using namespace model::query;

// SQLite reads a statement with about 100 places for what is still open; each level takes up to three.
constexpr int most_levels = 16;

// The sql must bind at least as tightly as an operand of NOT, AND and OR, since the callers put
// these words beside it without parentheses of their own.
struct Part {
  std::string sql;
  int levels = 0;  // of parentheses
};

// Gives an empty text for a format it does not list; the comparison then falls back to searching
// the stored media type for the word itself.
std::string_view media_type(std::string_view format) {
  constexpr std::pair<std::string_view, std::string_view> types[] = {
      {"epub", "application/epub+zip"},
      {"kepub", "application/epub+zip"},
      {"pdf", "application/pdf"},
      {"mobi", "application/x-mobipocket-ebook"},
      {"azw", "application/x-mobipocket-ebook"},
      {"azw3", "application/x-mobipocket-ebook"},
      {"kfx", "application/vnd.amazon.ebook"},
      {"cbz", "application/vnd.comicbook+zip"},
      {"cbr", "application/vnd.comicbook-rar"},
      {"fb2", "application/x-fictionbook+xml"},
      {"txt", "text/plain"},
  };
  const auto* found = std::ranges::find(types, format, [](const auto& type) { return type.first; });
  return found == std::end(types) ? "" : found->second;
}

// The reading status that people mean, as it is stored. Other words are those of the file: "ready", "failed".
std::string_view reading_status(std::string_view word) {
  constexpr std::pair<std::string_view, std::string_view> statuses[] = {{"want to read", "want_to_read"},
                                                                        {"want", "want_to_read"},
                                                                        {"to read", "want_to_read"},
                                                                        {"currently reading", "reading"},
                                                                        {"reading", "reading"},
                                                                        {"read", "read"},
                                                                        {"finished", "read"},
                                                                        {"dnf", "abandoned"},
                                                                        {"did not finish", "abandoned"}};
  // Hyphens and underscores count as spaces: "want-to-read" becomes "want to read" and is stored
  // as "want_to_read".
  std::string said(word);
  std::ranges::replace_if(said, [](char c) { return c == '-' || c == '_'; }, ' ');
  const auto* found = std::ranges::find(statuses, said, [](const auto& status) { return status.first; });
  return found == std::end(statuses) ? "" : found->second;
}

// What was said last of any copy of a work, or of the work on a shelf, counts for all of them.
constexpr std::string_view has_reading_status = R"(b.id IN (
  WITH copies AS (
    SELECT id, coalesce(json_extract(doc, '$.work_id'), id) AS work FROM books INDEXED BY books_links
    WHERE json_valid(doc) AND deleted <> 1),
  said AS (
    SELECT c.work, f.value, f.hlc, f.op_id FROM copies c CROSS JOIN fields f ON f.entity_id = c.id
    WHERE f.field = 'reading_status'
    UNION ALL
    SELECT w.id, f.value, f.hlc, f.op_id FROM shelved_works w CROSS JOIN fields f ON f.entity_id = w.id
    WHERE w.deleted = 0 AND f.field = 'reading_status'),
  latest AS (SELECT work, value, max(hlc || ' ' || op_id) FROM said GROUP BY work)
  SELECT c.id FROM latest l JOIN copies c USING (work) WHERE l.value = json_quote()";

// The fields that a book can have several of lie in other tables and give an empty name here, so
// they must be handled before this is called.
std::string column(Field field) {
  switch (field) {
    case Field::title: return "b.title_fold";
    case Field::series: return "b.series_fold";
    case Field::series_index: return "b.series_index";
    case Field::language: return "b.language_fold";
    case Field::publisher: return "b.publisher_fold";
    case Field::published: return "b.published_fold";
    case Field::description: return "b.description_fold";
    case Field::status: return "b.status_fold";
    case Field::format: return "b.media_type_fold";
    case Field::size: return "b.size";
    case Field::author:
    case Field::tag:
    case Field::genre:
    case Field::collection: break;
  }
  return {};
}

// The signs are indexed by the number of the Op, so their order must stay that of its enumerators.
// The functions holds and folded are not part of SQLite: the connection needs them registered.
// Only contains folds the value; the other signs compare it as it was bound.
std::string matches(const std::string& column, Op op, const std::string& value) {
  constexpr std::string_view signs[] = {"", " = ", " < ", " <= ", " > ", " >= "};
  if (op == Op::contains) return "holds(" + column + ", folded(" + value + "))";
  return column + std::string(signs[static_cast<int>(op)]) + value;
}

// Lists of ids, not EXISTS: SQLite makes each once, and for "=" from an index.
std::string in_authors(const std::string& condition) {
  return "b.id IN (SELECT book_id FROM book_authors WHERE " + condition + ")";
}
// The sets are quoted names joined by commas, as in "'tags', 'genres'". Field and condition are
// tested on the same row of book_sets.
std::string in_sets(const std::string& sets, const std::string& condition) {
  return "b.id IN (SELECT book_id FROM book_sets WHERE field IN (" + sets + ") AND " + condition + ")";
}

// "Mann, Thomas – Der Zauberberg" is how catalogues write it, and "Emma by Jane Austen" how it is shared. What stands
// between the words need not be found.
bool is_sign(const Query& query) {
  constexpr std::string_view signs[] = {"-", "–", "—", "&", "/", "and", "by"};
  const auto* const term = std::get_if<Text>(&query);
  return term && std::ranges::count(signs, term->text);
}

// "H. G. Wells" is also written "H.G. Wells" and "HG Wells".
bool may_be_initials(std::string_view text) {
  // The length is in bytes. A text of dots and spaces alone is refused, because nothing would be
  // left of it without its dots.
  return (text.size() <= 3 || text.contains('.')) && text.find_first_not_of(". ") != text.npos;
}
// The order matters: "h. g. wells" and "h.g. wells" both become "hgwells", but with single dots
// removed first the former would keep its spaces.
std::string without_dots(const std::string& name) { return "replace(replace(" + name + ", '. ', ''), '.', '')"; }

// "Discworld #5", as lists show it, or "discworld 5".
std::optional<double> volume_in(const Query& query) {
  const auto* const term = std::get_if<Text>(&query);
  std::string_view text = term ? term->text : std::string_view();
  // For a text of nothing but these signs the search gives npos, and npos + 1 is 0, so the text
  // becomes empty and no volume is found. "#5," is read as 5.
  text = text.substr(0, text.find_last_not_of(",;") + 1);
  if (text.starts_with('#')) text.remove_prefix(1);
  return text.empty() || !core::is_digit(text.front()) ? std::nullopt : core::read_number<double>(text);
}

// Serves for one query: the values are moved out with the result, while steps and their count
// would remain.
class Translation {
 public:
  Condition of(const Query& query) {
    // This must run before steps_ is looked at, because the walk through the query fills it.
    std::string sql = part(query).sql;
    if (!steps_.empty()) sql = "b.id IN (WITH " + steps_ + " SELECT b.id FROM books b WHERE " + sql + ")";
    return {std::move(sql), std::move(values_)};
  }

 private:
  // The number is the value's place in values_, counted from 1. One placeholder can therefore
  // stand in several spots of the SQL, as the word of a Text does.
  std::string bind(core::SqlValue value) {
    values_.push_back(value);
    return "?" + std::to_string(values_.size());
  }

  // What nests too deeply becomes a step of its own, made before the rest.
  Part nested(std::string sql, int levels) {
    // Example: of twenty negations around a title comparison, the first sixteen reach level 16.
    // The seventeenth would be level 17 and becomes step1, whose name counts as level 0, so the
    // twentieth ends at level 3. Inner parts are translated first, so a step refers only to steps
    // that stand before it.
    if (levels <= most_levels) return {"(" + sql + ")", levels};
    const std::string name = "step" + std::to_string(++step_count_);
    // The step selects from "books b" again, so that the moved SQL finds the same alias as before.
    steps_ += (steps_.empty() ? "" : ", ") + name + " AS (SELECT b.id FROM books b WHERE " + sql + ")";
    return {"b.id IN " + name, 0};
  }

  // By halves: SQLite refuses a thousand terms in one row.
  Part joined(std::span<const Query> members, const std::string& word, bool has_words = false) {
    // The members must not be empty, as halving would then never end; the callers answer that case
    // themselves. A thousand plain members make ten levels, since each halving adds one.
    if (members.size() == 1) return has_words ? beside_words(members.front()) : part(members.front());
    const std::size_t half = members.size() / 2;
    const Part left = joined(members.first(half), word, has_words),
               right = joined(members.subspan(half), word, has_words);
    return nested(left.sql + word + right.sql, std::max(left.levels, right.levels) + 1);
  }

  // Used for members of an And that has more than signs in it. A sign becomes "1", which leaves
  // the result to the other words, and a number may also be the volume: "5" finds a book with 5 in
  // its texts or with series_index 5.
  Part beside_words(const Query& query) {
    if (is_sign(query)) return {"1"};
    const Part found = part(query);
    const auto volume = volume_in(query);
    if (!volume) return found;
    // A book without a series index would make the comparison NULL, hence the coalesce.
    return nested(found.sql + " OR coalesce(b.series_index = " + bind(*volume) + ", 0)", found.levels + 1);
  }

  Part part(const Query& query) {
    return std::visit([&](const auto& found) { return of(found); }, static_cast<const Query::variant&>(query));
  }
  Part of(const And& all) {
    // When all members are signs they are searched as ordinary words; otherwise a query of "- &"
    // would become "1 AND 1" and find all books.
    const bool has_words = !std::ranges::all_of(all.members, is_sign);
    return all.members.empty() ? Part{"1"} : joined(all.members, " AND ", has_words);
  }
  // An empty Or finds nothing, whereas an empty And finds everything.
  Part of(const Or& any) { return any.members.empty() ? Part{"0"} : joined(any.members, " OR "); }
  Part of(const Not& negation) {
    // NOT NULL is NULL again in SQL, so a NULL from the inner part would hide the book from a
    // query and from its negation alike.
    const Part inner = part(negation.member.front());
    return nested("NOT " + inner.sql, inner.levels + 1);
  }

  Part of(const Text& term) {
    // "Emma," is searched as "Emma", but a text that consists of such signs, like "?!", is kept
    // whole.
    const std::string_view whole = term.text, word = whole.substr(0, whole.find_last_not_of(",;.!?") + 1);
    const std::string_view text = word.empty() ? whole : word;
    const std::string value = bind(text);
    // For scripts that may lack spaces, a term without a space is compared with the column after
    // plain and ideographic spaces are taken out, so "三体" also finds "三 体".
    const bool has_own_spaces = !may_lack_spaces(term.text) || term.text.contains(' ');
    const auto has = [&](const std::string& column) {
      const std::string joined = "replace(replace(" + column + ", ' ', ''), char(0x3000), '')";
      return matches(has_own_spaces ? column : joined, Op::contains, value);
    };
    std::string is_author = has("name_fold");
    const bool has_initials = may_be_initials(text);
    // The dots are taken out of both sides: "H.G." is compared as "hg" with "hgwells". This stands
    // beside the plain comparison and does not replace it.
    if (has_initials) is_author += " OR " + matches(without_dots("name_fold"), Op::contains, without_dots(value));
    // The levels are set by hand: the nested replace calls of the initials count as 5. Deeper SQL
    // here needs a higher number, or nested would split too late.
    return {"(" + has("b.title_fold") + " OR coalesce(" + has("b.series_fold") + ", 0) OR " + in_authors(is_author) +
                " OR " + in_sets("'tags', 'genres', 'subjects'", has("element_fold")) + ")",
            has_initials ? 5 : 0};
  }

  Part of(const Has& has) {
    switch (has.field) {
      case HasField::author: return {in_authors("1")};
      case HasField::series: return {"b.series_fold IS NOT NULL"};
      case HasField::tag: return {in_sets("'tags'", "1")};
      case HasField::genre: return {in_sets("'genres'", "1")};
      case HasField::collection: return {in_sets("'collections'", "1")};
      // An empty description counts as none, just like NULL.
      case HasField::description: return {"coalesce(b.description_fold, '') <> ''"};
      case HasField::file: return {"b.blake3 IS NOT NULL"};
    }
    return {};
  }

  Part of(const Compare& compare) {
    // This is null when the value is a number. The branches for format, language and status read
    // it untested, so with contains or equal these fields must carry text.
    const auto* text = std::get_if<std::string>(&compare.value);
    Op op = compare.op;
    // A known format is compared by its media type, so "kepub" and "epub" find the same books.
    if (compare.field == Field::format && (op == Op::contains || op == Op::equal)) {
      if (const std::string_view type = media_type(*text); !type.empty())
        return {"coalesce(" + matches(column(Field::format), Op::equal, bind(type)) + ", 0)"};
    }
    if (compare.field == Field::language && (op == Op::contains || op == Op::equal)) {
      std::string is_one;  // also with a country: "es-MX"
      // The added "-" lets one pattern serve both forms: for the word "es", a stored "es" is
      // tested as "es-" and "es-mx" as "es-mx-", and both match. "est-" does not, because its
      // third character is neither "-" nor "_".
      for (const std::string& word : model::language_words(*text))
        is_one += (is_one.empty() ? "" : " OR ") + ("b.language_fold || '-' GLOB '" + word + "[-_]*'");
      if (!is_one.empty()) return {"coalesce(" + is_one + ", 0)"};
    }
    // has_reading_status ends inside an open json_quote call, so the placeholder and the two
    // parentheses complete it. The stored values are JSON, which is why the word is quoted before
    // it is compared. A word that reading_status does not know is compared with the file's status
    // below.
    if (compare.field == Field::status && (op == Op::contains || op == Op::equal)) {
      if (const std::string_view status = reading_status(*text); !status.empty())
        return {std::string(has_reading_status) + bind(status) + "))", 5};
    }
    // Bound only after the special cases have returned, as a value without a placeholder in the
    // SQL could not be bound when the statement runs.
    const std::string value =
        bind(std::visit([](const auto& operand) { return core::SqlValue(operand); }, compare.value));
    switch (compare.field) {
      case Field::author: return {in_authors(matches("name_fold", op, value))};
      // Without a series the first half is 0, and 0 AND NULL is 0, so this too can be negated.
      case Field::series:  // coalesce would hide its index
        return {"(b.series_fold IS NOT NULL AND " + matches("b.series_fold", op, value) + ")"};
      case Field::tag: return {in_sets("'tags'", matches("element_fold", op, value))};
      case Field::genre: return {in_sets("'genres'", matches("element_fold", op, value))};
      case Field::collection: return {in_sets("'collections'", matches("element_fold", op, value))};
      case Field::title:
      case Field::series_index:
      case Field::language:
      case Field::publisher:
      case Field::published:
      case Field::description:
      case Field::status:
      case Field::format:
      case Field::size: break;
    }
    return {"coalesce(" + matches(column(compare.field), op, value) + ", 0)"};
  }

  Part of(const OnShelf& shelf) {
    // The exact name is compared as well, to keep collections apart whose names fold alike.
    return {in_sets("'collections'", "element_fold = " + bind(shelf.folded) + " AND element = " + bind(shelf.name))};
  }

  std::vector<core::SqlValue> values_;
  std::string steps_;
  int step_count_ = 0;
};

}  // namespace

Condition condition(const Query& query) { return Translation().of(query); }

}  // namespace cache::shelf
