#include "app/ui/library/drafts.h"

#include "core/interface/drafts.h"

namespace app {

std::string Drafts::of(const std::string& form) const {
  if (const auto found = newest_.find(form); found != newest_.end()) return found->second;
  return library_.clients.drafts ? library_.clients.drafts->draft(form) : "";
}

void Drafts::set(const std::string& form, std::string draft) {
  if (of(form) == draft) return;
  newest_[form] = std::move(draft);
  unstored_.insert(form);
  typing_.start(pause, [this] { store(); });
}

void Drafts::store() {
  typing_.cancel();
  const bool isOurs = library_.clients.core->accountId() == library_.account.id.peek();  // what is written now
  if (!isOurs || !library_.clients.drafts) return;
  for (const std::string& form : std::exchange(unstored_, {}))
    job_.run(library_.clients.drafts->keepDraft(form, newest_[form]), [this](const core::Result<void>& done) {
      if (!done) library_.account.presentError(done.error(), true);  // the text is still in its form
    });
}

}  // namespace app
