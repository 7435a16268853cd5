/*
 * Shares a passage to the feed with an optional comment. A change of the comment makes look fetch
 * a new preview, whose text, counter and issues fill the sheet and decide through canShare whether
 * Share is enabled. The request goes to Posts with a weak pointer to the model; success sets
 * isShared, which closes the sheet, and an error other than a cancellation gives the form back to
 * Reviews. ShareToFeed starts it by placing a new model there.
 */
#include "app/ui/social/share_quote.h"

#include "app/ui/design/looks.h"
#include "app/ui/library/posts.h"
#include "app/ui/social/form_sheet.h"
#include "app/ui/social/work_model.h"
#include "core/base/text.h"
#include "core/interface/highlights.h"

namespace app {

ShareQuoteModel::ShareQuoteModel(LibraryModel& library, core::Id highlight)
    : social_(library.get<SocialModel>()), highlight_(std::move(highlight)) {
  // Registered before the keeper gets the comment, so that a change made through that binding
  // refreshes the preview too.
  comment.react([this] { look(); });
  look();
  keeper_.keep(library, "quote/" + highlight_.text(), {comment.bind()});
  // Until this answers, the preview is made with a limit of 0; the answer brings another look. If
  // it fails, the 0 stays.
  job_.run(library.clients.highlights->quoteMaxChars(), [this](const core::Result<std::uint32_t>& limit) {
    if (limit) max_chars_ = *limit, look();
  });
}

void ShareQuoteModel::look() {
  preview = social_.library.clients.highlights->quotePreview(highlight_, comment.peek(), max_chars_);
}

void ShareQuoteModel::share() {
  if (!canShare()) return;
  isPosting = true;
  // A comment of blanks counts as none: "  " trims to nothing and goes out as nullopt, while "
  // Fine " goes out as "Fine".
  const std::string said(core::trim(comment.peek()));
  LibraryModel& library = social_.library;
  // The attempt's id is drawn once for each form, so a second try after a failure carries the same
  // id as the first.
  library.get<Posts>().run(
      weak_from_this(),
      library.clients.highlights->shareQuote(highlight_, audience, said.empty() ? std::nullopt : std::optional(said),
                                             spoiler, attempt_),
      [&social = social_](ShareQuoteModel* form, const core::Result<model::Quote>& shared) {
        form->isShared = bool(shared), form->isPosting = false;
        if (shared) return social.sayPosted();
        if (shared.error().is_cancelled()) return;
        social.library.get<Reviews>().quote.giveBack(form->shared_from_this());
        social.handle(shared.error());
      });
}

static Views sections(ShareQuoteModel& quote, const model::QuotePreview& preview) {
  const View passage = VStack({.gap = 8, .align = Leading},
                              {Text(preview.text).italic().selectable().fixed(false, true).tag("quote-preview-text"),
                               Text(preview.attribution)
                                   .font(Callout)
                                   .color(QvlColor::inkSecondary)
                                   .fixed(false, true)
                                   .tag("quote-attribution")});
  const View counter = Text(std::to_string(preview.chars) + " / " + std::to_string(preview.max_chars));
  return {Section("Preview", {passage.padding(Vertical, 6)},
                  HStack({If(preview.truncated, [] { return Text("Shortened to fit."); }), Spacer(),
                          counter.equalDigits().tag("quote-counter")})
                      .font(Caption)),
          Section("Your comment",
                  {FormField({}, Field(quote.comment.bind(), {.hint = "Optional", .from = 2, .to = 8, .plain = true})
                                     .label("Your comment")
                                     .defaultFocus())}),
          Section({}, {Toggle("The passage is a spoiler", quote.spoiler.bind()), AudiencePicker(quote.audience.bind())},
                  Text("A copy is shared, linked to the book's catalog entry, never to your file. Editing or deleting "
                       "the highlight later doesn't change it.")
                      .fixed(false, true)),
          ForEach(preview.issues, [](const core::FieldIssue& issue) { return IssueLabel(issue.message); })};
}

View ShareQuoteSheet::body() const {
  // A preview that failed takes the place of the sections, comment field included, and keeps
  // canShare false.
  const core::Result<model::QuotePreview>& preview = quote->preview;
  const Action close = dismiss;
  return FormSheet("Share Quote",
                   {Group(preview ? sections(*quote, *preview) : Views{IssueLabel(readable(preview.error()))})
                        .disabled(quote->isPosting)},
                   {Button("Cancel", close, ButtonRole::cancel),
                    Button(
                        "Share", [this] { quote->share(); }, ButtonRole::standard)
                        .disabled(!quote->canShare())
                        .tag("share-quote-post")})
      .guardInput(quote->hasChanges())
      .onChange(*quote->isShared, close);
}

View ShareToFeed(LibraryModel& library, const model::Highlight& highlight, View label) {
  if (!library.clients.social) return {};
  // The id is copied because the highlight is only borrowed and may be gone by the time of the
  // click; the library is held by reference and has to outlive the button.
  const auto open = [&library, id = highlight.id] {
    library.get<Reviews>().quote = std::make_shared<ShareQuoteModel>(library, id);
  };
  return Button(std::move(label), open)
      .disabled(highlight.text.empty())
      .tooltip("Share a copy of this passage to your feed");
}

}  // namespace app
