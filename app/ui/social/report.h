#pragma once
#include <memory>
#include <optional>
#include <string>

#include "app/ui/design/tokens.h"
#include "app/ui/library/drafts.h"
#include "core/model/social/report.h"

namespace app {

class SocialModel;

// A report to the moderators. Once it is on its way it arrives, though its sheet closes.
class ReportModel : public std::enable_shared_from_this<ReportModel> {
 public:
  // `subject` goes on from "Why are you reporting": "@ann's review".
  ReportModel(SocialModel&, model::ReportTargetType, std::string id, std::string subject);

  const model::ReportTargetType target;
  const std::string id, subject;
  Prop<std::optional<model::ReportReason>> reason{};
  Prop<std::string> note{};
  Prop<bool> isSending{false}, sent{false};

  bool canSend() const { return *reason && !isSending; }
  bool hasChanges() const { return !sent && !isSending && (!note->empty() || *reason); }  // that closing would lose
  void send();

 private:
  SocialModel& social_;
  DraftKeeper keeper_;
};

// A sheet.
struct ReportView {
  std::shared_ptr<ReportModel> report;
  View body() const;
};

}  // namespace app
