/*
 * Draws the way into an account: a welcome page, a form to sign in and one for a new account, one
 * at a time as the model's screen tells. Buttons change that screen or call the model, and typed
 * text goes to the model through bindings, so both forms share one email and one password. When
 * the model's `refusals` changes, the form on screen looks through the messages, focuses the first
 * field that has one and scrolls to it. Scroll targets are found by label or id, so these must
 * agree with the table of places.
 */
#include "app/ui/account/sign_in.h"

#include <algorithm>

#include "app/ui/account/form_controls.h"
#include "app/ui/account/social_buttons.h"
#include "app/ui/design/looks.h"
#include "app/ui/design/samples.h"
#include "core/model/web_site.h"

namespace app {

using Screen = AuthModel::Screen;

// --- Welcome

static View hero(double art) {  // 0: without covers
  // `art` is the size of the covers and also sets the gap below them: 118 leaves 32, 72 leaves 24,
  // and 0 leaves out both covers and gap.
  return VStack({.gap = 0},
                {Spacer(24),
                 If(art > 0,
                    [art] {
                      return View(BookFanArt{{{"Persuasion", "Jane Austen"},
                                              {"Middlemarch", "George Eliot"},
                                              {"Little Women", "Louisa May Alcott"}},
                                             art})
                          .padding(Bottom, art > 100 ? 32 : 24);
                    }),
                 Text("Quarrendel")
                     .font(Font{.size = 44, .weight = Weight::semibold, .family = Family::serif})
                     .color(QvlColor::ink)
                     .lines(1)
                     .shrink(0.3)
                     .heading(),
                 Text("Every book you own and every line you've loved, on every device. Private unless you choose to "
                      "share.")
                     .font(Body)
                     .color(QvlColor::inkSecondary)
                     .textAlign(Center)
                     .fixed(false, true)
                     .padding(Top, 12)
                     .padding(Horizontal, 24),
                 Spacer(24)})
      .limit({.max_w = 520})
      .fillWidth();
}

static View Welcome(AuthModel& model) {
  const auto open = [&model](Screen next) { return [&model, next] { model.show(next); }; };
  // Tried from the largest to the smallest: large covers, small ones, none, and at last the text
  // alone in a scroll, for a window too low even for that. The buttons are pinned outside this
  // choice, so they stay in reach in each case.
  return FirstThatFits(Axis::vertical, {hero(118), hero(72), hero(0), Scroll(hero(0))})
      .fill()
      .pinned(Bottom, PinnedActions(PrimaryButton("Create Account", open(Screen::createAccount)).tag("create-account"),
                                    SecondaryButton("Sign In", open(Screen::signIn)).tag("sign-in")));
}

// --- Both forms

enum class FormField : std::uint8_t { none, name, email, password, terms };

// The label is also the id by which the form scrolls to this field; changing it here means
// changing it in `showRefusal`. Return leads on to the password, which follows in both forms.
static View EmailField(AuthModel& m, const Binding<FormField>& at) {
  return FloatingField{.label = "Email",
                       .text = m.email.bind(),
                       .error = m.issue("email"),
                       .focused = holds(at, FormField::email),
                       .submit = [at] { at.set(FormField::password); }};
}

// While the reader is away in the browser, nothing here but the way back.
static View BrowserActions(AuthModel& model) {
  // This calls the general version with three arguments from the form controls, not itself.
  return BrowserActions(
      "Finish signing in in your browser.", [&model] { model.openAgain(); }, [&model] { model.cancel(); });
}

static View banner(const AuthModel& model) {
  // The id is where `showRefusal` scrolls when no field is to blame.
  return If(!model.banner->empty(), [&] { return BannerText(model.banner).id("banner"); });
}

// Brings the first new message into sight, and the reader to its field.
static Action showRefusal(const AuthModel& model, Binding<FormField> focus, Binding<std::string> seen) {
  // The messages are read when the action runs, not when it is made, so it sees those of the
  // refusal that set it off. The model is held by reference and must outlive the action.
  return [&model, focus = std::move(focus), seen = std::move(seen)] {
    // In the order of the fields on the page, as the first match wins: if both email and password
    // are refused, the email gets the focus. The keys are those of the model's messages, the ids
    // those of the views.
    static constexpr struct {
      const char *key, *id;
      FormField field;
    } places[] = {{"display_name", "Your name", FormField::name},
                  {"email", "Email", FormField::email},
                  {"password", "Password", FormField::password},
                  {"accepted_terms", "terms", FormField::terms}};
    const auto wrong = std::ranges::find_if(places, [&](const auto& one) { return !model.issue(one.key).empty(); });
    // No field has a message, so the banner is shown and the focus stays where it is.
    if (wrong == std::end(places)) return seen.set("banner");
    focus.set(wrong->field);
    seen.set(wrong->id);
  };
}

struct CredentialsForm {
  AuthModel& model;
  bool isNew;  // the account
  // The focus is shared by the fields, each of which sees it as a yes or no through `holds`.
  // `seen` is bound to the form as the place to scroll to.
  State<FormField> focus{FormField::none};
  State<std::string> seen{};

  // When signing in, a refused password is to be typed anew. If `refusals` goes from 1 to 2 with a
  // message for the password, `retries` becomes 2 and the text is selected. Without a message it
  // falls back to 0, which selects nothing, since only a rise does. For a new account it stays 0,
  // and the text is kept for the reader to add to.
  FloatingField password() const {
    return {.kind = FloatingField::password,
            .label = "Password",
            .text = model.password.bind(),
            .error = model.issue("password"),
            .focused = holds(focus.bind(), FormField::password),
            .submit = [&m = model] { m.submit(); },
            // A new one may only lack some letters.
            .retries = isNew || model.issue("password").empty() ? 0 : *model.refusals};
  }

