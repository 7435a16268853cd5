#pragma once
#include "core/interface/library.h"
#include "tests/fakes/library.h"

namespace fakes {

class FakeCoverClient final : public interface::CoverClient {
 public:
  explicit FakeCoverClient(FakeLibrary& library) : library_(library) {}

  using Covers = std::map<std::pair<core::Id, interface::CoverSize>, std::filesystem::path>;
  Covers files, at_service;  // here, and what can be fetched

  Path coverPath(const core::Id& book, interface::CoverSize size) override { return look_up(files, book, size); }
  core::Call<Path> fetchCover(core::Id book, interface::CoverSize size) override {
    return library_.later("fetchCover", [&] {
      const Path path = look_up(at_service, book, size);
      if (path) {
        files[{book, size}] = *path;
        ready_.send({book, size});
      }
      return path;
    });
  }
  std::optional<core::Id> coverBook(const core::Id& work) override {
    const auto found = std::ranges::find(library_.books, work, &model::BookSummary::work_id);
    return found == library_.books.end() ? std::nullopt : std::optional(found->id);
  }
  Path workCoverPath(const core::Id& work, interface::CoverSize size) override {  // `files` may have works too
    const Path own = coverPath(coverBook(work).value_or(work), size);
    return own ? own : coverPath(work, size);
  }
  core::Call<Path> fetchWorkCover(core::Id work, interface::CoverSize size) override {
    return library_.later("fetchWorkCover", [&] {
      if (const Path path = look_up(at_service, work, size)) files[{work, size}] = *path;
      return workCoverPath(work, size);
    });
  }
  core::Feed<interface::CoverReady>::Listening onCoverReady(std::function<void(interface::CoverReady)> hear) override {
    return ready_.listen(std::move(hear));
  }

 private:
  static Path look_up(const Covers& covers, const core::Id& book, interface::CoverSize size) {
    const auto found = covers.find({book, size});
    return found == covers.end() ? Path() : found->second;
  }

  FakeLibrary& library_;
  core::Feed<interface::CoverReady> ready_;
};

}  // namespace fakes
