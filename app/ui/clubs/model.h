#pragma once
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <utility>

#include "app/ui/library/posts.h"
#include "app/ui/social/model.h"
#include "core/model/clubs/club.h"

namespace app {

inline bool hasClubs(const interface::Clients& clients) { return clients.clubs && clients.social; }

// The keys of `library.wishes` that more than one screen reads.
// Whether the club is among the reader's: false once they have left, declined or deleted it.
inline WishKey<bool> myClubKey(const core::Id& club) { return {"club/" + club.text()}; }

// A sheet of clubs. Its model lives in what `content` captures, and ends when the sheet closes.
struct ClubSheet {
  std::function<View()> content;
  double width = 540;
  std::function<bool()> hasInput{};  // that a quit or a sign-out would lose: they ask first
  bool hasChanges() const { return hasInput && hasInput(); }
};

// What all screens of clubs share. Only where there is a client for clubs: library.get<ClubsModel>().
class ClubsModel final : public AccountModel {
 public:
  explicit ClubsModel(LibraryModel&);

  LibraryModel& library;
  SocialModel& social;
  interface::ClubClient& client;

  std::string today() const;  // on this computer: "2025-03-07"

  // A change that arrives though its page or sheet closes; a sign-out waits for it. `end` takes the call's Result, and
  // captures pages and forms only by weak_ptr.
  template <class T, class F>
  void write(core::Call<T> call, F end) {
    posts_.run(std::weak_ptr<void>(), std::move(call), [end](void*, const core::Result<T>& answer) { end(answer); });
  }

  // The same for the form of the open sheet. Closed meanwhile, it comes back if the service refuses.
  template <class T, class F>
  void writeForm(core::Call<T> call, F end) {
    const std::weak_ptr<ClubSheet> from = sheet.peek();
    posts_.run(from, std::move(call), [this, from, end](ClubSheet*, const core::Result<T>& answer) {
      if (!answer && !answer.error().is_cancelled()) sheet.giveBack(from.lock());
      end(answer);
    });
  }

  // To be called when the service has taken a change: the club's page and the lists are read again.
  void changed(const core::Id& club);
  // Hears of that, and of what the service tells of the club, also that events were missed.
  core::Feed<core::Id>::Listening onChange(const core::Id& club, Action);

  std::map<core::Id, std::string> names;  // of those that the reader has come across, for what has no card of them
  std::string nameOf(const core::Id& club) const;
  void close(const core::Id& club);  // its pages, and all above them
  // The service refuses what the reader has open of the club: they are no member any more, or it is gone. The pages
  // that show it close, with one message for all. With `thread`, only that one is gone.
  void lost(const core::Id& club, const core::CoreError& refusal, const core::Id& thread = {});

  // A toast for a read that has failed. `what` goes on from "Couldn't": "load the club".
  void failed(std::string_view what, const core::CoreError&);

  // `dismiss` within it closes it, and so does null.
  FormPlace<ClubSheet> sheet{library, "What you typed for the club isn't saved yet."};
  void present(ClubSheet shown) { sheet = std::make_shared<ClubSheet>(std::move(shown)); }

 private:
  Posts& posts_;
  core::Feed<core::Id> changes_;  // no id: any club
  core::Feed<model::LiveEvent>::Listening listening_;
};

}  // namespace app
