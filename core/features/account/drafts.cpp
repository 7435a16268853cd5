#include "core/interface/drafts.h"

#include "core/features/makers.h"

namespace features {
namespace {

std::string note(const std::string& form) { return std::string(service::draft_notes) + form; }

class Drafts final : public interface::DraftsClient {
 public:
  explicit Drafts(const Context& context) : context_(context) {}

  std::string draft(const std::string& form) override {
    return context_.now([&](service::Account& account) { return account.cache->get_meta(note(form)).value_or(""); })
        .value_or("");
  }
  core::Call<void> keepDraft(std::string form, std::string draft) override {
    return context_.edit([=](service::Account& account) {
      draft.empty() ? account.cache->delete_meta(note(form)) : account.cache->set_meta(note(form), draft);
    });
  }

 private:
  const Context context_;
};

}  // namespace

std::unique_ptr<interface::DraftsClient> make_drafts(const Context& context) {
  return std::make_unique<Drafts>(context);
}

}  // namespace features
