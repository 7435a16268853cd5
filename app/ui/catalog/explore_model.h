#pragma once
#include <cstdint>
#include <memory>

#include "app/ui/library/model.h"
#include "app/ui/library/work_search.h"

namespace app {

class ClubSearch;
class PeopleModel;

// The account's one search, which finds readers and clubs too. A phone has room for one kind at a time: that of
// `scope`.
class ExploreModel final : public AccountModel, public WorkSearch {
 public:
  explicit ExploreModel(LibraryModel&);
  ~ExploreModel() override;

  enum class Scope : std::uint8_t { books, readers, clubs };
  Prop<Scope> scope{Scope::books};
  std::unique_ptr<PeopleModel> people;  // may be null, as the next
  std::unique_ptr<ClubSearch> clubs;

  void reload() override;  // marks the hits that the library has now

 private:
  void search() override;

  interface::CoverClient* const library_copies_;
  const bool is_combined_;  // all kinds at once
};

}  // namespace app
