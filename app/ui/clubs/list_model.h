#pragma once
#include <chrono>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "app/paged.h"
#include "app/ui/clubs/model.h"
#include "core/model/clubs/views.h"

namespace app {

class ClubJoinPreviewModel;

// Of their SidebarItems: the list of clubs, and one club by its id.
inline constexpr char clubsKind[] = "clubs", clubKind[] = "club";

// Clubs that the reader has come across, as far as they have been read.
struct FoundClubs {
  model::Page<model::DiscoveredClub> page{};
  Wishes::Moment asked = 0;

  bool has(const core::Id& club) const;
  // The page behind `cursor`, unless that has been added; without the clubs that are here or among the `others`.
  void append(const std::string& cursor, model::Page<model::DiscoveredClub>, const FoundClubs& others);
};

// The reader's clubs and invitations, those to discover, and the ways in and out.
class ClubListModel final : public AccountModel {
 public:
  static constexpr int mostPages = 20;
  explicit ClubListModel(LibraryModel&);

  ClubsModel& clubs;

  // Without those that the reader has left, declined or deleted, also while that can be undone.
  std::vector<model::Club> mine() const { return listed(false); }
  std::vector<model::Club> invites() const { return listed(true); }
  bool isLoaded() const { return mine_.isLoaded; }
  const std::optional<core::CoreError>& loadError() const { return mine_.error; }  // of the last load
  void load() { mine_.refresh(); }
  void reload() override;

  Prop<FoundClubs> friends{}, popular{};
  Prop<bool> discoveryLoaded{false};
  void loadDiscovery() { discovery_.run(); }
  void moreDiscovered(bool ofPopular);

  std::optional<model::Club> card(const core::Id&) const;
  model::Club shown(const model::Club& said, Wishes::Moment asked) const;  // or the card that has come since
  void update(const model::Club&);                                         // in all lists
  void add(const model::Club&);                                            // to the reader's own
  std::optional<std::string> dueText(const model::Club&) const;

  Prop<std::set<core::Id>> answering{};  // the service has not answered a join yet
  void join(const core::Id&);            // or asks to, or accepts the invitation
  void joined(const model::ClubJoinResult&);
  void decline(const model::Club&);
  void leave(const model::Club&);  // these two can be undone
  void remove(const model::Club&);

  Prop<std::shared_ptr<ClubJoinPreviewModel>> joinPreview{};
  bool openInviteLink(const std::string&);  // false: it is none

 private:
  std::vector<model::Club> listed(bool invited) const;
  bool concerns(const model::ClubUpdated&) const;
  void ask(Job&, const model::Cursor&, Paged<model::Club>::Take);
  void take(core::Result<model::ClubsDiscovery>);
  WishRequest leaving(const model::Club&);  // or declining

  Wishes& wishes_;
  Wishes::Moment asking_ = 0, discovering_ = 0;
  Prop<Wishes::Moment> asked_{0};  // the first page of `mine_`
  int pages_ = 0;
  core::Feed<model::LiveEvent>::Listening listening_;
  Paged<model::Club> mine_;
  Refresh discovery_;
  Job job_;
};

// Searches clubs by name, book or author, once the typing pauses.
class ClubSearch {
 public:
  static constexpr std::chrono::milliseconds pause{250};
  explicit ClubSearch(LibraryModel&);

  ClubListModel& list;
  Prop<std::string> text{};  // the last results stay while a new search runs
  Prop<FoundClubs> results{};
  Prop<std::string> resultsQuery{};
  Prop<bool> isSearching{false};
  Prop<std::optional<core::CoreError>> error{};

  bool hasText() const;
  void search();
  void moreResults();

 private:
  void ask(const std::string& query);

  Timer typing_;
  Job job_;
};

// The club behind an invitation's link.
class ClubJoinPreviewModel : public std::enable_shared_from_this<ClubJoinPreviewModel> {
 public:
  ClubJoinPreviewModel(ClubListModel&, std::string link);

  Prop<std::optional<model::Club>> card{};
  Prop<std::optional<core::CoreError>> loadError{};
  Prop<bool> isJoining{false};
  Prop<std::optional<model::ClubJoinResult>> outcome{};

  void load();
  void join();

 private:
  ClubListModel& list_;
  const std::string link_;
  Job job_;
};

}  // namespace app
