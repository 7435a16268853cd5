/*
 * Turns a typed search into a tree of And, Or, Not and single terms, and tests such a tree against
 * a title and authors. The text is first cut into tokens; Parser then descends from 'or' through
 * 'and' to single operands, whose methods share one position in the token list. Problems are
 * thrown as an Issue with a byte position, and parse and as_words turn them into plain results.
 * as_words offers a second reading, as mere words, where the first is doubtful.
 */
#include "core/model/library/query.h"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <optional>
#include <utility>

#include "core/base/ascii.h"
#include "core/base/folded.h"
#include "core/base/text.h"
#include "core/base/words.h"

namespace model::query {
namespace {

constexpr std::size_t longest_query = 4096;  // bytes
// Each level is a recursion of the parser, so this bounds its stack: 64 opening parentheses pass,
// the 65th fails.
constexpr int deepest = 64;                  // parentheses and negations around a term

struct Token {
  enum Kind { open, close, minus, and_, or_, not_, quoted, word, end } kind;
  std::size_t at;  // bytes into the query
  std::string text;

  bool negates() const { return kind == minus || kind == not_; }
};

// Ends with an `end`.
std::vector<Token> tokens_of(std::string_view query) {
  if (query.size() > longest_query)
    throw Issue{"query longer than " + std::to_string(longest_query) + " bytes", longest_query};
  const auto is_blank = [&](std::size_t at) { return core::is_white_space(core::next_character(query, at)); };
  std::vector<Token> tokens;
  for (std::size_t at = 0; at < query.size();) {
    const std::size_t start = at;
    const char32_t c = core::next_character(query, at);
    if (core::is_white_space(c)) continue;
    if (c == '(') {
      tokens.push_back({Token::open, start, {}});
    } else if (c == ')') {
      tokens.push_back({Token::close, start, {}});
    } else if (c == '-' && at < query.size() && !is_blank(at)) {
      // A minus needs something other than a blank behind it: in "a - b" it is a word, and in
      // "sci-fi" the word around it has already taken it.
      tokens.push_back({Token::minus, start, {}});
    } else if (c == '"') {
      std::string text;
      for (;; text += query[at++]) {
        if (at < query.size() && query[at] == '"') break;
        // A backslash is passed over and the character after it is taken as it is, even a quote.
        // The step of the loop adds it.
        if (at < query.size() && query[at] == '\\' && ++at == query.size()) throw Issue{"dangling escape", at};
        if (at >= query.size()) throw Issue{"unterminated quote", start};
      }
      ++at;
      tokens.push_back({Token::quoted, start, std::move(text)});
    } else {
      // A word also ends at a quote, so author:"Ann Lee" gives the word "author:" and then a
      // quoted token, which Parser::term joins again.
      while (at < query.size() && !std::string_view("()\"").contains(query[at]) && !is_blank(at))
        core::next_character(query, at);
      const std::string_view word = query.substr(start, at - start);
      const std::string lower = core::lower_ascii(word);
      const auto kind = lower == "and"   ? Token::and_
                        : lower == "or"  ? Token::or_
                        : lower == "not" ? Token::not_
                                         : Token::word;
      tokens.push_back({kind, start, std::string(word)});
    }
  }
  // Lets the parser look at the next token without checking for the end, and from a word even one
  // further.
  tokens.push_back({Token::end, query.size(), {}});
  return tokens;
}

template <class T>
struct Name {
  std::string_view name;
  T value;
};
constexpr Name<Field> fields[] = {
    {"title", Field::title},
    {"author", Field::author},
    {"authors", Field::author},
    {"by", Field::author},
    {"series", Field::series},
    {"index", Field::series_index},
    {"seriesindex", Field::series_index},
    {"tag", Field::tag},
    {"tags", Field::tag},
    {"genre", Field::genre},
    {"genres", Field::genre},
    {"collection", Field::collection},
    {"collections", Field::collection},
    {"in", Field::collection},
    {"lang", Field::language},
    {"language", Field::language},
    {"publisher", Field::publisher},
    {"published", Field::published},
    {"date", Field::published},
    {"year", Field::published},
    {"desc", Field::description},
    {"description", Field::description},
    {"status", Field::status},
    {"format", Field::format},
    {"size", Field::size},
};
constexpr Name<HasField> has_fields[] = {
    {"author", HasField::author},
    {"authors", HasField::author},
    {"series", HasField::series},
    {"tag", HasField::tag},
    {"tags", HasField::tag},
    {"genre", HasField::genre},
    {"genres", HasField::genre},
    {"collection", HasField::collection},
    {"collections", HasField::collection},
    {"desc", HasField::description},
    {"description", HasField::description},
    {"file", HasField::file},
};
constexpr Name<Op> ops[] = {
    // the longer ones first
    {"<=", Op::less_or_equal}, {">=", Op::greater_or_equal}, {":", Op::contains}, {"=", Op::equal},
    {"<", Op::less},           {">", Op::greater},
};

// The tables hold lower-case names, so lowering the asked one makes the search ignore case.
template <class T, std::size_t count>
std::optional<T> find(const Name<T> (&names)[count], std::string_view name) {
  const auto* found = std::ranges::find(names, core::lower_ascii(name), &Name<T>::name);
  return found == std::end(names) ? std::nullopt : std::optional(found->value);
}

std::optional<double> read_real(std::string_view text) {
  const auto number = core::read_number<double>(core::without_plus(text));
  return number && std::isfinite(*number) ? number : std::nullopt;
}

// "1.5mb" in bytes.
std::optional<std::int64_t> read_size(std::string_view value) {
  // The order matters, as the first matching end counts: "b" ahead of "mb" would leave "1.5m" to
  // be read as a number.
  constexpr Name<std::int64_t> units[] = {{"gb", 1 << 30}, {"g", 1 << 30}, {"mb", 1 << 20}, {"m", 1 << 20},
                                          {"kb", 1 << 10}, {"k", 1 << 10}, {"b", 1}};
  const std::string lower = core::lower_ascii(value);
  std::string_view text = lower;
  std::int64_t unit = 1;
  if (const auto* found = std::ranges::find_if(units, [&](const auto& known) { return text.ends_with(known.name); });
      found != std::end(units)) {
    unit = found->value;
    text.remove_suffix(found->name.size());
  }
  // Whole numbers are read first, to stay exact where a double would round. "1.5mb" fails here and
  // becomes 1.5 * 1048576 = 1572864 below.
  if (const auto whole = core::read_number<std::int64_t>(core::without_plus(text))) {
    std::int64_t bytes = 0;
    return __builtin_mul_overflow(*whole, unit, &bytes) ? std::nullopt : std::optional(bytes);
  }
  const auto real = read_real(text);
  const double bytes = std::round(real.value_or(0) * static_cast<double>(unit));
  // Just below 2^63, so the cast to 64 bits can't overflow.
  constexpr double too_large = 9e18;
  return real && std::abs(bytes) < too_large ? std::optional(static_cast<std::int64_t>(bytes)) : std::nullopt;
}

// One method for each level of binding: any_of takes 'or', all_of takes 'and' or mere neighbours,
// operand takes negations and parentheses. So "a or b c" is read as a or (b and c). Each starts at
// the token at_ and leaves at_ behind what it has read.
class Parser {
 public:
  explicit Parser(std::string_view query) : tokens_(tokens_of(query)) {}

