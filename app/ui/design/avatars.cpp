#include "app/ui/design/avatars.h"

namespace app {

const Environment<AvatarStore*> avatars{nullptr};

}  // namespace app
