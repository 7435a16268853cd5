#pragma once
#include <string>

#include "core/base/call.h"

namespace interface {

// What the reader has typed in a form and neither sent nor saved yet, by the form's name. It outlasts the program, and
// waits for its reader while others are signed in.
class DraftsClient {
 public:
  virtual ~DraftsClient() = default;
  virtual std::string draft(const std::string& form) = 0;                       // empty: none
  virtual core::Call<void> keepDraft(std::string form, std::string draft) = 0;  // an empty one goes
};

}  // namespace interface
