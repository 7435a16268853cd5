/*
 * Carries a report from the fields of its sheet to the service. The view binds the picker and the
 * text field to the model, and send hands the request to Posts with a weak pointer to the model.
 * On success sent is set and the view swaps the form for a word of thanks. An error other than a
 * cancellation gives the form back to the SocialModel, so that the reader can try again.
 */
#include "app/ui/social/report.h"

#include "app/ui/library/posts.h"
#include "app/ui/social/form_sheet.h"
#include "app/ui/social/model.h"
#include "core/interface/social.h"
#include "core/model/social/forms.h"

namespace app {

ReportModel::ReportModel(SocialModel& social, model::ReportTargetType target, std::string of, std::string subject)
    : target(target), id(std::move(of)), subject(std::move(subject)), social_(social) {
  keeper_.keep(social.library, "report/" + id, {note.bind()});
}

void ReportModel::send() {
  if (!canSend()) return;
  // Set before the request starts, so that a second click finds canSend false and sends nothing.
  isSending = true;
  social_.library.get<Posts>().run(weak_from_this(), social_.client.report(target, id, **reason, note),
                                   [&social = social_](ReportModel* form, const core::Result<void>& done) {
                                     // Sending ends on failure too, else canSend would stay false
                                     // and a form given back could not be sent again.
                                     form->sent = bool(done), form->isSending = false;
                                     if (done || done.error().is_cancelled()) return;
                                     social.reportForm.giveBack(form->shared_from_this());
                                     social.handle(done.error());
                                   });
}

View ReportView::body() const {
  const Action close = dismiss;
  if (report->sent)
    return FormSheet("Report",
                     {EmptyState("checkmark.shield", "Thanks for the report", "Our moderators will review it.")},
                     {Button("Done", close, ButtonRole::standard)});
  // The empty choice comes first and stands for no reason yet; while it is picked, canSend is
  // false and Send stays disabled.
  std::vector<Choice<std::optional<model::ReportReason>>> reasons{{std::nullopt, "Choose a reason"}};
  for (const auto& [reason, label] : model::report_reasons()) reasons.push_back({reason, std::string(label)});
  const char* const more = "Anything else moderators should know (optional)";
  const View send = Button("Send", [this] { report->send(); }, ButtonRole::standard);
  // What is typed after the note has gone out would reach nobody.
  return FormSheet("Report",
                   {Section("Why are you reporting " + report->subject + "?",
                            {Picker("Reason", report->reason.bind(), reasons),
                             FormField(more, Field(report->note.bind(), {.from = 2, .to = 6}).label(more))})
                        .disabled(report->isSending)},
                   {Button("Cancel", close, ButtonRole::cancel), send.disabled(!report->canSend())})
      .guardInput(report->hasChanges());
}

}  // namespace app
