/*
 * Keeps what is typed in open forms, by the name of the form, so that a later form can begin with
 * it. A DraftKeeper registers with the Drafts of the account and reports changes; these gather
 * until a timer or an event calls store(), which reads the forms and hands the texts to the
 * client. A text stays in newest_ until its write has succeeded, so a new form gets it even before
 * it is on disk. Either side may go first: a keeper signs off when it is destroyed, and stop()
 * clears the pointers of those still open.
 */
#include "app/ui/library/drafts.h"

#include <algorithm>
#include <map>
#include <set>

#include "app/ui/library/model.h"
#include "app/ui/library/posts.h"
#include "core/base/text.h"
#include "core/interface/drafts.h"
#include "core/json/codec.h"

namespace app {

// The forms that are open.
class Drafts final : public AccountModel {
 public:
  explicit Drafts(LibraryModel& library) : library_(library), typing_(library.surroundings.after) {}
  ~Drafts() override { stop(); }

  std::string begin(DraftKeeper& form) {
    // The text of another that is open, or was just now, is on its way or given up.
    const bool isLeft = !changed_.contains(form.name_) && !std::ranges::count(forms_, form.name_, &DraftKeeper::name_);
    // Added after the check above, or the form would find its own name among the open ones and
    // begin empty.
    forms_.push_back(&form);
    return isLeft ? kept(form.name_) : "";
  }
  // Once the form is off the list, store() finds no text under its name and replaces the draft
  // with an empty one.
  void end(const DraftKeeper& form) {
    std::erase(forms_, &form);
    changed(form.name_);
  }
  // The other way round from end(): the form is read while it is still on the list, so its text is
  // kept.
  void leave(const DraftKeeper& form) {
    changed_.insert(form.name_);
    store();
    std::erase(forms_, &form);
  }
  void changed(const std::string& name) {
    changed_.insert(name);
    // A running timer is not started again, so steady typing is still written every 300 ms and not
    // just when it pauses.
    if (!typing_.isRunning()) typing_.start(DraftKeeper::pause, [this] { store(); });
  }

  void forget() {
    // With false, store() takes the text of each of these names as empty, even though the forms
    // are still open.
    for (const DraftKeeper* form : forms_) changed_.insert(form->name_);
    store(false);
  }

  void send(const Action& sent) override { store(), sent(); }
  void keep() override { store(); }
  void stop() override {
    typing_.cancel();
    // Forms may outlive this object. With a null pointer their later changes and their destructors
    // do nothing here.
    for (DraftKeeper* const form : std::exchange(forms_, {})) form->drafts_ = nullptr;
  }

 private:
  std::string kept(const std::string& name) const {
    // Comes before the disk, which may still have an older text while a write is running or after
    // one has failed.
    if (const auto found = newest_.find(name); found != newest_.end()) return found->second;
    return library_.clients.drafts ? library_.clients.drafts->draft(name) : "";
  }
  void store(bool keeps = true);

  LibraryModel& library_;
  std::vector<DraftKeeper*> forms_;
  std::set<std::string> changed_, unstored_;   // names
  std::map<std::string, std::string> newest_;  // by name, until it is on disk
  Timer typing_;
  Job job_;
};

void Drafts::store(bool keeps) {
  typing_.cancel();
  for (const std::string& name : std::exchange(changed_, {})) {
    std::string text;
    for (DraftKeeper* const form : forms_)
      if (form->name_ == name)
        if (std::string typed = form->changes_.read(form->written_); keeps && !typed.empty()) text = std::move(typed);
    // Only a text that differs from the kept one is written, so an untouched empty form causes no
    // write.
    if (text != kept(name)) newest_[name] = std::move(text), unstored_.insert(name);
  }
  const bool isOurs = library_.clients.core->accountId() == library_.account.id.peek();  // what is written now
  // The texts wait in newest_ and unstored_, and a later store() sends them once the accounts
  // agree.
  if (!isOurs || !library_.clients.drafts) return;
  for (const std::string& name : std::exchange(unstored_, {}))
    job_.run(library_.clients.drafts->keepDraft(name, newest_[name]),
             [this, name, text = newest_[name]](const core::Result<void>& done) {
               // An answer may be late: if "ab" was sent and "abc" typed since, the entry no
               // longer matches and must stay for its own write.
               const auto found = newest_.find(name);
               if (found == newest_.end() || found->second != text) return;  // a newer one follows
               if (done) return void(newest_.erase(found));
               // Marked again, so the next store() tries once more.
               unstored_.insert(name);
               library_.account.presentError(done.error(), true);  // the text is still in its form
             });
}

void forgetDrafts(LibraryModel& library) {
  if (library.account.isReady() && !library.get<Posts>().isWaiting()) library.get<Drafts>().forget();
}

DraftKeeper::~DraftKeeper() {
  if (drafts_) drafts_->end(*this);
}

void DraftKeeper::leave() {
  // The pointer is cleared first, so the destructor does not call end() and wipe the text just
  // kept.
  if (Drafts* const drafts = std::exchange(drafts_, nullptr)) drafts->leave(*this);
}

std::string DraftKeeper::begin(LibraryModel& library, const std::string& name) {
  drafts_ = &library.get<Drafts>();
  name_ = name;
  return drafts_->begin(*this);
}

// The text of this first read is not used; nothing is marked for storing until changed() is
// called.
void DraftKeeper::follow(std::function<std::string()> written) {
  written_ = std::move(written);
  changes_.read(written_);
}

void DraftKeeper::changed() {
  if (drafts_) drafts_->changed(name_);
}

void DraftKeeper::keep(LibraryModel& library, const std::string& name,
                       const std::vector<view::Binding<std::string>>& texts, const std::function<Texts()>& before) {
  using Typed = std::map<std::string, std::string>;  // by place
  // `before` must give as many texts as there are bindings, since both are read by the same index.
  const auto stored = [texts, before] { return before ? before() : Texts(texts.size()); };
  const auto over = [](std::size_t place) { return "over " + std::to_string(place); };
  const auto written = [=] {
    const Texts seen = stored();
    Typed typed;
    // Both the text and what it replaced are kept. With "old" before and "new" typed at place 1,
    // the entries are "1": "new" and "over 1": "old".
    for (std::size_t i = 0; i < texts.size(); ++i)
      if (std::string text = texts[i].get(); text != seen[i])
        typed[std::to_string(i)] = std::move(text), typed[over(i)] = seen[i];
    return typed;
  };
  keep(library, name, written, [&](const Typed& typed) {
    const Texts now = stored();
    for (std::size_t i = 0; i < texts.size(); ++i) {
      const auto text = typed.find(std::to_string(i)), seen = typed.find(over(i));
      if (text == typed.end()) continue;
      texts[i].set(text->second);
      // Tells the reader only if the stored text has moved on: typed "new" over "old" while it is
      // now "other". If it is now "new" as well, or empty, there is nothing to tell.
      if (seen != typed.end() && seen->second != now[i] && text->second != now[i] && !now[i].empty())
        library.toasts.info("What you were typing is here again. Meanwhile it was changed to “" +
                                std::string(core::cut(now[i], 200)) + "”.",
                            "draft");
    }
  });
}

}  // namespace app
