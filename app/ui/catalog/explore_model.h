#pragma once
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "app/job.h"
#include "app/ui/library/model.h"
#include "core/model/catalog/search.h"

namespace app {

class ClubSearch;
class PeopleModel;

// One text that searches the catalog. The account's one, library.get<ExploreModel>(), finds readers and clubs too; a
// picker of books makes its own from the client. A phone has room for one kind at a time: that of `scope`.
class ExploreModel final : public AccountModel {
 public:
  explicit ExploreModel(interface::CatalogSearchClient*);  // null: nothing is found
  explicit ExploreModel(LibraryModel&);
  ~ExploreModel() override;

  static constexpr const char* booksPrompt = "Any book: title, author or ISBN";

  enum class Scope : std::uint8_t { books, readers, clubs };
  enum class Phase : std::uint8_t { idle, searching, results, noResults, unreachable, failed };
  Prop<std::string> text{};  // each change searches; the last hits stay meanwhile, and below a failure
  Prop<Scope> scope{Scope::books};
  Prop<Phase> phase{Phase::idle};
  Prop<std::string> failure{};  // while `failed`
  Prop<std::vector<model::CatalogHit>> hits{};
  Prop<std::string> resultsQuery{};
  Prop<bool> moreComing{false};
  Prop<std::optional<model::CatalogNotice>> notice{};
  std::unique_ptr<PeopleModel> people;  // null: books only
  std::unique_ptr<ClubSearch> clubs;    // may be null too

  bool canSearchBooks() const { return bool(client_); }
  bool isSearching() const;
  void retry();
  void clear() { text = ""; }
  void reload() override;  // marks the hits that the library has now

 private:
  void search();
  void ask(core::Call<model::CatalogSearchOutcome>);
  void take(model::CatalogSearchOutcome);
  void rest();

  const std::unique_ptr<interface::CatalogSearchClient> client_;
  interface::CoverClient* library_copies_ = nullptr;
  bool is_combined_ = false;  // all kinds at once
  Job job_;
};

}  // namespace app
