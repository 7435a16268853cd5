/*
 * Draws text fields around a native editor, and number fields on top of those. FieldView hands the
 * current text and its setter to the editor node, adds the small buttons, and lets FieldFrame
 * paint the ground and an edge that follows the focus. NumberView is a Field with a binding that
 * translates: typed text is read by `number` and stored if it is in range, and the stored value
 * comes back through `written`.
 */
#include <unicode/uchar.h>
#include <unicode/unistr.h>

#include <charconv>
#include <cmath>

#include "view/controls/parts.h"

namespace view {

struct FieldFrameView {
  View content;
  Fill ground;
  Shape shape;
  Color edge;
  State<bool> focused{false};

  View body() const {
    // The focus binding works both ways: it thickens the edge when the editor has the focus, and a
    // tap on the padding sets it to move the focus in.
    return content.background(ground, shape)
        .border(focused ? Color(nearestTint) : edge, focused ? 1.5 : 1, shape)
        .focus(focused.bind())
        .onTap([this] { focused = true; });
  }
};
View FieldFrame(View content, Fill ground, Shape shape, Color edge) {
  return FieldFrameView{std::move(content), std::move(ground), std::move(shape), edge};
}

// The editor is native; what stands around it is painted. Its small buttons are actions of the editor for screen
// readers, so that the whole speaks as one field.
struct FieldView {
  Binding<std::string> text;
  FieldOptions options;
  State<bool> focused{false}, revealed{false};

  View small(const char* symbol, Action f) const {
    return Button(Icon(symbol), std::move(f))
        .buttonLook(PlainButton)
        .color(ColorRole::inkTertiary)
        .frame(18 * textScale, 18 * textScale)
        .silent();
  }

  View body() const {
    const std::string now = text.get();
    // A copy, since the editor's options differ from the caller's: a revealed password is not
    // secure, and a hint shown as a label is no hint any more.
    FieldOptions own = options;
    own.secure = options.secure && !revealed;
    const bool many = options.to > 1;
    // In a form the hint becomes a label that stays.
    const bool row = insideForm && !labelled && !options.plain && !options.search && !options.hint.empty();
    if (row) own.hint.clear();
    View editor = make(Kind::field, {attribute(FieldAttribute{now, own, text.set})});
    // The visible label is silent, so the editor has to carry the name itself.
    if (row) editor = editor.label(options.hint);
    if (options.code) editor = editor.font({.family = Family::mono});
    // With nothing to stand beside it the bare editor is enough, without row, frame or focus
    // state.
    if (options.plain && !options.secure && !options.search) return editor;

    editor = editor.focus(focused.bind());
    // Puts the focus back into the editor, so typing can go on after a press on the small button.
    const Action clear = [this] { text.set({}), focused = true; };
    const Action reveal = [this] { revealed = !revealed; };
    // Only while there is something to clear. In an empty search field Escape is not taken, so it
    // stays free for what lies around it.
    if (options.search && !now.empty())
      editor = editor.action("Clear", clear).onKey([clear](const KeyPress& key) {
        if (key.key == "Escape") clear();
        return key.key == "Escape";
      });
    if (options.secure)
      editor = editor.action(revealed ? "Hide password" : "Show password", reveal).shortcut("Alt+R", reveal);

    const View whole =
        HStack({.gap = 6, .align = many ? Top : Center},
               {
                   If(options.search, [] { return Icon("magnifyingglass").color(ColorRole::inkSecondary).silent(); }),
                   editor,
                   If(options.search && !now.empty(), [&] { return small("xmark.circle.fill", clear); }),
                   If(options.secure, [&] { return small(revealed ? "eye.slash" : "eye", reveal).tooltip("Alt+R"); }),
               });
    // A plain search or password field keeps its buttons but gets no frame.
    if (options.plain) return whole;
    const Shape shape = options.search ? capsule() : rounded(7);
    // In a form a field of one line stops at 320; one of several lines is not held to that.
    const View content = whole.font(Body)
                             .padding(Horizontal, options.search ? 12 : 8)
                             .padding(Vertical, 6)
                             .limit({.max_w = insideForm && !many ? 320 : Ideal, .min_h = 28});
    const View framed = (options.search ? FieldFrame(content, shade(0.06), shape)
                                        : FieldFrame(content, ColorRole::surface, shape, ColorRole::rule))
                            .opacity(enabled ? 1 : 0.5)
                            .fixed(false, true);
    if (!row) return framed;
    const View label = Text(options.hint).silent();
    // A field of several lines gets its label from FormField, one of a single line stands in a row
    // with it.
    return many ? FormField(label, framed) : HStack({label, Spacer(12), framed});
  }
};
View Field(Binding<std::string> text, FieldOptions options) { return FieldView{std::move(text), std::move(options)}; }

// --- Numbers

static std::optional<double> number(const std::string& typed, int decimals) {
  // Brings the typed text into the form that from_chars reads. Digits of other scripts become
  // ASCII, and comma, Arabic decimal separator and fullwidth full stop become a point, so "12,5"
  // reads as 12.5. Other characters beyond ASCII become "?", which the check below refuses.
  std::string text;
  const auto letters = icu::UnicodeString::fromUTF8(typed);
  // Steps by whole code points, as some digits take two units in UTF-16.
  for (int i = 0; i < letters.length(); i = letters.moveIndex32(i, 1)) {
    const UChar32 c = letters.char32At(i);
    const int digit = u_charDigitValue(c);
    text += digit >= 0 ? char('0' + digit) : c == ',' || c == 0x66B || c == 0xFF0E ? '.' : c < 0x80 ? char(c) : '?';
  }
  // Keeps out what from_chars would accept by itself, such as "inf", "nan" or "1e5".
  if (text.find_first_not_of("-0123456789.") != text.npos) return {};
  const size_t point = text.find('.');
  // Too many decimals are refused and not rounded: with none allowed "12." still passes, but
  // "12.5" does not.
  if (point != text.npos && text.size() - point - 1 > size_t(decimals)) return {};
  double value = 0;
  const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value);
  // The number must use up the whole text, so "1-2" is none, and neither are "-" and the empty
  // text.
  if (error != std::errc() || end != text.data() + text.size()) return {};
  return value;
}

