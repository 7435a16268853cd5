#include <charconv>

#include "view/node.h"

namespace view {

struct FieldView {
  Binding<std::string> text;
  FieldOptions options;
  View body() const {
    const View editor = make(Kind::field, {attribute(FieldAttribute{text.get(), options, text.set})});
    if (options.plain) return editor;
    return HStack({.gap = 6},
                  {If(options.search, [] { return Icon("magnifyingglass").color(ColorRole::inkSecondary).silent(); }),
                   editor})
        .padding(Horizontal, 8)
        .padding(Vertical, 5)
        .background(ColorRole::well, rounded(6));
  }
};
View Field(Binding<std::string> text, FieldOptions options) { return FieldView{std::move(text), std::move(options)}; }

// What is typed stays as it is while it means the number.
View NumberField(Binding<std::optional<double>> number, NumberOptions options) {
  const auto read = [](const std::string& text) -> std::optional<double> {
    double value = 0;
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value);
    if (error != std::errc() || end != text.data() + text.size()) return {};
    return value;
  };
  return Field({[number, digits = options.decimals] {
                  const auto value = number.get();
                  if (!value) return std::string();
                  char text[64];
                  return std::string(
                      text, std::to_chars(text, text + sizeof text, *value, std::chars_format::fixed, digits).ptr);
                },
                [number, read, options](const std::string& text) {
                  const auto value = read(text);
                  if (value ? *value >= options.least && *value <= options.most : text.empty()) number.set(value);
                }},
               {.hint = options.hint, .submit = options.submit});
}

}  // namespace view
