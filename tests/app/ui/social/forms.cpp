// What readers change in forms, over the real core: in two windows of one reader and one of another.
#include <random>

#include "app/ui/clubs/meeting.h"
#include "app/ui/clubs/schedule.h"
#include "app/ui/program/app_model.h"
#include "app/ui/social/composer.h"
#include "app/ui/social/inbox_model.h"
#include "app/ui/social/lists_model.h"
#include "app/ui/social/profile_form.h"
#include "core/interface/clubs.h"
#include "core/interface/community.h"
#include "core/model/clubs/rules.h"
#include "local/sample/catalog.h"
#include "tests/fakes/surroundings.h"
#include "tests/local/community.h"
#include "tests/support/seed.h"

namespace app {
namespace {

using core::Id;

// Random forms are opened in several windows over one real service, one field is changed in each,
// and the windows save one after another. Each window has a core and an app of its own, so its
// form knows nothing of the other saves except through the service. A Form gives its fields as
// functions that show and change a value, plus a save that is asked again until it is done. Field
// names are the keys that join the forms to atService(), which is compared with the expected
// values after each step.
struct Forms : support::Readers {
  struct Window {
    Window(Forms& test, const Reader& of, const char* name)
        : core{{test.service.url(), test.service.issuer(), test.folder / name, false}, test.clock, store},
          computer(test.loop) {
      core.session.adopt({of.handle, {}, {}, 2'000'000'000, "Bearer"}, {}, service::SignIn::anybody, {});
      root.emplace(features.clients(), computer.surroundings());
      // The library and the reader's own profile arrive by the loop, and the forms need both, so a
      // window isn't ready before they are there.
      test.loop.until([&] { return root->library.peek() && library().get<SocialModel>().me.peek(); });
    }
    // The app goes first, while the core it works over is still running. Left to the members' own
    // order, root would outlive finish().
    ~Window() { root.reset(), core.finish(); }
    LibraryModel& library() { return *root->library.peek(); }

    // Declared before core, which is built with it; features and the app then build on core.
    // Another order would use members before they exist.
    support::MemoryStore store;
    service::Core core;
    features::Features features{core};
    fakes::FakeSurroundings computer;
    std::optional<AppModel> root;
  };
  // The name must be a key of atService(), as the test looks up the expected value by it.
  struct Field {
    std::string name;
    std::function<std::string()> shown;
    std::function<void(int step)> change;  // to another value
  };
  // save is polled by the loop, so it must bear being called many times. It also holds the form
  // that the fields refer to.
  struct Form {
    std::vector<Field> fields;
    std::function<bool()> save;  // until it gives true
  };

  // Both the choices and the shuffling draw from this one generator, so a run follows from its
  // seed.
  std::mt19937 random{support::seed()};
  std::size_t below(std::size_t n) { return random() % n; }

  const Id work = local::sample::id_of("work", "Emma");
  // As each window read them when it opened.
  const model::BookList list = get(ann.clients.community->saveList({}, {"Sea", "Wet", model::Audience::private_}));
  // Meeting and pick are made with this club's id, so it has to be declared before them.
  const model::Club club =
      get(ann.clients.clubs->createClub({"Owls", "", {}, model::ClubVisibility::public_, model::JoinPolicy::open}));
  const model::ClubMeeting meeting =
      get(ann.clients.clubs->createClubMeeting(club.id, {"2030-11-21T18:00:00Z", 60, "UTC", "Pub", "", "Bring tea"}));
  // The schedule is made for 3 parts, so index 0 is the first and index 2 the last, as
  // plannedBook() and atService() use them.
  const model::ClubPick pick = get(ann.clients.clubs->createClubPick(
      club.id,
      {work, {}, {}, {"2030-01-01", "2030-01-29", {}, *model::default_schedule("2030-01-01", "2030-01-29", 3, {})}}));
  const Id review = get(ann->postReview(work, {.body = "Fine"})).id;

  static std::string said(bool on) { return on ? "yes" : "no"; }
  template <class T>
  static std::string said(const T& value) {
    return json::encode(value);
  }
  // Keeps a reference into the form, not the form. It stays valid only as long as something else,
  // here the Form's save, holds the model.
  static Field text(const char* name, Prop<std::string>& field) {
    return {name, [&field] { return field.peek(); }, [&field](int step) { field = "Words " + std::to_string(step); }};
  }
  template <class T>
  static Field choice(const char* name, Prop<T>& field, T one, T other) {
    // Ignores the step and switches between the two values, so a change always gives another value
    // than the one shown.
    return {name, [&field] { return said(field.peek()); },
            [&field, one, other](int) { field = field.peek() == one ? other : one; }};
  }

  Form profile(Window& at) {
    SocialModel& social = at.library().get<SocialModel>();
    // Saving is over when the social model lets go of the form. While it is still there each poll
    // asks to save again, so a refused attempt is followed by another.
    social.editProfile();
    const std::shared_ptr<ProfileFormModel> form = social.profileForm;
    using enum model::AccountVisibility;
    return {{text("name", form->displayName), text("bio", form->bio),
             choice("visibility", form->accountVisibility, private_, public_)},
            [&social, form] {
              if (social.profileForm.peek()) social.saveProfile(form);
              return !social.profileForm.peek();
            }};
  }
  Form editedList(Window& at) {
    Lists& lists = at.library().get<Lists>();
    // Given the list as it was when the test began, however often it has been saved since. The
    // editor has to find the present values itself.
    lists.edit(list);
    const std::shared_ptr<ListEditorModel> form = lists.editor;
    using enum model::Audience;
    return {{text("title", form->title), text("description", form->description),
             choice("audience", form->audience, private_, public_)},
            [&lists, form] {
              if (lists.editor.peek()) form->save();
              return !lists.editor.peek();
            }};
  }
  Form plannedMeeting(Window& at) {
    // The editor belongs to the test and not to a model, so it is isSaved that tells the end, not
    // a form that disappears. The meeting it gets is the one from the start.
    const auto form = std::make_shared<ClubMeetingEditorModel>(at.library().get<ClubsModel>(), club.id, meeting);
    return {{text("place", form->location),
             text("note", form->note),
             {"start", [form] { return form->form().starts_at; },
              [form](int step) { form->setStartsAt(1'900'000'000'000 + step * 60'000); }}},
            [form] { return form->save(), form->isSaved.peek(); }};
  }
  Form plannedBook(Window& at) {
    const auto form = std::make_shared<ClubScheduleModel>(at.library().get<ClubsModel>(), club.id, pick);
    const auto label = [&](const char* name, std::size_t i) {
      return Field{name, [form, i] { return form->sections.peek().at(i).label; },
                   [form, i](int step) {
                     form->sections.edit([&](auto& all) { all.at(i).label = "Words " + std::to_string(step); });
                   }};
    };
    return {{label("first part", 0),
             label("last part", 2),
             {"end", [form] { return form->form().finish_by; },
              [form](int step) { form->finishBy = form->startsOn.peek() + std::chrono::days(30 + step); }}},
            [form] { return form->save(), form->isSaved.peek(); }};
  }
  Form ownReview(Window& at) {
    Reviews& reviews = at.library().get<Reviews>();
    // This form starts from the page's review, so the page is first loaded until it has the
    // version that the service has now. Otherwise an older body could be put into the composer.
    const auto page = reviews.page(work);
    const std::uint32_t version = get(ann->review(review)).version;
    page->load();
    loop.until([&] { return page->myReview().value_or(model::Review()).version == version; });
    page->compose();
    const std::shared_ptr<ReviewComposerModel> form = reviews.composer;
    return {{text("review", form->body), choice("spoiler", form->spoiler, false, true)}, [&reviews, form] {
              if (reviews.composer.peek()) form->post();
              return !reviews.composer.peek();
            }};
  }
  Form settings(Window& at) {
    NotificationsModel& inbox = at.library().get<NotificationsModel>();
    inbox.loadSettings();
    // Settings have no save button: setting one sends it. The change is kept here until save is
    // called, so that it waits its turn like the changes in the other forms.
    const auto wanted = std::make_shared<Action>();
    const auto toggle = [&](const char* name, bool model::NotificationSettings::* which, auto set) {
      const auto now = [&inbox, which] { return inbox.settings().value_or(model::NotificationSettings()).*which; };
      // The new value is fixed when the change is made, not when it is sent. Two windows that both
      // see "no" both send "yes", whichever comes first.
      return Field{name, [now] { return said(now()); }, [=](int) { *wanted = [=, on = !now()] { set(on); }; }};
    };
    using Settings = model::NotificationSettings;
    return {{toggle("digest", &Settings::email_digest, [&inbox](bool on) { inbox.setEmailDigest(on); }),
             toggle("push", &Settings::push_enabled, [&inbox](bool on) { inbox.setPush(on); })},
            [&at, wanted] {
              // Taken out before it runs, so later polls only wait for the unsent wishes and don't
              // send it again.
              if (const Action once = std::exchange(*wanted, {})) once();
              return at.library().wishes.unsent().empty();
            }};
  }

  // Reads each value from the service through plain clients, past the models, so a model that is
  // wrong about its own state can't hide it.
  std::map<std::string, std::string> atService() {
    const model::MyProfile me = get(ann->myProfile()).value();
    const model::BookList kept = get(ann.clients.community->listPage(list.id, {})).list;
    const model::ClubMeetingForm planned = model::meeting_form(get(ann.clients.clubs->clubMeetings(club.id)).at(0));
    const model::ClubPick read = get(ann.clients.clubs->clubPicks(club.id)).at(0);
    const model::Review written = get(ann->review(review));
    const model::NotificationSettings told = get(ann.clients.community->notificationSettings());
    return {{"name", me.display_name},
            {"bio", me.bio},
            {"visibility", said(me.account_visibility)},
            {"title", kept.title},
            {"description", kept.description},
            {"audience", said(kept.audience)},
            {"place", planned.location},
            {"note", planned.note},
            {"start", planned.starts_at},
            {"first part", read.sections.at(0).label},
            {"last part", read.sections.at(2).label},
            {"end", read.finish_by},
            {"review", written.body},
            {"spoiler", said(written.spoiler)},
            {"digest", said(told.email_digest)},
            {"push", said(told.push_enabled)}};
  }
};

// Each save may change the one field that was edited and nothing else. The windows that save later
// hold forms opened before the earlier saves, so a form that sent all its fields would put old
// values back.
TEST_F(Forms, NoFieldGoesBackToAValueThatSomebodyHadChanged) {
  get(bob.clients.clubs->joinClub(club.id));
  get(ann.clients.clubs->setClubRole(club.id, "bob", model::Role::moderator));
  Window desk(*this, ann, "desk"), laptop(*this, ann, "laptop"), bobs(*this, bob, "bobs");
  using Open = Form (Forms::*)(Window&);
  // The order counts: the first two are the club's forms, which bob may change too, and the last,
  // number 5, is the settings.
  constexpr Open forms[] = {&Forms::plannedMeeting, &Forms::plannedBook, &Forms::profile,
                            &Forms::editedList,     &Forms::ownReview,   &Forms::settings};
  std::map<std::string, std::string> expected = atService();
  for (int step = 0; step < 70; ++step) {
    const std::size_t kind = below(std::size(forms));
    std::vector<Window*> windows{&desk, &laptop};
    if (kind < 2) windows.push_back(&bobs);
    // Shuffles who opens and also who saves first, as the same order is kept through the step.
    std::ranges::shuffle(windows, random);
    std::vector<Form> open;
    for (Window* each : windows) open.push_back((this->*forms[kind])(*each));
    // All forms must show the present values before any is changed, or a stale field would be
    // taken for a lost one.
    for (const Form& form : open)
      for (const Field& field : form.fields)
        loop.until([&] { return field.shown() == expected[field.name]; });  // what the service has now
    // Pointers into open, which isn't changed after this, so they stay valid through the step.
    std::vector<const Field*> changed;
    for (const Form& form : open) changed.push_back(&form.fields[below(form.fields.size())]);
    std::vector<std::string> values;
    for (const Field* field : changed) {
      // At most three windows take part, so the numbers don't repeat: step 3 gives 30, 31 and 32,
      // and step 4 begins at 40.
      field->change(step * 10 + int(values.size()));
      // A setting isn't changed until its save, so the field still shows the old value. The new
      // one is worked out from the expected map: "yes" gives "no".
      values.push_back(kind == 5 ? said(expected[field->name] != "yes") : field->shown());
    }
    std::string said;
    for (std::size_t i = 0; i < open.size(); ++i) {
      // One after another, each to its end. If two windows changed the same field, the later one
      // wins, and the map is overwritten in the same order.
      loop.until(open[i].save);
      expected[changed[i]->name] = values[i];
      said += changed[i]->name + " = " + values[i] + "; ";
    }
    ASSERT_EQ(atService(), expected) << "step " << step << ": " << said;
  }
}

}  // namespace
}  // namespace app
