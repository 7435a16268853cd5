/*
 * Edits a club's form, new or existing, and saves it. The sheet binds its controls to one Fields
 * value; each change is turned into a form and checked, and the issues found appear under their
 * fields and hold back a save. A save creates the club or updates it under its etag. When an
 * update meets a conflict, the club is fetched again and merged with what was typed, and the
 * reader saves once more. Success marks the model as saved, which closes the sheet, and puts the
 * club in the reader's list.
 */
#include "app/ui/clubs/editor.h"

#include <algorithm>
#include <limits>

#include "app/ui/clubs/list_model.h"
#include "app/ui/design/emblem.h"
#include "app/ui/design/looks.h"
#include "app/ui/design/texts.h"
#include "app/ui/social/form_sheet.h"
#include "core/base/merge.h"
#include "core/interface/clubs.h"

namespace app {

using model::ClubVisibility;
using Fields = ClubEditorModel::Fields;

// The same conversion serves the first filling and a later merge, so both compare like with like.
// A missing emoji becomes an empty text, which form() turns back into none.
static Fields fieldsOf(const model::Club& club) {
  return {club.name, club.description, club.emoji.value_or(""), club.visibility, club.join_policy, club.member_cap};
}

ClubEditorModel::ClubEditorModel(ClubsModel& clubs, const std::optional<model::Club>& editing,
                                 std::optional<std::string> etag)
    : club(editing ? editing->id : core::Id()),
      fields(editing ? fieldsOf(*editing) : Fields{.memberCap = model::default_member_cap}, [this] { check(); }),
      clubs_(clubs),
      etag_(std::move(etag)),
      original_(fields.peek()) {
  // Only the name and description go to the draft keeper, next to a function that gives their
  // unedited texts. The key ends in the club's id, so drafts of different clubs stay apart.
  const Binding<Fields> all = fields.bind();
  keeper_.keep(clubs.library, "club/" + club.text(), {all.member(&Fields::name), all.member(&Fields::description)},
               [this] { return DraftKeeper::Texts{original_->name, original_->description}; });
  // The callback given to fields runs on changes, so the first state needs a check of its own.
  check();
}

// Both check() and save() go through here, so what is checked is what is sent. The join policy
// goes along only for a public club, but stays in the fields, so switching to private and back
// keeps the choice.
model::ClubForm ClubEditorModel::form() const {
  const Fields& now = fields;
  // A double outside the range of the integer must not be cast, so the cap is clamped first: empty
  // or -5 gives 0, 12.7 gives 12, and anything above 4294967295 gives 4294967295.
  constexpr double most = std::numeric_limits<std::uint32_t>::max();
  return {.name = now.name,
          .description = now.description,
          .emoji = now.emoji.empty() ? std::nullopt : std::optional(now.emoji),
          .visibility = now.visibility,
          .join_policy = now.visibility == ClubVisibility::public_ ? std::optional(now.joinPolicy) : std::nullopt,
          .member_cap = std::uint32_t(std::clamp(now.memberCap.value_or(0), 0.0, most))};
}

// Gives the first issue of a field. An empty name is not held against the reader before the first
// try to save, though it blocks that save all the same.
std::optional<std::string> ClubEditorModel::issue(std::string_view field) const {
  if (field == "name" && fields->name.empty() && !tried_to_save_) return {};
  const auto found = std::ranges::find(*issues_, field, &core::FieldIssue::field);
  return found == issues_->end() ? std::nullopt : std::optional(found->message);
}

void ClubEditorModel::save() {
  // Set before the early return, so that a refused first try makes the missing name visible.
  tried_to_save_ = true;
  if (isSaving.peek() || !issues_.peek().empty()) return;
  isSaving = true;
  problem = std::nullopt;
  // attempt_ is made once per model, so a repeated try to create sends the same id. The answer
  // holds the model weakly: if the sheet is gone, a saved club still joins the list and errors go
  // to the social model.
  clubs_.writeForm(isNew() ? clubs_.client.createClub(form(), attempt_) : clubs_.client.updateClub(club, form(), etag_),
                   [&clubs = clubs_, weak = weak_from_this(), isNew = isNew()](const core::Result<model::Club>& saved) {
                     const auto self = weak.lock();
                     if (!saved) return self ? self->refused(saved.error()) : clubs.social.handle(saved.error());
                     if (self) self->isSaving = false, self->isSaved = true;
                     clubs.library.get<ClubListModel>().add(*saved);
                     if (isNew) clubs.library.navigation.openClub(saved->id);
                   });
}

void ClubEditorModel::refused(const core::CoreError& error) {
  // A conflict says that the club differs from the one under etag_. isSaving stays true until the
  // fresh page has come, so no second save can start in between.
  if (error.category == core::ErrorCategory::conflict && !isNew()) {
    return job_.run(clubs_.client.clubPage(club, clubs_.today(), clubs_.social.myHandle()),
                    [this, error](const core::Result<model::ClubPageData>& page) {
                      isSaving = false;
                      // If the page fails to load, its own error is shown. If it comes with the
                      // same etag there is nothing newer to merge, so the conflict itself is
                      // reported.
                      if (!page || page->etag == etag_) return problem.set(readable(page ? error : page.error()));
                      catchUp(page->club, page->etag);
                    });
  }
  isSaving = false;
  // The service's issues take the place of the local ones and stand until the next check, which
  // the next edit brings.
  issues_ = error.issues;
  if (error.is_profile_required() || error.category == core::ErrorCategory::unauthenticated)
    clubs_.social.handle(error);
  else if (!issue("name") && !issue("emoji") && !issue("description") && !issue("member_cap"))
    problem = firstIssue(error), check();
}

// What the reader has not touched takes the club's new values.
void ClubEditorModel::catchUp(const model::Club& now, std::optional<std::string> etag) {
  const Fields theirs = fieldsOf(now);
  // A merge of three versions, field by field. If the reader changed only the name and someone
  // else only the description, the result has the reader's name and the other's description.
  fields = core::merged(original_.peek(), fields.peek(), theirs, &Fields::name, &Fields::description, &Fields::emoji,
                        &Fields::visibility, &Fields::joinPolicy, &Fields::memberCap);
  etag_ = std::move(etag);
  // From here on, isDirty() and a further merge measure against the club as it is now, and the
  // next save goes out with the new etag.
  original_ = theirs;
  problem = "The club was changed meanwhile. Check it and save again.";
}

namespace {
struct ClubEditorSheet {
  std::shared_ptr<ClubEditorModel> editor;

