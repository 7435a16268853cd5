/*
 * Makes a smart shelf from a name and a query. The form starts with the search in force, keeps a
 * draft of what is typed, and allows creating only when both fields pass. create() marks the form
 * as busy and holds it until the answer comes, which either closes it or gives it back with the
 * problem. The view only binds the fields and calls create().
 */
#include "app/ui/window/new_shelf.h"

#include "app/ui/design/looks.h"
#include "app/ui/design/texts.h"
#include "app/ui/library/posts.h"
#include "core/base/text.h"
#include "core/json/codec.h"
#include "core/model/library/query.h"

namespace app {

// begun_ is read from query, so query must stay declared before it. isTyped() compares the two, by
// which an untouched query doesn't count as something to lose.
NewShelfForm::NewShelfForm(LibraryModel& library) : query(library.browse.currentQuery()), begun_(query.peek()) {
  const auto written = [this] { return isTyped() ? std::vector{*name, *query} : std::vector<std::string>(); };
  // A draft is exactly two strings, the name and then the query, and an untouched form writes
  // none. A list of another length is ignored when restoring.
  keeper_.keep(library, "smart-shelf", written, [this](const std::vector<std::string>& left) {
    if (left.size() == 2) name = left[0], query = left[1];
  });
}

// check_query() returns an issue or nothing, hence the negation. A name of spaces alone is
// refused.
bool NewShelfForm::canCreate() const {
  return !isCreating && !core::trim(*name).empty() && !query->empty() && !model::check_query(*query);
}

void NewShelf::create() {
  const std::shared_ptr<NewShelfForm> sent = form.peek();
  if (!sent || !sent->canCreate()) return;
  // Makes canCreate() false, so a second call returns above until the answer has come.
  sent->isCreating = true;
  library_.get<Posts>().hold(sent);
  // The callback keeps its own pointer to the form that was sent, and names that one when closing
  // or giving back, whatever the place holds by then.
  library_.edits.createShelf(sent->name, sent->query, [this, sent](const std::optional<core::CoreError>& error) {
    sent->isCreating = false;
    if (error)
      sent->problem = readable(*error), form.giveBack(sent);
    else
      form.close(sent.get());
    library_.get<Posts>().drop(sent.get());
  });
}

// The caption is silent because the field carries the same name as its label, which would
// otherwise be read out twice.
static View named(const std::string& name, const View& field) {
  return VStack({.gap = 4, .align = Leading},
                {Text(name).font(Caption).color(QvlColor::inkSecondary).silent(), field.label(name)});
}

namespace {

struct NewShelfView {
  NewShelf& place;
  std::shared_ptr<NewShelfForm> form;
  View body() const;
};

}  // namespace

View NewShelfView::body() const {
  const std::string& query = form->query;
  // An empty query shows no issue, though canCreate() still refuses it.
  const auto issue = query.empty() ? std::nullopt : model::check_query(query);
  const View help =
      Text(
          "Fields: title, author, series, seriesindex, tag, collection, language, publisher, published, description, "
          "status, format, size. Use and/or/not, -term, quotes, and has:field.")
          .font(Caption)
          .color(QvlColor::inkSecondary)
          .fixed(false, true);
  return VStack(
             {.gap = 16, .align = Leading},
             {VStack(
                  {.gap = 4, .align = Leading},
                  {Text("New Smart Shelf").serif(Title2).heading(),
                   Text("It fills itself, and stays on this computer.").font(Callout).color(QvlColor::inkSecondary)}),
              named("Name", Field(form->name.bind()).defaultFocus()),
              VStack(
                  {.gap = 6, .align = Leading},
                  {named("Query", Field(form->query.bind(),
                                        {.hint = "author:\"Jane Austen\" tag:fantasy -status:failed", .code = true})),
                   If(issue,
                      [&] { return IssueLabel(issue->message + " (at " + std::to_string(issue->position) + ")"); }),
                   help}),
              If(!form->problem->empty(), [&] { return IssueLabel(form->problem); }),
              HStack({Spacer(), Button("Cancel", dismiss, ButtonRole::cancel),
                      Button(
                          "Create", [this] { place.create(); }, ButtonRole::standard)
                          .disabled(!form->canCreate())})})
      .padding(24)
      .guardInput(form->hasChanges())
      .keepOpen(form->isCreating);
}

View NewShelfSheet(NewShelf& place, const std::shared_ptr<NewShelfForm>& form) { return NewShelfView{place, form}; }

}  // namespace app
