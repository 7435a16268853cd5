/*
 * Keeps one draft text per form in memory; an empty draft removes the entry, and a form without
 * one reads as empty.
 */
#pragma once
#include "core/interface/drafts.h"
#include "tests/fakes/library.h"

namespace fakes {

class FakeDraftsClient final : public interface::DraftsClient {
 public:
  explicit FakeDraftsClient(FakeLibrary& library) : library_(library) {}

  std::map<std::string, std::string> kept;  // by form

  std::string draft(const std::string& form) override {
    const auto found = kept.find(form);
    return found == kept.end() ? "" : found->second;
  }
  core::Call<void> keepDraft(std::string form, std::string draft) override {
    // The casts give both branches one type, as `erase` and the assignment return different ones.
    return library_.later("keepDraft", [&] { draft.empty() ? void(kept.erase(form)) : void(kept[form] = draft); });
  }

 private:
  FakeLibrary& library_;
};

}  // namespace fakes