static std::string written(std::optional<double> value, const NumberOptions& options) {
  if (!value) return {};
  // Rounds to the wanted decimals; with 2 of them the factor is 100 and 1.236 becomes 1.24.
  const double factor = std::pow(10, options.decimals), rounded = std::round(*value * factor) / factor;
  char text[400];
  const char* const end =
      std::to_chars(text, text + sizeof text, rounded == 0 ? 0 : rounded, std::chars_format::fixed).ptr;
  const auto length = size_t(end - text);
  // Fills up with zeros in front: 5 with two digits is "05". The inner min keeps the unsigned
  // difference from wrapping round when the text is already longer.
  return std::string(options.digits - std::min(options.digits, length), '0').append(text, length);
}

// A number in its range, or on the way there: "-", "12.", and 1 where at least 10 are wanted.
static bool leadsToNumber(const std::string& text, const NumberOptions& options) {
  auto now = number(text, options.decimals);
  // A second try with a digit added tells a beginning from nonsense: "-" becomes "-0", while "1-"
  // becomes "1-0" and still fails.
  if (!now) now = number(text + '0', options.decimals);
  if (!now) return text.empty();
  // The range is widened to include zero, as a number grows while it is typed: between 10 and 50 a
  // "1" is let through and "60" is not. The sign is asked for separately because "-" reads as
  // minus zero, which compares equal to zero.
  return *now <= std::max(options.most, 0.0) && *now >= std::min(options.least, 0.0) &&
         (options.least < 0 || !std::signbit(*now));
}

// What is typed stays as it is while it means the number: "12." on the way to "12.5".
struct NumberView {
  Binding<std::optional<double>> value;
  NumberOptions options;
  State<std::string> typed{};
  State<bool> typing{false};

  View body() const {
    const auto shown = [value = value, typed = typed.bind(), typing = typing.bind(), options = options] {
      const auto now = value.get();
      const std::string text = typed.get();
      // Compares the meaning and not the text: "12." stays while 12 is stored. If the value is
      // changed from elsewhere, the two no longer agree and the new value is shown.
      return typing.get() && number(text, options.decimals) == now ? text : written(now, options);
    };
    const auto type = [value = value, typed = typed.bind(), options = options](const std::string& text) {
      typed.set(text);
      const auto now = number(text, options.decimals);
      // A number out of range is kept as typed text but not stored. Emptying the field stores that
      // there is no value; a lone "-" stores nothing.
      if (now ? *now >= options.least && *now <= options.most : text.empty()) value.set(now);
    };
    const Binding<bool> focus{typing.bind().get, [typed = typed.bind(), typing = typing.bind()](bool on) {
                                if (!on) typed.set({});  // who comes back finds what the field showed
                                typing.set(on);
                              }};
    // Looser than the check for storing, or else no number could be typed that starts out of
    // range.
    const auto accepts = [options = options](const std::string& text) { return leadsToNumber(text, options); };
    return Field({shown, type}, {.hint = options.hint, .submit = options.submit, .accepts = accepts})
        .focus(focus)
        .equalDigits();
  }
};
View NumberField(Binding<std::optional<double>> value, NumberOptions options) {
  return NumberView{std::move(value), std::move(options)};
}

}  // namespace view
