#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "core/base/call.h"
#include "core/model/lore/views.h"

namespace interface {

// What the reader asks to see beyond the position.
struct LoreReveal {
  std::vector<core::Id> items;
  std::optional<core::Id> through_work;
  std::optional<std::uint32_t> through_chapter;
  bool empty() const { return items.empty() && !through_work; }
  bool operator==(const LoreReveal&) const = default;
};

// Who is who in a book, as far as the reader has read. Nothing of it is kept on this computer.
// Without a position the service takes the one that it knows, which may lie before that of a page.
class LoreClient {
 public:
  using Position = std::optional<model::LorePositionView>;
  virtual ~LoreClient() = default;

  virtual core::Call<std::vector<model::LoreDirectoryEntry>> loreDirectory() = 0;
  virtual core::Call<model::LorePageView> lore(model::LoreScopeRef scope, std::optional<model::LoreKind> kind) = 0;
  // Fails with not_found while the story has not introduced it.
  virtual core::Call<model::LoreEntityView> loreEntity(core::Id id, Position position, LoreReveal reveal) = 0;
  virtual core::Call<model::LoreSearchView> loreSearch(model::LoreScopeRef scope, std::string query,
                                                       Position position) = 0;
  virtual core::Call<void> setLorePosition(core::Id work, std::uint32_t chapter) = 0;
  virtual core::Call<void> clearLorePosition(core::Id work) = 0;
  // Of the whole book while the stored setting says to always show spoilers.
  virtual core::Call<std::optional<model::BookOverview>> bookOverview(core::Id work) = 0;
};

}  // namespace interface
