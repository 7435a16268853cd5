// All authors, series, genres or tags of the library.
#include "app/ui/phone/library.h"
#include "app/ui/phone/rows.h"
#include "core/base/folded.h"
#include "core/base/text.h"

namespace app {
namespace {

// A filterable list of one kind of facet. The body works out which positions match the filter, and
// the lazy rows look the facets up by those positions when they are needed.
struct FacetList {
  LibraryModel& library;
  PhoneFacetKind kind;
  State<std::string> filter{};

  View row(const model::Facet& facet) const {
    // The name is copied because the facet passed in may be a temporary, as it is when body()
    // makes the row. Authors have a screen of their own; the other kinds open a list of books
    // narrowed to the facet.
    const Action open = [&navigation = library.navigation, kind = kind, name = facet.name] {
      if (kind == PhoneFacetKind::authors) return navigation.openAuthor(name, {});
      navigation.phone->push(route::Books{phoneFacet(kind).item(name)});
    };
    return PhoneRow{.title = facet.name, .detail = std::to_string(facet.count), .open = open};
  }

  View body() const {
    const Prop<Browse::Facets>& all = facetsOf(library.browse, kind);
    // Both sides are folded before they are compared, and a filter of blanks alone counts as none.
    const std::string wanted = core::folded(core::trim(*filter));
    const auto found = std::make_shared<std::vector<std::size_t>>();
    // The index advances for facets that don't match as well, since it must be a position in the
    // full list: if the first and third of three match, found is {0, 2}.
    for (std::size_t i = 0; const model::Facet& facet : *all) {
      if (wanted.empty() || core::folded(facet.name).contains(wanted)) found->push_back(i);
      ++i;
    }
    // The list can change between body() and the moment a row is made. With found {0, 2} and only
    // two facets left, the second row gets an empty facet instead of reading past the end.
    const auto facet = [&all, found](std::size_t i) {
      return (*found)[i] < all.peek().size() ? all.peek()[(*found)[i]] : model::Facet();
    };
    const View rows = LazyList(0, {found->size(), [facet](std::size_t i) { return facet(i).name; },
                                   [this, facet](std::size_t i) { return row(facet(i)); }});
    return VStack({.gap = 0}, {PhoneSearchField(filter.bind(), "Filter " + core::lower(phoneFacet(kind).title)),
                               Scroll(rows.padding(Horizontal, QvlSpace::pageCompact)).fill()});
  }
};

}  // namespace

const Prop<Browse::Facets>& facetsOf(const Browse& browse, PhoneFacetKind kind) {
  switch (kind) {
    case PhoneFacetKind::authors: return browse.authors;
    case PhoneFacetKind::series: return browse.series;
    case PhoneFacetKind::collections: return browse.collections;
    case PhoneFacetKind::genres: return browse.genres;
    // Tags leave the switch for the return below it, which also gives a value outside the enum a
    // valid list.
    case PhoneFacetKind::tags: break;
  }
  return browse.tags;
}

View PhoneFacetList(LibraryModel& library, PhoneFacetKind kind) {
  return View(FacetList{library, kind}).title(phoneFacet(kind).title);
}

}  // namespace app
