#pragma once
#include <chrono>

#include "app/ui/library/model.h"

namespace app {

// Asks for a page again while the catalog still gathers its data: after 4, 12 and 30 seconds, and when the service
// tells of a change, but then no sooner than `gap` after the last time.
class EnrichmentWatch {
 public:
  using Affects = std::function<bool(const model::CatalogUpdated&)>;
  EnrichmentWatch(LibraryModel&, std::chrono::milliseconds gap, Affects, Action refresh);

  void follow(bool pending);  // after each answer

 private:
  void schedule(std::size_t check);
  void refresh();

  const std::chrono::milliseconds gap_;
  const Action refresh_;
  bool is_pending_ = false, is_changed_ = false;
  Timer check_, pause_;
  core::Feed<model::LiveEvent>::Listening listening_;
};

// Rises whenever books of the library may have changed, whatever the window lists:
//   view.task(library.get<LibraryChanges>().count.get(), [&] { model.reload(); })
struct LibraryChanges final : AccountModel {
  explicit LibraryChanges(LibraryModel&) {}
  Prop<int> count{0};
  void rise() { count = count.peek() + 1; }
};

}  // namespace app
