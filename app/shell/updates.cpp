/*
 * Reads a small JSON feed, compares the version in it with the program's own, and shows the
 * outcome as a notice, an alert or a row of the settings. A check goes through read_feed on a
 * worker, and its result comes back to a callback that sets the state the views read. A daily
 * check only changes the notice and the log, while one that somebody asked for also opens an alert
 * where they asked.
 */
#include "app/shell/updates.h"

#include <charconv>
#include <optional>
#include <vector>

#include "app/ui/design/links.h"
#include "app/ui/design/texts.h"
#include "core/base/log.h"
#include "core/base/version.h"
#include "core/json/value.h"
#include "core/net/http.h"

namespace shell {

using namespace app;

namespace {

constexpr char automaticChecks[] = "qvl.checksForUpdates";  // the preference: "on" or "off"

struct Release {
  std::string version, page;
};

// "1.10.0" gives 1, 10, so that it equals "1.10" and follows "1.9".
std::optional<std::vector<unsigned>> numbers_of(std::string_view version) {
  constexpr std::size_t longest = 32;
  if (version.size() > longest) return {};
  std::vector<unsigned> numbers;
  // from_chars stops at the first character that is no digit, which must be a dot or the end. So
  // "1.2-beta" is refused, as are "", "1." and a number too large for unsigned.
  for (const char *at = version.begin(), *const end = version.end();; ++at) {
    const auto read = std::from_chars(at, end, numbers.emplace_back());
    at = read.ptr;
    if (read.ec != std::errc() || (at != end && *at != '.')) return {};
    if (at == end) break;
  }
  while (!numbers.empty() && numbers.back() == 0) numbers.pop_back();
  // "0.0" leaves an empty list, which is still a valid version and lower than all others.
  return numbers;
}

// A bad status, broken JSON, an unreadable version and an unusable page all end in the one throw
// at the bottom. The page has to be https even where the feed needn't be.
Release read_feed(const UpdateFeed& feed, const core::Clock& clock, const core::Stop& stop) {
  constexpr std::size_t largest = 64 << 10;
  net::Network network(clock);
  const net::Client client(network, {.max_redirects = 3, .https_only = feed.requires_https});
  net::Response response = client.send({.url = feed.address}, stop);
  json::Value said;
  json::Error error;
  if (response.ok() && json::decode(response.all(stop, largest), said, error)) {
    const std::string *version = said["version"].text(), *address = said["page"].text();
    const auto page = address ? webLink(*address) : std::nullopt;
    if (version && numbers_of(*version) && page && page->starts_with("https://")) return {*version, *page};
  }
  throw core::Failure(core::ErrorCategory::internal, "The news about versions can't be read. Try again later.");
}

}  // namespace

Updates::Updates(const Surroundings& computer, UpdateFeed feed)
    : computer_(computer), feed_(std::move(feed)), next_(computer.after) {
  // Without an address isThere() is false, which turns off every kind of check.
  if (feed_.requires_https && !feed_.address.starts_with("https://")) feed_.address.clear();
  checksAutomatically = isThere() && computer.preferences.get(automaticChecks) == "on";
  if (checksAutomatically.peek()) checkDaily();
}

// Turning it on checks at once. Turning it off cancels the next round, but not a check that is
// already running.
void Updates::setChecksAutomatically(bool on) {
  computer_.preferences.set(automaticChecks, on ? "on" : "off");
  checksAutomatically = on;
  on ? checkDaily() : next_.cancel();
}

// The time of the last check isn't stored, so each start of the program with this turned on checks
// again.
void Updates::checkDaily() {
  check(Asker::nobody);
  next_.start(pause, [this] { checkDaily(); });
}

void Updates::check(Asker asker) {
  // One check at a time: a call during another is dropped, and its asker with it.
  if (!canCheck()) return;
  is_checking_ = true;
  // The worker gets its own copy of the feed but only a reference to the clock, which must outlive
  // the check.
  core::Call<Release> read(workers_, [feed = feed_, &clock = computer_.clock](const core::Stop& stop) {
    return read_feed(feed, clock, stop);
  });
  job_.run(std::move(read), [this, asker](const core::Result<Release>& newest) {
    is_checking_ = false;
    if (newest) {
      page_ = newest->page;
      // Compared number by number: 1.10.0 is above 1.9, as 10 is above 9, while 1.9.0 equals it
      // and empties the version. After a failed check the version and page found before stay.
      version = numbers_of(newest->version) > numbers_of(core::program_version) ? newest->version : "";
    } else {
      core::log(core::Level::warn, "app", newest.error().message, {{"category", "updates"}});
    }
    if (asker == Asker::nobody) return;
    // Set before told_, which opens the alert that reads it.
    failure_ = newest ? "" : readable(newest.error());
    told_ = asker;
  });
}

void Updates::openPage() const { computer_.desktop.openAddress(page_); }

// The failure comes first, because version may still hold what an earlier check found.
Alert Updates::answer() const {
  if (!failure_.empty()) return {"Couldn't check for updates", failure_};
  const std::string own(core::program_version);
  if (version->empty()) return {"You're up to date", "Quarrendel " + own + " is the newest version."};
  return {"Quarrendel " + *version + " is available",
          "You have version " + own + ". The new one is on its web page.",
          {{"Update", [this] { openPage(); }, ButtonRole::standard}, {"Later", {}, ButtonRole::cancel}}};
}

// Several places can wrap their content in this, and only the one whose asker is in told_ shows
// the alert. Closing it resets told_, so that the same asker can be answered again.
View Updates::withAnswer(Asker asker, const View& content) {
  return content.alert({[this, asker] { return told_ == asker; }, [this](bool) { told_ = Asker::nobody; }},
                       [this] { return answer(); });
}

View UpdateNotice::body() const {
  if (updates.version->empty()) return {};
  return HStack({.gap = 8},
                {Icon("arrow.down.circle.fill").color(QvlColor::accent).silent(),
                 Text("Quarrendel " + *updates.version + " is available")
                     .font(Caption)
                     .fixed(false, true)
                     .fillWidth(Leading),
                 Button("Update", [this] { updates.openPage(); }).controlSize(ControlSize::small).tag("app-update")})
      .padding(Horizontal, 12)
      .padding(Vertical, 6);
}

View UpdateSettings::body() const {
  const Binding<bool> automatically{[&updates = updates] { return updates.checksAutomatically.get(); },
                                    [&updates = updates](bool on) { updates.setChecksAutomatically(on); }};
  const View check =
      Button("Check Now", [this] { updates.check(Updates::Asker::settings); }).disabled(!updates.canCheck());
  // The plain version is the one the program was given as its own, not the newer one in updates.
  return Section("Updates", {Toggle("Check for updates automatically", automatically).disabled(!updates.isThere()),
                             updates.withAnswer(Updates::Asker::settings,
                                                HStack({Text("Version " + version), Spacer(12), check}))});
}

}  // namespace shell
