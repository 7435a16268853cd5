#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "app/ui/social/model.h"
#include "core/model/social/pages.h"

namespace app {

// Finds readers, and holds those who are suggested. The account's one serves the window's search; what has a search of
// its own makes another.
class PeopleModel final : public AccountModel {
 public:
  explicit PeopleModel(LibraryModel&);

  SocialModel& social;

  // --- Search
  enum class SearchPhase : std::uint8_t { idle, searching, results, noResults, failed };
  Prop<std::string> text{};  // each change searches; the last results stay meanwhile
  Prop<std::string> resultsQuery{}, failure{};
  Prop<std::vector<model::ProfileSummary>> recent;
  Prop<std::optional<std::size_t>> highlighted{};  // of the results while searching, else of the recent people

  bool isSearching() const;
  SearchPhase phase() const;
  void search();  // again
  void clear();
  void moveHighlight(int step);
  void activateHighlighted();
  void open(const model::ProfileSummary&);
  void removeRecent(const std::string& handle);
  void clearRecent();

  // These lists are what the service said with the reader's wishes laid over it: who is followed is so in
  // `relationship`, and who was muted, blocked or dismissed is left out.
  std::vector<model::PersonResult> results() const;
  std::vector<model::SuggestedPerson> suggestions() const;
  std::vector<model::SuggestedPerson> shown(const std::vector<model::SuggestedPerson>&, Wishes::Moment asked) const;
  std::vector<model::SuggestedPerson> starterSet() const;  // the first few who are not followed yet

  void toggleFollow(const model::PersonResult&);
  Prop<bool> suggestionsLoaded{false};
  void loadSuggestions(std::uint32_t limit);
  void followAll();
  // Who is followed by now is suggested no more. Called when a page of suggestions is left, since until then its rows
  // stay where they are.
  void dropFollowed();
  void dropFollowed(std::vector<model::SuggestedPerson>&) const;
  void dismiss(const std::string& handle);

 private:
  template <class T>
  struct Answer {
    std::vector<T> people{};
    Wishes::Moment asked = 0;
  };
  bool layWishesOver(model::PersonResult&, Wishes::Moment asked) const;  // false: they are not shown

  Prop<SearchPhase> phase_{SearchPhase::idle};
  Prop<Answer<model::PersonResult>> results_{};
  Prop<Answer<model::SuggestedPerson>> suggestions_{};
  Job searching_, suggesting_;
};

}  // namespace app
