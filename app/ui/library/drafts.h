#pragma once
#include <chrono>
#include <map>
#include <set>
#include <string>

#include "app/ui/library/model.h"

namespace app {

// What is typed in forms lies on disk a moment later, until it is sent, saved or given up. So it is there again after a
// crash, and when somebody else was signed in meanwhile.
class Drafts final : public AccountModel {
 public:
  static constexpr std::chrono::milliseconds pause{300};  // from the last change
  explicit Drafts(LibraryModel& library) : library_(library), typing_(library.surroundings.after) {}

  std::string of(const std::string& form) const;         // empty: none
  void set(const std::string& form, std::string draft);  // an empty one goes
  void send(const Action& sent) override { store(), sent(); }
  void keep() override { store(); }

 private:
  void store();

  LibraryModel& library_;
  std::map<std::string, std::string> newest_;  // by form: what is on disk may still be older
  std::set<std::string> unstored_;             // forms
  Timer typing_;
  Job job_;
};

}  // namespace app
