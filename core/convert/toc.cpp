/*
 * Reads a table of contents, from a navigation document or an NCX, into a flat list whose entries
 * carry their depth. `from_nav` and `from_ncx` each pass `Contents::read` a function that gets
 * every token, tracks what is open and fills entries by their index; it returns false to stop.
 * However the reading ends, `finish` then completes the labels and links and drops entries that
 * lead nowhere.
 */
#include "core/convert/toc.h"

#include <algorithm>
#include <optional>
#include <ranges>
#include <string>
#include <unordered_map>

#include "core/base/text.h"
#include "core/formats/epub.h"
#include "core/formats/xml.h"

namespace convert::toc {
namespace {

using formats::xml::Reader;
using formats::xml::Token;

constexpr std::size_t most_entries = 10'000, deepest = 256;

bool is_tag(const Reader& at) { return at.token() == Token::start || at.token() == Token::empty; }

class Contents {
 public:
  explicit Contents(std::string_view path) : links_(path) {}

  // Gives `take` the tokens one by one, until it has enough.
  template <class Take>
  std::vector<model::TocEntry> read(std::string_view text, Take take) {
    try {
      Reader reader(text, {});
      // Too deep a nesting ends the reading like a false from `take`: the entries gathered so far
      // are kept.
      while (reader.next() != Token::finished && reader.depth() <= deepest && take(reader)) {}
    } catch (const formats::FormatError&) { return finish(); }  // what came before it stays
    return finish();
  }

  // To be asked before `add`, which sets no bound itself.
  bool is_full() const { return entries_.size() == most_entries; }
  std::size_t add(std::size_t depth) {
    entries_.push_back({.depth = static_cast<std::uint32_t>(depth)});
    // An index, since a reference into the vector could dangle once it grows.
    return entries_.size() - 1;
  }
  void lead(std::size_t entry, std::string_view href) {
    // Once an entry has its target, later links don't change it.
    if (href.empty() || !entries_[entry].href.empty()) return;
    entries_[entry].href = links_.resolve(href);
    entries_[entry].fragment = formats::epub::fragment(href);
  }
  void add_label(std::size_t entry, const Reader& at) { at.append_text(entries_[entry].label); }
  void drop_label(std::size_t entry) { entries_[entry].label.clear(); }
  void end_line(std::size_t entry) { entries_[entry].label += ' '; }
  // What an entry is called that shows only pictures.
  void describe(std::size_t entry, const std::optional<std::string>& text) {
    if (text) (descriptions_[entry] += " ") += *text;
  }

 private:
  std::vector<model::TocEntry> finish() {
    // The descriptions are keyed by index, so this must come before entries are erased, which
    // shifts them.
    for (const auto& [entry, text] : descriptions_)
      if (core::trim(entries_[entry].label).empty()) entries_[entry].label = text;
    // Must precede the erasing, or headings without a link would be gone before they could get
    // one.
    lead_headings();
    std::erase_if(entries_, [](const auto& entry) { return entry.href.empty(); });
    for (auto& entry : entries_) {
      entry.label = core::collapse(entry.label);
      // An entry without any words gets its file's name: `text/one.xhtml` gives `one.xhtml`.
      if (entry.label.empty()) entry.label = entry.href.substr(entry.href.rfind('/') + 1);
    }
    return std::move(entries_);
  }

  // A part without a page of its own begins with its first chapter.
  void lead_headings() {
    // Bounds the bytes that all headings together copy, as many of them could repeat one long
    // path.
    std::uint64_t room = formats::epub::linked_paths.most;
    const model::TocEntry* next = nullptr;
    // Going backwards settles nested headings in one pass: with a part at depth 0, a section at 1
    // and a linked chapter at 2, the section takes the chapter's link and the part then takes the
    // section's.
    for (model::TocEntry& entry : entries_ | std::views::reverse) {
      // Only a deeper entry lies inside the heading. If the next link is at the same depth or
      // above, the heading stays empty and is erased later.
      if (entry.href.empty() && next && next->depth > entry.depth) {
        const std::uint64_t size = next->href.size() + next->fragment.value_or("").size();
        if (size > room) return;
        room -= size;
        entry.href = next->href, entry.fragment = next->fragment;
      }
      if (!entry.href.empty()) next = &entry;
    }
  }

