/*
 * Turns the markup that readers type into a Document, or refuses it with a reason, and turns a
 * Document into plain text or styled runs. parse_post checks the text, and Parser splits it into
 * blocks at blank lines. For each paragraph, quote or list item, Tokenizer cuts the text into
 * tokens, pair_delimiters matches openers with closers, and tree nests the result. A broken rule
 * at any depth throws Refused, which parse_post turns into its error. Tokens are views into the
 * text being parsed, while the Document owns copies and may outlive it.
 */
#include "core/model/social/markdown.h"

#include <algorithm>
#include <span>
#include <utility>

#include "core/base/ascii.h"
#include "core/base/text.h"
#include "core/base/words.h"
#include "core/model/social/controls.h"

namespace model {
namespace {

constexpr std::uint32_t most_spoilers = 100, most_links = 50;
constexpr std::size_t longest_url = 2048;  // in bytes
constexpr std::string_view hidden = "[spoiler]";
constexpr auto none = std::string_view::npos;

// Caught in parse_post alone, so whatever runs Tokenizer or Parser has to be called from there.
struct Refused {
  std::string why;
};

// Of the kinds emphasis, strong and spoiler it is a delimiter, and `text` is how that is written.
struct Token {
  Inline::Kind kind{};
  std::string_view text{}, url{};
  bool may_open = true, may_close = true;
  std::size_t partner = none;  // of a delimiter that opens a pair
};

// Only ASCII counts, so the bytes of a longer UTF-8 character are no punctuation. Neither is the
// '\0' that next() uses for the end of the text, which leaves a final backslash as plain text.
bool is_punctuation(char c) { return c > ' ' && c < 0x7F && !core::is_letter(c) && !core::is_digit(c); }

class Tokenizer {
 public:
  explicit Tokenizer(std::string_view text) : text_(text) {}

  std::vector<Token> all() {  // adjoining plain ones as one, or a thousand unfinished links would be as many tokens
    std::vector<Token> tokens;
    while (at_ < text_.size()) {
      const Token token = next();
      // The two views must also touch in the text. In "a\*b" the backslash is skipped, so "a" and
      // "*b" stay two tokens, and tree joins them later.
      const bool continues = !tokens.empty() && token.kind == Inline::plain && tokens.back().kind == Inline::plain &&
                             tokens.back().text.end() == token.text.begin();
      if (continues)
        tokens.back().text = {tokens.back().text.begin(), token.text.end()};
      else
        tokens.push_back(token);
    }
    return tokens;
  }

 private:
  Token take(Inline::Kind kind, std::size_t size) {
    at_ += size;
    return {kind, text_.substr(at_ - size, size)};
  }

  Token next() {
    const char after = at_ + 1 < text_.size() ? text_[at_ + 1] : '\0';
    switch (text_[at_]) {
      case '\n': return take(Inline::line_break, 1);
      case '*': return stars();
      case '|':
        if (after == '|') return take(Inline::spoiler, 2);
        break;
      case '\\':
        if (!is_punctuation(after)) break;
        ++at_;
        return take(Inline::plain, 1);
      case '<':
        // Other uses of "<" stay plain text, such as "a < b" or "<3".
        if (core::is_letter(after) || after == '!' || after == '/' || after == '?')
          throw Refused{"HTML tags are not allowed; use the formatting toolbar instead"};
        break;
      case '!':
        if (after == '[' && link_at(at_ + 1)) throw Refused{"images are not supported"};
        break;
      case '[':
        if (const auto link = link_at(at_)) {
          at_ += link->text.size() + link->url.size() + std::string_view("[]()").size();
          return *link;
        }
        break;
      default: break;
    }
    // The search starts one past at_, so at least one character is taken. This keeps the loop in
    // all() moving when a special character turns out to be plain.
    return take(Inline::plain, std::min(text_.find_first_of("\n*|\\<![", at_ + 1), text_.size()) - at_);
  }

