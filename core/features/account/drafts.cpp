/*
 * Keeps the text of each form as a note in the account's cache, under draft_notes plus the form's
 * name. Keeping an empty draft drops the note.
 */
#include "core/interface/drafts.h"

#include "core/features/makers.h"

namespace features {
namespace {

std::string note(const std::string& form) { return std::string(service::draft_notes) + form; }

// An earlier draft, if there is one, takes the place of the dropped one. It is copied up before
// its own note is deleted, so its text is always in at least one place.
void drop(cache::Cache& cache, const std::string& note) {
  const std::string below = note + std::string(service::earlier_draft);
  const auto earlier = cache.get_meta(below);
  if (!earlier) return cache.delete_meta(note);
  cache.set_meta(note, *earlier);
  cache.delete_meta(below);
}

class Drafts final : public interface::DraftsClient {
 public:
  explicit Drafts(const Context& context) : context_(context) {}

  std::string draft(const std::string& form) override {
    // No account and no note both read as an empty draft.
    return context_.now([&](service::Account& account) { return account.cache->get_meta(note(form)).value_or(""); })
        .value_or("");
  }
  core::Call<void> keepDraft(std::string form, std::string draft) override {
    return context_.edit([=](service::Account& account) {
      draft.empty() ? drop(*account.cache, note(form)) : account.cache->set_meta(note(form), draft);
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
