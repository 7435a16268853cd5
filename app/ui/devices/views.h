#pragma once
// What the window shows of e-readers. Each is in the file of its name. Those that take a LibraryModel are for other
// subjects' screens, and are nothing without a client for devices.

#include <vector>

#include "app/ui/design/tokens.h"
#include "core/base/ids.h"

namespace model {
struct ConnectedDevice;
}

namespace app {

class DevicesModel;
class LibraryModel;

// window.cpp: the selected reader's page, and its part of the toolbar
View DevicesView(DevicesModel&, Binding<std::string> columns);
View DeviceTools(DevicesModel&, Binding<std::string> columns);

// book_table.cpp
View DeviceBookTable(DevicesModel&, const std::string& device, Binding<std::string> columns);
View ColumnsMenu(DevicesModel&, const View& label, Binding<std::string> columns);

// inspector.cpp
View DeviceBookInspector(DevicesModel&);

// linked_book.cpp: a library book and its copies
View BookDevicesSection(LibraryModel&, const core::Id& book);  // in a form
View OnYourReaders(LibraryModel&, const core::Id& book);       // on its page; nothing without a reader
View OnDeviceBadge(LibraryModel&, const core::Id& book);       // in a table

// send_menu.cpp
View SendToDeviceItems(LibraryModel&, std::vector<core::Id> books);  // of a menu
View SendMenu(LibraryModel&, const core::Id& book);                  // on its page; nothing without a reader
View SendToDeviceToolbarButton(LibraryModel&, bool inMenu = false);  // for the selected books

// sidebar_row.cpp
View DeviceDropRow(DevicesModel&, const model::ConnectedDevice&);
View sendsDrops(const View&, DevicesModel&, const std::string& device, Binding<bool> hovering = {});

// toast.cpp
View DeviceToastView(DevicesModel&);
// The removal question and the alert. They belong to the window: a reader may leave under them.
View withDeviceQuestions(const View& window, LibraryModel&);

// placeholder.cpp
View DevicesPlaceholder(const std::string& reason);

}  // namespace app
