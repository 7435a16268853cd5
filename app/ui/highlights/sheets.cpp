/*
 * Supplies what surrounds the list of highlights: the sheets for linking and adding, the bar of an
 * import and the alert for errors. HighlightsChrome puts them around a content view, and the state
 * of the models decides what shows: a sheet is open while linking or adding says so, the bar while
 * there is an import status, the alert while there is a last error. Closing one resets that state.
 * The daily review uses highlightErrors by itself.
 */
#include "app/ui/design/texts.h"
#include "app/ui/highlights/files.h"
#include "app/ui/highlights/views.h"
#include "core/base/text.h"

namespace app {
namespace {

using model::Highlight;

// --- Link to a book

struct LinkCandidates {
  Prop<Browse::Books> books{};
  // Tells an empty list before the first answer from one after it, so that the sheet does not
  // claim too early that nothing matches.
  Prop<bool> isListed{false};
  Job job;

  void search(interface::CoreClient& core, const std::string& query) {
    const std::string words(core::trim(query));
    job.cancel();
    // A query of nothing but spaces lists the library's books instead of searching, so an emptied
    // field still offers something to choose.
    job.run(words.empty() ? core.listBooks({model::SortKey::title, true}) : core.search(words),
            [this](core::Result<Browse::Books> found) {
              // A cancelled search was replaced by a later one, so it must neither empty the books
              // nor mark them as listed. Other failures leave an empty list.
              if (!found && found.error().is_cancelled()) return;
              books.edit([&](Browse::Books& all) { all = std::move(found).value_or(Browse::Books()); });
              isListed = true;
            });
  }
};

struct LinkBookSheet {
  HighlightsModel& model;
  // A copy, so the sheet does not depend on the model's linking, which is reset when it closes.
  Highlight highlight;
  // The field starts with the title given by the source, so the first search already looks for the
  // likely book. Without such a title it starts empty and the library is listed.
  State<std::string> query{highlight.source_title.value_or("")};
  State<std::shared_ptr<LinkCandidates>> candidates{std::make_shared<LinkCandidates>()};

  // An empty optional unlinks the highlight; the Unlink button passes just that. The id is
  // captured by value, so the action does not need the sheet itself.
  Action linkTo(std::optional<core::Id> book) const {
    return [&model = model, id = highlight.id, book] { model.link(id, book); };
  }
  View row(const model::BookSummary& book) const {
    const View authors = If(!book.metadata.authors.empty(),
                            [&] { return Text(authorLine(book)).font(Caption).color(QvlColor::inkSecondary); });
    const View label = VStack({.gap = 2, .align = Leading}, {Text(displayTitle(book)), authors});
    return Button(label.lines(1).padding(Vertical, 4).fillWidth(Leading), linkTo(book.id)).buttonLook(ToolbarButton);
  }
  View list() const {
    const std::shared_ptr<LinkCandidates> found = candidates;
    if (found->books->empty())
      return Text(found->isListed ? "No book of your library matches." : "").color(QvlColor::inkSecondary);
    const auto at = [found](std::size_t i) {  // the next search may have found fewer before the next evaluation
      return i < found->books.peek().size() ? &found->books.peek()[i] : nullptr;
    };
    // Rows are asked for by index and may be out of range by then. If 10 books shrink to 4, row 7
    // takes the key "7" in place of an id and draws nothing.
    return Scroll(
        LazyList(0, {found->books->size(), [at](std::size_t i) { return at(i) ? at(i)->id.text() : std::to_string(i); },
                     [this, at](std::size_t i) {
                       return If(at(i), [this](const model::BookSummary& book) { return row(book); });
                     }}));
  }

  View body() const {
    const View search =
        Field(query.bind(), {.hint = highlight.source_title.value_or("Search your library"), .search = true})
            .label("Search your library")
            .defaultFocus();
    // The task depends on the query, so a changed text starts another search, which cancels the
    // one before. Unlink is offered only if there is a book to unlink.
    return VStack(
               {.gap = 16, .align = Leading},
               {Text("Link to Book").serif(Title2).heading(), search, list().fill(),
                HStack({If(highlight.book_id, [this] { return Button("Unlink", linkTo({}), ButtonRole::destructive); }),
                        Spacer(), Button("Cancel", dismiss, ButtonRole::cancel)})})
        .padding(24)
        .task(*query, [this] { (*candidates)->search(*model.library.clients.core, query); });
  }
};

// --- Add by hand

struct AddHighlightSheet {
  HighlightsModel& model;

