/*
 * Declares a shelves client for tests, with both lists public so that a test can fill them and
 * look at them after a call.
 */
#pragma once
#include "core/interface/shelves.h"
#include "tests/fakes/library.h"

namespace fakes {

class FakeCustomShelvesClient final : public interface::CustomShelvesClient {
 public:
  explicit FakeCustomShelvesClient(FakeLibrary& library) : library_(library) {}

  // A count set here by hand is overwritten when the shelves are listed.
  std::vector<model::MyShelf> shelves;
  std::vector<model::MyShelfWork> works;  // with the shelves that hold them

  core::Call<std::vector<model::MyShelf>> customShelves() override;
  core::Call<model::MyShelf> createCustomShelf(std::string name, std::optional<model::Audience> audience,
                                               std::optional<std::string> description) override;
  core::Call<model::MyShelf> updateCustomShelf(std::string name, model::ShelfSettings settings) override;
  core::Call<std::uint32_t> deleteCustomShelf(std::string name) override;
  core::Call<std::vector<model::MyShelfWork>> customShelfWorks(std::string name) override;

  core::Result<Names> workCustomShelves(const core::Id& work) override;
  core::Call<Names> setWorkCustomShelf(core::Id id, std::string shelf, bool present, std::string title,
                                       std::vector<std::string> authors) override;

 private:
  // Throws not_found for an unknown name. The reference holds until shelves grows or shrinks.
  model::MyShelf& find(const std::string& name);
  model::MyShelf& count(model::MyShelf& shelf) const;

  // Read for new ids and for the collections of owned copies; it has to outlive this client.
  FakeLibrary& library_;
};

}  // namespace fakes
