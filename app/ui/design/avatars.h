#pragma once
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "app/job.h"
#include "app/ui/design/surroundings.h"
#include "app/ui/design/tokens.h"

namespace app {

std::uint32_t avatarBucket(double pixels);  // 64, 128, 256 or 512

// Pictures of readers, by handle. After a failure one is left alone for a minute.
class AvatarStore {
 public:
  using Address = std::function<std::optional<std::string>(const std::string& handle, std::uint32_t pixels)>;
  using Fetch = std::function<core::Call<std::string>(std::string address)>;  // the file's bytes
  AvatarStore(Address, Fetch, const Surroundings&);
  ~AvatarStore();

  const Prop<Picture>& picture(const std::string& handle, double pixels);  // null: there is none yet
  void load(const std::string& handle, double pixels);

 private:
  struct Slot {
    Prop<Picture> picture{};
    bool isLoading = false;
    std::optional<core::Clock::Time> failed{};
    Action cancel{};  // the decoder's work
  };
  Slot& slot(const std::string& handle, std::uint32_t bucket);
  void end(Slot&, Picture);  // null: it failed

  Address address_;
  Fetch fetch_;
  const Surroundings surroundings_;
  std::map<std::pair<std::string, std::uint32_t>, std::unique_ptr<Slot>> slots_;
  Job job_;
};

extern const Environment<AvatarStore*> avatars;

std::string initialsOf(std::string_view name, std::string_view handle);  // of the first two words: "AL"

struct AvatarView {  // or the initials
  std::string name, handle;
  double size = 32;
  View body() const;
  bool operator==(const AvatarView&) const = default;
};

}  // namespace app
