/*
 * Draws the sheet that brings in a reading history from a CSV file. ImportView chooses its
 * sections by the model's step and summary: picking a file, uploading, a running import, then the
 * outcome with the means to manage it. The buttons call ImportModel, and what it changes draws the
 * sheet again; the only state kept here is whether the undo question is open. WithImportSheet ties
 * the sheet to one window, and a second sheet for mending a row opens on top.
 */
#include "app/ui/social/import.h"

#include <filesystem>

#include "app/ui/design/looks.h"
#include "app/ui/social/form_sheet.h"
#include "core/model/social/import_texts.h"

namespace app {

using model::Audience;
using model::ImportState;
using model::ImportSummary;
using Step = ImportModel::Step;

// Has no entry for the reader's default, unlike AudiencePicker, since an import is always sent
// with a definite audience. The narrowest comes first.
static std::vector<Choice<Audience>> audiences() {
  std::vector<Choice<Audience>> choices;
  for (const Audience one : {Audience::private_, Audience::followers, Audience::public_})
    choices.push_back({one, std::string(model::audience_label(one))});
  return choices;
}

static View FileFindings(ImportModel& import) {
  using enum model::ImportFormat;
  std::vector<Choice<model::ImportFormat>> layouts;
  for (const model::ImportFormat one : {auto_, goodreads, storygraph, generic})
    layouts.push_back({one, std::string(model::import_format_label(one))});
  // Picking a layout sets import.format, and the model then reads the file again. Until that is
  // done `file` is empty, so the spinner below takes the place of the findings.
  Views rows{Picker("Layout", import.format.bind(), std::move(layouts))};
  if (import.file) {
    const model::ImportPreview& preview = import.file->preview;
    rows.push_back(FormRow("Detected", std::string(model::import_format_label(preview.format))));
    rows.push_back(FormRow("Books", std::to_string(preview.rows)));
    for (const std::string& line : model::left_out_lines(preview)) rows.push_back(Remark(line));
  } else {
    // With neither a file nor an issue, the reading is still under way.
    rows.push_back(import.fileIssue ? IssueLabel(**import.fileIssue) : HStack({Spinner(), "Reading the file…"}));
  }
  return Section("File", std::move(rows));
}

static Views fileSections(ImportModel& import) {
  const char* const question = "Who can see your imported shelves, ratings and reviews?";
  // An empty path gives an empty name, which below stands for "nothing chosen yet".
  const std::string name = std::filesystem::path(*import.path).filename();
  // This only prepares the reader: ImportModel::upload() is what asks for the profile.
  const std::string needsProfile =  // whoever may see them
      import.social.profileState == SocialModel::ProfileState::missing
          ? " They are kept with your reader profile, so you make one first."
          : "";
  return {
      Section(
          {},
          {Text("Bring your shelves, ratings, reviews and reading dates from your own Goodreads or StoryGraph export "
                "(or any CSV with titles and authors). Up to 5,000 books per file." +
                needsProfile)
               .fixed(false, true),
           If(!name.empty(), [&] { return FormRow("File", Text(name).lines(1)); }),
           Button(Label(name.empty() ? "Choose CSV File…" : "Choose Another File…", "doc.badge.plus"),
                  [&import] { import.chooseFile(); })},
          "On Goodreads: My Books › Import and export › Export Library. On StoryGraph: Manage Account › Export "
          "StoryGraph Library."),
      If(!name.empty(), [&] { return FileFindings(import); }),
      Section(
          question, {Picker(question, import.audience.bind(), audiences(), PickerLook::lines)},
          "None of it is posted to anyone's feed. Books you've already shelved or rated here keep what you set. You "
          "can change this later.")};
}

static View Running(ImportModel& import, const ImportSummary& summary) {
  // While paused, the reason takes the place of both the bar and the progress line.
  const auto paused = model::import_paused_text(summary);
  const View state = VStack({.gap = 12, .align = Leading},
                            {Text(model::import_headline(summary)).weight(Weight::semibold),
                             If(!paused, [&] { return ProgressBar(import.progress()).tint(QvlColor::accent); }),
                             Remark(paused.value_or(model::import_progress_line(summary)))});
  // Showing the section calls follow(), which returns at once if the import is already being
  // followed, and takes it up again if following had stopped on an error.
  return Section({}, {state.padding(Vertical, 4).combine(), If(*import.waitNote, Remark)},
                 "We're importing your library in the background. You can leave this screen; we'll let you know when "
                 "it's done.")
      .task([&import] { import.follow(); });
}

static View AnotherButton(ImportModel& import) {
  return Button("Import Another File", [&import] { import.startAnother(); });
}

static View Outcome(ImportModel& import, const ImportSummary& summary) {
  const bool hasFailed = summary.state == ImportState::failed;
  const View lines =
      VStack({.gap = 8, .align = Leading},
             {Label(model::import_headline(summary), hasFailed ? "exclamationmark.triangle" : "checkmark.circle")
                  .weight(Weight::semibold)
                  .color(hasFailed ? QvlColor::orange : QvlColor::ink),
              If(hasFailed && summary.reason, [&] { return Remark(*summary.reason); }),
              ForEach(model::import_count_lines(summary),
                      [](const std::string& line) { return Text(line).font(Callout).fixed(false, true); })});
  // Retry is there if the whole import failed or single rows did: one that is done with 3 failed
  // rows has the button, one with 0 does not.
  return Section(
      {}, {lines.padding(Vertical, 4), If(hasFailed || (summary.counts && summary.counts->failed), [&] {
             return Button(Label("Retry", "arrow.clockwise"), [&import] { import.retry(); }).disabled(import.isWorking);
           })});
}

namespace {

struct Managing {
  ImportModel& import;
  State<bool> confirmUndo{false};

