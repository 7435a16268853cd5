/*
 * Checks the language of book searches: how typed text is parsed into a tree of terms, how a title
 * that looks like a query is read as plain words, and how a search is tried against a title and
 * its authors. The tree is never compared directly. The helpers print it as nested lists, or print
 * the error with its position, so one table of strings covers both outcomes. Fields appear in that
 * print as the numbers of their enumerators, so reordering an enumeration changes the expected
 * text.
 */
#include "core/model/library/query.h"

#include <gtest/gtest.h>

namespace {

using namespace model::query;

// The query as it was understood, or what is wrong with it.
struct Shown {
  std::string operator()(const And& all) const { return list("and", all.members); }
  std::string operator()(const Or& any) const { return list("or", any.members); }
  std::string operator()(const Not& negation) const { return list("not", negation.member); }
  std::string operator()(const Text& term) const { return "'" + term.text + "'"; }
  std::string operator()(const Has& has) const { return "has" + std::to_string(static_cast<int>(has.field)); }
  std::string operator()(const OnShelf& shelf) const { return "on " + shelf.name; }  // never typed
  std::string operator()(const Compare& compare) const {
    // The operator's number is the index into this list, so the order must be that of the
    // enumeration.
    constexpr std::string_view signs[] = {":", "=", "<", "<=", ">", ">="};
    std::string text =
        std::to_string(static_cast<int>(compare.field)) + std::string(signs[static_cast<int>(compare.op)]);
    if (const auto* word = std::get_if<std::string>(&compare.value)) return text + "'" + *word + "'";
    if (const auto* real = std::get_if<double>(&compare.value)) return text + std::to_string(*real);
    // Text and real numbers have returned by now, so a whole number is what remains; std::get
    // would throw on another type.
    return text + std::to_string(std::get<std::int64_t>(compare.value));
  }
  static std::string list(std::string text, const std::vector<Query>& members) {
    // The cast to the variant base lets std::visit work on the query, and a fresh Shown prints the
    // member, so deeper lists print themselves by recursion.
    for (const Query& member : members) text += " " + std::visit(Shown(), static_cast<const Query::variant&>(member));
    return "(" + text + ")";
  }
};

std::string shown(const Query& query) { return std::visit(Shown(), static_cast<const Query::variant&>(query)); }
std::string shown(std::string_view text) {
  const auto query = parse(text);
  return query ? shown(*query) : query.error().message + " (at " + std::to_string(query.error().position) + ")";
}

// Wraps the inside the given number of times; with 0 it comes back unchanged. The nesting cases
// use it to reach the depth limit exactly.
std::string nested(std::string_view open, std::string_view close, int times, std::string inside) {
  while (times-- > 0) inside = std::string(open) + inside + std::string(close);
  return inside;
}

}  // namespace

