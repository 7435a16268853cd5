/*
 * Pieces that the social forms are built from: the frame with its title and buttons, small print,
 * the issue of a field and the choice of audience. They keep no state, and the picker writes
 * through the binding it is given.
 */
#include "app/ui/social/form_sheet.h"

#include "app/ui/design/looks.h"

namespace app {

View FormSheet(const std::string& title, Views sections, Views buttons) {
  return VStack({.gap = 0, .align = Leading},
                {Text(title).serif(Title2).heading().padding(Horizontal, 20).padding(Top, 20).padding(Bottom, 8),
                 Form(std::move(sections)), Divider(), HStack({Spacer(), Group(std::move(buttons))}).padding(16)});
}

View Remark(const std::string& text) {
  return Text(text).font(Caption).color(QvlColor::inkSecondary).fixed(false, true);
}

View IssueOf(const std::vector<core::FieldIssue>& issues, std::string_view field) {
  for (const core::FieldIssue& issue : issues)
    if (issue.field == field) return IssueLabel(issue.message);
  return {};
}

View AudiencePicker(Binding<std::optional<model::Audience>> audience) {
  using enum model::Audience;
  // No value is a choice of its own here: the form then names no audience, whereas the others set
  // one explicitly.
  std::vector<Choice<std::optional<model::Audience>>> choices{{std::nullopt, "My default"}};
  for (const model::Audience one : {public_, followers, private_})
    choices.push_back({one, std::string(model::audience_label(one))});
  return Picker("Who can see it", std::move(audience), std::move(choices));
}

}  // namespace app
