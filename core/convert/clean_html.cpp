/*
 * Turns loose HTML into a well-formed XHTML page, takes the first svg drawing out of it, or
 * reduces it to bare text. For the first two, a Cleaner walks through the tokens of an HtmlReader,
 * keeps a stack of the open elements and writes to a head and a body, closing what the book left
 * open. The caller's PageRules decide on links, styles and size along the way. read() has to run
 * before page() or picture(), and page() moves the body out, so it comes last. Plain text needs no
 * stack and has a loop of its own.
 */
#include "core/convert/clean_html.h"

#include <algorithm>
#include <charconv>
#include <unordered_set>
#include <utility>
#include <vector>

#include "core/base/ascii.h"
#include "core/base/text.h"
#include "core/convert/html_reader.h"
#include "core/convert/markup.h"
#include "core/formats/text.h"

namespace convert {
namespace {

using Names = std::initializer_list<std::string_view>;

constexpr std::size_t deepest_open = 252;  // inside the body: XML readers give up below 256
constexpr std::string_view xhtml_namespace = "http://www.w3.org/1999/xhtml",
                           svg_namespace = "http://www.w3.org/2000/svg",
                           math_namespace = "http://www.w3.org/1998/Math/MathML";

const Names empty_elements = {"area",  "base", "br",   "col",   "embed",  "hr",    "img",
                              "input", "link", "meta", "param", "source", "track", "wbr"};
// They end an open paragraph.
const Names blocks = {"address", "article",  "aside",      "blockquote", "center",  "details", "dir",   "div",
                      "dl",      "fieldset", "figcaption", "figure",     "footer",  "form",    "h1",    "h2",
                      "h3",      "h4",       "h5",         "h6",         "header",  "hr",      "main",  "menu",
                      "nav",     "ol",       "p",          "pre",        "section", "summary", "table", "ul"};
const Names paragraphs = {"p", "div", "blockquote", "li", "h1", "h2", "h3", "h4", "h5", "h6"};
const Names cells = {"td", "th", "caption", "table"};
const Names link_attributes = {"href", "src", "xlink:href", "poster", "data", "background", "action", "formaction"};

// Elements that end others of their kind, unless one of `inside` stands between them.
struct Ending {
  Names by, ended, inside;
};
// "<li>a<li>b" ends the first item. In "<li><ul><li>" the search, which goes from the inside out,
// meets the ul first, and the outer item stays open. A new "tr" ends the old one together with the
// cells in it.
const Ending endings[] = {
    {blocks, {"p"}, cells},
    {{"li"}, {"li"}, {"ul", "ol", "menu", "dir", "td", "th", "table"}},
    {{"dt", "dd"}, {"dt", "dd"}, {"dl", "td", "th", "table"}},
    {{"td", "th"}, {"td", "th"}, {"tr", "table"}},
    {{"tr"}, {"tr"}, {"table"}},
    {{"thead", "tbody", "tfoot"}, {"thead", "tbody", "tfoot"}, {"table"}},
};

bool is_in(std::string_view name, Names names) { return std::ranges::find(names, name) != names.end(); }

// A colon does not pass, so an element like "o:p" loses its tags, while the text inside it stays.
bool is_sound_name(std::string_view name) {
  return !name.empty() && (core::is_letter(name[0]) || name[0] == '_') && std::ranges::all_of(name, [](char c) {
    return core::is_letter(c) || core::is_digit(c) || c == '-' || c == '_' || c == '.';
  });
}

bool is_xml_character(std::uint32_t c) {
  return c == '\t' || c == '\n' || c == '\r' || (c >= 0x20 && c < 0xD800) || (c >= 0xE000 && c < 0xFFFE) ||
         (c >= 0x10000 && c < 0x110000);
}

// The character that "#8212" or "mdash" stands for.
std::optional<char32_t> character_of(std::string_view name) {
  if (!name.starts_with('#')) return name == "apos" ? '\'' : html_entity(name);
  const bool hexadecimal = name.starts_with("#x") || name.starts_with("#X");
  name.remove_prefix(hexadecimal ? 2 : 1);
  std::uint32_t c = 0;
  const auto [end, error] = std::from_chars(name.data(), name.data() + name.size(), c, hexadecimal ? 16 : 10);
  // "&#12a;" and "&#;" are no references and stay as text. A number too large for `c` is read to
  // its end but leaves an error, and becomes U+FFFD below.
  if (name.empty() || end != name.data() + name.size()) return {};
  if (c >= 0x80 && c < 0xA0) {  // meant as Windows-1252
    std::size_t start = 0;
    return core::next_character(formats::decode_cp1252(std::string(1, static_cast<char>(c))), start);
  }
  if (c == '\r') return ' ';  // as browsers show it; written as it is, it would be the end of a line
  return error == std::errc() && is_xml_character(c) ? c : 0xFFFD;
}

std::string decode_references(std::string_view text) {
  // The "&" and the ";" count too. The limit keeps a lone "&" from searching the whole rest of the
  // text.
  constexpr std::size_t longest = 32;
  std::string decoded;
  while (true) {
    const std::size_t start = text.find('&');
    decoded += text.substr(0, start);
    if (start == text.npos) return decoded;
    text.remove_prefix(start);
    const std::size_t end = text.substr(0, longest).find(';');
    const auto character = end == text.npos ? std::nullopt : character_of(text.substr(1, end - 1));
    if (character)
      core::append(decoded, *character);
    else
      decoded += '&';
    // What was decoded is not read again: "&amp;lt;" gives "&lt;". After an unknown name only the
    // "&" is passed, so a reference close behind it is still found.
    text.remove_prefix(character ? end + 1 : 1);
  }
}

bool runs_script(std::string_view link) {
  std::string start;
  for (const char c : link) {
    // Spaces and control characters are left out, so a scheme broken up by a tab or a line end is
    // still known. Eleven is the length of "javascript:"; no more of a long link is needed.
    if (static_cast<unsigned char>(c) > ' ') start += c;
    if (start.size() == 11) break;
  }
  return core::is_same_ascii(start, "javascript:") || core::lower_ascii(start).starts_with("vbscript:");
}

// Unlike in attributes, quotes stay as they are: dialogue is full of them.
void append_escaped(std::string& to, std::string_view text) {
  const auto needs_escape = [](unsigned char c) {
    // 0xEF begins the three bytes of U+F000 to U+FFFF, among them two that XML does not allow, so
    // such a character goes to escape() whole.
    return c == '&' || c == '<' || c == '>' || c == 0xEF || (c < ' ' && c != '\n');
  };
  while (true) {
    const std::size_t end = std::ranges::find_if(text, needs_escape) - text.begin();
    to += text.substr(0, end);
    if (end == text.size()) return;
    const std::size_t size = text[end] == '\xEF' ? 3 : text.substr(end).find_first_not_of(text[end]);  // or a run
    const std::string_view part = text.substr(end, size);
    to += escape(part);
    // A run that reaches the end has npos as its size, so only the size of `part` tells how far to
    // move.
    text.remove_prefix(end + part.size());
  }
}

std::optional<std::string_view> value_of(const HtmlReader& tag, std::string_view name) {
  for (const auto& attribute : tag.attributes())
    if (core::is_same_ascii(attribute.name, name)) return attribute.raw;
  return {};
}

// "2em", or "12" for pixels; empty for what is no length.
std::string css_length(std::string_view written) {
  const std::string text = core::lower_ascii(core::trim(written));
  const std::size_t end = std::min(text.find_first_not_of("-.0123456789"), text.size());
  const std::string_view unit = std::string_view(text).substr(end);
  // All that follows the number must be a known unit, as the result goes straight into a style:
  // "2em" passes, "2em;color:red" does not.
  if (!core::read_number<double>(text.substr(0, end)) || !is_in(unit, {"", "px", "pt", "em", "ex", "%"})) return {};
  return unit.empty() ? text + "px" : text;
}

// Browsers know this attribute of tables and the body only. White words would stand on white paper without it.
std::string mobi7_ground(const HtmlReader& tag) {
  const std::string_view colour = core::trim(value_of(tag, "bgcolor").value_or(""));
  const bool is_sound = !colour.empty() && std::ranges::all_of(colour, [](char c) {
    return c == '#' || core::is_letter(c) || core::is_digit(c);
  });
  return is_sound ? "background-color:" + std::string(colour) + ";" : "";
}

// The height of a paragraph is the space above it, with none below; its width is the indent of its first line.
std::string mobi7_layout(const HtmlReader& tag) {
  // Height "1em" and width "-20" give
  // "margin-top:1em;margin-bottom:0;text-indent:-20px;padding-left:20px;": the first line starts
  // at the edge, the others 20 pixels further in.
  const std::string above = css_length(value_of(tag, "height").value_or(""));
  const std::string indent = css_length(value_of(tag, "width").value_or(""));
  const std::string align = core::lower_ascii(core::trim(value_of(tag, "align").value_or("")));
  std::string css;
  if (!above.empty()) css += "margin-top:" + above + ";margin-bottom:0;";
  if (!indent.empty()) css += "text-indent:" + indent + ";";
  if (indent.starts_with('-')) css += "padding-left:" + indent.substr(1) + ";";  // the other lines move in
  if (is_in(align, {"left", "right", "center", "justify"})) css += "text-align:" + align + ";";
  return css;
}

std::string without(std::string_view text, std::string_view part) {
  std::string rest;
  for (std::size_t end = 0; (end = text.find(part)) != text.npos; text.remove_prefix(end + part.size()))
    rest += text.substr(0, end);
  return rest += text;
}

// What is on `open_` has its start tag written and its end tag still to come from close_to(); this
// keeps the page well-formed. The html, head and body tags are not on the stack, as page() writes
// them. Both constructor arguments are kept by reference and must outlive the object.
class Cleaner {
 public:
  Cleaner(const PageRules& rules, const core::Stop& stop) : rules_(rules), stop_(stop) {}

