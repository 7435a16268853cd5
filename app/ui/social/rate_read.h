#pragma once
#include <map>
#include <memory>
#include <optional>
#include <string>

#include "app/ui/social/work_model.h"
#include "core/base/time.h"
#include "core/model/social/optimistic.h"

namespace app {

using ReadDay = std::optional<core::Day>;  // none: the reader does not remember

// On which shelf a work stands, as the library says or else the service, and the rating that marks it read. It lives as
// long as the account: RateRead::of. A change waits until the service's shelf has been read anew, so it never replaces
// a day or an audience that the reader has not changed, and never races with another change of the work.
class RateReadModel {
 public:
  RateReadModel(LibraryModel&, core::Id work);

  struct Rating {
    std::uint8_t halfStars = 0;
    std::optional<core::Id> book{};  // the library's copy
    std::optional<ReadDay> day{};    // none: as it is
    bool operator==(const Rating&) const = default;
  };

  LibraryModel& library;
  const core::Id workID;

  std::optional<model::Shelf> shelf() const;
  HalfStars waitingRating() const;  // not among the wishes yet
  bool isWaiting() const { return is_waiting_ || *waiting_shelf_; }
  bool isSaving() const { return isWaiting() || isRating() || library.wishes.isOpen(shelfKey(workID)); }
  core::Day today() const;
  ReadDay readDay() const;  // today for a work that is not read yet

  void load() { shelf_.run(); }
  void setShelf(model::Shelf);
  void wantToRead();            // unless it stands on a shelf already
  void look() { said(said_); }  // the library may have changed
  void rate(Rating);

 private:
  bool isRating() const;
  void hold();  // who leaves before it is a wish waits for it, or is asked
  std::optional<model::WorkShelf> stands() const;
  void said(std::optional<model::WorkShelf>);
  void take(const core::Result<std::optional<model::WorkShelf>>&);
  void send(model::Shelf);
  void send(const Rating&);
  void fail(model::OptimisticAction, const core::CoreError&, Action again);
  void changed(const model::WorkShelf&);

  std::optional<model::WorkShelf> said_;                           // by the service
  mutable std::optional<std::optional<model::WorkShelf>> stands_;  // looked up when it is shown
  Prop<int> looks_{0};
  Prop<std::optional<model::Shelf>> waiting_shelf_{};
  bool only_adds_ = false;                // that shelf
  Prop<std::optional<Rating>> wanted_{};  // until it is answered
  Prop<bool> is_waiting_{false};          // that rating
  Action shelved_, rated_;                // end the change that is on its way
  Refresh shelf_;
};

class RateRead final : public AccountModel {
 public:
  explicit RateRead(LibraryModel& library) : library_(library) { library.get<Reviews>(); }
  RateReadModel& of(const core::Id& work);
  void reload() override;
  void send(const Action& sent) override;

 private:
  friend class RateReadModel;
  void goOn();  // with the sign-out, once no change waits

  LibraryModel& library_;
  std::map<core::Id, std::unique_ptr<RateReadModel>> works_;
  Action sent_;
};

// What the reader chooses before a rating is saved. The day follows what is known of the work until it is changed.
class RatingPromptModel {
 public:
  RatingPromptModel(RateReadModel&, std::optional<core::Id> book, int halfStars, bool hasRating);

  RateReadModel& work;
  const bool hasRating;
  Prop<std::uint8_t> halfStars{};

  void adjust(int by);
  core::Day date() const;  // also while it does not count
  bool isDateUnknown() const;
  void choose(core::Day date, bool isUnknown);
  std::optional<std::string_view> problem() const;  // with the date
  bool save();                                      // false: there is a problem

 private:
  const std::optional<core::Id> book_;
  Prop<std::optional<std::pair<core::Day, bool>>> chosen_{};
};

}  // namespace app