  formats::epub::Links links_;
  std::vector<model::TocEntry> entries_;
  std::unordered_map<std::size_t, std::string> descriptions_;  // by entry
};

// From the list that is marked as contents, else from the first.
std::string_view contents_list(std::string_view text) {
  std::string_view first;
  try {
    Reader reader(text, {});
    while (reader.next() != Token::finished && reader.depth() <= deepest) {
      if (reader.token() != Token::start || reader.local_name() != "nav") continue;
      // Runs from the tag to the end of the document, not of the list; the reader in `from_nav`
      // has to stop by itself where the list closes.
      const std::string_view list = text.substr(reader.offset());
      // The spaces around it let `toc` match as a whole word, first or last too, but not within a
      // longer one.
      const std::string type = " " + reader.tag().attribute("type").value_or("") + " ";
      if (type.find(" toc ") != type.npos) return list;
      if (first.empty()) first = list;
    }
  } catch (const formats::FormatError&) { return first; }
  return first;
}

}  // namespace

std::vector<model::TocEntry> from_nav(std::string text, std::string_view path) {
  // Done before `contents_list`, whose result points into this text.
  text = formats::xml::mend_references(std::move(text));
  Contents contents(path);
  struct Item {
    std::optional<std::size_t> entry{};
    bool is_named = false;  // it has had its link, or its text before a list
  };
  std::size_t lists = 0;
  std::vector<Item> items;                // the open ones
  std::size_t entry = 0, link_depth = 0;  // of the link that is open
  // The depth is the number of open lists less one: a link in a list within a list gets 2 - 1 = 1.
  // An item outside any list counts as depth 0.
  const auto add = [&] { return contents.add(std::max<std::size_t>(lists, 1) - 1); };
  return contents.read(contents_list(text), [&](const Reader& at) {
    const std::string_view name = at.local_name();
    // Taken before the token changes anything: an item is open to a name while it has none and no
    // link is being read.
    const bool is_open = !link_depth && !items.empty() && !items.back().is_named;
    if (at.token() == Token::start && name == "ol") {
      ++lists;
      // A nested list ends the naming of its parent, so text behind that list isn't added to the
      // heading.
      if (is_open) items.back().is_named = true;
    }
    if (at.token() == Token::start && name == "li") items.emplace_back();
    if (is_tag(at) && name == "a" && is_open) {
      const auto href = at.tag().attribute("href");
      if (!href) return true;
      if (contents.is_full()) return false;
      // In `1. <a>One</a>` the number has already made an entry; the link takes it over, so the
      // item doesn't yield two.
      entry = items.back().entry ? *items.back().entry : add();
      items.back() = {entry, true};
      contents.drop_label(entry);  // what stands before it, as a number
      contents.lead(entry, *href);
      // An empty `a` has no end tag to wait for, so it opens no link.
      if (at.token() == Token::start) link_depth = at.depth();
    } else if (link_depth && is_tag(at) && name == "img") {
      contents.describe(entry, at.tag().attribute("alt"));
    } else if (link_depth && is_tag(at) && name == "br") {
      contents.end_line(entry);
    } else if (at.token() == Token::end) {
      // An end tag's depth no longer counts its element. With the link at 5, the end of an element
      // inside it gives 5 and keeps the link open; its own end gives 4.
      if (at.depth() < link_depth) link_depth = 0;
      if (name == "ol") --lists;
      if (name == "li") items.pop_back();
    } else if (link_depth && !is_tag(at)) {
      contents.add_label(entry, at);
    } else if (is_open && !is_tag(at) && at.token() != Token::other) {
      auto& heading = items.back().entry;
      // White space between tags makes no entry, but once a heading has begun it is kept to part
      // the words.
      if (!heading && core::trim(at.source()).empty()) return true;
      if (!heading && contents.is_full()) return false;
      if (!heading) heading = add();
      contents.add_label(*heading, at);
    }
    // The depth falls to 0 where the `nav` closes, which keeps the rest of the document out of the
    // contents.
    return at.depth() > 0;
  });
}

std::vector<model::TocEntry> from_ncx(std::string text, std::string_view path) {
  text = formats::xml::mend_references(std::move(text));
  struct Point {
    std::size_t entry, depth;
    bool has_label = false;
  };
  Contents contents(path);
  std::vector<Point> points;    // the open ones
  std::size_t label_depth = 0;  // of the label that is open
  return contents.read(text, [&](const Reader& at) {
    const std::string_view name = at.local_name();
    if (at.token() == Token::start && name == "navPoint") {
      if (contents.is_full()) return false;
      // The points open before this one give its depth, so the outermost get 0. The reader's own
      // depth is kept beside it to tell when the point closes.
      points.push_back({contents.add(points.size()), at.depth()});
    } else if (points.empty()) {
      // Passes over what stands outside the points, such as the book's title.
      return true;
    } else if (is_tag(at) && name == "content") {
      if (const auto source = at.tag().attribute("src")) contents.lead(points.back().entry, *source);
    } else if (at.token() == Token::start && name == "text" && !points.back().has_label) {
      // Only the first text names a point; further ones, as in other languages, are left out.
      points.back().has_label = true;
      label_depth = at.depth();
    } else if (at.token() == Token::end) {
      if (at.depth() < label_depth) label_depth = 0;
      // Closing the inner point makes its parent the last again, so a `content` that follows goes
      // to the parent.
      if (at.depth() < points.back().depth) points.pop_back();
    } else if (label_depth) {
      contents.add_label(points.back().entry, at);
    }
    return true;
  });
}

}  // namespace convert::toc
