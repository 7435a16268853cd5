/*
 * Condenses an XMP packet, metadata written as RDF in XML, into a summary of a book.
 * `PacketReader` goes through the XML once and lists every non-empty value with its namespace,
 * name and language; `Properties` searches that list, and `read_xmp` chooses which values fill
 * which field. The names and languages are views into the decoded text and the reader's own store,
 * so both must outlive the list, as the locals of `read_xmp` do.
 */
#include "core/formats/pdf/xmp.h"

#include <deque>
#include <set>
#include <tuple>
#include <unordered_map>

#include "core/base/text.h"
#include "core/formats/error.h"
#include "core/formats/identifier.h"
#include "core/formats/text.h"
#include "core/formats/xml.h"

namespace formats::pdf {
namespace {

constexpr Limit xml_nesting{"XML nesting depth", 257};

constexpr std::string_view rdf = "http://www.w3.org/1999/02/22-rdf-syntax-ns#";
constexpr std::string_view dublin_core = "http://purl.org/dc/elements/1.1/";
constexpr std::string_view prism = "http://prismstandard.org/namespaces/basic/";  // a version follows
constexpr std::string_view adobe_pdf = "http://ns.adobe.com/pdf/1.3/";
constexpr std::string_view xmp_basic = "http://ns.adobe.com/xap/1.0/";

struct QualifiedName {
  std::string_view space, name;
};

// Names point into the packet or into the declared values, which thousands of properties may share.
struct Property {
  QualifiedName name;
  std::optional<std::string_view> language;
  std::string value;
};

class PacketReader {
 public:
  explicit PacketReader(std::string_view packet) : reader_(packet, "XMP") {}

  // Can be used once, as it moves the properties out. Text is cleared at every tag, so an element
  // is credited only with what follows its last child; for a mere container that is usually white
  // space, which `add` drops.
  std::vector<Property> read() {
    std::string text;
    while (true) {
      switch (reader_.next()) {
        case xml::Token::start:
          xml_nesting.check(reader_.depth());
          open_.push_back(element());
          text.clear();
          break;
        case xml::Token::empty:
          // An empty element does not raise the reader's depth, so 1 is added to hold it to the
          // same limit as a start tag.
          xml_nesting.check(reader_.depth() + 1);
          // Called for its effects alone: the tag may declare namespaces or hold properties as
          // attributes. Nothing is pushed, since no end tag follows.
          element();
          text.clear();
          break;
        case xml::Token::end:
          if (open_.back().property) add(*open_.back().property, open_.back().language, text);
          open_.pop_back();
          text.clear();
          break;
        case xml::Token::finished: return std::move(properties_);
        default: reader_.append_text(text);
      }
    }
  }

 private:
  struct Element {
    std::optional<QualifiedName> property;  // that its text belongs to: itself or, for lists of RDF, what holds them
    std::optional<std::string_view> language;
  };

  Element element() {
    // Starts as a copy of the parent, which is how a list item finds its property: in a title that
    // holds an Alt with an li, both RDF elements keep the title, and the text of the li is added
    // under it.
    Element element = open_.empty() ? Element{} : open_.back();
    const auto attributes = reader_.tag().attributes();
    // Declarations are gathered before any name is resolved, because a tag may use a prefix ahead
    // of the attribute that declares it.
    for (const auto& [name, raw] : attributes) {
      const bool declares = name == "xmlns" || name.starts_with("xmlns:");
      if (!declares && name != "xml:lang") continue;
      const std::string_view value = values_.emplace_back(xml::attribute_value(raw).value_or(""));
      if (declares) {
        // Cuts off "xmlns:", so "xmlns:dc" is filed under "dc". Plain "xmlns" has only 5
        // characters and gives the empty prefix, the default namespace.
        spaces_[name.substr(std::min<std::size_t>(name.size(), 6))] = value;
      } else {
        element.language = value;
      }
    }
    const QualifiedName name = resolve(reader_.name());
    if (name.space != rdf) element.property = name;
    // RDF lets simple properties stand as attributes of a Description instead of as child
    // elements. Only there are they read as such.
    if (name.space != rdf || name.name != "Description") return element;
    for (const auto& [attribute, raw] : attributes) {
      if (attribute.starts_with("xmlns") || attribute.find(':') == attribute.npos) continue;
      const QualifiedName property = resolve(attribute);
      if (property.space != rdf) add(property, {}, xml::attribute_value(raw).value_or(""));
    }
    return element;
  }

