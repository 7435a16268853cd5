#pragma once

class QAccessibleInterface;
class QLineEdit;

namespace view {

// What a screen reader finds in a field of one line. It stands in for Qt's own, which never returns when asked for the
// word at the end of the text, and lets readers leave out the last letter.
QAccessibleInterface* speakingLine(QLineEdit&);

}  // namespace view
