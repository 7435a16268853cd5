// Whatever happens in whatever order: a text is stored, still there, or given up by the reader's choice.
#include <random>

#include "app/ui/reading/progress_update.h"
#include "app/ui/reading/reads_model.h"
#include "core/base/text.h"
#include "tests/app/ui/reading/window.h"
#include "tests/support/seed.h"

using namespace app;

namespace {

// Takes random steps and compares, as it goes, what was last typed with what is shown or stored.
// Typing, saving, failing calls and leaving thus meet in orders nobody would write down.
struct Typing : Window {
  std::mt19937 random{support::seed()};

  // So few texts make repeats and name clashes frequent. "a" and "a " differ only in a blank that
  // trimming drops.
  std::string text() { return std::array{"", "a", "a ", "ab"}[random() % 4]; }
  void breakOrMend(const char* call) {
    // erase() returns how many entries it removed. Zero means that the call was working, so now it
    // is made to fail.
    if (!fakes.library.errors.erase(call)) fakes.library.errors[call] = full;
  }
};

TEST_F(Typing, APrivateNoteIsNeverLost) {
  const auto& stored = fakes.reading_sessions.works[fakes::id(101)].personal.private_note;
  const auto page = [&] {
    const auto model = library.get<AllReads>().of(subjectOf(fakes.library.book(fakes::id(1))));
    // Only starts the load. The loop isn't run here, so a note can be typed before the stored one
    // arrives.
    return model->load(), model;
  };
  std::shared_ptr<ReadsModel> shown;
  std::string typed;

  for (int step = 0; step < 2000; ++step) {
    switch (random() % 8) {
      case 0:
        // Closing the page saves first. typed isn't reset, so the next page must show the same
        // text even if that save was refused.
        if (shown) shown->saveNote();
        shown = shown ? nullptr : page();
        break;
      case 1: loop.run_steps(); break;
      case 2: breakOrMend("setWorkPrivateNote"); break;
      case 3:
        if (shown) random() % 2 ? shown->load() : shown->saveNote();
        break;
      case 4: {
        const Leaving leaving = leave(random() % 2);
        // After discarding, the stored note is what counts. Leaving without a question is allowed
        // only if everything typed is already stored.
        if (leaving == Leaving::discarded) typed = stored.value_or("");
        if (leaving == Leaving::unasked) { ASSERT_EQ(stored.value_or(""), core::trim(typed)); }
        break;
      }
      default:
        if (shown) shown->note = typed = text();
    }
    // Compared without outer blanks, because the stored note is trimmed while the field may keep
    // them.
    if (shown) { ASSERT_EQ(core::trim(*shown->note), core::trim(typed)); }
  }
}

TEST_F(Typing, AShelfsNameAndDescriptionAreNeverLost) {
  CustomShelvesModel& shelves = library.get<CustomShelvesModel>();
  std::vector<model::MyShelf>& stored = fakes.custom_shelves.shelves;
  std::string name, description;  // as last typed; both empty when there is nothing to lose
  const auto isKept = [&] {
    // A description without a name is something to lose and has no shelf to be found on, so it
    // counts as not kept. For "a " with no description, any shelf called "a" will do.
    return (core::trim(name).empty() && description.empty()) || std::ranges::any_of(stored, [&](const auto& shelf) {
             // One that was given the name of another may have come to that one's description.
             return shelf.name == core::trim(name) && (description.empty() || shelf.description == description);
           });
  };

  for (int step = 0; step < 2000; ++step) {
    const auto editor = shelves.shelfEditor.peek();
    if (!editor) {
      // A closed editor means that its text was saved or given up, so nothing typed may be missing
      // now.
      ASSERT_TRUE(isKept()) << name << '/' << description;
      if (stored.size() > 1) stored.erase(stored.begin());  // by another computer; one is left to clash with
      changed();
      // The || binds before the ?:, so an empty list leads to a new shelf and front() is reached
      // only when there is one.
      stored.empty() || random() % 2 ? shelves.newCustomShelf() : shelves.editCustomShelf(stored.front().name);
      // Starts from what the editor itself shows, as an existing shelf brings its own name and
      // description.
      name = shelves.shelfEditor.peek()->name, description = shelves.shelfEditor.peek()->description;
      continue;
    }
    // While the editor is open, failed or running saves must not alter its text, not even its
    // blanks.
    ASSERT_EQ(std::pair(*editor->name, *editor->description), std::pair(name, description));
    switch (random() % 9) {
      case 0: editor->name = name = text(); break;
      case 1: editor->description = description = text(); break;
      case 2: breakOrMend(random() % 2 ? "createCustomShelf" : "updateCustomShelf"); break;
      case 3: {
        const Leaving leaving = leave(random() % 2);
        if (leaving == Leaving::discarded) name = description = "";
        if (leaving == Leaving::unasked) { ASSERT_TRUE(isKept()) << name << '/' << description; }
        break;
      }
      case 4:
      case 5: loop.run_steps(); break;
      // Three of nine steps save, often while an earlier save is still waiting for the loop.
      default: shelves.saveEditor();
    }
  }
}

TEST_F(Typing, AProgressAndItsNoteAreNeverLost) {
  auto& open = library.get<ProgressUpdates>().open;
  auto& stored = fakes.reading_year.percents[fakes::id(1)];
  std::string typed, shared;
  int percent = 0;
  const auto share = [&](const core::Id&, std::uint8_t, const std::optional<std::string>& note) {
    // The note counts as shared once the delayed call is carried out, not when it is asked for.
    return fakes.library.later("shareProgress", [&] { shared = note.value_or(""); });
  };
  const auto isKept = [&] { return stored == percent && shared == core::trim(typed); };

  for (int step = 0; step < 2000; ++step) {
    if (!open.peek()) {
      ASSERT_TRUE(isKept()) << percent << '/' << typed;
      typed = shared = "";
      // The next form begins at the percentage last chosen, with an empty note, so both sides of
      // the comparison start out equal.
      open = std::make_shared<ProgressUpdateModel>(library, subjectOf(fakes.library.books[0]), percent, share);
      open.peek()->share = true;
    }
    ProgressUpdateModel& update = *open.peek();
    ASSERT_EQ(std::pair(update.whole(), *update.note), std::pair(percent, typed));
    switch (random() % 7) {
      case 0:
        if (!update.saving) update.note = typed = text();  // the form is closed while it saves
        break;
      case 1:
        if (!update.saving) update.percent = percent = int(random() % 3) * 50;
        break;
      case 2: breakOrMend(random() % 2 ? "setManualProgress" : "shareProgress"); break;
      case 3: {
        const Leaving leaving = leave(random() % 2);
        // Percentage and note fall back separately, since the progress may have been saved
        // although its note was refused.
        if (leaving == Leaving::discarded) percent = stored, typed = shared;
        if (leaving == Leaving::unasked) { ASSERT_TRUE(isKept()) << percent << '/' << typed; }
        break;
      }
      case 4: loop.run_steps(); break;
      // Only the callback closes the form, which leads to the isKept() check at the top of the
      // next step.
      default: update.saveAndShare([&] { open = nullptr; });
    }
  }
}

}  // namespace