  void read(std::string_view html) {
    HtmlReader reader(html);
    std::string before;  // the element whose start tag came just before
    while (reader.next() != HtmlReader::Token::finished) {
      check();
      if (reader.token() == HtmlReader::Token::start) {
        // This comes first, as a tag may itself declare the prefix that plain_name() takes off.
        learn_prefixes(reader);
        before = core::lower_ascii(plain_name(reader));
        start(reader, before);
        continue;
      }
      if (reader.token() == HtmlReader::Token::end)
        end(core::lower_ascii(plain_name(reader)));
      else if (reader.token() == HtmlReader::Token::text)
        write(decode_references(reader.text()));
      else if (before == "style")
        write_style(reader.text());
      else if (before != "script")
        write(reader.text());
      before.clear();
    }
    close_to(0);
  }

  std::string page() {
    std::string text = "<?xml version=\"1.0\" encoding=\"utf-8\"?>\n<!DOCTYPE html>\n<html ";
    text.append(R"(xmlns="http://www.w3.org/1999/xhtml" xmlns:epub="http://www.idpf.org/2007/ops")");
    text.append(html_attributes_).append("><head>").append(head_);
    if (!has_title_) text.append("<title>").append(escape(rules_.title)).append("</title>");
    text.append("</head><body").append(body_attributes_).append(">");
    return std::move(body_.insert(0, text).append("</body></html>"));
  }

  std::string picture() const {
    if (picture_end_ == 0) return {};
    return "<?xml version=\"1.0\" encoding=\"utf-8\"?>\n" + body_.substr(picture_begin_, picture_end_ - picture_begin_);
  }

 private:
  // `name` is in lower case, for comparing. `written` keeps the book's spelling inside drawings,
  // where XML tells "linearGradient" from "lineargradient" and the end tag has to match.
  struct Element {
    std::string name, written;
  };

  void check() const {
    core::check(stop_);
    rules_.size.check(head_.size() + body_.size());
  }

  void start(const HtmlReader& tag, const std::string& name) {
    if (!is_sound_name(name) || is_in(name, {"head", "script", "base", "guide", "reference"})) return;
    if (name == "html" || name == "body") {
      if (name == "body") leave_head();
      auto& own = name == "html" ? html_attributes_ : body_attributes_;
      // A book may repeat these tags; the first one that has attributes to keep wins.
      if (own.empty()) own = attributes(tag, name);
      return;
    }
    if (in_head_ && !is_in(name, {"title", "style", "link", "meta"})) leave_head();
    // A drawing ends where a page's text goes on.
    if (drawing_ != 0 && is_in(name, blocks) && !find_open({"foreignobject"}, {})) close_to(drawing_ - 1);
    for (const auto& ending : endings)
      if (is_in(name, ending.by))
        if (const auto ended = find_open(ending.ended, ending.inside)) close_to(*ended);

    const bool is_empty = is_in(name, empty_elements);
    if (!is_empty && open_.size() >= deepest_open) {
      // Elements that are left out are counted, so that end() can drop as many end tags. One that
      // closes itself has none to come.
      if (!tag.is_empty()) ++too_deep_;
      return;
    }
    if (drawing_ == 0 && (name == "svg" || name == "math")) {
      // The element itself is counted, though it is pushed only further down, because close_to()
      // compares this with the size of the stack.
      drawing_ = open_.size() + 1;
      if (name == "svg" && picture_end_ == 0) picture_begin_ = body_.size();
    }
    if (in_head_ && name == "title" && open_.empty()) title_begin_ = head_.size();
    Element element{name, drawing_ != 0 ? std::string(plain_name(tag)) : name};
    std::string text = "<" + element.written + attributes(tag, name);
    if (name == "meta" && (text.contains(" charset=") || text.contains(" http-equiv="))) return;
    if (name == "link" && !text.contains(" href=\"")) return;
    // The rules may have refused the link in attributes(); then the description takes the place of
    // the picture.
    if (name == "img" && !text.contains(" src=\"")) return stand_in(tag);
    out().append(text).append(is_empty ? "/>" : ">");
    if (is_empty) return;
    open_.push_back(std::move(element));
    // "<p/>" is written as "<p></p>", since HTML readers would take the short form for a mere
    // start tag. Going through close_to() also ends the drawing if this is an empty svg.
    if (tag.is_empty()) close_to(open_.size() - 1);
  }

  void end(const std::string& name) {
    if (name == "head") leave_head();
    if (!is_sound_name(name) || is_in(name, {"html", "head", "body", "script"}) || is_in(name, empty_elements)) return;
    // The elements left out are the innermost ones, so the next end tags are taken for theirs,
    // whatever the name.
    if (too_deep_ > 0) {
      --too_deep_;
      return;
    }
    const bool is_of_table = is_in(name, {"table", "thead", "tbody", "tfoot", "tr", "td", "th", "caption"});
    // In a cell, "</div>" does not reach a div around the table, but "</tr>" may leave the cell.
    // In "<b><i>x</b></i>" the first end tag closes both elements; the second finds nothing and is
    // dropped.
    if (const auto opened = find_open({name}, is_of_table ? Names{"table"} : cells)) close_to(*opened);
  }

  void write(std::string_view text) {
    if (open_.empty() && (in_head_ || body_.empty())) {
      if (core::trim(text).empty()) return;
      leave_head();
    }
    append(text);
  }

  void append(std::string_view text) {
    in_pieces(text, [&](std::string_view piece) { append_escaped(out(), piece); });
  }

  // What is escaped may grow six-fold.
  void in_pieces(std::string_view text, const auto& take) const {
    while (!text.empty()) {
      std::size_t end = std::min<std::size_t>(text.size(), 65'536);
      // A UTF-8 character has at most three such bytes, so the bound also holds for broken text.
      for (int i = 0; i < 3 && end < text.size() && (text[end] & 0xC0) == 0x80; ++i) ++end;  // of a character
      take(text.substr(0, end));
      text.remove_prefix(end);
      check();
    }
  }

  void write_style(std::string_view text) {
    // append() escapes the style, so "&gt;" has to become ">" first, or it would end up escaped
    // twice.
    const std::string css = decode_references(without(without(text, "<![CDATA["), "]]>"));
    append(rules_.css ? rules_.css(css) : css);
  }

  // Each attribute gets a space in front, which start() relies on when it looks for " src=".
  // `seen` keeps a name from being written twice, which XML forbids; names put in beforehand are
  // left out altogether.
  std::string attributes(const HtmlReader& tag, std::string_view element) const {
    std::string text;
    std::unordered_set<std::string> seen = {"aid"};  // Kindle books number their elements with it
    if (element == "html") seen.insert("xmlns");
    const auto add = [&](std::string_view name, std::string_view value) {
      text.append(" ").append(name).append("=\"");
      in_pieces(value, [&](std::string_view piece) { rules_.size.check(text.append(escape(piece)).size()); });
      text += '"';
    };
    if (element == "svg") add("xmlns:xlink", "http://www.w3.org/1999/xlink");
    std::string layout = rules_.is_mobi7 ? mobi7_ground(tag) : "";
    if (rules_.is_mobi7 && is_in(element, paragraphs)) {
      layout += mobi7_layout(tag);
      seen.insert({"height", "width", "align"});
    }
    for (const auto& attribute : tag.attributes()) {
      std::string name = core::lower_ascii(attribute.name), value;
      if (name == "filepos" || name == "recindex") {
        // filepos="123" becomes href="filepos:123", and recindex="00001" becomes
        // src="recindex:00001", so the rules can tell them from paths.
        value = name + ":";
        name = name == "filepos" ? "href" : "src";
      } else if (rules_.is_mobi7 && name == "src" && !seen.contains(name) && value_of(tag, "recindex")) {
        // If it came first, it would take the name "src", and the recindex would be dropped as a
        // duplicate.
        continue;  // the file that the picture was made of
      }
      const bool is_known = is_in(name, {"xml:lang", "xml:space", "epub:type"}) ||
                            (name == "xlink:href" && (drawing_ != 0 || element == "svg"));
      if ((!is_known && !is_sound_name(name)) || name.starts_with("on") || !seen.insert(name).second) continue;
      value += decode_references(attribute.raw);
      if (name == "xmlns" && !is_in(value, {xhtml_namespace, svg_namespace, math_namespace})) {
        // The name is forgotten again, so that an svg or math element still gets its proper
        // namespace at the end.
        seen.erase(name);
        continue;
      }
      if (is_in(name, link_attributes)) {
        if (runs_script(value)) continue;
        if (rules_.link) {
          auto link = rules_.link(element, value);
          if (!link) continue;
          value = std::move(*link);
        }
        if (value.empty() && element != "a") continue;
      } else if (name == "style") {
        // The layout goes in front because later declarations win in CSS, and the tag's own style
        // should. The exchange empties it, or it would be added a second time below.
        value = std::exchange(layout, {}) + (rules_.css ? rules_.css(value) : value);
      }
      add(drawing_ != 0 ? attribute.name : std::string_view(name), value);
    }
    if (!layout.empty()) add("style", layout);
    if (element == "svg" && !seen.contains("xmlns")) add("xmlns", svg_namespace);
    if (element == "math" && !seen.contains("xmlns")) add("xmlns", math_namespace);
    return text;
  }

  // What is left of a picture that is not there: its description, and the place that links lead to.
  void stand_in(const HtmlReader& image) {
    const auto id = value_of(image, "id");
    if (id) out().append("<span id=\"").append(escape(decode_references(*id))).append("\">");
    write(decode_references(value_of(image, "alt").value_or("")));
    if (id) out() += "</span>";
  }

  void learn_prefixes(const HtmlReader& tag) {
    for (const auto& [name, raw] : tag.attributes())
      if (name.starts_with("xmlns:") && is_in(raw, {xhtml_namespace, svg_namespace, math_namespace}))
        prefixes_.insert(name.substr(6));
    const std::size_t colon = tag.name().find(':');  // a document type may have declared it
    if (colon != std::string_view::npos && is_in(tag.name().substr(colon + 1), {"math", "svg"}))
      prefixes_.insert(tag.name().substr(0, colon));
  }

  // Without a prefix that stands for one of the languages of a page.
  std::string_view plain_name(const HtmlReader& tag) const {
    const std::size_t colon = tag.name().find(':');
    const bool is_known = colon != std::string_view::npos && prefixes_.contains(tag.name().substr(0, colon));
    return is_known ? tag.name().substr(colon + 1) : tag.name();
  }

  std::optional<std::size_t> find_open(Names names, Names inside) const {
    // `names` is tested before `inside`, so "</table>" finds its table although a table also bars
    // the way. The result is the depth to give to close_to(), which closes that element and all
    // within it.
    for (std::size_t at = open_.size(); at-- > 0;) {
      if (is_in(open_[at].name, names)) return at;
      if (is_in(open_[at].name, inside)) return {};
    }
    return {};
  }

  void close_to(std::size_t depth) {
    while (open_.size() > depth) {
      if (in_head_ && open_.back().name == "title")
        close_title();
      else
        out().append("</").append(open_.back().written).append(">");
      // This runs after the end tag is written but before the element is popped, so the sizes
      // match and `picture_end_` lies behind "</svg>".
      if (open_.size() == drawing_) {
        drawing_ = 0;
        if (open_.back().name == "svg" && picture_end_ == 0) picture_end_ = body_.size();
      }
      open_.pop_back();
    }
  }

  void close_title() {
    // A blank title is cut out of the head, start tag included, and page() then writes the one
    // from the rules. This is for a title outside other elements only, as start() notes the place
    // of no other.
    if (open_.size() == 1 && core::trim(std::string_view(head_).substr(head_.find('>', title_begin_) + 1)).empty())
      return head_.resize(title_begin_);  // it says nothing
    head_ += "</title>";
    has_title_ = true;
  }

  void leave_head() {
    // The elements are closed before the switch, or their end tags would land in the body.
    if (in_head_) close_to(0);
    in_head_ = false;
  }

  std::string& out() { return in_head_ ? head_ : body_; }

  const PageRules& rules_;
  const core::Stop& stop_;
  std::unordered_set<std::string_view> prefixes_ = {"svg"};
  std::string head_, body_, html_attributes_, body_attributes_;
  std::vector<Element> open_;
  std::size_t too_deep_ = 0;  // open elements that were left out
  std::size_t drawing_ = 0;   // depth of the svg or math element that is open
  std::size_t picture_begin_ = 0, picture_end_ = 0, title_begin_ = 0;
  bool in_head_ = true, has_title_ = false;
};

}  // namespace

std::string clean_html(std::string_view html, const PageRules& rules, const core::Stop& stop) {
  Cleaner cleaner(rules, stop);
  cleaner.read(html);
  return cleaner.page();
}

// The drawing is read like a page, so the same rules apply to it. What stands around it is
// dropped, and without an svg element the result is empty.
std::string clean_svg(std::string_view svg, const PageRules& rules, const core::Stop& stop) {
  Cleaner cleaner(rules, stop);
  cleaner.read(svg);
  return cleaner.picture();
}

// Tags of blocks leave a space, so "<p>a</p><p>b</p>" gives " a  b " before collapse(), and not
// "ab". Text directly behind the start tag of a title, script or style is left out; `before` holds
// that tag's name.
std::string plain_text(std::string_view html) {
  std::string text, before;
  HtmlReader reader(html);
  while (reader.next() != HtmlReader::Token::finished) {
    const bool is_tag = reader.token() == HtmlReader::Token::start || reader.token() == HtmlReader::Token::end;
    const std::string name = is_tag ? core::lower_ascii(reader.name()) : "";
    if (reader.token() == HtmlReader::Token::text && before != "title")
      text += decode_references(reader.text());
    else if (reader.token() == HtmlReader::Token::raw && before != "script" && before != "style")
      text += reader.text();
    else if (name == "br" || is_in(name, blocks))
      text += ' ';
    before = reader.token() == HtmlReader::Token::start && !reader.is_empty() ? name : "";
  }
  return core::collapse(text);
}

}  // namespace convert
