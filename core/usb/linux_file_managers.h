#pragma once
#include <string>

// The service by which GNOME and others show the files of readers that speak MTP. It mounts each one as soon as it is
// plugged in, and holds it from then on.
namespace usb::gvfs {

// `serial` is udev's ID_SERIAL. False when the reader is not mounted there, or in use.
bool unmount(const std::string& serial);

}  // namespace usb::gvfs

// KDE's, which Dolphin starts when it first shows a reader that speaks MTP, and which holds each one from then on.
namespace usb::kmtpd {

// Nothing else makes it let go; the desktop starts it again when it is needed. False when it has no reader, or is busy.
bool quit();

}  // namespace usb::kmtpd