  // A name without a prefix gets the default namespace. An undeclared prefix gives an empty
  // namespace, which matches none that `read_xmp` asks for.
  QualifiedName resolve(std::string_view name) const {
    const std::size_t colon = name.find(':');
    const auto space = spaces_.find(colon == name.npos ? "" : name.substr(0, colon));
    return {space == spaces_.end() ? "" : space->second, xml::local_name(name)};
  }

  void add(QualifiedName name, std::optional<std::string_view> language, std::string_view text) {
    if (auto value = clean_text(text)) properties_.push_back({name, language, std::move(*value)});
  }

  xml::Reader reader_;
  // A deque, because its strings stay in place as it grows. In a vector they would move, and the
  // views in `spaces_` and in the properties would dangle.
  std::deque<std::string> values_;
  std::unordered_map<std::string_view, std::string_view> spaces_;  // by prefix, in force until declared anew
  // One entry for each element still open, pushed at its start tag and popped at its end tag.
  std::vector<Element> open_;
  std::vector<Property> properties_;
};

struct Properties {
  std::vector<Property> all;

  template <class F>
  void each(std::string_view space, std::string_view name, F use) const {
    for (const auto& property : all) {
      const auto& found = property.name;
      // Namespaces must be equal, except that PRISM's is compared by its beginning, so that one
      // ending in "basic/2.0/" matches too.
      if (found.name == name && (found.space == space || (space == prism && found.space.starts_with(prism))))
        use(property);
    }
  }

  std::vector<std::string> list(std::string_view space, std::string_view name) const {
    UniqueStrings texts;
    each(space, name, [&](const Property& property) { texts.push(property.value); });
    return texts.take();
  }

  std::optional<std::string> first(std::string_view space, std::string_view name) const {
    auto texts = list(space, name);
    if (texts.empty()) return {};
    return std::move(texts[0]);
  }

  // Of several languages the default one.
  std::optional<std::string> text(std::string_view space, std::string_view name) const {
    const Property* best = nullptr;
    each(space, name, [&](const Property& property) {
      // The first value stands until one marked "x-default" comes, and that one is not replaced:
      // of "de", "x-default", "x-default" the second is taken.
      if (!best || (property.language == "x-default" && best->language != "x-default")) best = &property;
    });
    if (!best) return {};
    return best->value;
  }

  std::vector<model::Identifier> identifiers() const {
    std::vector<model::Identifier> identifiers;
    std::set<std::tuple<int, std::string, std::string>> seen;
    // Dublin Core identifiers are all kept, repeats included. Those of PRISM are added only if
    // scheme and value are new, so an ISBN that both name alike is not listed again.
    const auto add = [&](model::Identifier identifier, bool also_again) {
      // Must come before the move below, which empties the strings. It also records the repeats
      // that are kept, so that later ones are compared with them.
      const bool is_new = seen.emplace(identifier.scheme.kind, identifier.scheme.name, identifier.value).second;
      if (is_new || also_again) identifiers.push_back(std::move(identifier));
    };
    for (const auto& text : list(dublin_core, "identifier")) add(parse_identifier({}, text), true);
    for (const auto& [scheme, name] : {std::pair{"isbn", "isbn"}, {"doi", "doi"}, {"isbn", "eIsbn"}})
      for (const auto& text : list(prism, name)) add(parse_identifier(scheme, text), false);
    return identifiers;
  }
};

}  // namespace

XmpSummary read_xmp(ByteView packet) {
  const std::string text = xml::decode(packet, "XMP");
  PacketReader reader(text);
  const Properties found{reader.read()};
  XmpSummary summary;
  summary.title = found.text(dublin_core, "title");
  summary.creators = found.list(dublin_core, "creator");
  summary.description = found.text(dublin_core, "description");
  summary.subjects = found.list(dublin_core, "subject");
  summary.identifiers = found.identifiers();
  summary.language = found.first(dublin_core, "language");
  summary.publisher = found.first(dublin_core, "publisher");
  summary.date = found.first(dublin_core, "date");
  // The PRISM date is only a fallback for a packet without a Dublin Core date.
  if (!summary.date) summary.date = found.first(prism, "publicationDate");
  summary.keywords = found.text(adobe_pdf, "Keywords");
  summary.creator_tool = found.text(xmp_basic, "CreatorTool");
  summary.producer = found.text(adobe_pdf, "Producer");
  return summary;
}

}  // namespace formats::pdf