  Query all() {
    // Nothing typed gives an And without members, which Known finds true for any book.
    if (next().kind == Token::end) return And();
    Query query = any_of();
    if (next().kind == Token::close) fail("unmatched ')'");
    return query;
  }

 private:
  const Token& next() const { return tokens_[at_]; }
  [[noreturn]] void fail(const std::string& message) const { throw Issue{message, next().at}; }

  // One operand stands for itself.
  template <class List>
  static Query joined(std::vector<Query> members) {
    return members.size() == 1 ? std::move(members.front()) : Query(List{std::move(members)});
  }

  Query any_of() {
    std::vector<Query> members;
    members.push_back(all_of());
    while (next().kind == Token::or_) {
      ++at_;
      members.push_back(all_of());
    }
    return joined<Or>(std::move(members));
  }

  Query all_of() {
    std::vector<Query> members;
    do {
      // 'and' is skipped only between operands, so one at the start or a second in a row reaches
      // operand and fails there.
      if (!members.empty() && next().kind == Token::and_) ++at_;
      members.push_back(operand());
    } while (next().kind != Token::or_ && next().kind != Token::close && next().kind != Token::end);
    return joined<And>(std::move(members));
  }

  template <class Read>
  Query deeper(Read read) {
    ++at_;
    if (++depth_ > deepest) fail("query nested too deeply");
    Query query = read();
    --depth_;
    return query;
  }

