#pragma once
#include <exception>
#include <map>
#include <span>
#include <string>
#include <utility>
#include <vector>

#include "core/features/sync/sync.h"

namespace features {

// What the two halves of a pass work with.
struct SyncPass {
  const api_client::ApiClient& api;
  const service::Accounts& accounts;
  service::Account& account;  // to whom the pass belongs
  const core::Clock& clock;
  core::Workers& edits;
  const Sync::Credentials& credentials;
  const Sync::Report& report;
  const core::Stop& stop;
  const bool is_of_series = false;  // more books are coming
  interface::SyncReport result = {};
  std::exception_ptr refused = {};  // why edits stay here, though the pull went on
  int statuses_told = 0;

  // The answer for this account, or an error.
  template <class T>
  T ask(const api_client::Request& request) const {
    return ask<T>(request, stop);
  }
  template <class T>
  T ask(const api_client::Request& request, const core::Stop& stop) const {
    T answer = api.ask<T>(request, credentials(account, stop), stop).value;
    accounts.check(account);
    return answer;
  }

  // Changes the library between two edits of the reader, so that neither overwrites what the other has read.
  void edit(const std::function<void()>& change) const {
    edits.start([&](const core::Stop&) { change(); }).wait({});
  }
};

// push.cpp. Gives the refusal after which the rest runs all the same, or nothing; throws what ends the pass.
std::exception_ptr push(SyncPass& pass);
void pull(SyncPass& pass);  // pull.cpp

// apart.cpp. What the reader said on two computers before either heard of the other: the texts of a note, the finished
// reads of a work. One of them stands in the field. The other is kept by the computer that sent its own later: it
// remembers that one until it comes back behind what others have sent.
std::vector<cache::Owed> sent_words(const service::Account& account, std::span<const model::SyncOp> ops);
class SaidApart {
 public:
  explicit SaidApart(const service::Account& account);
  std::vector<cache::Owed> see(std::span<const model::SyncOp> ops);  // of the service's log, before they are applied

 private:
  struct Own {
    model::SyncOp newest;
    model::SyncOp heard;  // the newest that others have said
    std::string since;    // an older own one, which hid that from them: nothing that they say later takes its place
  };
  void keep(model::SyncOp own);

  const service::Account& account_;
  std::map<std::string, Own> unseen_;    // by others, of each field
  std::string since_;                    // for each note at first
  std::vector<std::string> of_matched_;  // names of fields, which the last page may have changed
};
// Beside what stands there.
void keep_lost_text(const service::Account& account, const std::string& note, const std::string& text);
void keep_lost_read(const service::Account& account, const cache::Owed& lost);

// statuses.cpp. A work's status at the service, which others may see, follows that in the library. What may have moved
// one is owed together with the edits that leave the queue or come in, and told once a pass has brought all changes.
bool may_move_a_work(const model::SyncOp& op);
bool tell_status(SyncPass& pass, const core::Id& book_or_work);  // false: another pass has to
// The book was deleted, or isn't this work after all, which may have been said to be read only for that.
void end_status_from(const service::Account& account, const core::Id& book, const core::Id& work);

}  // namespace features
