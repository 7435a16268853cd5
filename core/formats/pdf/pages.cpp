/*
 * Flattens a PDF's page tree into a list of pages and places each page's links in the coordinates
 * of the page as shown. One `Reader` serves one file. Its `read` collects the pages first, then
 * the named destinations, and resolves links last, because a link may lead to a later page or to a
 * name. The two walks fill `pages_`, `numbers_` and `names_`, which the link methods then look up.
 * Nodes, rectangles and targets of the wrong type are passed over, so the rest of the file still
 * yields its links.
 */
#include "core/formats/pdf/pages.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <map>
#include <set>

#include "core/base/ascii.h"
#include "core/formats/pdf/document.h"
#include "core/formats/pdf/metadata.h"

namespace formats::pdf {
namespace {

// Bounds the recursion of both tree walks. `seen_` stops circles, but not a long chain of distinct
// nodes.
constexpr int most_levels = 64;
constexpr std::size_t most_pages = 200'000, most_links = 1'000'000;

struct Box {
  double left = 0, bottom = 0, right = 0, top = 0;
  double width() const { return right - left; }
  double height() const { return top - bottom; }
};

// From the points of a page's own coordinates to those of the page as it is shown, cropped and turned:
// a x + c y + e, b x + d y + f.
struct Matrix {
  double a, b, c, d, e, f;
};

class Reader {
 public:
  explicit Reader(ByteView file) : document_(file) {}

  std::vector<model::PdfPage> read() {
    const Object catalog = document_.catalog();
    find_pages(entry(catalog, "Pages"), {}, 0);
    // Each walk needs its own record of visited objects, or a number met among the pages would be
    // skipped among the names.
    seen_.clear();
    find_names(entry(document_.get_resolved(catalog, "Names"), "Dests"), 0);
    const Object old_names = document_.get_resolved(catalog, "Dests");
    // `emplace` keeps what is there, so an entry of the name tree wins over one of the same name
    // in this dictionary.
    if (old_names.dict())
      for (const auto& [name, target] : *old_names.dict()) names_.emplace(name, target);

    std::vector<model::PdfPage> pages;
    for (const Page& page : pages_) pages.push_back({links_of(page, matrix_of(page.frame))});
    return pages;
  }

 private:
  struct Frame {  // what a page inherits from the nodes above
    std::optional<Box> media, crop;
    int quarter_turns = 0;
  };
  struct Page {
    Object annotations;
    Frame frame;
  };

  // Gives the value unresolved. A reference must keep its object number here, since `is_new` and
  // `numbers_` work by it. A missing key or a value that is no dictionary gives a null object.
  static Object entry(const Object& dict, std::string_view key) {
    const Object* value = dict.dict() ? get(*dict.dict(), key) : nullptr;
    return value ? *value : Object{};
  }

  // False for a node that was there before: a damaged tree may run in circles.
  bool is_new(const Object& node) {
    // A node written in place has no number to remember and counts as new, so only the level limit
    // applies to it.
    const auto* reference = node.as<Reference>();
    return !reference || seen_.insert(reference->number).second;
  }

  std::optional<Box> box(const Object& value) {
    const Object resolved = document_.resolve(value);
    if (!resolved.array() || resolved.array()->size() != 4) return {};
    std::array<double, 4> sides{};
    for (std::size_t i = 0; i < 4; ++i) {
      const Object side = document_.resolve((*resolved.array())[i]);
      if (const auto* real = side.as<double>())
        sides[i] = *real;
      else if (const auto* integer = side.as<std::int64_t>())
        sides[i] = double(*integer);
      else
        return {};
    }
    // The corners may come in any order: [612 792 0 0] becomes left 0, bottom 0, right 612, top
    // 792. The width and height are thus not negative.
    return Box{std::min(sides[0], sides[2]), std::min(sides[1], sides[3]), std::max(sides[0], sides[2]),
               std::max(sides[1], sides[3])};
  }

  // The frame is passed by value, so what a node sets reaches its own descendants but not its
  // siblings.
  void find_pages(const Object& at, Frame frame, int level) {
    if (level > most_levels || pages_.size() >= most_pages || !is_new(at)) return;
    const Object node = document_.resolve(at);
    if (!node.dict()) return;
    if (const auto media = box(entry(node, "MediaBox"))) frame.media = media;
    if (const auto crop = box(entry(node, "CropBox"))) frame.crop = crop;
    // Brings any multiple of 90 into 0 to 3, negative ones too: -90 gives -1, then 3, and 450
    // gives 5, then 1.
    if (const auto turned = document_.get_resolved(node, "Rotate").number())
      frame.quarter_turns = int((*turned / 90 % 4 + 4) % 4);
    const Object kids = document_.get_resolved(node, "Kids");
    // A node with a list of kids is an inner one, whatever type it states, and adds no page
    // itself. A dictionary without such a list is taken as a page.
    if (kids.array()) {
      for (const Object& kid : *kids.array()) find_pages(kid, frame, level + 1);
      return;
    }
    // Must run before the `push_back`: the present size is the index that the page is about to
    // get.
    if (const auto* reference = at.as<Reference>()) numbers_.emplace(reference->number, std::uint32_t(pages_.size()));
    pages_.push_back({entry(node, "Annots"), frame});
  }

  void find_names(const Object& at, int level) {
    if (level > most_levels || !is_new(at)) return;
    const Object node = document_.resolve(at), kids = document_.get_resolved(node, "Kids"),
                 names = document_.get_resolved(node, "Names");
    if (kids.array())
      for (const Object& kid : *kids.array()) find_names(kid, level + 1);
    if (!names.array()) return;
    // The array alternates name and target. The bound `i + 1` leaves out a last name that has no
    // target.
    for (std::size_t i = 0; i + 1 < names.array()->size(); i += 2) {
      const Object name = document_.resolve((*names.array())[i]);
      if (name.string()) names_.emplace(*name.string(), (*names.array())[i + 1]);
    }
  }

