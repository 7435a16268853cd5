/*
 * Loads the name of who is signed in, falling back from display name to email to subject; a
 * cancelled request leaves the earlier error.
 */
#include "app/ui/account/account_model.h"

namespace app {

void AccountModel::load() {
  isLoading = true;
  job_.run(core_.me(), [this](core::Result<model::Me> me) {
    isLoading = false;
    if (me) {
      name = me->display_name.value_or(me->email.value_or(me->subject));
      error.reset();
    } else if (!me.error().is_cancelled) {
      error = me.error();
    }
  });
}

}  // namespace app