  View body() const {
    // Writes go through changeAudience(), which asks the service, while reads show the model's own
    // value. So the picker falls back by itself if the change is refused.
    const Binding<Audience> audience{[this] { return *import.audience; },
                                     [this](Audience wanted) { import.changeAudience(wanted); }};
    const View undo = Button("Undo This Import…", [this] { confirmUndo = true; }, ButtonRole::destructive);
    return Section({}, {Picker("Who can see these", audience, audiences()).disabled(!import.canManage()),
                        Flow(8, {undo.disabled(!import.canManage()), AnotherButton(import)})})
        .alert(confirmUndo.bind(), [&import = import] {
          return Alert{"Undo this import?",
                       "This takes the books it added off your shelves, with their ratings, reviews, reads and notes. "
                       "Anything you've changed since stays.",
                       {{"Undo Import", [&import] { import.undo(); }, ButtonRole::destructive}}};
        });
  }
};

struct ImportView {
  ImportModel& import;

  Views sections() const {
    if (import.step == Step::pick) return fileSections(import);
    // Past the picking step without a summary, the upload has not been answered yet. From here on
    // the summary can be read without a test.
    if (!*import.summary) return {Section({}, {HStack({Spinner(), "Uploading the file…"})})};
    const ImportSummary& summary = **import.summary;
    const bool isUndone = summary.state == ImportState::undone;
    // The text exists only if the undoing happened while this import was shown. One that was
    // fetched as undone goes on to the outcome, without its rows.
    if (isUndone && import.undoneText)
      return {Section({}, {Label(**import.undoneText, "arrow.uturn.backward.circle"), AnotherButton(import)})};
    // The empty View keeps ImportRows in third place, where it also stands in the list for an
    // ended import.
    if (model::is_active(summary)) return {Running(import, summary), View(), ImportRows{import}};
    return {Outcome(import, summary), Managing{import}, isUndone ? View() : ImportRows{import}};
  }

  View body() const {
    const bool picks = import.step == Step::pick;
    return FormSheet("Import Reading History", sections(),
                     {Button(picks ? "Cancel" : "Done", dismiss, ButtonRole::cancel),
                      If(picks,
                         [&] {
                           return Button(
                                      "Import", [this] { import.upload(); }, ButtonRole::standard)
                               .disabled(!import.canUpload());
                         })})
        .sheet(import.fixing.bind(), [&import = import](const auto& fixing) { return ImportFixSheet(import, fixing); },
               {.width = 460, .height = 560});
  }
};

}  // namespace

View WithImportSheet(ImportModel& import, ImportModel::Window window, const View& content) {
  // Only the window named in shownIn shows the sheet, so several windows can wrap their content
  // with this. Whatever value is written back counts as closing.
  const Binding<bool> shown{[&import, window] { return import.shownIn == window; },
                            [&import, window](bool) { import.closeIn(window); }};
  return content.sheet(shown, [&import] { return ImportView{import}; }, {.width = 540, .height = 660});
}

}  // namespace app
