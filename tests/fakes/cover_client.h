/*
 * Declares a cover client for tests, whose two public maps a test fills by hand.
 */
#pragma once
#include "core/interface/library.h"
#include "tests/fakes/library.h"

namespace fakes {

class FakeCoverClient final : public interface::CoverClient {
 public:
  explicit FakeCoverClient(FakeLibrary& library) : library_(library) {}

  using Covers = std::map<std::pair<core::Id, interface::CoverSize>, std::filesystem::path>;
  // Keyed by id and size, so a cover in one size doesn't answer for another.
  Covers files, at_service;  // here, and what can be fetched

  Path coverPath(const core::Id& book, interface::CoverSize size) override { return look_up(files, book, size); }
  core::Call<Path> fetchCover(core::Id book, interface::CoverSize size) override;
  std::optional<core::Id> coverBook(const core::Id& work) override;
  std::optional<core::Id> ownedBook(const core::Id& work) override { return coverBook(work); }
  Path workCoverPath(const core::Id& work, interface::CoverSize size) override;
  core::Call<Path> fetchWorkCover(core::Id work, interface::CoverSize size) override;
  core::Feed<interface::CoverReady>::Listening onCoverReady(std::function<void(interface::CoverReady)> hear) override;

 private:
  // A pair that isn't there gives an empty Path and no failure.
  static Path look_up(const Covers& covers, const core::Id& book, interface::CoverSize size);

  FakeLibrary& library_;
  // Only fetchCover sends here, and only when it found a cover; fetchWorkCover sends nothing.
  core::Feed<interface::CoverReady> ready_;
};

}  // namespace fakes
