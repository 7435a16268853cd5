/*
 * Plays a user's random actions on the devices model while requests are answered late, out of
 * order or with an error. Each step plugs or unplugs a reader, changes the errors, switches the
 * account, acts as the user or lets an answer arrive. After each step the books shown must belong
 * to the selected reader. At the end of a round all answers are let in, and the model must be at
 * rest and agree with the fake readers.
 */
#include "app/ui/devices/model.h"
#include "app/ui/library/leave_question.h"
#include "app/ui/program/app_model.h"
#include "tests/app/late.h"
#include "tests/fakes/clients.h"
#include "tests/support/clock.h"

namespace app {
namespace {

using Activity = DevicesModel::Activity;

// A restless user with up to three readers, whose answers come late, in any order, or fail.
struct RandomUse : Late {
  // The root comes last because it uses the members above it, so it is also destroyed before them.
  struct World {
    fakes::FakeClients fakes;
    support::ManualClock clock;
    FakeDesktop desktop;
    FakeDecoder decoder;
    Preferences preferences;
    AppModel root{{.core = &fakes.core, .reading = &fakes.reading, .devices = &fakes.devices},
                  {[](auto, auto) {}, clock, desktop, decoder, preferences}};
  };
  std::unique_ptr<World> world;
  int pluggings = 0;
  bool is_cancelled = false;  // the operation that runs

  fakes::FakeDeviceClient& client() { return world->fakes.devices; }
  // Looked up on each call, since switching the account replaces the library and its models.
  DevicesModel& model() { return world->root.library.peek()->get<DevicesModel>(); }

  void plugOrUnplug() {
    // With no reader the test can't be true and one is plugged in; with three it can't be false
    // and one is unplugged. The number therefore stays between 0 and 3.
    if (client().readers.size() > below(3)) {
      const std::string id = std::next(client().readers.begin(), long(below(client().readers.size())))->first;
      return client().unplug(id);
    }
    // The number is never used twice, so a late answer for a reader that has gone can't be taken
    // for one about a new reader.
    const std::string id = "r" + std::to_string(++pluggings);
    client().plug(id, "Reader");
    client().put(id, "Only here");
    client().put(id, "The Salt Road", fakes::id(1));
  }

  void act() {
    DevicesModel& devices = model();
    if (devices.devices->empty()) return;
    // The reader acted on need not be the one shown, while the book always comes from the list
    // that is shown.
    const std::string any = (*devices.devices)[below(devices.devices->size())].id, shown = devices.selectedID;
    const auto book =
        devices.details->empty() ? std::nullopt : std::optional((*devices.details)[below(devices.details->size())]);
    switch (below(11)) {
      case 0: return devices.selectedID.set(any);
      case 1: return devices.send({fakes::id(2), fakes::id(3)}, any);
      case 2: return book ? devices.updateOnDevice(*book, shown) : void();
      case 3: return book ? devices.addToLibrary(*book, shown) : void();
      case 4: return book ? devices.markRead(*book, shown) : void();
      case 5: return book ? devices.requestDelete(Ids{book->device_key}) : void();
      case 6: return devices.pendingDelete ? devices.confirmDelete(**devices.pendingDelete) : void();
      case 7: return devices.importHighlights(any);
      case 8: return devices.addAllToLibrary(any);
      case 9: return devices.listBooks(any);
      // Noted before the call, because cancel() may clear the activity.
      default: is_cancelled = bool(devices.activity); return devices.cancel();
    }
  }

  void failOrMend() {
    const char* const methods[] = {"listBooks",   "sendBooks",       "sendPlan",
                                   "deleteBooks", "syncWithLibrary", "updateOnDevice"};
    auto& errors = world->fakes.library.errors;
    // Half of the calls only mend what was broken; the others leave exactly one method failing.
    errors.clear();
    if (below(2)) errors[methods[below(std::size(methods))]] = {core::ErrorCategory::unavailable, "It broke."};
  }

  void switchAccount() {
    // Keeps the old library alive after signing out, so that its devices model can still be asked
    // whether it has come to rest.
    const std::shared_ptr<LibraryModel> first = world->root.library.peek();
    world->root.signOut();
    // Leaving may have to wait for a question or for answers, so both are given in turn until the
    // library is gone.
    while (const auto leaving = world->root.library.peek()) {
      leaving->get<LeaveQuestion>().answer(true);  // books may be on their way
      answerOne();
    }
    // Answers that arrive after the user has left may finish old work but must not start a new
    // job.
    const std::size_t jobs = client().jobs.size();
    answerAll();
    EXPECT_FALSE(first->get<DevicesModel>().running());
    EXPECT_EQ(client().jobs.size(), jobs) << "a job was started for nobody";
    world->fakes.core.is_signed_in = true;
    world->root.signedIn();
    is_cancelled = false;
  }

  // An operation that shows its progress ends with a word, unless the user has cancelled it.
  void answer() {
    DevicesModel& devices = model();
    const std::optional<Activity> before = devices.activity;
    // Old messages are cleared first, so whatever is found afterwards was caused by this one
    // answer.
    if (devices.toast && devices.toast->style != DevicesModel::Toast::progress) devices.dismissToast();
    devices.lastError = std::nullopt;
    const bool was_shown = bool(devices.toast);
    answerOne();
    // The mark is reset only when an operation has really ended, as the end of a cancelled one can
    // take several answers.
    if (!before || devices.activity || std::exchange(is_cancelled, false)) return;
    // A send owes a word even if no toast was up; other operations owe one only if they were
    // showing something.
    if (was_shown || before->kind == Activity::sending) { EXPECT_TRUE(devices.toast || devices.lastError); }
  }
};

TEST_F(RandomUse, OperationsOfTheUserComeToTheirEndAndKeysStayWithTheirReader) {
  // Ends at the first failed round, so the later ones don't bury its messages.
  for (int round = 0; round < 150 && !HasFailure(); ++round) {
    running.clear();
    world = std::make_unique<World>();
    is_cancelled = false;
    for (int step = 0; step < 400; ++step) {
      const std::size_t dice = below(200);
      // Out of 200 steps on average 6 plug or unplug, 4 change the errors, 1 switches the account,
      // 34 act and 155 answer.
      dice < 6 ? plugOrUnplug() : dice < 10 ? failOrMend() : dice < 11 ? switchAccount() : dice < 45 ? act() : answer();
      for (const DevicesModel::Book& book : *model().details)
        ASSERT_TRUE(book.device_key.starts_with(*model().selectedID + "/"));
    }
    // With the errors gone and everything answered, a difference that remains is the model's own.
    world->fakes.library.errors.clear();
    answerAll();

    EXPECT_FALSE(model().running());
    EXPECT_EQ(*model().devices, client().devices());
    EXPECT_EQ(!model().selected(), client().readers.empty());
    // A reader that isn't listed yet has no complete list to compare with.
    if (const auto* shown = model().selected(); shown && shown->is_listed) {
      EXPECT_EQ(*model().details, client().readers.at(shown->id).books);
    }
    for (const std::string& job : client().jobs) {
      std::istringstream words(job);
      std::string method, reader, key;
      // Jobs without a third word name no book and are passed over.
      if (words >> method >> reader >> key) { EXPECT_TRUE(key.starts_with(reader + "/")) << job; }
    }
  }
}

}  // namespace
}  // namespace app