  // "*****" and "5*!" are what somebody gives a book, and "2 * 3 * 4" is a sum.
  Token stars() {
    const std::size_t end = std::min(text_.find_first_not_of('*', at_), text_.size()), count = end - at_;
    // More than three stars are a rating and no delimiter. take() eats them in pieces, so the end
    // of the run is kept: in "*****" the calls start at 0, 2 and 4, all before 5, though the last
    // one sees a single star.
    if (count > 3) rating_end_ = end;
    const bool is_mark = at_ >= rating_end_;
    std::size_t next = end;
    const std::size_t before = text_.find_last_not_of('*', at_);
    const bool is_behind_word =
        before != none && static_cast<unsigned char>(text_[before]) > ' ' && !is_punctuation(text_[before]);
    // A star opens only if something other than white space follows, and not between a word and
    // punctuation. So neither star of "2 * 3 * 4" opens, nor does the one in "5*!". Such a star
    // may still close a pair, since may_close asks only for is_mark.
    const bool may_open = is_mark && end < text_.size() && !core::is_white_space(core::next_character(text_, next)) &&
                          !(is_behind_word && is_punctuation(text_[end]));
    Token token = count > 1 ? take(Inline::strong, 2) : take(Inline::emphasis, 1);
    token.may_open = may_open, token.may_close = is_mark;
    return token;
  }

  std::optional<Token> link_at(std::size_t bracket) {
    const std::size_t label = bracket + 1, label_end = text_.find_first_of("\n[]", label);
    if (label_end == none || label_end == label || !text_.substr(label_end).starts_with("](")) return {};
    const std::size_t url = label_end + 2, url_end = end_of_url(url);
    if (!text_.substr(url_end).starts_with(')')) return {};
    const Token link{Inline::link, text_.substr(label, label_end - label), text_.substr(url, url_end - url)};
    // By now the form is complete, so a wrong address is an error and not plain text: "[a](b)"
    // refuses the whole post.
    if (!is_web_address(link.url))
      throw Refused{"links must be http or https URLs of at most " + std::to_string(longest_url) + " characters"};
    return link;
  }

  // The first ")" or white space. It is kept, or each of a thousand unfinished links would read to the text's end.
  std::size_t end_of_url(std::size_t from) {
    // This holds because link_at never asks for an earlier place than before: the first stop after
    // one place is also the first after any later place up to that stop.
    if (from <= url_end_) return url_end_;
    for (url_end_ = from; from < text_.size(); url_end_ = from) {
      const char32_t c = core::next_character(text_, from);
      if (c == ')' || core::is_white_space(c)) break;
    }
    return url_end_;
  }

  std::string_view text_;
  std::size_t at_ = 0, url_end_ = 0, rating_end_ = 0;
};

// Whether all spoilers are closed. No kind is open twice, so pairs lie at most three deep.
bool pair_delimiters(std::vector<Token>& tokens) {
  std::vector<std::size_t> open;
  std::size_t lone_bars = 0;
  for (std::size_t at = 0; at < tokens.size(); ++at) {
    const Inline::Kind kind = tokens[at].kind;
    if (kind != Inline::emphasis && kind != Inline::strong && kind != Inline::spoiler) continue;
    const auto opener = std::ranges::find(open, kind, [&](std::size_t index) { return tokens[index].kind; });
    if (opener == open.end()) {
      if (!tokens[at].may_open) continue;
      open.push_back(at);
      if (kind == Inline::spoiler) ++lone_bars;
    } else if (tokens[at].may_close) {
      tokens[*opener].partner = at;
      // This also drops the openers inside the pair, which stay plain text, as the star in "||a
      // *b||" does. A spoiler dropped this way stays counted in lone_bars, so "*a ||b* c||" gives
      // false.
      open.erase(opener, open.end());
      if (kind == Inline::spoiler) --lone_bars;
    }
  }
  return lone_bars == 0;
}

bool is_quote_line(std::string_view line) { return line.starts_with("> ") || line == ">"; }
bool is_list_line(std::string_view line) { return line.starts_with("- ") || line.starts_with("* "); }

struct Parser {
  Document document;
  std::uint32_t links = 0;

  std::vector<Inline> tree(const std::vector<Token>& tokens, std::size_t at, std::size_t end) {
    std::vector<Inline> inlines;
    for (; at < end; ++at) {
      const Token& token = tokens[at];
      if (token.partner != none) {
        if (token.kind == Inline::spoiler) ++document.spoiler_spans;
        inlines.push_back({.kind = token.kind, .children = tree(tokens, at + 1, token.partner)});
        // The loop's own step then passes the closer, so only delimiters without a partner reach
        // the last branch, where they are written as text.
        at = token.partner;
      } else if (token.kind == Inline::link) {
        ++links;
        inlines.push_back({Inline::link, std::string(token.text), std::string(token.url)});
      } else if (token.kind == Inline::line_break) {
        inlines.push_back({Inline::line_break});
      } else {
        if (inlines.empty() || inlines.back().kind != Inline::plain) inlines.emplace_back();
        inlines.back().text += token.text;
      }
    }
    return inlines;
  }

