#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "core/base/call.h"
#include "core/model/reading/my_shelf.h"

namespace interface {

// The reader's own shelves, by name. They hold works, with or without a copy in the library.
class CustomShelvesClient {
 public:
  using Names = std::vector<std::string>;
  virtual ~CustomShelvesClient() = default;
  virtual core::Call<std::vector<model::MyShelf>> customShelves() = 0;
  virtual core::Call<model::MyShelf> createCustomShelf(std::string name, std::optional<model::Audience>,
                                                       std::optional<std::string> description) = 0;
  virtual core::Call<model::MyShelf> updateCustomShelf(std::string name, model::ShelfSettings) = 0;
  virtual core::Call<std::uint32_t> deleteCustomShelf(std::string name) = 0;  // how many works stood on it
  virtual core::Call<std::vector<model::MyShelfWork>> customShelfWorks(std::string name) = 0;

  virtual core::Result<Names> workCustomShelves(const core::Id& work) = 0;
  // Gives the work's shelves afterwards. Title and authors are kept with a work that has no copy.
  virtual core::Call<Names> setWorkCustomShelf(core::Id work, std::string shelf, bool present, std::string title,
                                               std::vector<std::string> authors) = 0;
};

}  // namespace interface
