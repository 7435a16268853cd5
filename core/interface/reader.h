#pragma once
#include <cstdint>
#include <filesystem>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "core/base/call.h"
#include "core/model/progress.h"
#include "core/model/reader/open_book.h"

namespace interface {

// One open book. What describes it stays the same as long as it is open.
class ReaderBook {
 public:
  virtual ~ReaderBook() = default;
  virtual const core::Id& id() const = 0;
  virtual const std::string& title() const = 0;
  virtual model::ReaderFormat format() const = 0;
  virtual const std::filesystem::path& path() const = 0;  // of a PDF, the file to show
  virtual const std::vector<model::SpineEntry>& spine() const = 0;
  virtual const std::vector<model::TocEntry>& toc() const = 0;
  virtual bool isRightToLeft() const = 0;                                    // its next page lies to the left
  virtual core::Call<model::ReaderResource> resource(std::string path) = 0;  // a file inside an EPUB
  virtual core::Call<model::PdfPage> pdfPage(std::uint32_t page) = 0;

  // Places. `pages` is the number of pages that the view has laid out, where it knows it.
  virtual core::Result<model::ResumePlan> resume(std::optional<std::uint32_t> pages) = 0;
  virtual model::ReaderPosition describe(const model::PagePosition&) = 0;
  virtual model::ReaderPosition resolve(const model::Locator&, std::optional<std::uint32_t> pages) = 0;
  virtual model::ReaderPosition locateTotal(double total, std::optional<std::uint32_t> pages) = 0;  // of the whole: 0-1
  virtual core::Call<model::SaveOutcome> savePosition(model::PagePosition, bool force) = 0;
  virtual core::Call<model::SaveOutcome> flush() = 0;  // writes a deferred position

  virtual void setPageTexts(std::vector<std::string> pages) = 0;  // of a PDF, for its highlights
  virtual core::Call<std::vector<model::ReaderMark>> highlightMarks(std::uint32_t segment, std::string text) = 0;
  virtual core::Call<model::ReaderMark> createHighlight(model::ReaderSelection, std::string colour,
                                                        std::optional<std::string> note) = 0;
  virtual core::Call<void> setHighlightColour(core::Id highlight, std::string colour) = 0;
  virtual core::Call<void> setHighlightNote(core::Id highlight, std::optional<std::string> note) = 0;
  virtual core::Call<void> deleteHighlight(core::Id highlight) = 0;
};

class ReaderClient {
 public:
  virtual ~ReaderClient() = default;
  virtual std::optional<model::ReaderSupport> readerSupport(const core::Id& book) = 0;  // nothing: it can't be told
  virtual core::Call<std::optional<model::ReaderSupport>> refreshReaderSupport(core::Id book, bool retry) = 0;
  virtual core::Call<std::shared_ptr<ReaderBook>> openReader(core::Id book, std::string device_name,
                                                             std::function<void(model::Progress)> report) = 0;
};

}  // namespace interface