  std::vector<Inline> inlines(std::string_view text) {
    std::vector<Token> tokens = Tokenizer(text).all(), marks = tokens;
    for (Token& token : marks) token.may_open = token.may_close = true;  // the service takes each star for a mark
    if (!pair_delimiters(marks)) throw Refused{"a spoiler (||…||) is not closed in the same paragraph"};
    // The check above makes marks sound to fall back on. In "2 * 3 *a ||b* c||" the star rules let
    // the third star close the second, which cuts off the first "||". In marks the first two stars
    // pair and the spoiler stays whole, so that reading is taken.
    if (!pair_delimiters(tokens)) tokens = std::move(marks);
    return tree(tokens, 0, tokens.size());
  }

  void add_block(std::vector<std::string> lines) {
    Block block;
    // One line without the mark makes the whole block a paragraph, which keeps the marks of the
    // others as text. all_of also holds for no lines at all, so lines must not be empty.
    block.kind = std::ranges::all_of(lines, is_quote_line)  ? Block::quote
                 : std::ranges::all_of(lines, is_list_line) ? Block::list
                                                            : Block::paragraph;
    if (block.kind != Block::paragraph)
      for (std::string& line : lines) line.erase(0, 2);
    // A paragraph or quote is parsed as one text, so its emphasis and spoilers may run over line
    // ends. List items are parsed one by one, and a spoiler has to close within its item.
    if (block.kind != Block::list) lines = {core::joined(lines, "\n")};
    for (const std::string& line : lines) block.items.push_back(inlines(line));
    document.blocks.push_back(std::move(block));
  }

