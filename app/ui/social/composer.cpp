/*
 * Runs the form in which a review and its stars are written, from the kept draft to the answer of
 * the service. post() sends an edit of the reader's present review or a new one, and posted()
 * either closes the form or gives it back with an error. After a conflict, or when the review is
 * no longer found, the form counts as overtaken: the page loads the reader's current review,
 * editing() turns to that one, and the next post() first merges the form with it. The views below
 * only show this state and call the model.
 */
#include "app/ui/social/composer.h"

#include "app/ui/design/looks.h"
#include "app/ui/design/texts.h"
#include "app/ui/library/posts.h"
#include "app/ui/social/form_sheet.h"
#include "app/ui/social/mentions.h"
#include "app/ui/social/share_quote.h"
#include "core/base/merge.h"
#include "core/base/text.h"
#include "core/interface/social.h"
#include "core/json/codec.h"
#include "core/model/social/optimistic.h"

namespace app {

ReviewComposerModel::ReviewComposerModel(std::shared_ptr<WorkPageModel> of)
    : page(std::move(of)), opened_(page->myReview()), first_rating_(page->myRating()) {
  if (opened_) body = opened_->body, spoiler = opened_->spoiler, audience = opened_->audience;
  halfStars = first_rating_;
  body.react([this] { check = model::check_review(body.peek()); });
  check = model::check_review(body.peek());
  keeper_.keep(
      page->social.library, "review/" + page->workID.text(), [this] { return written(); },
      [this](const auto& left) { restore(left); });
}

// A draft is a pair: what the form started from, then what it holds now. restore() needs both to
// tell the reader's edits from changes made elsewhere. Nothing is kept if text and spoiler mark
// are unchanged, even if the stars were moved.
std::vector<model::CreateReview> ReviewComposerModel::written() const {
  const model::Review before = opened_.value_or(model::Review());
  if (*body == before.body && *spoiler == before.spoiler) return {};
  return {{.body = before.body, .spoiler = before.spoiler, .half_stars = first_rating_},
          {.body = body, .spoiler = spoiler, .audience = audience, .half_stars = *halfStars}};
}

void ReviewComposerModel::restore(const std::vector<model::CreateReview>& both) {
  using Draft = model::CreateReview;
  // An empty list is what written() gives when there was nothing to keep.
  if (both.size() != 2) return;
  // The start of the draft is the base, the kept text is one side and what the form holds now is
  // the other.
  const Draft now{.body = body, .spoiler = spoiler},
      mine = core::merged(both[0], both[1], now, &Draft::body, &Draft::spoiler);
  // The review's text is no longer the one that the draft began from, so it was changed in the
  // meantime. From here on editing() follows the page's review.
  is_overtaken_ = opened_ && both[0].body != now.body;
  body = mine.body, spoiler = mine.spoiler, audience = mine.audience;
  const auto seen = both[0].half_stars, stars = both[1].half_stars;
  // The kept stars count only if the rating is still the one they were chosen over. A draft that
  // went from 6 half stars to 8 brings back 8 while the rating is 6, but if it has become 9 since,
  // the 9 stays.
  if (seen == first_rating_) halfStars = stars.transform([](std::int64_t each) { return std::uint8_t(each); });
}

std::optional<model::Review> ReviewComposerModel::editing() const { return is_overtaken_ ? page->myReview() : opened_; }

// Gives the review that saving would overwrite unseen, for the form to show. It is empty if the
// form wasn't overtaken or if both texts are the same.
std::optional<model::Review> ReviewComposerModel::replaces() const {
  const auto now = is_overtaken_ ? editing() : std::nullopt;
  return now && now->body != *body ? now : std::nullopt;
}

// Moves an overtaken form onto the newer review, with opened_ as the base of the merge. A form
// that began without a review has no base and keeps its text as it is.
void ReviewComposerModel::follow(const model::Review& now) {
  using model::Review;
  if (!is_overtaken_.peek() || !opened_) return;
  // An audience that wasn't chosen is filled in from opened_, so that it counts as unchanged in
  // the merge.
  const Review mine = core::merged(
      *opened_, Review{.body = body, .spoiler = spoiler, .audience = audience.peek().value_or(opened_->audience)}, now,
      &Review::body, &Review::spoiler, &Review::audience);
  // The next merge has to start from this version, or the changes just taken in would look like
  // the reader's own.
  opened_ = now;
  body = mine.body, spoiler = mine.spoiler, audience = mine.audience;
}

// False while posting, so the sheet can be closed without a question during that time. Stars and
// audience don't count as changes.
bool ReviewComposerModel::hasChanges() const {
  if (isPosting) return false;
  const model::Review before = editing().value_or(model::Review());
  return *body != before.body || *spoiler != before.spoiler;
}

void ReviewComposerModel::markSpoiler(TextRange range) {
  // A negative end of the range is taken as the start of the text.
  body = model::wrap_spoiler(body.peek(), std::max(range.from, 0), std::max(range.to, 0));
}

void ReviewComposerModel::post() {
  if (!canPost()) return;
  isPosting = true;
  error = std::nullopt;
  Wishes& wishes = page->social.library.wishes;
  const core::Id work = page->workID;
  const std::optional<model::Review> old = editing();
  // Has to come before the draft is built, because it rewrites body, spoiler and audience.
  if (old) follow(*old);  // whose version is going to be replaced
  // A new review brings its rating along, unless that would race with another wish for it.
  const bool ratesToo = !old && !wishes.isOpen(ratingKey(work));
  // Stars are left out of an edit, or while another rating is on its way. posted() then sends them
  // by page->rate().
  model::CreateReview draft{
      .body = body, .spoiler = spoiler, .audience = audience, .half_stars = ratesToo ? *halfStars : std::nullopt};
  if (const auto& me = page->social.me.peek(); old && me && !draft.audience)  // without one it would keep its own
    draft.audience = me->default_audience;
  // Review, draft and attempt are copied, so the request carries what the form held when it was
  // saved.
  const auto send = [&client = page->social.client, work, old, draft, attempt = attempt_] {
    return old ? client.editReview(old->id, old->version, draft) : client.postReview(work, draft, attempt);
  };
  Posts& posts = page->social.library.get<Posts>();
  // posts holds the form while the request runs and drops it only after posted() has dealt with
  // the answer. The rating is copied now, because posted() compares and sends the stars as they
  // were on saving.
  const auto ended = [&posts, form = posts.hold(shared_from_this()), self = weak_from_this(), rating = *halfStars,
                      ratesToo](const core::Result<model::Review>& saved) {
    if (const auto composer = self.lock()) composer->posted(saved, rating, ratesToo);
    posts.drop(form);
  };
  wishes.sendHeld(reviewKey(work));  // a deleted review must have gone before the next comes
  wishes.want(reviewKey(work), true,
              WishRequest(std::string(phrase(model::OptimisticAction::post_review)), send, ended).toldByCaller());
}

void ReviewComposerModel::posted(const core::Result<model::Review>& saved, HalfStars sent, bool ratesToo) {
  LibraryModel& library = page->social.library;
  isPosting = false;
  if (!saved) {
    using enum core::ErrorCategory;
    const core::CoreError& why = saved.error();
    if (why.is_cancelled()) return;
    // The form goes back to the library with its text, so the reader can go on from there. A
    // cancelled request has returned above and doesn't bring it back.
    library.get<Reviews>().composer.giveBack(shared_from_this());
    if (why.is_profile_required()) return;
    core::CoreError told = why;
    if (why.category == conflict)
      told.message = opened_ ? "Your review was changed somewhere else. Check it, then save it again."
                             : "You have reviewed this book before. To replace that review, save this one.";
    if (opened_ && why.category == not_found)
      told.message = "Your review was deleted somewhere else. You can post it again.";
    error = told;
    if (why.category != conflict && why.category != not_found) return;
    // From now on editing() gives the page's review. If that is there, the next save edits its
    // version, and if it was deleted, editing() is empty and the next save posts a new review.
    is_overtaken_ = true;
    if (!page->social.myHandle()) page->social.loadMe();
    return page->loadUpToMine();
  }
  // True only if stars were chosen and went along with the review. They are settled at once and
  // need no request of their own, unless the audience differs.
  const bool isRated = ratesToo && sent;
  if (isRated) library.wishes.settle(ratingKey(page->workID), sent);
  // A rating that stood before keeps its own audience, but the form has one for the stars and the text.
  const bool isForOthers = sent && page->myRatingsAudience().value_or(saved->audience) != saved->audience;
  // An edit that moves the stars from 6 to 8 comes here with isRated false and 8 != 6, so 8 is
  // sent by itself. A new review that took its 8 along gets here only if the standing rating has
  // another audience.
  if (isForOthers || (!isRated && sent != first_rating_)) page->rate(sent, saved->audience);
  page->saved(*saved);
  page->social.sayPosted();
  if (sent && onRated) onRated(*sent);
  library.get<Reviews>().composer.close(this);
}

static View editor(const std::shared_ptr<ReviewComposerModel>& composer, const Binding<TextRange>& selection) {
  const model::ReviewCheck& check = composer->check;
  const View mark = Button(Label("Mark as Spoiler", "eye.slash"),
                           [composer, selection] {
                             const TextRange range = selection.get();
                             const auto length = [&] { return int(core::length(composer->body.peek())); };
                             // Counts what lies behind the selection, which the marks don't
                             // change, so the cursor can be put back after them. With 10
                             // characters and 2 to 5 selected, 5 lie behind. If the marks make it
                             // 14 long, the cursor lands at 9. The max allows for a selection that
                             // runs backwards.
                             const int behind = length() - std::max(range.from, range.to);
                             composer->markSpoiler(range);
                             const int after = length() - behind;
                             selection.set({after, after});
                           })
                        .disabled(selection.get().from == selection.get().to)
                        .tooltip("Hide the selected text until a reader clicks it");
  const View counter = Text(std::to_string(check.chars) + "/" + std::to_string(check.max_chars))
                           .font(Caption)
                           .equalDigits()
                           .color(QvlColor::inkSecondary);
  const View field = Field(composer->body.bind(), {.from = 8, .to = 14, .plain = true, .selection = selection});
  // An empty field shows no issues, so a new form doesn't open with a complaint.
  const View issues = If(!composer->body->empty(), [&] {
    return ForEach(check.issues, [](const core::FieldIssue& issue) { return IssueLabel(issue.message); });
  });
  return Section({},
                 {VStack({.gap = 4, .align = Leading},
                         {FormField({}, field.label("Review").defaultFocus()),
                          MentionSuggestions(composer->page->social, composer->body.bind(), selection)}),
                  HStack({mark, Spacer(), counter}), issues},
                 Text("**bold**, *italic*, > quote, - list, [link](https://…), ||spoiler||").font(Caption));
}

View ReviewComposerView::body() const {
  // Goes by editing() and not by how the form was opened, so title and button change if the review
  // turns out to be deleted or to exist already.
  const bool isNew = !composer->editing(), isPosting = composer->isPosting;
  const Views sections{
      Section({}, {HalfStarPicker(composer->halfStars.bind())}), editor(composer, selection.bind()),
      Section({}, {Toggle("The whole review is a spoiler", composer->spoiler.bind()),
                   AudiencePicker(composer->audience.bind())}),
      If(composer->replaces(),
         [](const model::Review& old) { return Section("Your review until now", {ReviewBodyView{old.body}}); }),
      If(!composer->check->preview.empty(),
         [&] { return Section("Preview", {ReviewBodyView{composer->body, Binding<Spans>::constant({})}}); })};
  const Action close = dismiss;
  const Alert question{
      .title = "Discard your changes?",
      .buttons = {{"Keep Editing", {}, ButtonRole::cancel}, {"Discard Changes", close, ButtonRole::destructive}}};
  // Moved stars alone don't bring up the question, since hasChanges() looks at text and spoiler
  // mark only.
  const Action cancel = [this, close] { composer->hasChanges() ? asking.set(true) : close(); };
  // What is typed after the text has gone out would be lost with its answer.
  return FormSheet(isNew ? "Write a Review" : "Edit Review", {Group(sections).disabled(isPosting)},
                   {If(*composer->error, [](const core::CoreError& error) { return IssueLabel(readable(error)); }),
                    Button("Cancel", cancel, ButtonRole::cancel)
                        .fixed()
                        .alert(asking.bind(), [question] { return question; }),
                    Button(
                        isNew ? "Post" : "Save", [this] { composer->post(); }, ButtonRole::standard)
                        .disabled(!composer->canPost())
                        .fixed()})
      .guardInput(composer->hasChanges());
}

// Both sheets are bound to the library's Reviews and not to a page, so a form that posted() gives
// back can appear over whatever content is wrapped here.
View CommunitySheets(LibraryModel& library, const View& content) {
  Reviews& reviews = library.get<Reviews>();
  return content.sheet(reviews.composer.bind(), [](const auto& composer) { return ReviewComposerView{composer}; })
      .sheet(reviews.quote.bind(), [](const auto& quote) { return ShareQuoteSheet{quote}; });
}

}  // namespace app
