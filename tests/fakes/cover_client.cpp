/*
 * Keeps covers in two maps, one for what is here and one for what can be fetched; a fetch copies
 * from the second to the first.
 */
#include "tests/fakes/cover_client.h"

namespace fakes {

auto FakeCoverClient::fetchCover(core::Id book, interface::CoverSize size) -> core::Call<Path> {
  return library_.later("fetchCover", [&] {
    const Path path = look_up(at_service, book, size);
    if (path) {
      // Stored before the send, so a listener that asks coverPath at once finds the file.
      files[{book, size}] = *path;
      ready_.send({book, size});
    }
    return path;
  });
}

std::optional<core::Id> FakeCoverClient::coverBook(const core::Id& work) {
  const auto found = std::ranges::find(library_.books, work, &model::BookSummary::work_id);
  return found == library_.books.end() ? std::nullopt : std::optional(found->id);
}

auto FakeCoverClient::workCoverPath(const core::Id& work, interface::CoverSize size)
    -> Path {  // `files` may have works too
  // The cover of an owned book wins over the work's. Without such a book, both lookups use the
  // work's id.
  const Path own = coverPath(coverBook(work).value_or(work), size);
  return own ? own : coverPath(work, size);
}

auto FakeCoverClient::fetchWorkCover(core::Id work, interface::CoverSize size) -> core::Call<Path> {
  return library_.later("fetchWorkCover", [&] {
    if (const Path path = look_up(at_service, work, size)) files[{work, size}] = *path;
    // Follows workCoverPath, so an owned book's cover is given even if the work's was just
    // fetched.
    return workCoverPath(work, size);
  });
}

core::Feed<interface::CoverReady>::Listening FakeCoverClient::onCoverReady(
    std::function<void(interface::CoverReady)> hear) {
  return ready_.listen(std::move(hear));
}

auto FakeCoverClient::look_up(const Covers& covers, const core::Id& book, interface::CoverSize size) -> Path {
  const auto found = covers.find({book, size});
  return found == covers.end() ? Path() : found->second;
}

}  // namespace fakes
