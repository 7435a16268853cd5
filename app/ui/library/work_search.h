#pragma once
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "app/job.h"
#include "app/ui/design/tokens.h"
#include "core/interface/catalog.h"
#include "core/model/catalog/search.h"

namespace app {

// One text that searches the catalog.
class WorkSearch {
 public:
  explicit WorkSearch(interface::CatalogSearchClient*);  // null: nothing is found
  virtual ~WorkSearch() = default;

  static constexpr const char* booksPrompt = "Any book: title, author or ISBN";

  enum class Phase : std::uint8_t { idle, searching, results, noResults, unreachable, failed };
  Prop<std::string> text{};  // each change searches; the last hits stay meanwhile, and below a failure
  Prop<Phase> phase{Phase::idle};
  Prop<std::string> failure{};  // while `failed`
  Prop<std::vector<model::CatalogHit>> hits{};
  Prop<std::string> resultsQuery{};
  Prop<bool> moreComing{false};
  Prop<std::optional<model::CatalogNotice>> notice{};

  bool canSearchBooks() const { return bool(client_); }
  bool isSearching() const;
  void retry();
  void clear() { text = ""; }

 protected:
  virtual void search();

 private:
  void ask(core::Call<model::CatalogSearchOutcome>);
  void take(model::CatalogSearchOutcome);
  void rest();

  const std::unique_ptr<interface::CatalogSearchClient> client_;
  Job job_;
};

}  // namespace app