  View body() const {
    using Draft = HighlightsModel::Draft;
    // Binds a field straight to one member of the model's draft, so the typed text lives in the
    // model and not in this view. Submitting either field adds the highlight, as the button does.
    const auto field = [this](const char* name, std::string Draft::* text, int from, int to) {
      const Action add = [this] { model.add(); };
      return FormField(name,
                       Field(model.draft.bind().member(text), {.from = from, .to = to, .submit = add}).label(name));
    };
    // Typed text in either field guards the sheet's input, and a running add keeps it open, so
    // that an error can still be shown in it.
    return VStack({.gap = 16, .align = Leading},
                  {Text("Add Highlight").serif(Title2).heading(), field("Quote", &Draft::text, 3, 8),
                   field("Note", &Draft::note, 2, 6),
                   If(!model.addError->empty(), [this] { return IssueLabel(model.addError); }),
                   HStack({Spacer(), Button("Cancel", dismiss, ButtonRole::cancel),
                           Button(
                               "Add", [this] { model.add(); }, ButtonRole::standard)
                               .disabled(model.draft->isBlank() || model.isAdding)})})
        .padding(24)
        .guardInput(!model.draft->text.empty() || !model.draft->note.empty())
        .keepOpen(model.isAdding);
  }
};

// --- The import

struct ImportBar {
  HighlightFiles& files;

  View body() const {
    if (!*files.importStatus) return {};
    const model::HighlightImport& job = **files.importStatus;
    // The order decides the sign: a running import shows the spinner whatever its status, failure
    // is tested before completion, and the clock is left for a job that is neither.
    const View sign = files.isImporting ? Spinner().controlSize(ControlSize::small)
                                        : Icon(has_failed(job)    ? "xmark.octagon"
                                               : is_finished(job) ? "checkmark.circle"
                                                                  : "clock");
    // While the import runs the button cancels it. Afterwards it clears the status, which removes
    // the bar.
    const View end = files.isImporting ? Button("Cancel", [this] { files.cancelImport(); })
                                       : Button(Icon("xmark").color(QvlColor::inkSecondary),
                                                [this] { files.importStatus = std::nullopt; })
                                             .label("Close")
                                             .tooltip("Close");
    const std::vector<std::string> errors = error_lines(job);
    const View rows = ForEach(
        errors, [](const std::string& line) { return Text(line).color(QvlColor::inkSecondary).lines(1).selectable(); });
    // With error lines below the summary the row is aligned to the top, so that the sign stays
    // beside the summary instead of halfway down the errors.
    const View bar = HStack({.align = errors.empty() ? Center : Top},
                            {sign.silent(), VStack({.gap = 2, .align = Leading}, {Text(summary(job)).live(), rows}),
                             Spacer(), end.buttonLook(BorderlessButton)});
    return VStack({.gap = 0}, {Divider(), bar.font(Caption).padding(Horizontal, 12).padding(Vertical, 8)})
        .background(QvlColor::paper)
        .tag("highlight-import-status");
  }
};

}  // namespace

// Captures the error property by reference, so the alert follows later errors too. The message
// checks it again, because it may have been cleared by the time the text is built.
Modifier highlightErrors(HighlightsModel& model) {
  return [&error = model.lastError](const View& content) {
    return content.alert({[&error] { return bool(error); }, [&error](bool) { error = std::nullopt; }}, [&error] {
      return Alert{.title = "Highlights", .message = error ? firstIssue(**error) : ""};
    });
  };
}

// The link sheet checks linking once more before dereferencing it, since its content may be built
// after the sheet was closed.
Modifier HighlightsChrome(HighlightsModel& model) {
  return [&model](const View& content) {
    return VStack({.gap = 0}, {content, ImportBar{model.library.get<HighlightFiles>()}})
        .sheet({[&model] { return bool(model.linking); }, [&model](bool) { model.linking = std::nullopt; }},
               [&model] { return model.linking ? View(LinkBookSheet{model, **model.linking}) : View(); },
               {.width = 440, .height = 460})
        .sheet(model.adding.bind(), [&model] { return AddHighlightSheet{model}; }, {.width = 480})
        .with(highlightErrors(model));
  };
}

}  // namespace app