  // Follows a target down to its page: a name or string is looked up in `names_`, a dictionary is
  // replaced by its "D", and the first item of the resulting array tells the page. A step that
  // fails ends in no page.
  std::optional<std::uint32_t> page_of(Object target) {
    target = document_.resolve(target);
    const auto* name = target.as<Name>();
    if (const std::string* key = name ? name->bytes.get() : target.string()) {
      const auto found = names_.find(*key);
      if (found == names_.end()) return {};
      target = document_.resolve(found->second);
    }
    if (target.dict()) target = document_.get_resolved(target, "D");
    if (!target.array() || target.array()->empty()) return {};
    const Object& first = target.array()->front();
    // A number here is a page index from 0. One out of range falls through to the lookup by
    // reference, finds nothing and gives no page.
    if (const auto* index = first.as<std::int64_t>(); index && *index >= 0 && std::uint64_t(*index) < pages_.size())
      return std::uint32_t(*index);
    const auto* page = first.as<Reference>();
    const auto found = page ? numbers_.find(page->number) : numbers_.end();
    return found == numbers_.end() ? std::nullopt : std::optional(found->second);
  }

  std::optional<std::uint32_t> page_beside(const Page& page, const Object& way) const {
    // The index comes from the address, so `page` must be an element of `pages_` itself and not a
    // copy.
    const auto here = std::uint32_t(&page - pages_.data()), last = std::uint32_t(pages_.size() - 1);
    if (way.is_name("FirstPage")) return 0;
    if (way.is_name("LastPage")) return last;
    if (way.is_name("NextPage") && here < last) return here + 1;
    if (way.is_name("PrevPage") && here > 0) return here - 1;
    return {};
  }

  // Many are typed by hand, in any encoding.
  static std::string address_of(const std::string& bytes) {
    std::string address = decode_text(bytes);
    // Only the test ignores case; the address keeps its own spelling.
    return core::lower_ascii(address).starts_with("www.") ? "http://" + address : address;
  }

  std::vector<model::PageLink> links_of(const Page& page, const Matrix& matrix) {
    std::vector<model::PageLink> links;
    const Object annotations = document_.resolve(page.annotations);
    if (!annotations.array()) return links;
    for (const Object& annotation : *annotations.array()) {
      const Object link = document_.resolve(annotation);
      if (!document_.get_resolved(link, "Subtype").is_name("Link")) continue;
      const auto area = box(entry(link, "Rect"));
      // The count runs over the whole file, not a single page, and includes links whose target is
      // later not found. Past the limit, links are left out without an error.
      if (!area || ++count_ > most_links) continue;

      model::PageLink found = place(*area, matrix);
      const Object action = document_.get_resolved(link, "A"), kind = document_.get_resolved(action, "S");
      const Object address = document_.get_resolved(action, "URI");
      if (kind.is_name("URI") && address.string())
        found.address = address_of(*address.string());
      else if (kind.is_name("Named"))
        found.page = page_beside(page, document_.get_resolved(action, "N"));
      else
        found.page = page_of(kind.is_name("GoTo") ? entry(action, "D") : entry(link, "Dest"));
      if (found.page || !found.address.empty()) links.push_back(std::move(found));
    }
    return links;
  }

  static Matrix matrix_of(const Frame& frame) {
    const Box letter{0, 0, 612, 792}, media = frame.media.value_or(letter);
    Box page = frame.crop.value_or(media);
    // Only the part of the crop box inside the media box is shown. If the two do not overlap, the
    // whole media box is used.
    page = {std::max(page.left, media.left), std::max(page.bottom, media.bottom), std::min(page.right, media.right),
            std::min(page.top, media.top)};
    if (page.width() <= 0 || page.height() <= 0) page = media;
    // The result has its origin at the top left with y running down. On an unturned page of 612 by
    // 792 the point (100, 700) goes to (100, 92); with one quarter turn it goes to (700, 100), on
    // a page now 792 wide.
    switch (frame.quarter_turns) {
      case 1: return {0, 1, 1, 0, -page.bottom, -page.left};
      case 2: return {-1, 0, 0, 1, page.right, -page.bottom};
      case 3: return {0, -1, -1, 0, page.top, page.right};
      default: return {1, 0, 0, -1, -page.left, page.top};
    }
  }

  // Two opposite corners are enough, since quarter turns keep sides parallel to the axes. They may
  // swap places, hence the minimum and the absolute size: bottom 700 and top 720 on an unturned
  // page 792 high give 92 and 72, so y is 72 and the height 20.
  static model::PageLink place(const Box& area, const Matrix& m) {
    const double x1 = m.a * area.left + m.c * area.bottom + m.e, x2 = m.a * area.right + m.c * area.top + m.e;
    const double y1 = m.b * area.left + m.d * area.bottom + m.f, y2 = m.b * area.right + m.d * area.top + m.f;
    return {std::min(x1, x2), std::min(y1, y2), std::abs(x2 - x1), std::abs(y2 - y1)};
  }

  Document document_;
  std::vector<Page> pages_;
  std::map<std::uint32_t, std::uint32_t> numbers_;  // pages by their object's number
  std::map<std::string, Object> names_;             // places that links name
  std::set<std::uint32_t> seen_;
  std::size_t count_ = 0;
};

}  // namespace

std::vector<model::PdfPage> read_pages(ByteView file) { return Reader(file).read(); }

}  // namespace formats::pdf
