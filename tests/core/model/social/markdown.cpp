/*
 * Parses posts and reviews into blocks of nested inline parts and checks the trees, the messages
 * for texts that break a rule, and what is made from them: previews, excerpts, share texts and
 * plain text. `shown` and `tree` write a parsed document as one compact string, so nesting can be
 * compared at a glance. A thread through all of it is that hidden words must not get out through a
 * side way.
 */
#include "core/model/social/markdown.h"

#include <gtest/gtest.h>

#include "core/model/social/content.h"
#include "core/model/social/forms.h"
#include "core/model/social/share_card.h"
#include "tests/support/repeated.h"

namespace {

using model::Inline;
using support::repeated;

std::string shown(const std::vector<Inline>& inlines) {
  std::string text;
  for (const Inline& part : inlines) {
    // Indexed by the kind, so the order here must follow that of the enum. Plain text is quoted to
    // make blanks at its ends visible, and a line break is a bare "/" with nothing to close it.
    const char* const opening[] = {"'", "/", "i{", "b{", "s{", "a{"};
    text += opening[part.kind] + part.text + (part.url.empty() ? "" : " " + part.url) + shown(part.children);
    text += part.kind == Inline::plain ? "'" : part.kind == Inline::line_break ? "" : "}";
  }
  return text;
}

std::string tree(const std::string& text) {  // or the message
  const auto document = model::parse_post(text);
  if (!document) return document.error();
  std::string all;
  for (const model::Block& block : document->blocks) {
    // The kind picks its letter: P for a paragraph, Q for a quote, L for a list. Items each get
    // their own parentheses, so an empty one shows as "()".
    all += "PQL"[block.kind];
    for (const auto& item : block.items) all += "(" + shown(item) + ")";
  }
  return all;
}

TEST(Markdown, TextsHaveTheirTreesOrMessages) {
  const std::string open_spoiler = "a spoiler (||…||) is not closed in the same paragraph",
                    html = "HTML tags are not allowed; use the formatting toolbar instead",
                    bad_link = "links must be http or https URLs of at most 2048 characters";
  const std::pair<std::string, std::string> cases[] = {
      {" \t\n\u3000", "the text is empty"},
      {" a\rb\r\nc ", "P('a'/'b'/'c')"},
      {"a \n \u00a0\n\n b", "P('a ')P(' b')"},
      {"a\a", "control characters are not allowed"},
      {"a\u0085b", "control characters are not allowed"},
      {"*a* **b** c*", "P(i{'a'}' 'b{'b'}' c*')"},
      {"un*believ*able", "P('un'i{'believ'}'able')"},
      {"***a***", "P(b{'*a'}'*')"},
      {"*a **b* c**", "P(i{'a **b'}' c**')"},
      {"***** Plot, (****) *end*", "P('***** Plot, (****) 'i{'end'})"},
      {"2 * 3 * *4*\n*** a ***", "P('2 * 3 * 'i{'4'}/'*** a ***')"},
      {"5*, not 4*! (*a*)", "P('5*, not 4*! ('i{'a'}')')"},
      {"**a *b ||c\nd|| e* f**", "P(b{'a 'i{'b 's{'c'/'d'}' e'}' f'})"},
      {"a | b ||||", "P('a | b 's{})"},
      {"|||a|||", "P(s{'|a'}'|')"},
      {"||a", open_spoiler},
      {"||a\n\nb||", open_spoiler},
      {"- ||a\n- b||", open_spoiler},
      {"*a ||b* c||", open_spoiler},
      {"*a ||b* ||c||", open_spoiler},
      {"he* ||dies*||", open_spoiler},  // where each star is a mark
      {"***** ||a*||", open_spoiler},
      {"***** ||a|| b*", "P('***** 's{'a'}' b*')"},
      {"a* *b ||c* d||", "P('a'i{' '}'b 's{'c* d'})"},  // what is hidden stays so, whatever the stars say
      {R"(\*a\* \b \||| \<b \é\)", open_spoiler},
      {R"(\*a\* \b \|| \<b \é\)", R"(P('*a* \b || <b \é\'))"},
      {"a <b>", html},
      {"||a </", html},
      {"a < b <3 <", "P('a < b <3 <')"},
      {"[*a*](HTTPS://x.org/(b) c)", "P(a{*a* HTTPS://x.org/(b}' c)')"},
      {"[[a](http://x)[b](http://y)", "P('['a{a http://x}a{b http://y})"},
      {"[a](b [c](http://y)", "P('[a](b 'a{c http://y})"},
      {"[a](http://x\u2003y) [](http://x) [a\n](http://x)", "P('[a](http://x\u2003y) [](http://x) [a'/'](http://x)')"},
      {"[a](https://)", bad_link},
      {"[a]()", bad_link},
      {"[a](javascript:alert(1))", bad_link},
      {"[a](http://x\"y)", bad_link},
      {"[a](http://" + repeated(2042, "x") + ")", bad_link},
      {"![a](http://x)", "images are not supported"},
      {"![a](file:///x)", bad_link},
      {"![a] b!", "P('![a] b!')"},
      {"> a\n>\n> - b", "Q('a'//'- b')"},
      {"> a\nb\n\n>c", "P('> a'/'b')P('>c')"},
      {"- a\n- \n* *b*", "L('a')()(i{'b'})"},
      {"- a\nb", "P('- a'/'b')"},
      {repeated(20000, "é"), "P('" + repeated(20000, "é") + "')"},
      {repeated(20001, "é"), "the text is longer than 20000 characters"},
      {repeated(100, "||a||\n\n"), repeated(100, "P(s{'a'})")},
      {repeated(101, "*||a||*\n\n"), "at most 100 spoiler spans"},
      {repeated(50, "[a](http://x)\n\n"), repeated(50, "P(a{a http://x})")},
      {repeated(51, "- [a](http://x)\n"), "at most 50 links"},
  };
  // Some of these texts are tens of thousands of bytes long; the start is enough to find the case.
  for (const auto& [text, wanted] : cases) EXPECT_EQ(tree(text), wanted) << text.substr(0, 80);
}

TEST(Markdown, SpoilersAreNumberedThroughAllBlocks) {
  using enum model::BlockKind;
  const std::vector<model::TextBlock> blocks = {
      {paragraph,
       {{"a"},
        {.text = "b", .spoiler = 0},
        {.text = "c", .emphasis = true, .spoiler = 0},
        {.text = "", .spoiler = 0, .line_break = true}}},
      {list_item, {{.text = "d", .strong = true, .spoiler = 1, .link = "http://x"}}},
      {list_item, {{"e"}}}};
  const model::ReviewCheck check = model::check_review("a||b*c\r\n*||\n\n- **||[d](http://x)||**\n- e");
  EXPECT_EQ(check.preview, blocks);
  EXPECT_EQ(check.spoiler_spans, 2);
  // Counts the source with its marks, and "\r\n" as one character: 10 up to the first closing
  // mark, 2 line ends, 23 for the first list item, 1 line end and 3 for the last.
  EXPECT_EQ(check.chars, 39);
}

TEST(Markdown, WhatBreaksTheRulesIsShownAsItIs) {
  const std::string body = " <b>*a*</b> [b](javascript:x)";
  // The whole body becomes one plain paragraph, with its leading blank, and no part of it is
  // formatted or linked.
  EXPECT_EQ(model::render_review(body), (std::vector<model::TextBlock>{{model::BlockKind::paragraph, {{body}}}}));
  EXPECT_EQ(model::check_review(body).issues.at(0).field, "body");
}

TEST(Markdown, NoHiddenWordGetsIntoAnExcerptOrAShareText) {
  const std::string body = "The ||*butler*|| did\n\n> [it](http://x)\n\n- **||[butler](http://butler)||**\n- b";
  EXPECT_EQ(model::parse_post(body)->plain_text(false), "The butler did\n\nit\n\n• butler\n• b");
  const auto excerpt = model::review_excerpt(body, false);
  EXPECT_EQ(excerpt, "The [spoiler] did it • [spoiler] • b");
  // Just the complete "[spoiler]" is replaced; a cut-off "[spoil" stays as typed.
  EXPECT_EQ(model::hide_spoilers(*excerpt + " [spoil"), "The spoiler hidden did it • spoiler hidden • b [spoil");
  EXPECT_EQ(model::review_excerpt("The butler", true), std::nullopt);
  // The tag makes the post unreadable, so the spoiler marks can't be relied on and there is no
  // excerpt at all.
  EXPECT_EQ(model::review_excerpt("<b> ||butler||", false), std::nullopt);
  EXPECT_EQ(model::share_card(model::SharedClub{.name = "Owls", .description = body, .is_public = true}).description,
            excerpt);
}

TEST(Markdown, ALongExcerptEndsAtAWordUnlessThatLosesHalf) {
  const auto with_blank_at = [](std::size_t at) {
    return model::review_excerpt(repeated(300, "a").replace(at, 1, " "), false);
  };
  // An excerpt holds 280 characters. A blank after 141 leaves more than half, so the cut is made
  // there; after 140 it would leave just half, so the word is broken instead: 140, a blank and 139
  // make 280 before the "…".
  EXPECT_EQ(with_blank_at(141), repeated(141, "a") + "…");
  EXPECT_EQ(with_blank_at(140), repeated(140, "a") + " " + repeated(139, "a") + "…");
  EXPECT_EQ(model::review_excerpt(repeated(280, "語"), false), repeated(280, "語"));
}

TEST(Markdown, ASelectionIsMarkedAsASpoiler) {
  // The ends may come in reverse, and past the end of the text they are pulled back to it.
  EXPECT_EQ(model::wrap_spoiler("é😀b", 2, 1), "é||😀||b");
  EXPECT_EQ(model::wrap_spoiler("ab", 7, 9), "ab||||");
  for (const int from : {0, 2}) EXPECT_EQ(model::wrap_spoiler("- a\n- b", from, 7), "- ||a||\n- ||b||");
  // A spoiler must close in its own paragraph, so each paragraph gets its own pair of marks; the
  // two lines of the middle one share a pair and the blank line gets none.
  EXPECT_EQ(model::wrap_spoiler("one\n\ntwo\nlines\n \nthree\n", 1, 23), "o||ne||\n\n||two\nlines||\n \n||three||\n");
}

}  // namespace
