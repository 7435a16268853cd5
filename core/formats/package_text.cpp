/*
 * Supplies the text of an EPUB package as XML, mended where it does not parse. The entry is read
 * strictly first and decoded more leniently if its XML is at fault; then the whole text is parsed
 * once as a test, and goes through Mender only if that fails. Mender walks the source from front
 * to back, adds the ends that package elements lack and turns stray marks into text. Its state is
 * not reset, so each object serves one call of mend().
 */
#include <algorithm>
#include <unordered_map>

#include "core/base/ascii.h"
#include "core/formats/epub.h"
#include "core/formats/text.h"
#include "core/formats/xml.h"

namespace formats::epub {
namespace {

// What a package consists of, from the outside to the inside. Each ends what is open of its own rank or a lower one, so
// that a forgotten end harms nothing behind it.
enum class Rank { package, section, group, entry, markup };
// The table is searched by local name, while the "dc:" test needs the name with its prefix.
// Whatever neither knows is markup.
Rank rank_of(std::string_view name) {
  using enum Rank;
  constexpr std::pair<std::string_view, Rank> ranks[] = {
      {"package", package}, {"metadata", section},  {"manifest", section}, {"spine", section},
      {"guide", section},   {"dc-metadata", group}, {"x-metadata", group}, {"item", entry},
      {"itemref", entry},   {"reference", entry},   {"meta", entry},       {"link", entry}};
  const auto* const known =
      std::ranges::find(ranks, xml::local_name(name), [](const auto& rank) { return rank.first; });
  return known != std::end(ranks) ? known->second : name.starts_with("dc:") ? entry : markup;
}

// Makes XML of a package with slips. What cannot be a tag is text, as is markup that never ends: in a title it was
// meant so, and descriptions are HTML.
class Mender {
 public:
  explicit Mender(std::string_view text) : text_(text) {}

  std::string mend() {
    while (at_ < text_.size()) {
      const std::size_t mark = std::min(text_.find('<', at_), text_.size());
      mended_ += text_.substr(at_, mark - at_);
      at_ = mark;
      if (at_ < text_.size() && !pass_over("<!--", "-->") && !pass_over("<![CDATA[", "]]>") && !pass_over("<?", "?>") &&
          !pass_over("<!DOCTYPE", ">") && !read_tag())
        mended_ += "&lt;", ++at_;
    }
    while (!open_.empty()) close_last();
    // Elements are put aside as they close, the inner before the outer, but the copy below only
    // moves forward and needs them by position.
    std::ranges::sort(unended_, {}, &Open::begin);
    std::string whole;
    std::size_t copied = 0;
    for (const Open& tag : unended_) {
      whole.append(mended_, copied, tag.begin - copied).append("&lt;").append(tag.source.substr(1));
      copied = tag.end;
    }
    return std::move(whole.append(mended_, copied));
  }

 private:
  struct Open {
    std::string_view source, name;
    std::size_t begin = 0, end = 0;  // in `mended_`
  };

  bool pass_over(std::string_view mark, std::string_view end_mark) {
    // An end mark that was not found once cannot turn up farther on. Remembering it saves a search
    // through the rest of the text for each further start.
    if (!text_.substr(at_).starts_with(mark) || std::ranges::count(missing_, end_mark)) return false;
    const std::size_t end = text_.find(end_mark, at_ + mark.size());
    if (end == text_.npos) return missing_.push_back(end_mark), false;
    mended_ += text_.substr(at_, end + end_mark.size() - at_);
    at_ = end + end_mark.size();
    return true;
  }

  // A ">" in quotes belongs to an attribute, unless a quote is missing.
  std::string_view tag_at(std::size_t at) const {
    const std::size_t next = std::min(text_.find('<', at + 1), text_.size());
    char quote = 0;
    for (std::size_t end = at + 1; end < next; ++end) {
      const char c = text_[end];
      if (c == '>' && !quote) return text_.substr(at, end + 1 - at);
      if (c == quote)
        quote = 0;
      else if (!quote && (c == '"' || c == '\''))
        quote = c;
    }
    // Reached when no ">" stands outside quotes, as when id="a> leaves a quote open: the first ">"
    // then ends the tag. If there is none at all, npos + 1 wraps to 0 and the view is empty.
    return text_.substr(at, text_.substr(at, next - at).find('>') + 1);  // nothing without one
  }

