#pragma once
#include <chrono>
#include <cstdint>
#include <string>

#include "app/job.h"
#include "app/ui/design/surroundings.h"

namespace shell {

// Where the newest version is announced, as {"version": "1.2.0", "page": "https://…"}.
struct UpdateFeed {
  std::string address{};  // empty: nothing can be checked, as in a package that its distribution keeps up to date
  bool requires_https = true;
};

// Looks whether there is a newer version, and leads to its page. Nothing is downloaded or run.
class Updates {
 public:
  static constexpr std::chrono::hours pause{24};  // between two automatic checks
  enum class Asker : std::uint8_t { nobody, menu, settings };

  explicit Updates(const app::Surroundings&, UpdateFeed = {});

  app::Prop<bool> checksAutomatically{false};
  app::Prop<std::string> version{};  // a newer one; empty: none known

  bool isThere() const { return !feed_.address.empty(); }
  bool canCheck() const { return isThere() && !is_checking_; }
  void check(Asker);
  void setChecksAutomatically(bool);
  void openPage() const;
  app::View withAnswer(Asker, const app::View&);  // tells who has asked there what was found

 private:
  void checkDaily();
  app::Alert answer() const;

  const app::Surroundings computer_;
  UpdateFeed feed_;
  app::Prop<bool> is_checking_{false};
  app::Prop<Asker> told_{Asker::nobody};
  std::string page_, failure_;
  app::Timer next_;
  core::Workers workers_;
  app::Job job_;
};

struct UpdateNotice {  // nothing while no version is known
  Updates& updates;
  app::View body() const;
};

struct UpdateSettings {
  Updates& updates;
  std::string version;  // this one
  app::View body() const;
};

}  // namespace shell
