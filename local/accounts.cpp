/*
 * Keeps the readers' accounts and passkeys in two tables and answers requests about them. The
 * constructor creates the tables and then adds the routes; a registration is checked field by
 * field and ends in the public add. Whatever touches the shared database locks it for just that
 * piece of work. A password is stored as a salted PBKDF2 hash, which add writes and is_password
 * computes anew to compare.
 */
#include "local/accounts.h"

#include <openssl/evp.h>

#include "core/base/digest.h"
#include "core/base/text.h"
#include "core/base/time.h"
#include "core/model/account/account.h"
#include "core/model/sync/ops.h"
#include "local/uploads.h"

namespace local {
namespace {

using core::ErrorCategory;

constexpr std::size_t shortest_password = 15;
constexpr std::string_view leaked_password =
    "correct horse battery staple";  // for seeing what such a refusal looks like

// The salt goes in as its text, not decoded. A change to the rounds, the hash or the digest's size
// would make passwords that are already stored fail to match.
std::string stretched(std::string_view password, std::string_view salt) {
  core::Digest digest;
  PKCS5_PBKDF2_HMAC(password.data(), static_cast<int>(password.size()),
                    reinterpret_cast<const unsigned char*>(salt.data()), static_cast<int>(salt.size()), 10'000,
                    EVP_sha256(), digest.size(), digest.data());
  return core::hex(digest);
}

std::string address(std::string_view typed) { return core::lower(core::trim(typed)); }

// Puts the name of the field into the body, beside the usual members of a problem.
Refused unfit(std::string_view field, std::string why) {
  Refused refusal = refused(422, "invalid-account", ErrorCategory::invalid_input, std::move(why));
  refusal.more = {{"field", field}};
  return refusal;
}

constexpr model::PlanOffer offer(const char* id, const char* name, std::uint32_t cents, std::uint64_t gigabytes) {
  // The shift counts a gigabyte as 2^30 bytes: 20 gives 21,474,836,480. Prices are in cents, so
  // 300 is 3 euros.
  return {.id = id, .name = name, .price_cents = cents, .currency = "EUR", .quota_bytes = gigabytes << 30};
}

// The checks run in order and the first that fails is thrown, so a refusal names one field. add
// comes after them and can still refuse a taken address; the 201 is sent only once the account is
// stored.
void register_account(Request& request) {
  const auto wish = request.body<model::RegisterAccount>();
  if (wish.display_name.empty()) throw unfit("display_name", "Enter your name.");
  if (wish.email.find('@') == std::string::npos) throw unfit("email", "That is no email address.");
  if (wish.accepted_terms.empty()) throw unfit("accepted_terms", "The terms must be accepted.");
  if (core::length(wish.password) < shortest_password) throw unfit("password", "Use a longer password.");
  if (wish.password == leaked_password) throw unfit("password", "This password was found in a leak. Use another one.");
  request.accounts.add(wish.display_name, wish.email, wish.password);
  answer(request.visit, json::Value::Object{{"email", address(wish.email)}, {"display_name", wish.display_name}}, 201);
}

model::Me me(Request& request) {
  auto database = request.state.database.lock();
  // row is declared after the lock and so destroyed before it, which finishes the statement while
  // the database is still held. The reader must have a row, as the text is read without a test.
  core::Statement row =
      database->query("SELECT subject, email, name, onboarding FROM readers WHERE id = ?", request.reader.text());
  row.next();
  model::Me me{.id = request.reader};
  me.subject = row.text(0);
  me.email = row.optional_text(1);
  me.display_name = row.optional_text(2);
  me.onboarding_version = static_cast<std::uint32_t>(row.integer(3));
  return me;
}

model::PutOnboarding put_onboarding(Request& request) {
  const auto done = request.body<model::PutOnboarding>();
  // Stores the version as sent, even one lower than before.
  request.state.database.lock()->run("UPDATE readers SET onboarding = ? WHERE id = ?", done.version,
                                     request.reader.text());
  return done;
}

model::StorageUsage storage(Request& request) { return request.uploads.usage(request.reader); }

model::PlanStatus plan(Request& request) {
  const model::StorageUsage usage = storage(request);
  // The plan is the same for each reader; only usage and quota come from the uploads.
  return {.plan = "free",
          .name = "Free",
          .used_bytes = usage.used_bytes,
          .quota_bytes = usage.quota_bytes,
          .purchasable = true,
          .plans = {offer("shelf", "Shelf", 300, 20), offer("hall", "Hall", 900, 200)}};
}

model::DeviceIdSalt device_id_salt(Request& request) {
  auto database = request.state.database.lock();
  // Both values were written by add, and nothing in these handlers changes them, so a reader gets
  // the same salt each time.
  core::Statement row =
      database->query("SELECT device_id_salt, created_at FROM readers WHERE id = ?", request.reader.text());
  row.next();
  return {std::string(row.text(0)), std::string(row.text(1))};
}

}  // namespace

Accounts::Accounts(Routes& routes, State& state) : state_(state) {
  // Tables that are already there keep their rows. The UNIQUE on email is what add relies on to
  // refuse a second account.
  state.database.lock()->script(
      "CREATE TABLE IF NOT EXISTS readers(id TEXT PRIMARY KEY, subject TEXT, email TEXT UNIQUE, name TEXT,"
      " salt TEXT, password TEXT, onboarding INTEGER DEFAULT 0, device_id_salt TEXT, created_at TEXT);"
      "CREATE TABLE IF NOT EXISTS passkeys(number INTEGER PRIMARY KEY, reader TEXT)");
  routes.add_for_anybody("POST /v1/auth/register", register_account);
  routes.add("GET /v1/me", me);
  routes.add("PUT /v1/me/onboarding", put_onboarding);
  routes.add("GET /v1/me/storage", storage);
  routes.add("GET /v1/me/plan", plan);
  routes.add("GET /v1/me/device-id-salt", device_id_salt);
}

core::Id Accounts::add(std::string_view name, std::string_view email, std::string_view password) {
  const core::Id id = core::Id::random();
  // Done before the lock is taken, because stretching is slow on purpose.
  const std::string salt = new_secret(), stored = stretched(password, salt);
  // OR IGNORE makes a clash insert nothing, and the result of run then tells of it. Looking and
  // inserting are thus one step, so two registrations at once cannot both get an address. It is
  // stored in the form that address() gives, which find uses too.
  if (!state_.database.lock()->run(
          "INSERT OR IGNORE INTO readers(id, subject, email, name, salt, password, device_id_salt, created_at)"
          " VALUES (?, ?, ?, ?, ?, ?, ?, ?)",
          id.text(), "reader-" + core::hex(core::sha256(id.text())).substr(0, 12), address(email), core::trim(name),
          salt, stored, new_secret(), core::utc_text(state_.clock.unix_ms() / 1000))) {
    throw refused(409, "email-taken", ErrorCategory::conflict, "there is an account with this address");
  }
  return id;
}

core::Id Accounts::find(std::string_view email) {
  auto database = state_.database.lock();
  core::Statement row = database->query("SELECT id FROM readers WHERE email = ?", address(email));
  return row.next() ? core::Id::parse(row.text(0)) : core::Id();
}

bool Accounts::is_password(const core::Id& reader, std::string_view password) {
  // Copied out so that the lock ends with the inner block and the slow stretching does not hold up
  // other requests. An unknown reader gets false before any stretching.
  std::string salt, stored;
  {
    auto database = state_.database.lock();
    core::Statement row = database->query("SELECT salt, password FROM readers WHERE id = ?", reader.text());
    if (!row.next()) return false;
    salt = row.text(0);
    stored = row.text(1);
  }
  return stretched(password, salt) == stored;
}

void Accounts::add_passkey(const core::Id& reader) {
  state_.database.lock()->run("INSERT INTO passkeys(reader) VALUES (?)", reader.text());
}

std::int64_t Accounts::passkeys(const core::Id& reader) {
  auto database = state_.database.lock();
  core::Statement row = database->query("SELECT count(*) FROM passkeys WHERE reader = ?", reader.text());
  // count(*) gives one row even when there are no passkeys, so next() needs no test.
  row.next();
  return row.integer(0);
}

core::Id Accounts::last_passkey() {
  auto database = state_.database.lock();
  // An insert without a number gets one more than the highest, so the highest belongs to the
  // newest.
  core::Statement row = database->query("SELECT reader FROM passkeys ORDER BY number DESC LIMIT 1");
  return row.next() ? core::Id::parse(row.text(0)) : core::Id();
}

}  // namespace local
