#include "app/ui/design/covers.h"

#include "app/ui/design/looks.h"
#include "app/ui/design/placeholder.h"

namespace app {

const Environment<CoverStore*> covers{nullptr};

CoverStore::CoverStore(interface::CoverClient& client, view::Decoder& decoder) : client_(client), decoder_(decoder) {}

CoverSlot& CoverStore::slot(const core::Id& book, interface::CoverSize size) {
  auto& slot = slots_[{book, size}];
  if (!slot) slot = std::make_unique<CoverSlot>();
  return *slot;
}

Action CoverStore::want(const core::Id&, interface::CoverSize, double) { return {}; }

std::optional<core::Id> CoverStore::bookOf(const core::Id& work) const { return client_.coverBook(work); }

void CoverStore::clear() {
  job_.cancel();
  for (auto& [key, slot] : slots_) slot->picture = nullptr, slot->tint = std::nullopt;
}

View BookCover::body() const {
  return View(CoverPlaceholder{title, author, showsTitle})
      .frame(width, width / QvlTokens::coverAspect)
      .with(qvlCoverStyle(width, lifted, liftMoves));
}

}  // namespace app
