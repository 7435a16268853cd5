#include "app/shell/token_store.h"

#include <libsecret/secret.h>

#include <memory>

#include "app/shell/system_log.h"
#include "core/base/error.h"

namespace shell {
namespace {

const std::string service_name = std::string(program_id) + ".tokens";
const SecretSchema schema{program_id.data(),
                          SECRET_SCHEMA_DONT_MATCH_NAME,  // by it nothing is found in a locked GNOME Keyring
                          {{"service", SECRET_SCHEMA_ATTRIBUTE_STRING}, {"account", SECRET_SCHEMA_ATTRIBUTE_STRING}}};

// What a service of the desktop answers, or nothing. It is not started for it.
using Value = std::unique_ptr<GVariant, decltype(&g_variant_unref)>;
Value ask(const char* service, const char* path, const char* interface, const char* method, GVariant* parameters) {
  GDBusConnection* const bus = g_bus_get_sync(G_BUS_TYPE_SESSION, nullptr, nullptr);
  if (!bus) return {nullptr, g_variant_unref};
  Value answer(g_dbus_connection_call_sync(bus, service, path, interface, method, parameters, nullptr,
                                           G_DBUS_CALL_FLAGS_NO_AUTO_START, -1, nullptr, nullptr),
               g_variant_unref);
  g_object_unref(bus);
  return answer;
}

// KWallet is a secret service too, but D-Bus starts that of Debian 12 only by its own name, which it has a little
// sooner.
constexpr const char* kwallet = "org.kde.kwalletd5";

void start_secret_service() {
  const auto succeeds = [](const char* method, GVariant* parameters) {
    return ask("org.freedesktop.DBus", "/org/freedesktop/DBus", "org.freedesktop.DBus", method, parameters) != nullptr;
  };
  const char* const secrets = "org.freedesktop.secrets";
  const auto is_there = [&] { return succeeds("GetNameOwner", g_variant_new("(s)", secrets)); };
  const auto starts = [&](const char* name) { return succeeds("StartServiceByName", g_variant_new("(su)", name, 0)); };
  if (!is_there() && !starts(secrets) && starts(kwallet))
    for (int tries = 50; tries && !is_there(); --tries) g_usleep(100'000);
}

// By itself KWallet does so five seconds later, and never when the reader logs out before.
void have_kwallet_write() {
  const auto says = [](const char* method, GVariant* parameters) {
    return ask(kwallet, "/modules/kwalletd5", "org.kde.KWallet", method, parameters);
  };
  const char* name = nullptr;
  gboolean is_open = false;  // else it would ask for a password
  gint32 handle = -1;
  const Value wallet = says("networkWallet", nullptr);
  if (wallet) g_variant_get(wallet.get(), "(&s)", &name);
  if (const Value said = name ? says("isOpen", g_variant_new("(s)", name)) : Value{nullptr, g_variant_unref})
    g_variant_get(said.get(), "(b)", &is_open);
  if (!is_open) return;
  if (const Value opened = says("open", g_variant_new("(sxs)", name, gint64{0}, "Quarrendel")))
    g_variant_get(opened.get(), "(i)", &handle);
  says("sync", g_variant_new("(is)", handle, "Quarrendel"));
}

// Throws what the secret service has to say, after `what`.
class Answer {
 public:
  explicit Answer(const char* what) : what_(what) { start_secret_service(); }
  Answer(const Answer&) = delete;
  ~Answer() { g_clear_error(&error_); }

  operator GError**() { return &error_; }
  void check() const {
    if (error_) throw core::Failure(core::ErrorCategory::unavailable, std::string(what_) + error_->message);
  }

 private:
  const char* what_;
  GError* error_ = nullptr;
};

}  // namespace

std::optional<std::string> DesktopTokenStore::load() {
  Answer answer("couldn't read the session from the keychain: ");
  const std::unique_ptr<gchar, void (*)(gchar*)> session(
      secret_password_lookup_sync(&schema, nullptr, answer, "service", service_name.c_str(), "account", "default",
                                  nullptr),
      secret_password_free);
  answer.check();
  if (session) return session.get();
  // Nothing comes either when the reader refuses to unlock it.
  GList* const locked = secret_password_search_sync(&schema, SECRET_SEARCH_NONE, nullptr, answer, "service",
                                                    service_name.c_str(), "account", "default", nullptr);
  answer.check();
  if (!locked) return {};
  g_list_free_full(locked, g_object_unref);
  throw core::Failure(core::ErrorCategory::unavailable, "the keychain stayed locked");
}

void DesktopTokenStore::save(const std::string& session) {
  Answer answer("couldn't save the session in the keychain: ");
  secret_password_store_sync(&schema, SECRET_COLLECTION_DEFAULT, "Quarrendel", session.c_str(), nullptr, answer,
                             "service", service_name.c_str(), "account", "default", nullptr);
  answer.check();
  have_kwallet_write();
}

void DesktopTokenStore::clear() {
  Answer answer("couldn't remove the session from the keychain: ");
  secret_password_clear_sync(&schema, nullptr, answer, "service", service_name.c_str(), "account", "default", nullptr);
  answer.check();
}

}  // namespace shell
