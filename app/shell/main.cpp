#include <QCoreApplication>
#include <QStandardPaths>
#include <future>
#include <iostream>

#include "app/shell/main_loop.h"
#include "app/shell/token_store.h"
#include "app/ui/account/account_model.h"
#include "core/features/features.h"

int main(int count, char** arguments) {
  QCoreApplication application(count, arguments);
  const core::SystemClock clock;
  shell::DesktopTokenStore tokens;
  shell::MainLoop loop;
  try {
    const QString data = QStandardPaths::writableLocation(QStandardPaths::GenericDataLocation) + "/Quarrendel";
    const service::Configuration configuration{QVL_API_BASE, QVL_OIDC_ISSUER, data.toStdString()};
    const auto core = std::async(std::launch::async, [&] {
                        return std::make_unique<service::Core>(configuration, clock, tokens);
                      }).get();
    features::Features features(*core);
    app::AccountModel account(*features.clients().core);
    account.load();
    while (account.isLoading) QCoreApplication::processEvents(QEventLoop::WaitForMoreEvents);
    core->finish();
    if (account.error) throw core::Failure(*account.error);
    std::cout << account.name << std::endl;
  } catch (const std::exception& error) {
    std::cerr << error.what() << '\n';
    return 1;
  }
}
