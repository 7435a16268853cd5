#pragma once
#include <chrono>
#include <cstdint>
#include <optional>
#include <string>
#include <variant>

#include "core/model/highlights/place.h"
#include "core/model/reader/publication.h"
#include "core/model/reading/status.h"

// A book in the reader. Its segments are the documents of an EPUB's spine or the pages of a PDF. Offsets into their
// text count UTF-16 units, as the page views do.
namespace model {

enum class ReaderFormat { epub, pdf };

// Whether the reader can open a book.
struct ReaderSupport {
  enum Verdict {
    readable,
    preparing,  // the service makes a copy for the reader
    damaged,
    unconvertible,
    too_large,
    failed,  // may work the next time
    protected_,
    unsupported
  };
  Verdict verdict = readable;
  ReaderFormat format{};    // of a readable book
  std::string format_name;  // "MOBI", of an unsupported one
  bool downloaded = false;
  bool operator==(const ReaderSupport&) const = default;
};
std::optional<std::string> reader_message(const ReaderSupport& support);  // why a book can't be opened

std::string list_id(const TocEntry& entry);

// The place on screen, as a page view reports it.
struct PagePosition {
  std::optional<std::uint32_t> spine;
  double progression = 0;  // in the segment
  std::optional<std::uint32_t> page, pages;
  std::optional<TextQuote> quote;
  bool at_end = false;
  // The last anchor of the contents that stands at or before it in its segment. Empty: none does. Nothing: not known.
  std::optional<std::string> anchor;
  bool operator==(const PagePosition&) const = default;
};

// A place in the book.
struct ReaderPosition {
  Locator locator;
  double percent = 0;
  std::string label;                   // "Chapter 2 · 42%"
  std::optional<std::size_t> chapter;  // its entry of the contents
  bool operator==(const ReaderPosition&) const = default;
};

// Where to go on reading.
struct ResumeAtStart {
  bool operator==(const ResumeAtStart&) const = default;
};
struct ResumeHere {
  ReaderPosition at;
  bool operator==(const ResumeHere&) const = default;
};
struct ResumeJumped {  // read further on another device, and not on this one
  ReaderPosition to;
  std::string device, message;
  bool operator==(const ResumeJumped&) const = default;
};
struct ResumeOffer {  // here, unless the user wants to go on from the other device
  ReaderPosition here, to;
  std::string device, message;
  bool operator==(const ResumeOffer&) const = default;
};
using ResumePlan = std::variant<ResumeAtStart, ResumeHere, ResumeJumped, ResumeOffer>;

// What became of a position that was to be saved.
struct PositionWritten {
  std::optional<ReadingAutoChange> auto_change;
  std::optional<MarkReadPrompt> prompt;
  bool operator==(const PositionWritten&) const = default;
};
struct PositionDeferred {
  std::chrono::milliseconds retry_after{};  // it waits; ask again then
  bool operator==(const PositionDeferred&) const = default;
};
struct PositionUnchanged {
  bool operator==(const PositionUnchanged&) const = default;
};
using SaveOutcome = std::variant<PositionWritten, PositionDeferred, PositionUnchanged>;

struct ReaderResource {
  std::string bytes, media_type;
  bool operator==(const ReaderResource&) const = default;
};

// On a page of a PDF. Its place is in points from the upper left corner of the page as it is shown.
struct PageLink {
  double x = 0, y = 0, w = 0, h = 0;
  std::string address;                // out of the book
  std::optional<std::uint32_t> page;  // or inside it
  bool operator==(const PageLink&) const = default;
};

// What the view of a PDF page can't tell by itself.
struct PdfPage {
  std::vector<PageLink> links;
  bool operator==(const PdfPage&) const = default;
};

struct ReaderSelection {
  std::uint32_t segment = 0;
  std::string segment_text;
  std::uint32_t start = 0, end = 0;
  std::optional<std::string> text;     // as the page view gives it
  std::optional<std::uint32_t> pages;  // of a PDF
  std::optional<std::string> anchor;   // as that of a PagePosition
  bool operator==(const ReaderSelection&) const = default;
};

// A highlight to paint.
struct ReaderMark {
  Id highlight_id;
  std::uint32_t start = 0, end = 0;
  std::string colour;  // one of highlight_colours
  std::optional<std::string> note;
  std::string text, source;
  bool operator==(const ReaderMark&) const = default;
};

}  // namespace model
