#include "view/zones.h"

#include <unicode/rbtz.h>

#include <cstdlib>
#include <fstream>
#include <iterator>
#include <map>
#include <vector>

#include "view/dates.h"
#include "view/state.h"

namespace view {
namespace {

// Whatever shows a time of this computer reads it, and is written again after a journey.
Prop<int>& journeys() {
  static Prop<int> journeys{0};
  return journeys;
}

// The compiled form of RFC 8536. Its first half has the same in 32 bits.
class ZoneFile {
 public:
  explicit ZoneFile(const std::string& name) {
    const char* folder = std::getenv("TZDIR");  // as the system's own functions do
    std::ifstream file((folder ? folder : "/usr/share/zoneinfo") + ("/" + name), std::ios::binary);
    if (file) bytes_.assign(std::istreambuf_iterator(file), {});
    if (!bytes_.starts_with("TZif") || bytes_.size() < 5 || bytes_[4] < '2') return;
    const Counts old = counts();
    at_ += old.changes * 5 + old.offsets * 6 + old.letters + old.leaps * 8 + old.standard + old.universal;
    const Counts now = counts();
    if (now.changes > bytes_.size() || now.offsets > bytes_.size()) return;
    std::vector<std::int64_t> moments(now.changes);
    for (std::int64_t& moment : moments) moment = number(8);
    std::vector<std::size_t> kinds(now.changes);
    for (std::size_t& kind : kinds) kind = std::size_t(number(1));
    std::vector<int> offsets(now.offsets);
    for (int& offset : offsets) offset = int(number(4)) * 1000, at_ += 2;
    at_ += now.letters + now.leaps * 12 + now.standard + now.universal;
    if (at_ > bytes_.size() || offsets.empty()) return;
    // A short file has the yearly changes as one rule at its end. Those are left to ICU.
    if (bytes_.find(',', at_) != bytes_.npos && (moments.empty() || moments.back() < newest)) return;
    first = offsets[0];
    for (std::size_t i = 0; i < kinds.size(); ++i) {
      if (kinds[i] >= offsets.size()) return;
      const int offset = offsets[kinds[i]];
      if (moments[i] < oldest)
        first = offset;
      else
        starts[offset].push_back(double(moments[i]) * 1000);
    }
    isWhole = true;
  }

  bool isWhole = false;
  int first = 0;                              // milliseconds east of Greenwich
  std::map<int, std::vector<double>> starts;  // of each offset, in milliseconds since 1970

 private:
  static constexpr std::int64_t oldest = 946'684'800;    // 2000: of what was before, only days are shown
  static constexpr std::int64_t newest = 2'114'380'800;  // 2037: as far as long files go
  struct Counts {
    std::size_t universal, standard, leaps, changes, offsets, letters;
  };
  Counts counts() {
    at_ += 20;
    const auto next = [this] { return std::size_t(std::uint32_t(number(4))); };
    return {next(), next(), next(), next(), next(), next()};
  }
  std::int64_t number(int size) {
    std::uint64_t number = 0;
    for (int i = 0; i < size; ++i, ++at_) number = number << 8 | (at_ < bytes_.size() ? std::uint8_t(bytes_[at_]) : 0);
    return size == 4 ? std::int32_t(number) : std::int64_t(number);
  }

  std::string bytes_;
  std::size_t at_ = 0;
};

constexpr double day = 86'400'000, first_day = 10'957, last_day = 24'836;  // the years 2000 to 2037

bool agree(const icu::TimeZone& one, const icu::TimeZone& other) {
  UErrorCode error = U_ZERO_ERROR;
  const auto offset = [&](const icu::TimeZone& zone, double moment) {
    std::int32_t standard = 0, summer = 0;
    zone.getOffset(moment, false, standard, summer, error);
    return standard + summer;
  };
  for (double each = first_day; each <= last_day; ++each)
    if (offset(one, each * day) != offset(other, each * day)) return false;
  return true;
}

std::unique_ptr<icu::TimeZone> withRules(std::unique_ptr<icu::TimeZone> zone, const std::string& name) {
  const ZoneFile file(name);
  if (!file.isWhole) return zone;
  icu::UnicodeString id;
  zone->getID(id);
  const int standard = zone->getRawOffset();  // names say whether an hour is added to it
  auto rules =
      std::make_unique<icu::RuleBasedTimeZone>(id, new icu::InitialTimeZoneRule(id, standard, file.first - standard));
  UErrorCode error = U_ZERO_ERROR;
  for (const auto& [offset, starts] : file.starts)
    rules->addTransitionRule(new icu::TimeArrayTimeZoneRule(id, standard, offset - standard, starts.data(),
                                                            int(starts.size()), icu::DateTimeRule::UTC_TIME),
                             error);
  rules->complete(error);
  if (U_FAILURE(error) || agree(*zone, *rules)) return zone;  // ICU's are quicker to copy
  return rules;
}

}  // namespace

std::unique_ptr<icu::TimeZone> zoneOf(const std::string& name) {
  std::unique_ptr<icu::TimeZone> zone(icu::TimeZone::createTimeZone(icu::UnicodeString::fromUTF8(name)));
  if (*zone == icu::TimeZone::getUnknown()) {
    journeys().get();
    zone.reset(icu::TimeZone::createDefault());
  }
  static std::map<std::string, std::unique_ptr<icu::TimeZone>> known;
  icu::UnicodeString id;
  std::string file;
  zone->getID(id).toUTF8String(file);
  std::unique_ptr<icu::TimeZone>& found = known[file];
  if (!found) found = withRules(std::move(zone), file);
  return std::unique_ptr<icu::TimeZone>(found->clone());
}

void readComputersZone() {
  const auto before = zoneOf("");
  icu::TimeZone::adoptDefault(icu::TimeZone::detectHostTimeZone());  // it calls tzset(), which the core relies on
  if (*zoneOf("") != *before) journeys() = journeys().peek() + 1;
}

bool isZone(const std::string& name) {
  const std::unique_ptr<icu::TimeZone> zone(icu::TimeZone::createTimeZone(icu::UnicodeString::fromUTF8(name)));
  return *zone != icu::TimeZone::getUnknown();
}

// As "Europe/London", though the computer may call it "GB": others know no short names.
std::string computersZone() {
  static constexpr std::pair<std::string_view, const char*> unknown_to_icu[] = {
      {"CET", "Europe/Brussels"},    {"MET", "Europe/Brussels"},        {"EET", "Europe/Athens"},
      {"WET", "Europe/Lisbon"},      {"EST5EDT", "America/New_York"},   {"CST6CDT", "America/Chicago"},
      {"MST7MDT", "America/Denver"}, {"PST8PDT", "America/Los_Angeles"}};
  icu::UnicodeString id, whole;
  std::string name;
  zoneOf("")->getID(id).toUTF8String(name);
  if (name.find('/') != name.npos) return name;
  for (const auto& [own, everywhere] : unknown_to_icu)
    if (name == own) return everywhere;
  UErrorCode error = U_ZERO_ERROR;
  UBool known = false;
  icu::TimeZone::getCanonicalID(id, whole, known, error);
  if (!known || U_FAILURE(error)) return name;
  name.clear();
  return whole.toUTF8String(name);
}

}  // namespace view
