#include "app/ui/design/covers.h"

#include <algorithm>
#include <cmath>

#include "app/ui/design/looks.h"
#include "app/ui/design/placeholder.h"

namespace app {

using interface::CoverSize;

const Environment<CoverStore*> covers{nullptr};
const Environment<double> pixelsPerPoint{1};

struct CoverStore::Entry {
  struct Source {
    std::string path;
    double pixels = 0;
  };
  CoverKey key;
  CoverSize size;
  CoverSlot slot{};
  int interested = 0;        // views
  double wanted = 0;         // pixels, the most that any of them needs
  Source shown{}, coming{};  // of the picture, and of the one that is decoded now
  std::size_t bytes = 0;
  std::uint64_t left = 0;
  Action cancel{};  // decoding
  std::unique_ptr<Job> fetch{};
};

CoverStore::CoverStore(interface::CoverClient& client, view::Decoder& decoder)
    : client_(client), decoder_(decoder), ready_(client.onCoverReady([this](const interface::CoverReady& cover) {
        const auto renew = [&](CoverSize size) {
          if (const auto found = entries_.find({cover.book, size}); found != entries_.end()) look(*found->second);
        };
        renew(cover.size);
        // The large file of a replaced cover has moved too, and is fetched only when somebody asks.
        if (cover.size == CoverSize::thumbnail) renew(CoverSize::cover);
      })) {}

CoverStore::~CoverStore() {
  for (auto& [key, entry] : entries_) stop(*entry);
}

CoverStore::Entry& CoverStore::entry(const CoverKey& key, CoverSize size) {
  auto& entry = entries_[{key, size}];
  if (!entry) entry = std::make_unique<Entry>(key, size);
  return *entry;
}

CoverSlot& CoverStore::slot(const CoverKey& key, CoverSize size) { return entry(key, size).slot; }

Action CoverStore::want(const CoverKey& key, CoverSize size, double pixels) {
  Entry& wanted = entry(key, size);
  if (unseen_.erase(wanted.left)) unseen_bytes_ -= wanted.bytes;
  ++wanted.interested;
  wanted.wanted = std::max(wanted.wanted, pixels);
  look(wanted);
  return [this, &wanted] { leave(wanted); };
}

interface::CoverClient::Path CoverStore::pathOf(const Entry& entry) const {
  const auto& [id, isWork] = entry.key;
  return isWork ? client_.workCoverPath(id, entry.size) : client_.coverPath(id, entry.size);
}

// Loads what the views of this cover need and do not have.
void CoverStore::look(Entry& entry) {
  if (entry.interested == 0) return;
  if (const auto path = pathOf(entry)) return decode(entry, path->string());
  if (entry.fetch) return;
  entry.fetch = std::make_unique<Job>();
  entry.fetch->run(entry.key.isWork ? client_.fetchWorkCover(entry.key.id, entry.size)
                                    : client_.fetchCover(entry.key.id, entry.size),
                   [this, &entry](const core::Result<interface::CoverClient::Path>& found) {
                     entry.fetch.reset();
                     // Another cover may have come since it was fetched.
                     if (found && *found) decode(entry, pathOf(entry).value_or(**found).string());
                   });
}

void CoverStore::decode(Entry& entry, const std::string& path) {
  const auto serves = [&](const Entry::Source& source) { return source.path == path && source.pixels >= entry.wanted; };
  if (serves(entry.coming) || (entry.coming.path.empty() && serves(entry.shown))) return;
  if (entry.cancel) entry.cancel();
  entry.cancel = nullptr;
  entry.coming = {path, entry.wanted};
  const double side = std::max(16.0, std::ceil(entry.wanted));
  const auto take = [this, &entry](const Decoded& cover) {
    const Entry::Source source = std::exchange(entry.coming, {});
    entry.cancel = nullptr;
    if (!cover.picture) return;  // what there was stays
    entry.bytes = static_cast<std::size_t>(cover.size.w * cover.size.h) * 4;
    entry.shown = source;
    entry.slot.picture = cover.picture;
    entry.slot.tint = Color::hex(cover.mean);
  };
  Action cancel = decoder_.file(path, {side, side}, QvlTokens::coverAspect, take);
  if (!entry.coming.path.empty()) entry.cancel = std::move(cancel);  // else it has answered at once
}

void CoverStore::stop(Entry& entry) {
  if (entry.cancel) entry.cancel();
  entry.cancel = nullptr;
  entry.coming = {};
  entry.fetch.reset();
}

void CoverStore::leave(Entry& entry) {
  if (--entry.interested > 0) return;
  stop(entry);
  entry.wanted = 0;
  if (!entry.slot.picture.peek()) return;
  entry.left = ++left_;
  unseen_[entry.left] = &entry;
  unseen_bytes_ += entry.bytes;
  keepUnseen(budget);
}

void CoverStore::drop(Entry& entry) {
  unseen_.erase(entry.left);
  unseen_bytes_ -= std::exchange(entry.bytes, 0);
  entry.shown = {};
  entry.slot.picture = nullptr;
}

void CoverStore::keepUnseen(std::size_t most) {
  while (unseen_bytes_ > most) drop(*unseen_.begin()->second);
}
void CoverStore::dropUnseen() { keepUnseen(0); }

std::optional<core::Id> CoverStore::bookOf(const core::Id& work) const {
  return work ? client_.coverBook(work) : std::nullopt;
}

bool CoverStore::isOwned(const core::Id& work) const { return work && client_.ownedBook(work); }

std::optional<CoverKey> CoverStore::keyOf(const std::optional<core::Id>& book,
                                          const std::optional<core::Id>& work) const {
  if (book) return *book;
  if (!work || !*work) return {};
  const auto copy = bookOf(*work);
  return CoverKey(copy.value_or(*work), !copy);
}

View BookCover::body() const {
  const double height = width / QvlTokens::coverAspect;
  CoverStore* const store = covers;
  const auto id = store ? store->keyOf(book, work) : std::nullopt;
  View cover = View(CoverPlaceholder{title, author, showsTitle}).frame(width, height);
  if (id) {
    Picture picture = store->slot(*id, size).picture;
    if (!picture) picture = store->slot(*id, CoverSize::thumbnail).picture;  // until the large one is there
    if (picture) cover = Image(picture, width, height);
    // In steps, so that a window that grows does not decode its covers at each of its widths.
    const double pixels = std::ceil(height * pixelsPerPoint / 64) * 64;
    cover = ZStack({cover.id(picture ? "picture" : "placeholder").transition()})
                .animate(QvlMotion::pick(QvlMotion::quick), bool(picture))
                .task(std::pair(*id, pixels), [store, id = *id, size = size, pixels] {
                  if (size == CoverSize::thumbnail) return store->want(id, size, pixels);
                  return Action([large = store->want(id, size, pixels),
                                 small = store->want(id, CoverSize::thumbnail, pixels)] { large(), small(); });
                });
  }
  return cover.with(qvlCoverStyle(width, lifted, liftMoves))
      .combine()
      .role(Role::image)
      .label(author ? title + ", by " + *author : title);
}

}  // namespace app