TEST(BookQuery, UnderstandsQueriesOrSaysWhereTheyAreWrong) {
  const std::string no_number = " expects a number (at 0)";
  // Terms side by side mean "and", which binds tighter than "or": "a b or c" groups a with b.
  // Positions count bytes from 0, so "Colour" after "é " is at 3. Nesting stops at 64 levels, and
  // a "not" uses one too, which is why 64 parentheses pass around "x" but not around "not x". Size
  // units are powers of 1024: 1.5mb is 1,572,864. A number that overflows once its unit is applied
  // is refused. Length is tested first, so 4097 quotes are too long, not unterminated.
  const std::pair<std::string, std::string> cases[] = {
      {"", "(and)"},
      {" \t\n\xC2\xA0", "(and)"},
      {"a b or c", "(or (and 'a' 'b') 'c')"},
      {"a -b and not -c", "(and 'a' (not 'b') (not (not 'c')))"},
      {"(A OR b) c", "(and (or 'a' 'b') 'c')"},
      {"((a)) -(b c)", "(and 'a' (not (and 'b' 'c')))"},
      {"sci-fi a - b -", "(and 'sci-fi' 'a' '-' 'b' '-')"},
      {"android \"and\" \"a \\\"b\\\\\"", "(and 'android' 'and' 'a \"b\\')"},
      {":x =5 <b", "(and ':x' '=5' '<b')"},
      {"Star Wars: Thrawn", "(and 'star' 'wars' 'thrawn')"},
      {"Author:Le title:a=b title<=M", "(and 1:'le' 0:'a=b' 0<='m')"},
      {"by: \"Red fox\" title:\"x y\"z tag:\"\"", "(and 1:'red fox' 0:'x y' 'z' 4:'')"},
      {"index:2.5 index>=-1e1", "(and 3=2.500000 3>=-10.000000)"},
      {"size>1.5mb size:2K size=10 size>-1 size<+3gb", "(and 13>1572864 13=2048 13=10 13>-1 13<3221225472)"},
      {"HAS:Tags has:file", "(and has2 has6)"},
      {nested("(", ")", 64, "x"), "'x'"},
      {nested("(", ")", 65, "x"), "query nested too deeply (at 65)"},
      {nested("(", ")", 64, "not x"), "query nested too deeply (at 68)"},
      {std::string(4096, 'x'), "'" + std::string(4096, 'x') + "'"},
      {std::string(4097, '"'), "query longer than 4096 bytes (at 4096)"},
      {"a \"b", "unterminated quote (at 2)"},
      {"a \"b\\", "dangling escape (at 5)"},
      {"a and", "expected a term (at 5)"},
      {"not", "expected a term (at 3)"},
      {"or x", "expected a term before 'and'/'or' (at 0)"},
      {"a and or b", "expected a term before 'and'/'or' (at 6)"},
      {"()", "unmatched ')' (at 1)"},
      {"(a", "missing ')' (at 2)"},
      {"a) b", "unmatched ')' (at 1)"},
      {"a has=tag", "use has:FIELD (at 2)"},
      {"has:", "has: expects one of author, series, tag, genre, collection, description, file (at 0)"},
      {"é Colour:x", "unknown field 'Colour' (at 3)"},
      {"Colour: \"x\"", "unknown field 'Colour' (at 0)"},
      {"author: x", "author: needs a value (at 0)"},
      {"title>=", "title>= needs a value (at 0)"},
      {"By>x", "By supports only ':' and '=' (at 0)"},
      {"index:inf", "index" + no_number},
      {"index:1x", "index" + no_number},
      {"size:mb", "size" + no_number},
      {"size:+-1", "size" + no_number},
      {"size:9223372036854775807k", "size" + no_number},
      {"size:99999999999999999999", "size" + no_number},
  };
  for (const auto& [text, expected] : cases) EXPECT_EQ(shown(text), expected) << text;
}

TEST(BookQuery, ATitleNeedNotBeAQuery) {
  // Each "not" must stand beside a neighbour: "Do Not Disturb" asks for "do not" or "not disturb"
  // as a phrase, besides the other words. At the end of a title there is only the word before it
  // to pair with. Parentheses and the colon after a word are dropped.
  const std::pair<std::string_view, std::string_view> cases[] = {
      {"Do Not Disturb", "(and 'do' (or 'do not' 'not disturb') 'disturb')"},
      {"ready or not", "(and 'ready' 'or' (or 'or not'))"},
      {"sea (not wind)", "(and 'sea' (or 'not wind') 'wind')"},
      {"And Then There", "(and 'and' 'then' 'there')"},
      {"Live By: Why (And Not)", "(and 'live' 'by' 'why' 'and' (or 'and not'))"}};
  for (const auto& [text, words] : cases) {
    const auto query = as_words(text);
    ASSERT_TRUE(query) << text;
    EXPECT_EQ(shown(*query), words);
  }
  // No reading as words is offered for these: they are empty, are plain "and" or "or" queries, or
  // use a field, a dash or a quote that a title would hardly contain.
  for (const std::string_view text :
       {"", "sea and wind", "sea or wind", "not tag:sea", "not by: \"Ann\"", "not -sea", "not \"sea"})
    EXPECT_FALSE(as_words(text)) << text;
}

TEST(BookQuery, FindsABookOfWhichOnlyTitleAndAuthorsAreKnown) {
  // Case and accents are ignored, and ":" accepts part of a name where "=" wants all of it. A tag
  // is not known here and counts as absent, so "-tag:epic" holds. The unterminated quote in the
  // last case still finds the book, although it is not a valid query.
  for (const std::string_view typed :
       {"", "casey", "emma's sea", "ender", "author:CASEY", "author=\"ann casey\"", "by:casey title:sea", "has:author",
        "author:ross or author:nobody", "-title:wind", "sea -tag:epic", "\"the sea"})
    EXPECT_TRUE(finds(typed, "Émma's Sea, or: The Sea of Ender", {"Ann Casey", "Bo Ross"})) << typed;
  // What is not known cannot match: a file, a size or a tag asked for directly rules the book out.
  for (const std::string_view typed :
       {"wind", "author:sea", "author=casey", "title:casey", "-author:casey", "has:file", "size>1", "casey tag:epic"})
    EXPECT_FALSE(finds(typed, "Émma's Sea, or: The Sea of Ender", {"Ann Casey", "Bo Ross"})) << typed;
}