  Query operand() {
    // Takes the next operand only: "not a b" is (not a) and b.
    if (next().negates()) return deeper([&]() -> Query { return Not{{operand()}}; });
    switch (next().kind) {
      case Token::open: {
        Query inner = deeper([&] { return any_of(); });
        if (next().kind != Token::close) fail("missing ')'");
        ++at_;
        return inner;
      }
      case Token::quoted: return Text{core::lower(tokens_[at_++].text)};
      case Token::word: return term();
      case Token::close: fail("unmatched ')'");
      case Token::and_:
      case Token::or_: fail("expected a term before 'and'/'or'");
      case Token::minus:
      case Token::not_:
      case Token::end: break;
    }
    fail("expected a term");
  }

  Query term() {
    const std::string& word = next().text;
    const std::size_t end = word.find_first_of(":<=>");
    if (end == 0 || end == std::string::npos) return Text{core::lower(tokens_[at_++].text)};

    const std::string name = word.substr(0, end);
    const std::string_view rest = std::string_view(word).substr(end);
    // The first fit counts, so with "<" ahead of "<=" the value of "size<=5" would be "=5". One
    // fits for sure, as `rest` begins with one of the four signs.
    const auto& [sign, op] =
        *std::ranges::find_if(ops, [&](const auto& known) { return rest.starts_with(known.name); });
    std::string value(rest.substr(sign.size()));

    if (core::lower_ascii(name) == "has") {
      if (op != Op::contains) fail("use has:FIELD");
      const auto field = find(has_fields, value);
      if (!field) fail("has: expects one of author, series, tag, genre, collection, description, file");
      ++at_;
      return Has{*field};
    }

    const auto field = find(fields, name);
    // A quoted token counts as the value even when it is empty or comes after a blank, so title:""
    // is accepted while a bare "title:" is refused.
    const bool is_quoted = value.empty() && tokens_[at_ + 1].kind == Token::quoted;
    if (!field && rest == ":" && !is_quoted) return ++at_, Text{core::lower(name)};  // "Star Wars: Thrawn"
    if (!field) fail("unknown field '" + name + "'");
    if (is_quoted) value = tokens_[at_ + 1].text;
    if (value.empty() && !is_quoted) fail(name + std::string(sign) + " needs a value");

    Compare compare{*field, op, core::lower(value)};
    switch (*field) {
      case Field::author:
      case Field::tag:
      case Field::genre:
      case Field::collection:
        if (op != Op::contains && op != Op::equal) fail(name + " supports only ':' and '='");
        break;
      case Field::series_index:
      case Field::size: {
        // For numbers ':' means equal: "size:5mb" asks for exactly 5242880 bytes.
        if (op == Op::contains) compare.op = Op::equal;
        const auto index = *field == Field::size ? std::nullopt : read_real(value);
        const auto size = *field == Field::size ? read_size(value) : std::nullopt;
        if (!index && !size) fail(name + " expects a number");
        if (index) compare.value = *index;
        if (size) compare.value = *size;
        break;
      }
      case Field::title:
      case Field::series:
      case Field::language:
      case Field::publisher:
      case Field::published:
      case Field::description:
      case Field::status:
      case Field::format: break;
    }
    at_ += is_quoted ? 2 : 1;
    return compare;
  }