  View signIn(AuthModel& m, const Binding<FormField>& at) const {
    // While the reader is in the browser, the buttons to submit and to change the form are
    // replaced, so neither can be pressed in the middle of it. On appearing, the form puts the
    // focus on the first thing still needed: the password if an email is already there.
    const View actions = m.inBrowser
                             ? BrowserActions(m)
                             : PinnedActions(PrimaryButton(m.busy ? "Signing In…" : "Sign In", [&m] { m.submit(); })
                                                 .disabled(!m.canSubmit())
                                                 .tag("submit-sign-in"),
                                             QuietButton("New to Quarrendel?", "Create an account",
                                                         [&m] { m.show(Screen::createAccount); }));
    return View(AccountForm{.title = "Welcome back",
                            .subtitle = "Sign in with Apple, Google or your email.",
                            .back = [&m] { m.show(Screen::welcome); },
                            .fields = {If(m.hasBrowser(), [&m] { return SocialSignInButtons{m, true}; }),
                                       EmailField(m, at), password(),
                                       Button(Text("Forgot password?").font(Subheadline, Weight::medium),
                                              [&m] { m.showsForgotPassword = true; })
                                           .buttonLook(PlainButton)
                                           .color(QvlColor::accent)
                                           .padding(Top, 8),
                                       banner(m)},
                            .actions = actions,
                            .to = seen.bind()})
        .alert(m.showsForgotPassword.bind(),
               [] {
                 return Alert{.title = "Forgot your password?",
                              .message = std::string("Resetting a password by email isn't available yet. If you can't "
                                                     "sign in, contact us through ") +
                                         model::web_site + " and we'll help you get back in."};
               })
        .onAppear([&m, at] { at.set(m.email.peek().empty() ? FormField::email : FormField::password); });
  }

  View createAccount(AuthModel& m, const Binding<FormField>& at) const {
    // Makes the submit action of a field, which moves the focus on; the binding is copied into it,
    // as the action outlives this call.
    const auto go = [at](FormField next) { return [at, next] { at.set(next); }; };
    // Empty when there is nothing to say about the password; the meter then gets a stand-by text,
    // is invisible and silent, but takes up its room. A message for the password removes it
    // altogether. The scroll to the terms below hangs on whether there is a check, not on its
    // content, so it does not happen at every letter.
    const auto check = m.passwordCheck();
    // It has its room from the start, so that the terms stay where they are being pressed.
    const View meter = View(PasswordMeter{check.value_or(model::PasswordCheck{.hint = "Good."})})
                           .opacity(check ? 1 : 0)
                           .silent(!check);
    const View actions =
        m.inBrowser
            ? BrowserActions(m)
            : PinnedActions(PrimaryButton(m.busy ? "Creating Account…" : "Create Account", [&m] { m.submit(); })
                                .disabled(!m.canSubmit())
                                .tag("submit-create-account"),
                            QuietButton("Already have an account?", "Sign in", [&m] { m.show(Screen::signIn); }));
    return View(AccountForm{
                    .title = "Create your account",
                    .subtitle = "Your library, notes and reading stay private unless you share them.",
                    .back = [&m] { m.show(Screen::welcome); },
                    .fields = {If(m.hasBrowser(), [&m] { return SocialSignInButtons{m}; }),
                               FloatingField{.label = "Your name",
                                             .text = m.displayName.bind(),
                                             .error = m.issue("display_name"),
                                             .focused = holds(at, FormField::name),
                                             .submit = go(FormField::email)},
                               EmailField(m, at), password(), If(m.issue("password").empty(), [&] { return meter; }),
                               View(TermsToggle{m.acceptedTerms.bind(), m.issue("accepted_terms"),
                                                holds(at, FormField::terms)})
                                   .padding(Top, 12)
                                   .id("terms"),
                               banner(m)},
                    .actions = actions,
                    .to = seen.bind()})
        // The button still waits for them.
        .onChange(bool(check), [this] { seen = std::string("terms"); })
        .onAppear([&m, at] {
          // A name kept from before leaves the focus alone.
          if (m.displayName.peek().empty()) at.set(FormField::name);
        });
  }

  View body() const {
    const Binding<FormField> at = focus.bind();
    // The reaction to a refusal is attached here, once for both forms, with the same two states
    // that their fields and scroll use.
    return (isNew ? createAccount(model, at) : signIn(model, at))
        .onChange(*model.refusals, showRefusal(model, at, seen.bind()));
  }
};

View SignIn::body() const {
  const Screen now = model.screen;
  // With reduced motion the form does not come in from the side.
  const Transition slide{.from = reducedMotion ? Center : Trailing};
  const bool isNew = now == Screen::createAccount;
  // The two ids tell the forms apart, so going from one to the other replaces the view rather than
  // changing its texts. On the welcome screen `isNew` is false and a sign-in form is made here,
  // but not shown.
  const View form = View(CredentialsForm{model, isNew}).id(isNew ? "create-account" : "sign-in").transition(slide);
  const View shown = now == Screen::welcome ? Welcome(model).id("welcome").transition() : form;
  return ZStack({shown}).fill().background(QvlColor::paper).animate(QvlMotion::pick(QvlMotion::standard), now);
}

}  // namespace app
