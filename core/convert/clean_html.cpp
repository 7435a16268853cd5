#include "core/convert/clean_html.h"

#include <algorithm>
#include <charconv>
#include <unordered_set>
#include <vector>

#include "core/base/ascii.h"
#include "core/base/text.h"
#include "core/convert/html_reader.h"
#include "core/convert/markup.h"
#include "core/formats/text.h"

namespace convert {
namespace {

using Names = std::initializer_list<std::string_view>;

constexpr std::size_t deepest = 252;  // inside the body: XML readers give up below 256

const Names empty_elements = {"area",  "base", "br",   "col",   "embed",  "hr",    "img",
                              "input", "link", "meta", "param", "source", "track", "wbr"};
// They end an open paragraph.
const Names blocks = {"address", "article",  "aside",      "blockquote", "center",  "details", "dir",   "div",
                      "dl",      "fieldset", "figcaption", "figure",     "footer",  "form",    "h1",    "h2",
                      "h3",      "h4",       "h5",         "h6",         "header",  "hr",      "main",  "menu",
                      "nav",     "ol",       "p",          "pre",        "section", "summary", "table", "ul"};
const Names cells = {"td", "th", "caption", "table"};
const Names link_attributes = {"href", "src", "xlink:href", "poster", "data", "background", "action", "formaction"};

// Elements that end others of their kind, unless one of `inside` stands between them.
struct Ending {
  Names by, ended, inside;
};
const Ending endings[] = {
    {blocks, {"p"}, cells},
    {{"li"}, {"li"}, {"ul", "ol", "menu", "dir", "td", "th", "table"}},
    {{"dt", "dd"}, {"dt", "dd"}, {"dl", "td", "th", "table"}},
    {{"td", "th"}, {"td", "th"}, {"tr", "table"}},
    {{"tr"}, {"tr"}, {"table"}},
    {{"thead", "tbody", "tfoot"}, {"thead", "tbody", "tfoot"}, {"table"}},
};

bool is_in(std::string_view name, Names names) { return std::ranges::find(names, name) != names.end(); }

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
  if (name.empty() || end != name.data() + name.size()) return {};
  if (c >= 0x80 && c < 0xA0) {  // meant as Windows-1252
    std::size_t start = 0;
    return core::next_character(formats::decode_cp1252(std::string(1, static_cast<char>(c))), start);
  }
  return error == std::errc() && is_xml_character(c) ? c : 0xFFFD;
}

std::string decode_references(std::string_view text) {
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
    text.remove_prefix(character ? end + 1 : 1);
  }
}

bool runs_script(std::string_view link) {
  std::string start;
  for (const char c : link) {
    if (static_cast<unsigned char>(c) > ' ') start += c;
    if (start.size() == 11) break;
  }
  return core::is_same_ascii(start, "javascript:") || core::lower_ascii(start).starts_with("vbscript:");
}

// Unlike in attributes, quotes stay as they are: dialogue is full of them.
std::string escape_text(std::string_view text) {
  const auto needs_escape = [](char c) {
    return c == '&' || c == '<' || c == '>' || c == '\xEF' || (c >= 0 && c < ' ' && c != '\n');
  };
  std::string escaped;
  escaped.reserve(text.size());
  while (true) {
    const std::size_t end = std::ranges::find_if(text, needs_escape) - text.begin();
    escaped += text.substr(0, end);
    if (end == text.size()) return escaped;
    const std::size_t size = text[end] == '\xEF' ? 3 : 1;  // of the character
    escaped += escape(text.substr(end, size));
    text.remove_prefix(std::min(end + size, text.size()));
  }
}

std::string without(std::string_view text, std::string_view part) {
  std::string rest;
  for (std::size_t end = 0; (end = text.find(part)) != text.npos; text.remove_prefix(end + part.size()))
    rest += text.substr(0, end);
  return rest += text;
}

class Cleaner {
 public:
  explicit Cleaner(const PageLinks& links) : links_(links) {}

