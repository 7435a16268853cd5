/*
 * Shows how full the reader's storage is and how the plan goes on. A task of the section starts
 * the load, the answer lands in two properties of a model taken from the library, and the view
 * picks rows, a failure or a spinner from them. The footnote depends on nothing but the plan it is
 * given: being too full comes before the dates.
 */
#include "app/ui/account/plan.h"

#include <algorithm>

#include "app/refresh.h"
#include "app/ui/design/looks.h"
#include "app/ui/social/form_sheet.h"
#include "core/base/time.h"
#include "core/base/words.h"
#include "core/model/library/texts.h"
#include "core/model/web_site.h"

namespace app {

using model::PlanStatus;

namespace {

struct PlanModel final : AccountModel {
  explicit PlanModel(LibraryModel& library)
      : loading([&client = *library.clients.plan] { return client.accountPlan(); },
                [this](core::Result<PlanStatus> loaded) {
                  // A failure leaves the old plan in place and only raises the flag. As the view
                  // asks for a plan first, rows once loaded are not replaced by the failure text.
                  if (loaded) plan = std::move(*loaded);
                  failed = !loaded;
                }) {}

  Prop<std::optional<PlanStatus>> plan{};  // stays when a later load fails
  Prop<bool> failed{false};
  Refresh loading;
};

bool isOverQuota(const PlanStatus& plan) { return plan.used_bytes > plan.quota_bytes; }

View PlanRows(const PlanStatus& plan, Desktop& desktop) {
  // The bar stops at full: 12 bytes used of 10 give 10 / 10 = 1, and the red tint tells the rest.
  // The lower bound of 1 avoids a division by zero: 5 used of 0 give 0 / 1 = 0, still in red.
  const double part =
      double(std::min(plan.used_bytes, plan.quota_bytes)) / double(std::max<std::uint64_t>(plan.quota_bytes, 1));
  const std::string used = core::human_bytes(plan.used_bytes) + " of " + core::human_bytes(plan.quota_bytes);
  return VStack(
             {.align = Leading},
             {HStack({Text(plan.name + " plan"), Spacer(12), Text(used).color(QvlColor::inkSecondary).equalDigits()}),
              ProgressBar(part).tint(isOverQuota(plan) ? QvlColor::red : QvlColor::accent).label("Storage used"),
              If(planFootnote(plan), [](const std::string& note) { return Remark(note); }),
              If(plan.purchasable,
                 [&] {
                   return Button(plan.plan == "free" ? "Upgrade…" : "Change Plan…",
                                 [&desktop] { desktop.openAddress(model::web_page("/settings/plan")); });
                 })})
      .padding(Vertical, 4);
}

}  // namespace

std::optional<std::string> planFootnote(const PlanStatus& plan) {
  // Exactly full is not over. While it is over, the reader sees neither the end of the plan nor a
  // failed payment.
  if (isOverQuota(plan)) {
    const model::PlanOffer* const next = next_plan(plan);
    return "You're over your plan's storage. Everything you have stays and syncs; to add books, free up space" +
           (next ? " or move to " + next->name : "") + ".";
  }
  // The sentences below each name a day, so without a time that parses there is no footnote.
  const auto end = core::parse_time(plan.renews_at.value_or(""));
  if (!end) return {};
  const std::string day = model::friendly_date(core::day_text(core::local_day(*end)));
  // A cancelled plan is asked about first, so one that is also past due is said to end, not to
  // renew.
  if (plan.cancel_at_period_end) return "Ends on " + day + "; then you're on Free.";
  if (plan.status == "past_due") return "The last payment failed; Stripe will retry. Renews on " + day + ".";
  return "Renews on " + day + ".";
}

View StoragePlanSection::body() const {
  PlanModel& model = library.get<PlanModel>();
  const View content = *model.plan    ? PlanRows(**model.plan, library.surroundings.desktop)
                       : model.failed ? LoadFailure("Your plan couldn't be loaded.")
                                      : Spinner().controlSize(ControlSize::small).label("Loading your plan");
  return Section("Storage",
                 {VStack({.align = Leading}, {content}).task(std::pair(&model, *library.sync.returns), [&model] {
                   model.loading.run();
                 })});
}

}  // namespace app
