#pragma once
#include "core/interface/lore.h"
#include "tests/fakes/library.h"

namespace fakes {

// "The Orchard Cycle", as a reader twelve chapters into its first book sees it.
namespace lore_demo {

core::Id id(std::string_view name);  // "s-orchard", "w-glass", "e-wren", "d-fire"; FakeLoreClient::calls uses these

model::LoreScopeRef series();
model::LorePositionView position(std::optional<std::uint32_t> chapter,
                                 model::LorePositionSource source = model::LorePositionSource::progress);
model::LorePageView page();
model::LorePageView empty_page();
model::LoreSearchView search();
std::vector<model::LoreDirectoryEntry> directory();
model::BookOverview overview();
model::LoreEntityView wren(bool revealed = false);  // "d-fire" is what gets revealed
model::LoreEntityView crown();

}  // namespace lore_demo

// Gives its stored answers, whatever is asked for. They fail or wait as the library is told.
class FakeLoreClient final : public interface::LoreClient {
 public:
  explicit FakeLoreClient(FakeLibrary& library) : library_(library) {}

  model::LorePageView page_answer = lore_demo::page();
  model::LoreEntityView entity_answer = lore_demo::wren();
  model::LoreSearchView search_answer = lore_demo::search();
  std::vector<model::LoreDirectoryEntry> directory_answer = lore_demo::directory();
  std::optional<model::BookOverview> overview_answer;
  std::vector<std::string> calls;  // "lore s-orchard all", "entity e-wren reveal d-fire"

  core::Call<std::vector<model::LoreDirectoryEntry>> loreDirectory() override;
  core::Call<model::LorePageView> lore(model::LoreScopeRef scope, std::optional<model::LoreKind> kind) override;
  core::Call<model::LoreEntityView> loreEntity(core::Id id, Position position, interface::LoreReveal reveal) override;
  core::Call<model::LoreSearchView> loreSearch(model::LoreScopeRef scope, std::string query, Position) override;
  core::Call<void> setLorePosition(core::Id work, std::uint32_t chapter) override;
  core::Call<void> clearLorePosition(core::Id work) override;
  core::Call<std::optional<model::BookOverview>> bookOverview(core::Id work) override;

 private:
  FakeLibrary& library_;
};

}  // namespace fakes
