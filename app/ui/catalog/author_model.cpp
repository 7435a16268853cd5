/*
 * Feeds an author's page from two sources: the library's own books and the catalog's profile. The
 * library answers first and may supply the author's id, which makes the profile request more
 * exact; stored data fills the page meanwhile. Each profile answer then updates the id, the photo
 * and the watch, which asks again while the profile is pending.
 */
#include "app/ui/catalog/author_model.h"

#include <algorithm>

#include "app/ui/library/work_tile.h"
#include "core/base/text.h"
#include "core/base/words.h"
#include "core/interface/book_page.h"

namespace app {

AuthorPageModel::AuthorPageModel(LibraryModel& owner, std::string author, std::optional<core::Id> id)
    : library(owner),
      name(std::move(author)),
      id_(std::move(id)),
      watch_(
          library, std::chrono::milliseconds(800), [this](const auto& change) { return isAffectedBy(change); },
          [this] { profile_.run(); }),
      local_([this] { return library.clients.book_page->authorPage(name); },
             [this](auto answer) { takeLocal(std::move(answer)); }),
      profile_([this] { return library.clients.book_page->authorProfile(name, id_); },
               [this](auto answer) { takeProfile(std::move(answer)); }) {
  if (id_) showStored();
}

// The first call asks only the library, and takeLocal starts the profile request afterwards. Later
// calls run both at once, since takeLocal then returns early unless it learns an id.
void AuthorPageModel::load() {
  if (has_local_) profile_.run();  // else the library's answer starts it
  local_.run();
}

void AuthorPageModel::takeLocal(core::Result<model::AuthorPage> answer) {
  // A failed answer counts as an empty page, so the profile request still follows.
  model::AuthorPage page = std::move(answer).value_or(model::AuthorPage());
  books = std::move(page.library);
  const bool learnsId = !id_ && page.author_id;
  if (learnsId) id_ = page.author_id;
  if (std::exchange(has_local_, true) && !learnsId) return;
  showStored();
  // A request already under way may have been made without the new id, so it is cancelled before
  // the next one starts.
  profile_.cancel();
  profile_.run();
}

void AuthorPageModel::showStored() {
  interface::BookPageClient& client = *library.clients.book_page;
  profile = client.cachedAuthorProfile(name, id_);
  const auto id = profile.peek() ? profile.peek()->id : id_;
  showPhoto(id ? client.authorPhotoPath(*id) : std::nullopt);
}

void AuthorPageModel::takeProfile(core::Result<std::optional<model::AuthorProfile>> answer) {
  if (answer) {
    profile = std::move(*answer);
    unknown = !profile.peek();
  }
  const auto& shown = profile.peek();
  // A failure is reported only when there is neither a profile to show nor an earlier finding that
  // the author is unknown. The error is read safely here: a successful answer always sets one of
  // the two.
  failed = shown || unknown.peek() ? std::nullopt : std::optional(answer.error());
  watch_.follow(shown && shown->pending);
  if (!answer || !shown) return;

  id_ = shown->id;
  showPhoto(library.clients.book_page->authorPhotoPath(*id_));
  if (photo_ || !shown->has_photo) return;
  // Fetched only when no stored photo was found and the profile says one exists. The id is kept
  // with the request, so a photo arriving after the id has changed is ignored.
  photo_job_.run(library.clients.book_page->fetchAuthorPhoto(*id_), [this, id = id_](const auto& path) {
    if (path && id == id_) showPhoto(*path);
  });
}

void AuthorPageModel::showPhoto(const std::optional<std::filesystem::path>& path) {
  // The same path keeps the decoded portrait. A different one first drops the running decoding, so
  // a late result can't replace the new picture.
  if (std::exchange(photo_, path) == path) return;
  decoding_.reset();
  portrait = nullptr;
  if (!path) return;
  constexpr double pixels = 552;  // an upright photo fills the large circle on a dense screen
  const Action cancel = library.surroundings.decoder.file(path->string(), {pixels, pixels}, 0,
                                                          [this](const Decoded& done) { portrait = done.picture; });
  // A shared_ptr runs its deleter even for a null pointer, so resetting decoding_, or destroying
  // its last owner, calls cancel.
  if (cancel) decoding_ = std::shared_ptr<void>(nullptr, [cancel](void*) { cancel(); });
}

// An update matters if it concerns the author or a work in the bibliography. Without a profile
// there is nothing to compare with, so the answer is no.
bool AuthorPageModel::isAffectedBy(const model::CatalogUpdated& change) const {
  const auto& shown = profile.peek();
  if (!shown) return false;
  std::vector<core::Id> works;
  for (const model::BibliographyGroup& group : shown->bibliography)
    for (const model::BibliographyEntry& entry : group.entries) works.push_back(entry.work_id);
  return model::catalog_update_affects(change.kind, change.id, shown->id, works);
}

std::optional<std::string> AuthorPageModel::statsLine() const {
  std::optional<std::string> works, own, rating, readers;
  if (!books->empty()) own = std::to_string(books->size()) + " in your library";
  if (const auto& known = *profile) {
    // A count of zero leaves the part out instead of printing it.
    if (known->works_count) works = core::counted(known->works_count, "work");
    rating = ratingText(known->average_rating);
    readers = known->readers_count.transform([](auto count) { return core::grouped(count, "reader"); });
  }
  return lineOf({works, own, rating, readers}, "  ·  ");
}

// Takes the first letters of the first and last words, in upper case; a single word gives one
// letter. Parts that begin with a digit or a sign are skipped, as are the empty ones between a dot
// and a space.
std::string monogram(const std::string& name) {
  static constexpr std::string_view particles[] = {"le", "la", "de", "du", "di", "da", "van", "von", "del", "della"};
  std::vector<std::string_view> words;
  for (std::size_t from = 0, to = 0; from < name.size(); from = to + 1) {
    to = std::min(name.find_first_of(" .,", from), name.size());
    std::size_t at = from;
    const char32_t first = core::next_character(name, at);
    if (core::is_word_character(first) && (first < '0' || first > '9'))
      words.push_back(std::string_view(name).substr(from, to - from));
  }
  // With a particle before the surname, the surname is dropped so that the particle supplies the
  // second letter: "Ursula K. Le Guin" gives "UL", not "UG". Two words are left alone, so "Le
  // Guin" gives "LG".
  if (words.size() > 2 && std::ranges::count(particles, core::lower(words[words.size() - 2]))) words.pop_back();
  std::string letters;
  if (!words.empty()) letters = core::first_letter(words.front());
  if (words.size() > 1) letters += core::first_letter(words.back());
  return core::upper(letters);
}

}  // namespace app