  View issue(const char* field) const { return If(editor->issue(field), IssueLabel); }
  static View group(const View& control, const Views& below) {
    return VStack({.gap = 8, .align = Leading}, {control, Group(below)});
  }

  View body() const {
    const Binding<Fields> all = editor->fields.bind();
    const Fields& now = editor->fields;
    const bool isPublic = now.visibility == ClubVisibility::public_;
    const View names = HStack(
        {.gap = 16},
        {ClubEmblem{editor->club, now.name.empty() ? "?" : now.name, now.emoji, 64},
         VStack({FormField("Name", Field(all.member(&Fields::name)).label("Name").defaultFocus()),
                 FormRow("Emoji (optional)", Field(all.member(&Fields::emoji)).label("Emoji (optional)").frame(96))})});
    const View about = Field(all.member(&Fields::description),
                             {.hint = "What you read, how you meet, who's welcome", .from = 3, .to = 8})
                           .label("About");
    const View who = Section(
        "Who can find it",
        {Picker("Visibility", all.member(&Fields::visibility),
                {{ClubVisibility::private_, "Private"}, {ClubVisibility::public_, "Public"}}, PickerLook::segments),
         If(isPublic,
            [&] {
              return Picker("Joining", all.member(&Fields::joinPolicy),
                            {{model::JoinPolicy::request, "Ask to join"}, {model::JoinPolicy::open, "Anyone can join"}},
                            PickerLook::segments);
            })},
        isPublic ? "Anyone can find the club and see its name, description and current book."
                 : "Only people you invite see the club. Nobody else can find it.");
    const View cap =
        FormRow("Members (at most)",
                NumberField(all.member(&Fields::memberCap), {.hint = "Members"}).label("Members").frame(96));
    // Locks a section while a save is on its way.
    const auto held = [this](const View& section) { return section.disabled(editor->isSaving); };
    const Views sections{
        If(*editor->problem, [](const auto& text) { return Banner(text, "exclamationmark.triangle").live(); }),
        Section({}, {held(group(names, {issue("name"), issue("emoji")}))}),
        Section("About", {held(group(about, {issue("description")}))}), who,
        Section({}, {held(group(cap, {issue("member_cap")}))})};
    const View save = Button(
                          editor->isNew() ? "Create" : "Save", [this] { editor->save(); }, ButtonRole::standard)
                          .disabled(editor->isSaving);
    // Once saved, isDirty() is false, so the guard doesn't stand in the way when the change of
    // isSaved closes the sheet.
    return FormSheet(editor->isNew() ? "New Club" : "Edit Club", sections,
                     {Button("Cancel", dismiss, ButtonRole::cancel), save})
        .guardInput(editor->isDirty())
        .onChange(editor->isSaved.get(), dismiss);
  }
};
}  // namespace

// Both closures share the one model, so rebuilding the content keeps what was typed.
static void present(ClubsModel& clubs, const std::shared_ptr<ClubEditorModel>& editor) {
  clubs.present({[editor] { return ClubEditorSheet{editor}; }, 480, [editor] { return editor->isDirty(); }});
}

void newClub(ClubsModel& clubs) {
  // Goes on only if requireProfile() returns true, and hands it a call with which to start over.
  if (clubs.social.requireProfile([&clubs] { newClub(clubs); }))
    present(clubs, std::make_shared<ClubEditorModel>(clubs, std::nullopt, std::nullopt));
}

void editClub(ClubsModel& clubs, const model::Club& club, const std::optional<std::string>& etag) {
  present(clubs, std::make_shared<ClubEditorModel>(clubs, club, etag));
}

}  // namespace app