  const std::vector<Token> tokens_;
  std::size_t at_ = 0;
  int depth_ = 0;
};

}  // namespace

std::expected<Query, Issue> parse(std::string_view text) {
  try {
    return Parser(text).all();
  } catch (Issue& issue) { return std::unexpected(std::move(issue)); }
}

// Reads the text as words to be found together, but only if parse refuses it or it has a 'not';
// otherwise there is nothing to add and the result is empty. Quotes, a minus or a known field with
// a value show that a query was meant, and give an empty result too. "Or Else" doesn't parse, so
// it becomes the words "or" and "else".
std::optional<Query> as_words(std::string_view text) try {
  const std::vector<Token> tokens = tokens_of(text);
  And all;
  bool is_ambiguous = !parse(text);
  for (std::size_t at = 0; at + 1 < tokens.size(); ++at) {
    const Token &token = tokens[at], &next = tokens[at + 1];
    std::string word = core::lower(token.text);
    switch (token.kind) {
      case Token::open:
      case Token::close:
      case Token::end: continue;
      case Token::quoted:
      case Token::minus: return {};
      case Token::word:
        if (const std::size_t end = word.find_first_of(":<=>"); end != 0 && end != word.npos) {
          const bool has_value = end + 1 < word.size() || next.kind == Token::quoted;
          const std::string_view name = std::string_view(word).substr(0, end);
          if (has_value && (name == "has" || find(fields, name))) return {};
          // Without a value the sign is the last character, so this takes away just that.
          if (!has_value) word.pop_back();  // "Star Wars: Thrawn", "Algorithms to Live By: …"
        }
        [[fallthrough]];
      case Token::and_:
      case Token::or_: all.members.emplace_back(Text{std::move(word)}); continue;
      case Token::not_: break;
    }
    // "not" alone is also in "Another", but "not epic" in no book for who wants none of those.
    Or beside;
    // "why not me" gives "why not" or "not me" next to the words "why" and "me". Parentheses and
    // the end have no text, and without a neighbour on either side the Or stays empty, which holds
    // for nothing.
    if (at > 0 && !tokens[at - 1].text.empty())
      beside.members.emplace_back(Text{core::lower(tokens[at - 1].text) + " " + word});
    if (!next.text.empty()) beside.members.emplace_back(Text{word + " " + core::lower(next.text)});
    all.members.emplace_back(std::move(beside));
    is_ambiguous = true;
  }
  return is_ambiguous ? std::optional<Query>(std::move(all)) : std::nullopt;
} catch (const Issue&) { return {}; }

namespace {

// Judges a query by title and authors alone. Terms about anything else are false, so their
// negations are true. It refers to its strings and mustn't outlive them.
struct Known {
  const std::string& title;
  const std::vector<std::string>& authors;

  bool has(std::string_view words) const { return core::has_words(title + " " + core::joined(authors), words); }

  bool operator()(const Query& query) const { return std::visit(*this, static_cast<const Query::variant&>(query)); }
  bool operator()(const And& all) const { return std::ranges::all_of(all.members, *this); }
  bool operator()(const Or& any) const { return std::ranges::any_of(any.members, *this); }
  bool operator()(const Not& negation) const { return !(*this)(negation.member.front()); }
  bool operator()(const Text& term) const { return has(term.text); }
  bool operator()(const Has& asked) const { return asked.field == HasField::author && !authors.empty(); }
  bool operator()(const OnShelf&) const { return false; }
  bool operator()(const Compare& compare) const {
    const auto is_asked = [&](const std::string& name) {
      // The parser stores numbers just for series_index and size, which don't get here, so for
      // title and author std::get finds a string and doesn't throw.
      const std::string own = core::folded(name), asked = core::folded(std::get<std::string>(compare.value));
      return compare.op == Op::contains ? own.contains(asked) : compare.op == Op::equal && own == asked;
    };
    if (compare.field == Field::title) return is_asked(title);
    return compare.field == Field::author && std::ranges::any_of(authors, is_asked);
  }
};

}  // namespace

// Tries the typed text as words first, so a title that isn't a valid query can still be found; a
// text that parses may match as a query instead.
bool finds(std::string_view typed, const std::string& title, const std::vector<std::string>& authors) {
  const Known book{title, authors};
  const auto query = parse(typed);
  return book.has(typed) || (query && book(*query));
}

}  // namespace model::query

// Parses the text just to learn the issue, and gives nothing when there is none. An empty text
// counts as valid.
std::optional<model::QueryIssue> model::check_query(std::string_view text) {
  auto query = query::parse(text);
  return query ? std::nullopt : std::optional(std::move(query.error()));
}