  void read(std::string_view html, const core::Stop& stop) {
    HtmlReader reader(html);
    std::string before;  // the element whose start tag came just before
    for (std::size_t tokens = 0; reader.next() != HtmlReader::Token::finished; ++tokens) {
      if (tokens % 1024 == 0) core::check(stop);
      if (reader.token() == HtmlReader::Token::start) {
        before = core::lower_ascii(reader.name());
        start(reader, before);
        continue;
      }
      if (reader.token() == HtmlReader::Token::end)
        end(core::lower_ascii(reader.name()));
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

  std::string page() const {
    std::string text = "<?xml version=\"1.0\" encoding=\"utf-8\"?>\n<!DOCTYPE html>\n<html ";
    text.append(R"(xmlns="http://www.w3.org/1999/xhtml" xmlns:epub="http://www.idpf.org/2007/ops")");
    text.append(html_attributes_).append("><head>").append(head_);
    if (!has_title_) text += "<title></title>";
    return text.append("</head><body").append(body_attributes_).append(">").append(body_).append("</body></html>");
  }

  std::string picture() const {
    if (picture_end_ == 0) return {};
    return "<?xml version=\"1.0\" encoding=\"utf-8\"?>\n" + body_.substr(picture_begin_, picture_end_ - picture_begin_);
  }

 private:
  struct Element {
    std::string name, written;
  };

  void start(const HtmlReader& tag, std::string name) {
    const bool is_plain = name.find(':') == name.npos;
    if (name.starts_with("svg:")) name.erase(0, 4);
    if (!is_sound_name(name) || is_in(name, {"head", "script", "base", "guide", "reference"})) return;
    if (name == "html" || name == "body") {
      if (name == "body") leave_head();
      auto& own = name == "html" ? html_attributes_ : body_attributes_;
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
    if (!is_empty && open_.size() >= deepest) {
      if (!tag.is_empty()) ++too_deep_;
      return;
    }
    if (drawing_ == 0 && (name == "svg" || name == "math")) {
      drawing_ = open_.size() + 1;
      if (name == "svg" && picture_end_ == 0) picture_begin_ = body_.size();
    }
    if (in_head_ && name == "title") has_title_ = true;
    Element element{name, drawing_ != 0 && is_plain ? std::string(tag.name()) : name};
    std::string text = "<" + element.written + attributes(tag, name);
    if (name == "meta" && (text.contains(" charset=") || text.contains(" http-equiv="))) return;
    out().append(text).append(is_empty ? "/>" : ">");
    if (is_empty) return;
    open_.push_back(std::move(element));
    if (tag.is_empty()) close_to(open_.size() - 1);
  }

  void end(std::string name) {
    if (name.starts_with("svg:")) name.erase(0, 4);
    if (name == "head") leave_head();
    if (!is_sound_name(name) || is_in(name, {"html", "head", "body", "script"}) || is_in(name, empty_elements)) return;
    if (too_deep_ > 0) {
      --too_deep_;
      return;
    }
    const bool is_of_table = is_in(name, {"table", "thead", "tbody", "tfoot", "tr", "td", "th", "caption"});
    if (const auto opened = find_open({name}, is_of_table ? Names{"table"} : cells)) close_to(*opened);
  }

  void write(std::string_view text) {
    if (open_.empty() && (in_head_ || body_.empty())) {
      if (core::trim(text).empty()) return;
      leave_head();
    }
    out() += escape_text(text);
  }

  void write_style(std::string_view text) {
    const std::string css = decode_references(without(without(text, "<![CDATA["), "]]>"));
    out() += escape_text(links_.css ? links_.css(css) : css);
  }

  std::string attributes(const HtmlReader& tag, std::string_view element) const {
    const Names namespaces = {"http://www.w3.org/1999/xhtml", "http://www.w3.org/2000/svg",
                              "http://www.w3.org/1998/Math/MathML"};
    std::string text;
    std::unordered_set<std::string> seen = {"aid"};  // Kindle books number their elements with it
    if (element == "html") seen.insert("xmlns");
    const auto add = [&](std::string_view name, std::string_view value) {
      text.append(" ").append(name).append("=\"").append(escape(value)).append("\"");
    };
    if (element == "svg") add("xmlns:xlink", "http://www.w3.org/1999/xlink");
    for (const auto& attribute : tag.attributes()) {
      std::string name = core::lower_ascii(attribute.name), value;
      if (name == "filepos" || name == "recindex") {
        value = name + ":";
        name = name == "filepos" ? "href" : "src";
      }
      const bool is_known = is_in(name, {"xml:lang", "xml:space", "epub:type"}) ||
                            (name == "xlink:href" && (drawing_ != 0 || element == "svg"));
      if ((!is_known && !is_sound_name(name)) || name.starts_with("on") || !seen.insert(name).second) continue;
      value += decode_references(attribute.raw);
      if (name == "xmlns" && !is_in(value, namespaces)) {
        seen.erase(name);
        continue;
      }
      if (is_in(name, link_attributes)) {
        if (runs_script(value)) continue;
        if (links_.link) {
          auto link = links_.link(element, value);
          if (!link) continue;
          value = std::move(*link);
        }
      } else if (name == "style" && links_.css) {
        value = links_.css(value);
      }
      add(drawing_ != 0 ? attribute.name : std::string_view(name), value);
    }
    if (element == "svg" && !seen.contains("xmlns")) add("xmlns", namespaces.begin()[1]);
    if (element == "math" && !seen.contains("xmlns")) add("xmlns", namespaces.begin()[2]);
    return text;
  }

  std::optional<std::size_t> find_open(Names names, Names inside) const {
    for (std::size_t at = open_.size(); at-- > 0;) {
      if (is_in(open_[at].name, names)) return at;
      if (is_in(open_[at].name, inside)) return {};
    }
    return {};
  }

  void close_to(std::size_t depth) {
    while (open_.size() > depth) {
      out().append("</").append(open_.back().written).append(">");
      if (open_.size() == drawing_) {
        drawing_ = 0;
        if (open_.back().name == "svg" && picture_end_ == 0) picture_end_ = body_.size();
      }
      open_.pop_back();
    }
  }

  void leave_head() {
    if (in_head_) close_to(0);
    in_head_ = false;
  }

  std::string& out() { return in_head_ ? head_ : body_; }

  const PageLinks& links_;
  std::string head_, body_, html_attributes_, body_attributes_;
  std::vector<Element> open_;
  std::size_t too_deep_ = 0;  // open elements that were left out
  std::size_t drawing_ = 0;   // depth of the svg or math element that is open
  std::size_t picture_begin_ = 0, picture_end_ = 0;
  bool in_head_ = true, has_title_ = false;
};

}  // namespace

std::string clean_html(std::string_view html, const PageLinks& links, const core::Stop& stop) {
  Cleaner cleaner(links);
  cleaner.read(html, stop);
  return cleaner.page();
}

std::string clean_svg(std::string_view svg, const PageLinks& links, const core::Stop& stop) {
  Cleaner cleaner(links);
  cleaner.read(svg, stop);
  return cleaner.picture();
}

std::string plain_text(std::string_view html) {
  std::string text, before;
  HtmlReader reader(html);
  while (reader.next() != HtmlReader::Token::finished) {
    const bool is_tag = reader.token() == HtmlReader::Token::start || reader.token() == HtmlReader::Token::end;
    const std::string name = is_tag ? core::lower_ascii(reader.name()) : "";
    if (reader.token() == HtmlReader::Token::text)
      text += decode_references(reader.text());
    else if (reader.token() == HtmlReader::Token::raw && before != "script" && before != "style")
      text += reader.text();
    else if (name == "br" || is_in(name, blocks))
      text += ' ';
    before = name;
  }
  return core::collapse(text);
}

}  // namespace convert
