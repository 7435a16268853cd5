/*
 * Shows the recorded reads of a work or book on its page, with a private note and a sheet for
 * adding past reads. The outer view gets the model for its subject from `AllReads` and starts
 * loading; the section draws that model and loads again when the library changes. The sheet works
 * on the same model, so its dates, switches and issue live there and not in the views.
 */
#include "app/ui/design/looks.h"
#include "app/ui/library/enrichment.h"
#include "app/ui/reading/reads_model.h"
#include "app/ui/reading/views.h"

namespace app {
namespace {

struct AddReadSheet {
  std::shared_ptr<ReadsModel> reads;

  View day(const char* question, Prop<bool>& known, const char* name, Prop<std::int64_t>& moment) const {
    // The switch and the date are separate values. Turning the switch off hides the date but does
    // not clear it, so turning it on again shows the same day. Dates later than now are not
    // offered.
    return VStack({.gap = 12, .align = Leading},
                  {FormRow(question, Toggle({}, known.bind(), ToggleLook::onOff)),
                   If(*known, [&] { return FormRow(name, DateField({}, moment.bind(), {.latest = reads->now()})); })});
  }

  // The sheet is shown by the model's `adding`, so `add` is given no action for closing. While it
  // runs, a second press is blocked and the sheet stays open.
  View body() const {
    return ReadingSheet("Add a Past Read",
                        {day("I know when I started", reads->knowsStart, "Started", reads->startedOn), Divider(),
                         day("I know when I finished", reads->knowsFinish, "Finished", reads->finishedOn),
                         Text("Adds a read of " + reads->subject->title +
                              ". A finish later than your current date read becomes it.")
                             .font(Caption)
                             .color(QvlColor::inkSecondary)
                             .fixed(false, true),
                         If(*reads->addIssue, IssueLabel)},
                        {Spacer(), Button("Cancel", dismiss, ButtonRole::cancel),
                         Button(
                             "Add", [this] { reads->add(); }, ButtonRole::standard)
                             .disabled(reads->isAdding)})
        .keepOpen(reads->isAdding);
  }
};

struct ReadsSection {
  LibraryModel& library;
  std::shared_ptr<ReadsModel> reads;
  State<bool> editingNote{false};

  // The button's label repeats the line, because the same icon stands in each row and would not
  // tell which read it removes.
  View row(const model::WorkRead& read) const {
    const std::string line = readLine(read);
    const View remove =
        Button(Icon("minus.circle").color(QvlColor::inkSecondary), [this, read] { reads->remove(read); })
            .buttonLook(ToolbarButton)
            .label("Remove the read: " + line)
            .tooltip("Remove this read");
    return HStack({.gap = 12}, {Icon("book.closed").color(QvlColor::inkSecondary).silent(),
                                Text(line).font(Body).color(QvlColor::ink), Spacer(), remove})
        .limit({.min_h = 28})
        .id(list_id(read));
  }

  View list() const {
    const View rows =
        VStack({.align = Leading}, {ForEach(*reads->reads, [this](const auto& read) { return row(read); })});
    // Adding needs a work. With only a book, its reads are listed, and if there are none even the
    // line that says so is left out.
    if (!reads->subject->work) return reads->reads->empty() ? View() : rows;
    return Group(
        {reads->reads->empty() ? Text("No reads recorded yet.").font(Subheadline).color(QvlColor::inkSecondary) : rows,
         AccentButton(Label("Add a Past Read…", "plus"), [this] { reads->startAdding(); })});
  }

  View note() const {
    // Holds the model itself, so the save can still run while the section disappears. It is called
    // on submit, by the button, when the field loses focus and on leaving the page, and without
    // asking first whether the note has changed.
    const Action save = [reads = reads] { reads->saveNote(); };
    const View field = Field(reads->note.bind(), {.from = 4, .to = 16, .plain = true, .submit = save})
                           .font(Body)
                           .label("Private note")
                           .focus(editingNote.bind())
                           .padding(10);
    return VStack(
               {.align = Leading},
               {HStack({.align = Baseline},
                       {Text("Private note").font(Subheadline, Weight::semibold).color(QvlColor::ink).silent(),
                        Text("Only you can see this.").font(Caption).color(QvlColor::inkSecondary)}),
                FieldFrame(field, QvlColor::surface, QvlShape::chip, QvlColor::rule), If(*reads->noteIssue, IssueLabel),
                If(reads->noteChanged(), [&] { return AccentButton("Save Note", save); })})
        .onChange(*editingNote,
                  [save, left = !editingNote] {
                    // The change is reported for gaining focus as well as losing it; only losing
                    // it saves.
                    if (left) save();
                  })
        .onDisappear(save);
  }

  View body() const {
    const std::string summary = model::read_summary(reads->reads->size());
    // Until the first load has succeeded there is at most its error to see, so nobody types into a
    // note before the stored one is there.
    const View content = *reads->isLoaded ? Group({list(), note()}) : If(*reads->loadError, IssueLabel);
    // The count is the task's value, so each change of the library loads the reads again.
    return VStack({.gap = 16, .align = Leading},
                  {PageSectionTitle("Your reading", summary.empty() ? std::nullopt : std::optional(summary)), content})
        .sheet(reads->adding.bind(), [this] { return AddReadSheet{reads}; }, {.width = 420})
        .task(*library.get<LibraryChanges>().count, [this] { reads->load(); });
  }
};

struct Reads {  // apart from the section, so that typing makes no model
  LibraryModel* library;
  PageSubject subject;
  bool operator==(const Reads&) const = default;

  View body() const {
    const auto reads = library->get<AllReads>().of(subject);
    return View(ReadsSection{*library, reads}).task(subject, [this, reads] {
      // Set before loading, since the load and the sheet's text both go by the model's subject.
      reads->subject = subject;
      reads->load();
    });
  }
};

}  // namespace

View PageReads(LibraryModel& library, const PageSubject& subject) {
  // Without a client for reading sessions, or with a subject that is neither work nor book, the
  // page has no such section.
  if (!library.clients.reading_sessions || !(subject.work || subject.book)) return {};
  return Reads{&library, subject};
}

}  // namespace app
