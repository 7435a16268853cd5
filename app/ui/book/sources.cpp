/*
 * Shows where a book's details came from and lets the reader switch single fields between catalog
 * and file. SourcesSummary always draws the summary line, and adds a toggle and a list of rows
 * when some field can be changed. The rows call the page model directly, and an error it keeps in
 * linkError appears beneath them.
 */
#include "app/ui/book/views.h"
#include "app/ui/design/looks.h"
#include "app/ui/design/texts.h"

namespace app {

// File and edited origins have fixed wording. What remains is named by its provider, or as "the
// catalog" when the field carries no provider.
static std::string originOf(const model::FieldSource& field) {
  if (field.origin == model::FieldOrigin::file) return "From the file";
  if (field.origin == model::FieldOrigin::edited) return "Edited by you";
  return "From " + field.provider.value_or("the catalog");
}

static View fieldSourceRow(BookPageModel& page, const model::FieldSource& field) {
  // The action keeps its own copy of the field's key, because the field reference may be gone by
  // the time the item is chosen. The page is held by reference and has to outlive the row.
  const View catalog = Button(Label("Use Catalog Value", "", field.catalog_value.value_or("")),
                              [&page, key = field.field] { page.resetToCatalog(key); });
  const View file = Button(Label("Use File Value", "", field.file_value.value_or("")),
                           [&page, key = field.field] { page.useFileValue(key); });
  return HStack(
             {.gap = 12, .align = Baseline},
             {VStack({.gap = 2, .align = Leading}, {Text(field.label).weight(Weight::medium).color(QvlColor::ink),
                                                    Text(originOf(field)).font(Caption2)})
                  .combine(),
              Spacer(),
              Menu("Change", {field.can_reset_to_catalog ? catalog : View(), field.can_use_file_value ? file : View()})
                  .buttonLook(BorderlessButton)
                  .font(Caption, Weight::medium)
                  .fixed()
                  .label("Change the source of " + field.label)})
      .id(field.field);
}

View SourcesSummary::body() const {
  // The rows are built even while the list is collapsed, because whether there are any decides if
  // the toggle is shown. Fields that allow neither switch are skipped, so no row gets a menu with
  // both items blank.
  Views rows;
  for (const model::FieldSource& field : sources.fields)
    if (field.can_reset_to_catalog || field.can_use_file_value) rows.push_back(fieldSourceRow(page, field));
  return VStack({.gap = 8, .align = Leading},
                {HStack({.gap = 4, .align = Baseline},
                        {Icon(sources.linked ? "checkmark.seal" : "doc", IconSize::small).silent(),
                         Text(sources.summary).fixed(false, true)}),
                 If(!rows.empty(),
                    [this] {
                      return Button(expanded ? "Hide Sources" : "Sources…", [this] { expanded = !expanded; })
                          .buttonLook(PlainButton)
                          .font(Caption, Weight::medium)
                          .color(QvlColor::accent)
                          .hint("Shows where each detail came from and lets you switch");
                    }),
                 If(expanded, [&] { return VStack({.gap = 12, .align = Leading}, rows).padding(Top, 4); }),
                 If(*page.linkError, [](const core::CoreError& error) { return IssueLabel(readable(error)); })})
      .font(Caption)
      .color(QvlColor::inkSecondary);
}

}  // namespace app