  void add_blocks(std::string_view text) {  // which ends with no blank line
    std::vector<std::string> group;
    for (std::size_t at = 0; at < text.size();) {
      // On the last line find gives npos; the length is then too large, and substr cuts it to what
      // is left.
      const std::string_view line = text.substr(at, text.find('\n', at) - at);
      at += line.size() + 1;
      if (!core::trim(line).empty())
        group.emplace_back(line);
      else if (!group.empty())
        add_block(std::exchange(group, {}));
    }
    // The text is trimmed and not empty, so its last line is never blank and group holds at least
    // that line.
    add_block(std::move(group));
  }
};

void add_plain(std::string& text, std::span<const Inline> inlines, bool hide) {
  for (const Inline& part : inlines) {
    if (part.kind == Inline::spoiler && hide) {
      text += hidden;
    } else {
      text += part.kind == Inline::line_break ? "\n" : part.text;
      add_plain(text, part.children, hide);
    }
  }
}

void add_runs(std::vector<TextRun>& runs, std::span<const Inline> inlines, const TextRun& style,
              std::uint32_t& spoilers) {
  for (const Inline& part : inlines) {
    TextRun run = style;
    switch (part.kind) {
      // A break inside a spoiler keeps the span's number, so the span has no gap between its
      // lines.
      case Inline::line_break: runs.push_back({.text = {}, .spoiler = style.spoiler, .line_break = true}); break;
      case Inline::link: run.link = part.url; [[fallthrough]];
      case Inline::plain:
        run.text = part.text;
        runs.push_back(run);
        break;
      case Inline::emphasis: run.emphasis = true; break;
      case Inline::strong: run.strong = true; break;
      // The counter is shared by all blocks of a document, so a number names one span in the whole
      // text.
      case Inline::spoiler: run.spoiler = spoilers++; break;
    }
    add_runs(runs, part.children, run, spoilers);
  }
}

}  // namespace

bool is_web_address(std::string_view url) {
  const auto is_of = [&](std::string_view scheme) {
    return url.size() > scheme.size() && core::is_same_ascii(url.substr(0, scheme.size()), scheme);
  };
  return (is_of("https://") || is_of("http://")) && url.size() <= longest_url && url.find_first_of("\"<>") == none;
}

std::string with_line_feeds(std::string_view text) {
  std::string result;
  for (std::size_t end; (end = text.find('\r')) != none; text.remove_prefix(end + 1)) {
    result += text.substr(0, end);
    // A "\r\n" already brings its own "\n": "a\r\nb\rc" becomes "a\nb\nc".
    if (!text.substr(end + 1).starts_with('\n')) result += '\n';
  }
  return result.append(text);
}

std::string normalize_post(std::string_view text) { return with_line_feeds(core::trim(text)); }

// Empty and overlong texts are refused before any parsing, and add_blocks relies on the trimmed,
// non-empty text. Spoilers and links are counted while the tree is built and compared afterwards;
// exactly 100 and 50 still pass.
Checked<Document> parse_post(std::string_view typed) try {
  const std::string text = normalize_post(typed);
  if (text.empty()) throw Refused{"the text is empty"};
  if (core::length(text) > longest_post)
    throw Refused{"the text is longer than " + std::to_string(longest_post) + " characters"};
  if (has_control(text)) throw Refused{control_refusal};
  Parser parser;
  parser.add_blocks(text);
  if (parser.document.spoiler_spans > most_spoilers)
    throw Refused{"at most " + std::to_string(most_spoilers) + " spoiler spans"};
  if (parser.links > most_links) throw Refused{"at most " + std::to_string(most_links) + " links"};
  return std::move(parser.document);
} catch (const Refused& refused) { return std::unexpected(refused.why); }

std::string Document::plain_text(bool hide_spoilers) const {
  std::string text;
  for (const Block& block : blocks) {
    if (&block != &blocks.front()) text += "\n\n";
    for (const auto& item : block.items) {
      if (&item != &block.items.front()) text += '\n';
      if (block.kind == Block::list) text += "• ";
      add_plain(text, item, hide_spoilers);
    }
  }
  return text;
}

std::vector<TextBlock> text_blocks(const Document& document) {
  std::vector<TextBlock> blocks;
  std::uint32_t spoilers = 0;
  for (const Block& block : document.blocks) {
    const BlockKind kind = block.kind == Block::list    ? BlockKind::list_item
                           : block.kind == Block::quote ? BlockKind::quote
                                                        : BlockKind::paragraph;
    for (const auto& item : block.items) add_runs(blocks.emplace_back(TextBlock{kind, {}}).runs, item, {}, spoilers);
  }
  return blocks;
}

std::vector<TextBlock> render_review(std::string_view body) {
  if (const auto document = parse_post(body)) return text_blocks(*document);
  return {{BlockKind::paragraph, {{std::string(body)}}}};
}

// A spoiler ends with its paragraph or item of a list, so each of those selected gets marks of its own.
std::string wrap_spoiler(std::string_view body, std::size_t from, std::size_t to) {
  std::size_t at = core::cut(body, std::min(from, to)).size();
  const std::string_view head = body.substr(0, core::cut(body, std::max(from, to)).size());
  std::string result(head.substr(0, at));
  do {
    // The list mark stays outside the spoiler, or the line would no longer begin as an item: "-
    // a\n- b" becomes "- ||a||\n- ||b||".
    if ((at == 0 || body[at - 1] == '\n') && is_list_line(head.substr(at))) result += head.substr(at, 2), at += 2;
    std::size_t end = at, next = at;
    // Stretches the span over single line ends, and stops at a blank line or the next list item.
    // "a\n\nb" becomes "||a||\n\n||b||".
    do {
      end = std::min(head.find('\n', next), head.size());
      next = std::min(head.find_first_not_of(" \t\n", end), head.size());
    } while (next < head.size() && !is_list_line(head.substr(next)) &&
             std::ranges::count(head.substr(end, next - end), '\n') < 2);
    // If the selection starts at a line end, end equals at but next is further on, and the white
    // space is copied without marks. next == at means that nothing is selected, which gives
    // "||||".
    if (end > at || next == at) result.append("||").append(head.substr(at, end - at)).append("||");
    result += head.substr(end, next - end);
    at = next;
  } while (at < head.size());
  return result.append(body.substr(head.size()));
}

std::string hide_spoilers(std::string_view excerpt) {
  std::string text(excerpt);
  // The search resumes at the replacement, which does not contain the marker, so the loop ends.
  for (std::size_t at = 0; (at = text.find(hidden, at)) != none;) text.replace(at, hidden.size(), "spoiler hidden");
  return text;
}

}  // namespace model
