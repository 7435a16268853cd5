#pragma once
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "app/ui/design/highlight_colours.h"
#include "app/ui/design/surroundings.h"
#include "app/ui/design/tokens.h"
#include "core/base/ids.h"

namespace app {

enum class ReaderTheme : std::uint8_t { light, sepia, dark };
struct ReaderColours {
  std::uint32_t background = 0, text = 0, link = 0;  // 0xRRGGBB
  std::uint32_t panel = 0;                           // behind what lies over the page
};
ReaderColours coloursOf(ReaderTheme);
std::string_view titleOf(ReaderTheme);

// How books look; kept on this computer for all of them.
struct ReaderSettings {
  ReaderTheme theme = ReaderTheme::light;
  double fontScale = 1;  // of the book's own size
  bool operator==(const ReaderSettings&) const = default;

  bool canGrow() const;
  bool canShrink() const;
  void grow();
  void shrink();
  static ReaderSettings load(const Preferences&);
  void save(Preferences&, const ReaderSettings& before) const;  // what has changed: another open book may have the rest
};

// How much larger a page of a PDF, or a picture, is than when it fits whole. This computer keeps it for each PDF.
struct PdfZoom {
  double factor = 1;
  bool operator==(const PdfZoom&) const = default;

  bool canGrow() const;
  bool canShrink() const;
  void grow();
  void shrink();
  static PdfZoom load(const Preferences&, const core::Id& book);
  void save(Preferences&, const core::Id& book) const;
};

}  // namespace app
