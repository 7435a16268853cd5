#pragma once
// What the forms of the account are made of.
#include "app/ui/design/tokens.h"
#include "core/model/account/account.h"

namespace app {

// One line to type, with a label that makes room for the text.
struct FloatingField {
  enum Kind : std::uint8_t { plain, password, handle } kind = plain;
  std::string label;
  Binding<std::string> text;
  std::string error{};  // empty: none
  Binding<bool> focused;
  Action submit{};
  int retries = 0;  // when it rises, the text is selected: what is typed replaces it
  View body() const;
};

// That the focus of a form is at one of its fields, which are named by an enumeration that begins with "none".
template <class E>
Binding<bool> holds(const Binding<E>& focus, E mine) {
  return {[=] { return focus.get() == mine; },
          [=](bool on) {
            if (on || focus.get() == mine) focus.set(on ? mine : E());
          }};
}

View formColumn(const View& content);  // as wide as the forms are at most

View BackButton(Action);

// The buttons of a form, as wide as its fields.
View PrimaryButton(std::string title, Action);
View SecondaryButton(std::string title, Action);
// The second in bold, such as "Already have an account?", "Sign in".
View QuietButton(const std::string& text, const std::string& bold, Action);
View PinnedActions(View primary, View secondary);
View BrowserActions(std::string text, Action openAgain, Action cancel);  // in their place, while the reader is there

// A line above the actions of a page that goes on below them, as `moved` of its Scroll tells.
std::function<void(const ScrollPlace&)> noteMore(Binding<bool> more);
View edged(const View& actions, bool more);

View BannerText(const std::string& message);  // what is wrong with the form as a whole

// A column with a title, and the actions below it that do not scroll away.
struct AccountForm {
  std::string title, subtitle;
  Action back;
  Views fields;
  View actions;
  Binding<std::string> to{};     // the id of what must be seen; a field's is its label
  State<bool> continues{false};  // below the actions
  View body() const;
};

// The lead and the names of both documents, which are links.
std::vector<Run> agreement(std::string lead);

struct TermsToggle {
  Binding<bool> accepted;
  std::string error{};
  Binding<bool> focused{};
  View body() const;
};

struct PasswordMeter {
  model::PasswordCheck check;
  View body() const;
};

}  // namespace app
