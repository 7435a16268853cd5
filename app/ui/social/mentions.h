#pragma once
#include <string>

#include "app/ui/design/tokens.h"

namespace app {

class SocialModel;

// Stands below a field. While its text ends in "@an" it lists such readers, and a click completes the mention. It has a
// search of its own, which ends with it. With the field's `selection`, typing goes on behind the mention.
View MentionSuggestions(SocialModel&, Binding<std::string> text, Binding<TextRange> selection = {});

}  // namespace app
