/*
 * Loads avatars, keeps them and draws them, with initials until a picture is there. The store has
 * one slot for each handle and size bucket, holding the picture, the state of its loading and the
 * last failure. A view reads the slot's picture and starts load() as a task; the bytes are
 * fetched, then decoded, and end() puts the result into the slot.
 */
#include "app/ui/design/avatars.h"

#include "app/ui/design/covers.h"
#include "app/ui/design/placeholder.h"
#include "core/base/text.h"

namespace app {

const Environment<AvatarStore*> avatars{nullptr};

std::uint32_t avatarBucket(double pixels) {
  // Sizes are rounded up so that a picture is not stretched up to 512: 64 gives 64, 65 gives 128,
  // 300 gives 512.
  for (const std::uint32_t bucket : {64, 128, 256})
    if (!(pixels > bucket)) return bucket;
  return 512;
}

AvatarStore::AvatarStore(Address address, Fetch fetch, const Surroundings& surroundings)
    : address_(std::move(address)), fetch_(std::move(fetch)), surroundings_(surroundings) {}

AvatarStore::~AvatarStore() {
  // A decoding under way would call back into this store and its slot, so it is cancelled first.
  for (const auto& [key, slot] : slots_)
    if (slot->cancel) slot->cancel();
}

AvatarStore::Slot& AvatarStore::slot(const std::string& handle, std::uint32_t bucket) {
  auto& slot = slots_[{handle, bucket}];
  // Slots are held by pointer, so the references that callbacks keep stay good while the map
  // grows.
  if (!slot) slot = std::make_unique<Slot>();
  return *slot;
}

const Prop<Picture>& AvatarStore::picture(const std::string& handle, double pixels) {
  return slot(handle, avatarBucket(pixels)).picture;
}

void AvatarStore::load(const std::string& handle, double pixels) {
  using namespace std::chrono_literals;
  const std::uint32_t bucket = avatarBucket(pixels);
  Slot& slot = this->slot(handle, bucket);
  if (slot.picture.peek() || slot.isLoading) return;
  // After a failure the slot rests for a minute: a call 59 seconds later does nothing, one at 60
  // tries again.
  if (slot.failed && surroundings_.clock.now() - *slot.failed < 60s) return;
  const auto address = address_(handle, bucket);
  if (!address) return;
  slot.isLoading = true;
  job_.run(fetch_(*address), [this, &slot, bucket](core::Result<std::string> bytes) {
    if (!bytes) return end(slot, nullptr);
    const Size most{double(bucket), double(bucket)};
    Action cancel = surroundings_.decoder.bytes(*std::move(bytes), most,
                                                [this, &slot](const Decoded& done) { end(slot, done.picture); });
    // The decoder may have called back before it returned. The slot is then finished already, and
    // must not keep an action for work that is over.
    if (slot.isLoading) slot.cancel = std::move(cancel);
  });
}

void AvatarStore::end(Slot& slot, Picture picture) {
  slot.isLoading = false;
  slot.cancel = nullptr;
  // No picture means failure and starts the minute's wait; a picture clears it.
  slot.failed = picture ? std::nullopt : std::optional(surroundings_.clock.now());
  slot.picture = std::move(picture);
}

std::string initialsOf(std::string_view name, std::string_view handle) {
  const std::string words = core::collapse(name);
  if (words.empty()) return core::upper(core::first_letter(handle));
  // Only the first two words count: "reading room club" gives "RR", and a single word gives one
  // letter.
  const std::size_t gap = words.find(' ');
  return core::upper(core::first_letter(words)) +
         (gap == words.npos ? "" : core::upper(core::first_letter(std::string_view(words).substr(gap + 1))));
}

View AvatarView::body() const {
  const double pixels = size * pixelsPerPoint;
  AvatarStore* const store = avatars;
  const Picture picture = store ? store->picture(handle, pixels).get() : nullptr;
  View face;
  if (picture)
    face = Image(picture, size, size);
  else
    face = Text(initialsOf(name, handle))
               .font(qvlFixed({.size = 0.38 * size, .weight = Weight::semibold}))
               .shrink(0.5)
               .color(White)
               .frame(size, size)
               .background(placeholderTint(handle.empty() ? name : handle));
  // The task goes by the bucket and not the exact size, so growing from 70 to 100 pixels, both in
  // 128, loads nothing new.
  if (store)
    face = face.task(std::pair(handle, avatarBucket(pixels)),
                     [store, handle = handle, pixels] { store->load(handle, pixels); });
  return face.clip(circle()).silent();
}

}  // namespace app
