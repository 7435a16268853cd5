/*
 * Ties the widget structs to their JSON form, field by field. A member added in widget.h must be
 * listed here too, or it is neither written nor read.
 */
#include "core/model/widget.h"

#include "core/json/codec.h"

namespace model {

// The names stand in the order of the enumerators, hide_all last.
JSON_OPEN_ENUM(LockScreenPrivacy, "show_all", "hide_highlights", "hide_all")  // what is unknown hides most
JSON_DOCUMENT(WidgetBook, F(id), F(title), F(authors), F(percent), F(progress), F(cover), F(link),
              F(accessibility_label))
JSON_DOCUMENT(WidgetHighlight, F(id), F(text), F(note), F(title), F(authors), F(accessibility_label))
JSON_DOCUMENT(WidgetReviewDay, F(starts_at), F(highlight), F(remaining), F(total), F(status), F(link))
JSON_DOCUMENT(WidgetGoal, F(year), F(read), F(target), F(percent), F(summary), F(pace), F(link), F(accessibility_label))
JSON_DOCUMENT(WidgetSnapshot, F(version), F(generated_at), F(lock_screen), F(reading), F(reading_count), F(review),
              F(goal))

}  // namespace model
