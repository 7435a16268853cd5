#pragma once
#include <chrono>
#include <functional>
#include <string>
#include <utility>
#include <vector>

#include "core/json/record.h"
#include "view/state.h"

namespace app {

class Drafts;
class LibraryModel;

// A member of a form's model, which keeps what is typed there: it lies on disk a moment later and goes with the form,
// once that was sent, saved or given up. If the program or the sign-in ends first, the next form of its name begins
// with it.
class DraftKeeper {
 public:
  static constexpr std::chrono::milliseconds pause{300};  // from the first change that isn't on disk
  DraftKeeper() = default;
  ~DraftKeeper();
  void leave();  // what stands in the form waits for the next one of its name

  // Of these texts, those that are not as `before` gives them; without it, those that are not empty.
  using Texts = std::vector<std::string>;
  void keep(LibraryModel&, const std::string& name, const std::vector<view::Binding<std::string>>& texts,
            const std::function<Texts()>& before = {});

  // Of a form with more than texts: `written` gives a list of all that counts, and `restore` takes it.
  template <class Written, class Restore>
  void keep(LibraryModel& library, const std::string& name, const Written& written, const Restore& restore) {
    decltype(written()) left;
    json::Error none;
    if (json::decode(begin(library, name), left, none)) restore(left);
    follow([written] {
      const auto all = written();
      return all.empty() ? std::string() : json::encode(all);
    });
    if (!left.empty() && written().empty()) changed();  // it has been saved or sent since
  }

 private:
  friend class Drafts;
  std::string begin(LibraryModel&, const std::string& name);  // gives what was left
  void follow(std::function<std::string()> written);
  void changed();

  Drafts* drafts_ = nullptr;  // until the account ends
  std::string name_;
  std::function<std::string()> written_;
  view::Follower changes_{[this] { changed(); }};
};

// Before the reader leaves, when every form was asked about: what still stands in one is sent or given up, though its
// sheet has yet to go. While a text is on its way, or after a sign-in that ended by itself, all are kept.
void forgetDrafts(LibraryModel&);

}  // namespace app
