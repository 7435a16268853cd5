#pragma once
#include "core/interface/catalog.h"
#include "tests/fakes/library.h"

namespace fakes {

class FakeBuyClient final : public interface::BuyClient {
 public:
  explicit FakeBuyClient(FakeLibrary& library) : library_(library) {}

  std::map<core::Id, model::BuyMenu> menus;  // by work; another has an empty one

  core::Call<model::BuyMenu> buyLinks(core::Id work) override;

 private:
  FakeLibrary& library_;
};

}  // namespace fakes
