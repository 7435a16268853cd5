#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "core/convert/drm.h"
#include "core/formats/names.h"
#include "core/model/reader/publication.h"

namespace convert {

// An EPUB as the reader knows it. Never changes, so any thread may ask it.
class Publication {
 public:
  Publication() = default;
  Publication(std::vector<model::SpineEntry> spine, std::vector<model::TocEntry> toc,
              std::vector<model::ResourceEntry> manifest);  // also gives each entry of the contents its page
  Publication(Publication&&) = default;
  Publication& operator=(Publication&&) = default;

  const std::vector<model::SpineEntry>& spine() const { return spine_; }
  const std::vector<model::TocEntry>& toc() const { return toc_; }
  const std::vector<model::ResourceEntry>& manifest() const { return manifest_; }

  std::vector<std::uint64_t> weights() const;  // of the pages, in reading order
  std::optional<std::uint32_t> spine_index(std::string_view href) const;
  // The last entry of the contents at or before a place, given as in model::PagePosition. Where its anchor is not
  // known, the first entry of its page.
  std::optional<std::size_t> chapter(std::uint32_t spine_index, const std::optional<std::string>& anchor = {}) const;
  std::optional<std::string> chapter_label(std::uint32_t spine_index,
                                           const std::optional<std::string>& anchor = {}) const;
  std::string media_type(std::string_view path) const;  // by the manifest, else by the file's ending

  bool is_right_to_left = false;  // its next page lies to the left
  ScrambledFonts fonts;

 private:
  std::vector<model::SpineEntry> spine_;
  std::vector<model::TocEntry> toc_;
  std::vector<model::ResourceEntry> manifest_;
  // The first of each href. The names lie in the lists, which is why a publication moves but is never copied.
  formats::Names pages_;
  std::unordered_map<std::string_view, std::size_t> resources_;
};

}  // namespace convert
