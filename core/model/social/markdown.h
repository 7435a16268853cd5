#pragma once
#include <cstddef>
#include <cstdint>
#include <expected>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

// The small markup of all that readers write for others: paragraphs, "> " quotes, "- " lists, *emphasis*, **strong**,
// ||spoilers||, [links](https://…) and backslash escapes. What looks like HTML or a picture is refused.
namespace model {

inline constexpr std::size_t longest_post = 20000;  // in characters

// What a rule gives: the text as it is stored and sent, or what is wrong, to be shown beside the field.
template <class T = std::string>
using Checked = std::expected<T, std::string>;

struct Inline {
  enum Kind : std::uint8_t { plain, line_break, emphasis, strong, spoiler, link } kind{};
  std::string text{}, url{};  // `text` of plain text and links
  std::vector<Inline> children{};
  bool operator==(const Inline&) const = default;
};

struct Block {
  enum Kind : std::uint8_t { paragraph, quote, list } kind{};
  std::vector<std::vector<Inline>> items;  // one, unless it is a list
  bool operator==(const Block&) const = default;
};

struct Document {
  std::vector<Block> blocks;
  std::uint32_t spoiler_spans = 0;
  std::string plain_text(bool hide_spoilers) const;  // hidden ones read "[spoiler]"
};

bool is_web_address(std::string_view url);  // as a link may have it

std::string with_line_feeds(std::string_view text);  // in place of other line ends
std::string normalize_post(std::string_view text);   // the same, and trimmed
Checked<Document> parse_post(std::string_view text);

// A document as views draw it.
enum class BlockKind : std::uint8_t { paragraph, quote, list_item };
struct TextRun {
  std::string text;
  bool emphasis = false, strong = false;
  std::optional<std::uint32_t> spoiler{};  // spans are numbered from 0 through the whole text
  std::optional<std::string> link{};       // always http or https
  bool line_break = false;                 // without a text
  bool operator==(const TextRun&) const = default;
};
struct TextBlock {
  BlockKind kind{};
  std::vector<TextRun> runs;
  bool operator==(const TextBlock&) const = default;
};
std::vector<TextBlock> text_blocks(const Document& document);
std::vector<TextBlock> render_review(std::string_view body);  // one that breaks the rules as one plain run

// With spoiler marks around what lies between two places, counted in characters and given in any order.
std::string wrap_spoiler(std::string_view body, std::size_t from, std::size_t to);
std::string hide_spoilers(std::string_view excerpt);  // "spoiler hidden" for each "[spoiler]"

}  // namespace model