  bool read_tag() {
    const std::string_view source = tag_at(at_);
    if (source.size() < 3) return false;
    const bool is_end = source[1] == '/', is_empty = source[source.size() - 2] == '/';
    // Cuts off the brackets and the slash: an empty br tag has 5 characters, of which 2 are left
    // from position 1.
    const xml::Tag tag(source.substr(is_end ? 2 : 1, source.size() - (is_end || is_empty ? 3 : 2)));
    const std::string_view name = tag.name();
    if (name.empty() || !(core::is_letter(name[0]) || name[0] == '_') || name.contains('"')) return false;
    if (open_.size() + unended_.size() == most_open) return false;
    at_ += source.size();
    if (is_end) {
      // The count also ensures that the loop below meets the matching element before `open_` runs
      // out.
      if (opened_[xml::local_name(name)] == 0) return true;  // nobody misses it
      while (xml::local_name(open_.back().name) != xml::local_name(name)) close_last();
      write_end();
      return true;
    }
    const Rank rank = rank_of(name);
    // A dc:creator after a dc:title that never ended is of the same rank, so the title is ended
    // first, while the metadata around both stays open. Markup closes nothing and may nest.
    if (rank != Rank::markup)
      while (!open_.empty() && rank_of(open_.back().name) >= rank) close_last();
    Open now{source, name, mended_.size()};
    mended_.append("<").append(name);
    for (const xml::Attribute& attribute : tag.attributes()) {
      if (attribute.name.find_first_of("\"'/") != attribute.name.npos) continue;  // where a quote is missing
      mended_.append(" ").append(attribute.name).append("=\"");
      // A value that stood in single quotes may hold a double one, which would now end it too
      // early.
      for (const char c : attribute.raw) c == '"' ? mended_ += "&quot;" : mended_ += c;
      mended_ += '"';
    }
    mended_ += is_empty ? "/>" : ">";
    now.end = mended_.size();
    if (is_empty) return true;
    open_.push_back(now);
    ++opened_[xml::local_name(name)];
    return true;
  }

  // Writes the name as it was opened, not as the end tag had it, so that the two agree even where
  // their prefixes differ.
  void write_end() {
    mended_.append("</").append(open_.back().name).append(">");
    drop_last();
  }
  // Package elements get the end they lack. Markup is put aside instead, and mend() makes text of
  // its start tag.
  void close_last() {
    if (rank_of(open_.back().name) != Rank::markup) return write_end();
    unended_.push_back(open_.back());
    drop_last();
  }
  void drop_last() {
    --opened_[xml::local_name(open_.back().name)];
    open_.pop_back();
  }

  static constexpr std::size_t most_open = 100'000;
  std::string_view text_;
  std::vector<std::string_view> missing_;  // marks that the rest of the text has not
  std::size_t at_ = 0;
  std::string mended_;
  std::vector<Open> open_, unended_;
  std::unordered_map<std::string_view, std::size_t> opened_;  // how many, by local name
};

bool is_sound(std::string_view text) try {
  xml::Reader reader(text, {});
  while (reader.next() != xml::Token::finished) {}
  return true;
} catch (const FormatError&) { return false; }

}  // namespace

std::string package_text(const ZipArchive& archive, std::string_view path) {
  std::string text;
  try {
    text = read_xml_entry(archive, path, "OPF package document");
  } catch (const FormatError& error) {
    if (error.kind != FormatError::Kind::xml) throw;
    const std::string bytes = archive.read(*archive.find(path), input_file);  // a character is damaged
    const std::string front = core::lower_ascii(std::string_view(bytes).substr(0, 100));
    // Only these two names in the first 100 bytes choose Windows-1252; everything else is decoded
    // as UTF-8.
    const bool is_western = front.contains("iso-8859-1") || front.contains("windows-1252");
    text = xml::mend_references(is_western ? decode_cp1252(bytes) : decode_utf8(bytes));
  }
  return is_sound(text) ? text : Mender(text).mend();
}

}  // namespace formats::epub
