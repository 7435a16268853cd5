#include <QCoreApplication>
#include <cstdlib>
#include <iostream>

#include "app/shell/main_loop.h"
#include "app/ui/account/account_model.h"
#include "core/features/features.h"

int main(int count, char** arguments) {
  QCoreApplication application(count, arguments);
  const char* address = std::getenv("QVL_API_BASE");
  const core::SystemClock clock;
  shell::MainLoop loop;
  try {
    service::Core core({.api_base = address ? address : QVL_API_BASE}, clock);
    features::Features features(core, [](core::Stop) { return api_client::Anonymous(); });
    app::AccountModel account(*features.clients().core);
    account.load();
    while (account.isLoading) QCoreApplication::processEvents(QEventLoop::WaitForMoreEvents);
    core.workers.finish();
    if (account.error) throw core::Failure(*account.error);
    std::cout << account.name << std::endl;
  } catch (const std::exception& error) {
    std::cerr << error.what() << '\n';
    return 1;
  }
}
