#pragma once
#include <cstdint>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "app/refresh.h"
#include "app/ui/design/avatars.h"
#include "app/ui/library/form_place.h"
#include "app/ui/library/model.h"
#include "core/model/social/people.h"
#include "core/model/social/report.h"

namespace app {

class ProfileFormModel;
class ReportModel;

// The keys of `library.wishes`. Whatever shows one of these things reads it through them.
inline WishKey<model::FollowStatus> followKey(const std::string& handle) { return {"follow/" + handle}; }
inline WishKey<bool> muteKey(const std::string& handle) { return {"mute/" + handle}; }
inline WishKey<bool> blockKey(const std::string& handle) { return {"block/" + handle}; }
// In half stars.
inline WishKey<std::optional<std::uint8_t>> ratingKey(const core::Id& work) { return {"rating/" + work.text()}; }
inline WishKey<std::optional<model::Shelf>> shelfKey(const core::Id& work) { return {"shelf/" + work.text()}; }
inline WishKey<bool> quoteKey(const core::Id& quote) { return {"quote/" + quote.text()}; }  // whether it stands
// Whether the reader's own review of the work stands.
inline WishKey<bool> reviewKey(const core::Id& work) { return {"review/" + work.text()}; }

// What all social features share: who the reader is to others, how they stand to them, and the way of errors. Only
// where there is a social client: library.get<SocialModel>().
class SocialModel final : public AccountModel {
 public:
  explicit SocialModel(LibraryModel&);
  ~SocialModel() override;

  LibraryModel& library;
  interface::SocialClient& client;
  AvatarStore avatars;

  // --- The reader's own profile
  enum class ProfileState : std::uint8_t { unknown, missing, present };
  Prop<ProfileState> profileState{ProfileState::unknown};
  Prop<std::optional<model::MyProfile>> me{};      // while present
  Prop<std::optional<core::CoreError>> meError{};  // of the last load
  std::optional<std::string> myHandle() const;
  std::optional<model::ProfileSummary> myProfileSummary() const;
  bool isMe(const std::string& handle) const { return myHandle() == handle; }

  void loadMe() { me_.run(); }
  void reload() override;
  // Opens the form, above any other sheet. It follows what the service says now; an empty one waits for that, since the
  // reader may have made their profile on another computer.
  void editProfile();
  void saveProfile(const std::shared_ptr<ProfileFormModel>&);  // arrives though the form closes
  // Before a change that needs a profile. False: there is none, and the form opens; once one is made, `again` is
  // called. While that is unknown, the service decides.
  bool requireProfile(Action again);
  void afterProfile(Action);  // also waits until it is known whether there is one

  // --- What SocialSheets shows
  // The reader is in that window, so the profile's form and errors come up there, and only there.
  Prop<bool> isInSettings{false};
  FormPlace<ProfileFormModel> profileForm;
  FormPlace<ReportModel> reportForm;
  Prop<std::optional<std::string>> confirmBlock{};  // a handle; set it to ask
  Prop<std::optional<core::CoreError>> lastError{};

  // A missing profile opens the form, a cancelled call says nothing, all else is an alert. A failed wish needs no call.
  void handle(const core::CoreError&);
  void inform(std::string message);  // a toast
  // Who hears the window learns in no other way that what they wrote has arrived.
  void sayPosted() const { library.surroundings.desktop.announce("Posted"); }
  void report(model::ReportTargetType, std::string id, std::string subject);

  // --- Other readers. `asked` is `library.wishes.now()` of when the service was asked; 0 for what was stored.
  model::FollowStatus following(const std::string& handle, model::FollowStatus said, Wishes::Moment asked) const;
  bool isBlocked(const std::string& handle) const;
  // No answer tells of a block, so whom the reader has blocked on another computer is guessed. What they did here
  // counts before that.
  void guessBlocked(const std::string& handle, bool);
  // Guesses it of one who is there: if the reader blocks them, the service finds nothing but their profile.
  void askIfBlocked(const std::string& handle, Job&);
  bool hides(const std::string& handle, Wishes::Moment asked) const;  // muted since, or blocked: filter them out
  void follow(const std::string& handle, model::AccountVisibility);
  void unfollow(const std::string& handle);  // or withdraws the request; can be undone
  // What a follow button does. Nothing while a follow of that reader is on its way: a double click is one click.
  void toggleFollow(const std::string& handle, model::FollowStatus shown, model::AccountVisibility);
  Prop<std::set<std::string>> followsUnderWay{};
  void setMuted(const std::string& handle, bool);
  void setBlocked(const std::string& handle, bool);
  // Rises when the service has taken a follow, mute or block, or the end of one: the reader may see other things now.
  Prop<int> relations{0};

  // For the timeline, which follows all this while no view shows it. `hiding`: `hides` may answer otherwise now.
  // `edited`: the reader has changed a review, of which the service tells nobody.
  enum class Change : std::uint8_t { profile, hiding, followed, related, edited };
  std::function<void(Change, const std::string& handle)> onChange{};

 private:
  void take(core::Result<std::optional<model::MyProfile>>);
  void setMe(std::optional<model::MyProfile>);
  void openProfileForm();
  void related(const std::string& handle, Change = Change::related);
  void tell(Change, const std::string& handle = {}) const;

  Prop<std::set<std::string>> guessed_{};  // whom they have blocked
  bool opens_form_ = false;                // when the profile has been read
  std::vector<Action> wanted_;             // what waits for a profile, until the form is closed without one
  bool is_saving_ = false;
  Action unlisten_;
  core::Feed<model::LiveEvent>::Listening listening_;
  Refresh me_;
  Job job_;
};

// sheets.cpp: the forms, the question before a block and the alert, around a window's content; and the readers'
// pictures for all within.
struct SocialSheets {
  SocialModel& social;
  View content;
  View body() const;
};

// sheets.cpp: "Mute @ann" and "Block @ann", which asks first, for the menu of what another reader wrote. The item that
// reports it stands before them: `reportTitle` is "Report Review…", `subject` "@ann's review".
struct Reportable {
  std::string reportTitle;
  model::ReportTargetType target{};
  std::string id, subject;
};
View AuthorMenuItems(SocialModel&, const std::string& handle, const Reportable&);

}  // namespace app
