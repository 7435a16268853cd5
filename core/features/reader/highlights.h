#pragma once
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "core/features/reader/session.h"

// The highlights of an open book. What goes wrong is worded for the reader.
namespace features {

// The texts of a book's segments, for highlights that were not made in the reader, and where those were found.
class SegmentTexts {
 public:
  explicit SegmentTexts(const std::vector<std::string>& pages);        // of a PDF, as its view gives them
  SegmentTexts(const ReaderSession& session, const core::Stop& stop);  // of an EPUB

  // The segment with this passage; nothing when it stands nowhere or more than once.
  std::optional<std::uint32_t> find(const std::string& passage);

 private:
  void add(std::string_view text);

  std::string text_;               // of all segments, squashed; a line feed ends each
  std::vector<std::size_t> ends_;  // of each segment, in it
  core::Guarded<std::unordered_map<std::string, std::optional<std::uint32_t>>> found_;
};

std::vector<model::ReaderMark> reader_marks(const service::Account& account, const ReaderSession& session,
                                            std::uint32_t segment, const std::string& text, const core::Stop& stop);
model::ReaderMark create_reader_highlight(service::Account& account, const core::Clock& clock,
                                          const ReaderSession& session, const model::ReaderSelection& selection,
                                          const std::string& colour, const std::optional<std::string>& note);
void set_reader_highlight_colour(service::Account& account, const core::Id& highlight, const std::string& colour);
void set_reader_highlight_note(service::Account& account, const core::Id& highlight,
                               const std::optional<std::string>& note);
void delete_reader_highlight(service::Account& account, const core::Id& highlight);

}  // namespace features
