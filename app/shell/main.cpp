/*
 * Starts the program on Linux; the token store and the USB backend live here until `run` returns.
 */
#include "app/shell/configuration.h"
#include "app/shell/start.h"
#include "app/shell/token_store.h"

int main(int count, char** arguments) {
  shell::DesktopTokenStore tokens;
  const auto usb = usb::linux_backend();
  return shell::run(count, arguments, {QVL_API_BASE, QVL_OIDC_ISSUER, shell::data_folder()}, tokens, {usb.get()},
                    QVL_UPDATE_FEED);
}
