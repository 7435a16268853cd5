#include "app/ui/account/sign_in.h"

namespace app {

View SignIn::body() const { return {}; }

}  // namespace app
