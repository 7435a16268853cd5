#include "app/ui/design/looks.h"
#include "app/ui/design/texts.h"
#include "app/ui/window/views.h"
#include "core/base/text.h"
#include "core/model/library/query.h"

namespace app {

static View named(const std::string& name, const View& field) {
  return VStack({.gap = 4, .align = Leading},
                {Text(name).font(Caption).color(QvlColor::inkSecondary).silent(), field.label(name)});
}

View NewShelf::body() const {
  const auto issue = query->empty() ? std::nullopt : model::check_query(*query);
  const bool ready = !isCreating && !core::trim(*name).empty() && !query->empty() && !issue;
  const Action close = dismiss;
  const Action create = [this, close, problem = problem.bind(), isCreating = isCreating.bind()] {
    isCreating.set(true);
    library.edits.createShelf(name, query, [=](const std::optional<core::CoreError>& error) {
      if (!error) return close();
      isCreating.set(false), problem.set(readable(*error));
    });
  };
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
              named("Name", Field(name.bind()).defaultFocus()),
              VStack(
                  {.gap = 6, .align = Leading},
                  {named("Query", Field(query.bind(), {.hint = "author:\"Jane Austen\" tag:fantasy -status:failed"})),
                   If(issue,
                      [&] { return IssueLabel(issue->message + " (at " + std::to_string(issue->position) + ")"); }),
                   help}),
              If(!problem->empty(), [&] { return IssueLabel(problem); }),
              HStack({Spacer(), Button("Cancel", close, ButtonRole::cancel),
                      Button("Create", create, ButtonRole::standard).disabled(!ready)})})
      .padding(24)
      .onAppear([this] {
        if (query->empty()) query = library.browse.currentQuery();
      })
      .guardInput(!name->empty() || (!query->empty() && *query != library.browse.currentQuery()));
}

}  // namespace app
