// The details of a reader's book, which are those of its copy in the library.
#include "app/ui/design/looks.h"
#include "app/ui/design/texts.h"
#include "app/ui/devices/model.h"
#include "app/ui/devices/views.h"
#include "app/ui/window/views.h"

namespace app {
namespace {

// Lives on a shared edit, which carries the editor, the book, the device's id and whether it was
// saved. The form works on the same editor, so the sheet sees its dirty and saving states
// directly.
struct EditSheet {
  DevicesModel& devices;
  std::shared_ptr<DevicesModel::LinkedEdit> edit;
  State<bool> asking{false};

  View savedRow() const {
    // The device may no longer be found. The row then still says that the book was saved, but
    // offers no button.
    const model::ConnectedDevice* const device = devices.find(edit->deviceID);
    const View update = If(device, [&] {
      // The button is disabled while the editor is dirty, so changes that aren't saved yet can't
      // be taken for part of what is sent.
      return Button((edit->book.can_update_in_place ? "Update on " : "Send to ") + device->name,
                    [this, close = *dismiss] {
                      devices.updateOnDevice(edit->book, edit->deviceID);
                      close();
                    })
          .buttonLook(ProminentButton)
          .disabled(edit->editor->isDirty());
    });
    return HStack({Label("Saved to your library.", "checkmark.circle"), Spacer(), update})
        .padding(Horizontal, 20)
        .padding(Bottom, 8);
  }

  View body() const {
    MetadataEditor& editor = *edit->editor;
    const Action close = dismiss;
    // With unsaved changes this only raises the alert, and it is the alert's "Discard Changes"
    // that calls close. A clean editor closes at once.
    const Action done = [this, close] { edit->editor->isDirty() ? void(asking = true) : close(); };
    return VStack({.gap = 0},
                  {HStack({Text(displayTitle(editor.book)).serif(Title2).lines(1).heading(), Spacer(),
                           Button("Done", done).disabled(editor.isSaving)})
                       .padding(Horizontal, 20)
                       .padding(Vertical, 12),
                   If(edit->saved, [&] { return savedRow(); }), Divider(),
                   MetadataForm{devices.library, edit->editor, [&devices = devices] { devices.saveEdit(); }}})
        .guardInput(editor.isDirty())
        .keepOpen(editor.isSaving)
        .alert(asking.bind(), [close] {
          return Alert{.title = "Discard your changes?",
                       .buttons = {{"Discard Changes", close, ButtonRole::destructive}}};
        });
  }
};

}  // namespace

View withLinkedBook(const View& window, LibraryModel& library) {
  // Without a devices model there is nothing to edit, and the window is returned as it came.
  DevicesModel* const devices = devicesOf(library);
  if (!devices) return window;
  return window.sheet(devices->editing.bind(), [devices](const auto& edit) { return EditSheet{*devices, edit}; },
                      {.width = 480, .height = 620});
}

}  // namespace app
