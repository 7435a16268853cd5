#pragma once
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "core/base/gate.h"
#include "core/base/guarded.h"
#include "core/base/workers.h"
#include "core/features/reader/opening.h"
#include "core/model/reader/open_book.h"

namespace features {

class SegmentTexts;  // core/features/reader/highlights.h

// An open book, as its window, its places and its highlights use it. Any thread may ask it.
class ReaderSession {
 public:
  ReaderSession(OpenedBook book, std::string device_name);

  const OpenedBook book;
  const std::string device_name;  // of this computer; stands with the places that are saved

  const convert::Publication& publication() const;  // of a PDF an empty one
  // A file inside the book. Throws when it isn't there or is not to be shown. `is_shown`: the window asks for a page,
  // or for what the last page names.
  model::ReaderResource resource(std::string_view path, const core::Stop& stop, bool is_shown = true) const;

  model::PdfPage pdf_page(std::uint32_t page, const core::Stop& stop) const;

  model::Locator locator(const model::PagePosition& position) const;
  // A stored place in the book as it is here. `pages` is the number of pages that the view has laid out.
  model::Locator resolve(model::Locator place, std::optional<std::uint32_t> pages) const;
  model::ReaderPosition describe(const model::Locator& place, const std::optional<std::string>& anchor = {}) const;

  // What saving knows of the reader's place; see core/features/reader/position.h.
  struct Saved {
    std::optional<model::Locator> written, pending;  // stored; still to be stored
    std::optional<core::Clock::Time> written_at;
    std::optional<std::uint64_t> looked_up_to;  // the newest place of another device that was looked at; Unix ms
  };
  mutable core::Guarded<Saved> saved;

  // Where highlights are looked up that were not made in the reader. Made on a worker when an EPUB is opened, and when
  // the view of a PDF has given the texts of its pages; nothing before that.
  using Texts = core::Work<std::shared_ptr<SegmentTexts>>;
  mutable core::Guarded<std::optional<Texts>> texts;

 private:
  const std::vector<std::uint64_t> weights_;
  mutable core::Gate reading_;  // a page asks for all its pictures at once, and each may be large
  // For who is in the gate:
  mutable std::size_t page_ = 0;     // that the window took last
  mutable std::uint64_t taken_ = 0;  // bytes of it and of what it names
  mutable std::optional<std::vector<model::PdfPage>> pdf_pages_;
};

}  // namespace features
