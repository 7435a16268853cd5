#pragma once
// What the reader has not reached is in no model: a hidden passage comes without its text, and when the position
// moves or spoilers are hidden again, all that was loaded is dropped before anything is drawn.

#include <chrono>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "app/refresh.h"
#include "app/ui/library/model.h"
#include "core/interface/lore.h"

namespace app {

using LorePosition = interface::LoreClient::Position;

// A model with something that the service has cut at the reader's position. Made by Lore::open.
class LoreHolder {
 public:
  explicit LoreHolder(LibraryModel& library) : library(library) {}
  virtual ~LoreHolder() = default;

  LibraryModel& library;
  Prop<std::optional<core::CoreError>> failed{};  // the last load; what was shown stays

  enum class Change : std::uint8_t { position, spoilersHidden };
  virtual void load() = 0;
  virtual void forget(Change) = 0;  // also answers that are on their way
};

// Knows every holder of the account.
class Lore final : public AccountModel {
 public:
  explicit Lore(LibraryModel&);

  template <class M, class... A>
  std::shared_ptr<M> open(A&&... arguments) {
    auto made = std::make_shared<M>(library_, std::forward<A>(arguments)...);
    std::erase_if(holders_, [](const auto& holder) { return holder.expired(); });
    holders_.push_back(made);
    return made;
  }
  bool showsSpoilers() const;
  void positionChanged() { loadAll(LoreHolder::Change::position); }

 private:
  void loadAll(std::optional<LoreHolder::Change>);

  LibraryModel& library_;
  std::vector<std::weak_ptr<LoreHolder>> holders_;
};

// The lore of a book or series, of one kind or of all.
class LorePageModel final : public LoreHolder, public std::enable_shared_from_this<LorePageModel> {
 public:
  static constexpr std::chrono::milliseconds typingPause{250};
  LorePageModel(LibraryModel&, model::LoreScopeRef, std::optional<model::LoreKind> only = {});

  const model::LoreScopeRef scope;
  Prop<std::shared_ptr<const model::LorePageView>> page{};
  Prop<std::optional<model::LoreKind>> filter{};
  Prop<std::set<model::LoreKind>> expanded{};

  Prop<std::string> query{};  // each change searches, after a pause
  Prop<std::shared_ptr<const model::LoreSearchView>> search{};
  Prop<bool> isSearching{false};

  Prop<bool> editingPosition{false}, isSaving{false};
  Prop<std::optional<std::string>> saveError{};

  std::string title() const;
  LorePosition position() const { return *page ? page->position : std::nullopt; }

  void load() override { refresh_.run(); }
  void forget(Change) override;
  void toggle(model::LoreKind);
  void setPosition(const core::Id& work, std::uint32_t chapter);
  void useProgressAndShelves();

 private:
  void take(core::Result<model::LorePageView>);
  void queryChanged();
  void save(core::Call<void>);

  Timer typing_;
  Refresh refresh_;
  Job searching_;
};

// One character, place or the like, and what the reader has asked to see of it. That ends with this.
class LoreEntityModel final : public LoreHolder {
 public:
  static constexpr int mostRounds = 4;  // of revealing unasked: each answer may name more that is hidden
  LoreEntityModel(LibraryModel&, core::Id entity, std::string name, LorePosition);

  const core::Id entityID;
  Prop<std::shared_ptr<const model::LoreEntityView>> entity{};
  Prop<bool> showsFacts{false};

  std::string name() const { return *entity ? entity->name : *fallback_name_; }
  bool notYet() const { return *failed && failed->category == core::ErrorCategory::not_found; }
  LorePosition position() const;  // for the pages that this one leads to

  void load() override;
  void forget(Change) override;
  void reveal(const model::LoreBlockView&);
  void revealThrough(const model::LoreBlockView&);
  void revealAll();

 private:
  void take(core::Result<model::LoreEntityView>);
  bool want(const std::vector<core::Id>&);  // false: none of them is new
  void takeBack(const core::CoreError&);

  Prop<std::string> fallback_name_;
  LorePosition position_;
  interface::LoreReveal wanted_, asked_, shown_;  // by the reader, in the last request, in the last answer
  int rounds_ = 0;
  Refresh refresh_;
};

}  // namespace app
