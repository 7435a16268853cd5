/*
 * Connects the program with the desktop through Qt, D-Bus and, where it is already loaded, GTK.
 * Signals and input arrive at one long-lived Bus, which passes them to the functions that
 * QtDesktop and the users of the desktop's look have left there. Settings are asked for with a
 * short blocking call, and a late service leads to another look once it answers. Around sleep a
 * lock is held, the listeners are told, and then the lock is let go and taken again on waking.
 * Questions for files run through dialogs that answer later, with an empty result if they are
 * dismissed.
 */
#include <dlfcn.h>

#include <QAccessible>
#include <QApplication>
#include <QBuffer>
#include <QClipboard>
#include <QDBusConnection>
#include <QDBusInterface>
#include <QDBusPendingCallWatcher>
#include <QDBusReply>
#include <QDBusUnixFileDescriptor>
#include <QDBusVariant>
#include <QDateTime>
#include <QDesktopServices>
#include <QDir>
#include <QElapsedTimer>
#include <QFileDialog>
#include <QFileInfo>
#include <QLibraryInfo>
#include <QMessageBox>
#include <QPointer>
#include <QPushButton>
#include <QScreen>
#include <QTimer>
#include <QUrl>
#include <QWindow>
#include <algorithm>
#include <map>

#include "view/dates.h"
#include "view/qt/bitmap.h"
#include "view/qt/services.h"
#include "view/qt/surface.h"
#include "view/qt/text.h"
#include "view/qt/window.h"

namespace view {

static QString text(const std::string& s) { return QString::fromStdString(s); }

// --- GNOME's dialog for files

// GTK, if it is here for its dialogs.
class Gtk {
 public:
  // Even a handle to a library that was already loaded counts as a reference, and is given back
  // here.
  ~Gtk() {
    if (library_) dlclose(library_);
  }
  explicit operator bool() const { return library_; }
  template <class F>
  F* find(const char* name) const {
    // The caller states the C type of the function, which nothing checks against the library.
    // Without the library there is nothing to look in, so test the object first.
    return reinterpret_cast<F*>(dlsym(library_, name));
  }

 private:
  // RTLD_NOLOAD yields a handle only if the process has GTK already, and otherwise null. It never
  // loads GTK by itself.
  void* const library_ = dlopen("libgtk-3.so.0", RTLD_LAZY | RTLD_NOLOAD);
};

// What was copied there only GTK could hand out, which has no turn while Qt waits for it.
static void takeWhatGtkHasCopied() {
  const Gtk gtk;
  if (!gtk) return;
  void* const clipboard = gtk.find<void*(const char*, int)>("gdk_atom_intern")("CLIPBOARD", 0);
  if (!gtk.find<void*(void*)>("gdk_selection_owner_get")(clipboard)) return;  // it is another program's
  void* const copied = gtk.find<void*(void*)>("gtk_clipboard_get")(clipboard);
  // GTK hands over a copy of the text that must be released with g_free. Putting it on Qt's
  // clipboard makes Qt the one that hands it out from now on.
  if (char* const words = gtk.find<char*(void*)>("gtk_clipboard_wait_for_text")(copied)) {
    QApplication::clipboard()->setText(words);
    gtk.find<void(void*)>("g_free")(words);
  }
}

// --- Signals of the desktop's services

class Bus : public QObject {
  Q_OBJECT
 public:
  Bus() {
    QDBusConnection::systemBus().connect("org.freedesktop.login1", "/org/freedesktop/login1",
                                         "org.freedesktop.login1.Manager", "PrepareForSleep", this,
                                         SLOT(sleeping(bool)));
    // The signal also carries the new value. The slot leaves it out, as whoever is told of a new
    // look asks for the settings again.
    QDBusConnection::sessionBus().connect("org.freedesktop.portal.Desktop", "/org/freedesktop/portal/desktop",
                                          "org.freedesktop.portal.Settings", "SettingChanged", this,
                                          SLOT(setting(QString, QString)));
    qApp->installEventFilter(this);
  }

  // There is room for one function, so a later QtDesktop would replace that of an earlier one. The
  // Bus outlives them both, which is why the destructor there empties this and onReturn.
  std::function<void(bool)> onSleep;
  std::function<void()> onReturn;  // of somebody who has touched nothing for a while
  std::vector<std::function<void()>> onLook;
  bool hasAsked = false;  // for a file, since the last press of a key or button

  void look() {
    // The list is walked in place, so a function called from here must not add another with
    // onDesktopLook().
    for (const auto& f : onLook) f();
  }

  static Bus& one() {
    static auto* const bus = new Bus;  // lives as long as the application
    return *bus;
  }

 public Q_SLOTS:
  void sleeping(bool before) {
    if (onSleep) onSleep(before);
  }
  void setting(const QString& group, const QString& key) {
    if ((group == "org.freedesktop.appearance" && key == "color-scheme") ||
        (group == "org.gnome.desktop.interface" && (key == "text-scaling-factor" || key == "enable-animations")))
      look();
  }

 protected:
  bool eventFilter(QObject* object, QEvent* event) override {
    if (object == qApp && event->type() == QEvent::ApplicationPaletteChange) look();
    if (event->isInputEvent()) {
      // The time runs anew from each input, so this measures the gap before it: a key 61 seconds
      // after the last one is a return, one after 59 is not. The very first input has no gap
      // before it and doesn't count.
      const bool returns = used_.isValid() && used_.hasExpired(60'000);
      used_.start();
      if (returns && onReturn) onReturn();
    }
    // Wayland lets nobody copy without such a press, and Qt would not notice.
    if ((event->type() == QEvent::KeyPress || event->type() == QEvent::MouseButtonPress) &&
        std::exchange(hasAsked, false))
      takeWhatGtkHasCopied();
    // The filter only watches, and events go on to their receivers.
    return false;
  }

 private:
  QElapsedTimer used_;
};

// Nothing where the desktop has no such setting. The first to ask after a login starts the service that tells them,
// which may take longer than a start may wait.
static QVariant setting(const char* group, const char* key) {
  static bool starting = false;
  // While the service is starting, no setting is asked for, or each would block for another half
  // second.
  if (starting) return {};
  QDBusMessage ask = QDBusMessage::createMethodCall("org.freedesktop.portal.Desktop", "/org/freedesktop/portal/desktop",
                                                    "org.freedesktop.portal.Settings", "Read");
  ask << group << key;
  const QDBusMessage answer = QDBusConnection::sessionBus().call(ask, QDBus::Block, 500);
  if (QDBusError(answer).type() == QDBusError::NoReply) {
    starting = true;
    // The same question again, now without blocking. Its value is not used: the answer only shows
    // that the service is up, and look() makes the others ask anew.
    auto* const later = new QDBusPendingCallWatcher(QDBusConnection::sessionBus().asyncCall(ask), qApp);
    QObject::connect(later, &QDBusPendingCallWatcher::finished, later, [later] {
      // Has to come before look(), or the questions that follow from it would be turned away
      // above.
      starting = false;
      later->deleteLater();
      if (QDBusError(later->error()).type() != QDBusError::NoReply) Bus::one().look();
    });
  }
  if (answer.type() != QDBusMessage::ReplyMessage || answer.arguments().isEmpty()) return {};
  // The value may arrive wrapped in one variant or several, so the wraps are taken off until the
  // plain value is left.
  QVariant value = answer.arguments().constFirst();
  while (value.canConvert<QDBusVariant>()) value = value.value<QDBusVariant>().variant();
  return value;
}

// GNOME's dialog for files follows only what GTK is told, and the title bars that Qt draws on its Wayland the palette
// that Qt has when a bar is made.
static void darkenDialogs(bool dark) {
  static bool are_dark = false;
  if (are_dark == dark) return;
  const Gtk gtk;
  // Nothing is remembered without GTK, so a call after it has been loaded still gets its turn.
  if (!gtk) return;
  // Set before the palette changes, because that change may come back here through Bus::look(),
  // and the check above then ends the round.
  are_dark = dark;
  constexpr const char* name = "gtk-application-prefer-dark-theme";
  // In the list of g_object_set the 1 stands for true and the null pointer ends the pairs. For a
  // light look the setting is reset, not set to false, so that GTK's own configuration counts
  // again.
  if (void* const settings = gtk.find<void*()>("gtk_settings_get_default")())
    dark ? gtk.find<void(void*, const char*, ...)>("g_object_set")(settings, name, 1, nullptr)
         : gtk.find<void(void*, const char*)>("gtk_settings_reset_property")(settings, name);
  QPalette palette = dark ? QPalette(QColor(0x32, 0x32, 0x32)) : QPalette();
  if (dark) palette.setColor(QPalette::Disabled, QPalette::WindowText, QColor(0x9a, 0x99, 0x96));  // of those behind
  QApplication::setPalette(palette);
  if (!QGuiApplication::platformName().startsWith("wayland")) return;
  for (QWindow* window : QGuiApplication::topLevelWindows()) {
    const Qt::WindowFlags flags = window->flags();
    if (flags & Qt::FramelessWindowHint) continue;
    // Setting the flags a window already has would change nothing. Taking the frame away and
    // giving it back makes Qt build the bar anew with the new palette.
    window->setFlags(flags | Qt::FramelessWindowHint);
    window->setFlags(flags);
  }
}

bool darkDesktop() {
  const uint scheme = setting("org.freedesktop.appearance", "color-scheme").toUInt();
  // Stands before the palette is read below: with no preference it first takes back a dark palette
  // set here, which would otherwise be mistaken for the desktop's own.
  darkenDialogs(scheme == 1);
  // 1 asks for dark and 2 for light. 0 is no preference, and also what a missing setting turns
  // into; then text lighter than its ground counts as dark.
  if (scheme) return scheme == 1;
  const QPalette palette = QApplication::palette();
  return palette.color(QPalette::WindowText).lightness() > palette.color(QPalette::Window).lightness();
}

double desktopTextScale() {
  if (QGuiApplication::platformName() == "xcb") return 1;  // there Qt enlarges the whole program by it
  const double scale = setting("org.gnome.desktop.interface", "text-scaling-factor").toDouble();
  // A missing setting reads as 0 and becomes 1. Otherwise 1.25 stays as it is, and 5 is held at 3.
  return scale > 0 ? std::clamp(scale, 0.5, 3.0) : 1;
}

bool stillDesktop() {
  const QVariant animates = setting("org.gnome.desktop.interface", "enable-animations");
  // Only a setting that is there and off counts, so a desktop without it keeps its animations.
  return animates.isValid() && !animates.toBool();
}

void onDesktopLook(std::function<void()> f) { Bus::one().onLook.push_back(std::move(f)); }

// --- The desktop

class QtDesktop final : public Desktop {
 public:
  QtDesktop() {
    Bus& bus = Bus::one();
    bus.onSleep = [this](bool before) {
      // The listeners are told while the lock is still held. Letting go of it first would allow
      // the machine to sleep before they have finished.
      tell(before ? Event::sleep : Event::wake);
      if (before)
        awake_ = nullptr;  // unless somebody has asked for more time, the machine goes on now
      else
        delaySleep();
    };
    bus.onReturn = [this] {
      if (active_) tell(Event::active);
    };
    // This class is no QObject, so the connection hangs on the application and would outlive the
    // desktop. It is kept to be cut in the destructor.
    connection_ =
        QObject::connect(qApp, &QGuiApplication::applicationStateChanged, qApp, [this](Qt::ApplicationState s) {
          const bool active = s == Qt::ApplicationActive;
          // Hidden, suspended and inactive all count as not active, and a change among them tells
          // nobody anything.
          if (std::exchange(active_, active) != active) tell(active ? Event::active : Event::inactive);
        });
    delaySleep();
  }
  ~QtDesktop() override {
    *alive_ = false;
    QObject::disconnect(connection_);
    Bus& bus = Bus::one();
    bus.onSleep = {}, bus.onReturn = {};
  }

  void openFiles(const FileQuestion& question, std::function<void(std::vector<std::string>)> answer) override {
    auto* dialog = ask(question, besidePopover(std::move(answer)));
    dialog->setFileMode(question.folder ? QFileDialog::Directory
                        : question.many ? QFileDialog::ExistingFiles
                                        : QFileDialog::ExistingFile);
    if (question.folder && !question.name.empty()) dialog->setDirectory(text(question.name));  // the one suggested
    dialog->open();
  }
  void saveFile(const FileQuestion& question, std::function<void(std::string)> answer) override {
    // The wrapped answer is called once, at the very end, so a popover stays hidden through the
    // question about replacing and any further dialogs.
    askWhereToSave(question, besidePopover(std::move(answer)));
  }

  void copy(const std::string& s) override { QApplication::clipboard()->setText(text(s)); }
  void copy(const Picture& picture) override {
    if (picture) QApplication::clipboard()->setImage(picture->image);
  }

  void openAddress(const std::string& address) override {
    const QUrl url(text(address), QUrl::StrictMode);
    // Addresses with another scheme, such as a file's, are dropped without a word. QUrl has put
    // the scheme into lower case, so "HTTPS" fits as well.
    for (const char* scheme : {"http", "https", "mailto"})
      if (url.isValid() && url.scheme() == QLatin1String(scheme)) QDesktopServices::openUrl(url);
  }
  void openFile(const std::string& path) override { QDesktopServices::openUrl(QUrl::fromLocalFile(text(path))); }
  void showInFolder(const std::string& path) override {
    const QUrl url = QUrl::fromLocalFile(text(path));
    QDBusMessage show = QDBusMessage::createMethodCall("org.freedesktop.FileManager1", "/org/freedesktop/FileManager1",
                                                       "org.freedesktop.FileManager1", "ShowItems");
    show << QStringList(url.toString(QUrl::FullyEncoded)) << QString();
    auto* call = new QDBusPendingCallWatcher(QDBusConnection::sessionBus().asyncCall(show), qApp);
    QObject::connect(call, &QDBusPendingCallWatcher::finished, call, [call, path] {
      // Where no file manager answers to this call, the folder itself is opened, without the file
      // being marked in it.
      if (call->isError()) QDesktopServices::openUrl(QUrl::fromLocalFile(QFileInfo(text(path)).absolutePath()));
      call->deleteLater();
    });
  }

  Action onEvent(std::function<void(Event)> f) override {
    listeners_.emplace(next_, std::move(f));
    // Both lines use the same number, as next_ goes up only here. The returned action refers to
    // this desktop and must not be called after its end.
    return [this, n = next_++] { listeners_.erase(n); };
  }

  // A listener that keeps this during the sleep event puts the sleep off until it lets go, as far
  // as the system's own limit allows. It is null while no lock has been granted.
  std::shared_ptr<void> stayAwake() override { return awake_; }

  std::int64_t wallClock() override { return QDateTime::currentMSecsSinceEpoch(); }
  void announce(const std::string& s) override {
    for (QWidget* widget : QApplication::topLevelWidgets())
      if (auto* surface = qobject_cast<SurfaceWidget*>(widget); surface && surface->isActiveWindow())
        return surface->announce(s);
  }
  bool screenReader() override { return QAccessible::isActive(); }
  std::chrono::milliseconds doubleClickTime() override {
    return std::chrono::milliseconds(QApplication::doubleClickInterval());
  }

  std::string draw(const View& view, Size size, double scale) override {
    QByteArray png;
    QBuffer buffer(&png);
    drawView(view, {.size = size, .scale = scale}).save(&buffer, "png");
    return png.toStdString();
  }

 private:
  // Qt closes a popover when a window opens. One that asks for a file may have to say that it couldn't be written.
  template <class Answer>
  static std::function<void(Answer)> besidePopover(std::function<void(Answer)> answer) {
    const QPointer popover(qobject_cast<SurfaceWidget*>(QApplication::activePopupWidget()));
    if (!popover) return answer;
    // A popover hidden by us can be shown again later, and the weak pointer notices if it is
    // deleted in the meantime.
    popover->hide();
    return [popover, answer = std::move(answer)](const Answer& chosen) {
      answer(chosen);
      // On Wayland the window gets the keys back after this, and Qt closes its popovers then.
      constexpr std::chrono::milliseconds later{200};
      if (popover) QTimer::singleShot(later, popover, [popover] { popover->QWidget::show(); });
    };
  }

  // The dialog comes back unopened, so that the caller can still set what it accepts. It deletes
  // itself when closed.
  static QFileDialog* ask(const FileQuestion& question, std::function<void(std::vector<std::string>)> answer) {
    auto* dialog = new QFileDialog(QApplication::activeWindow(), text(question.title));
    dialog->setAttribute(Qt::WA_DeleteOnClose);
    QStringList names, patterns;
    for (const std::string& ending : question.endings) {
      names << text(ending).toUpper();
      // Endings "md" and "txt" give the filter "MD, TXT (*.md *.MD *.txt *.TXT)", of which the
      // option below hides the part in brackets.
      patterns << "*." + text(ending) << "*." + names.back();
    }
    dialog->setOption(QFileDialog::HideNameFilterDetails);
    if (!names.isEmpty()) dialog->setNameFilter(names.join(", ") + " (" + patterns.join(' ') + ')');
    QObject::connect(dialog, &QDialog::finished, dialog, [dialog, answer = std::move(answer)](int result) {
      // While its list of names that fit what was typed is open, Qt makes no other window the active one.
      if (QWidget* const names = QApplication::activePopupWidget()) names->close();
      // From now on the next press of a key or button fetches what was copied inside the dialog.
      // Cancelling counts too, since text may have been copied before it.
      Bus::one().hasAsked = true;
      std::vector<std::string> files;
      if (result == QDialog::Accepted)
        for (const QString& file : dialog->selectedFiles()) files.push_back(file.toStdString());
      answer(files);
    });
    dialog->resize(
        dialog->size().boundedTo(dialog->screen()->availableSize()));  // a phone's is narrower than Qt's dialog
    if (QGuiApplication::platformName().startsWith("wayland")) keepInFront(*dialog);
    return dialog;
  }

  static bool isOfPortal() {
    const QString theme = QLibraryInfo::path(QLibraryInfo::PluginsPath) + "/platformthemes/libqxdgdesktopportal.so";
    void* const loaded = dlopen(theme.toUtf8(), RTLD_LAZY | RTLD_NOLOAD);
    // The handle served only as a test. Its reference goes back at once, and the pointer is then
    // used as no more than a yes or no.
    if (loaded) dlclose(loaded);
    return loaded;
  }

  // GNOME's own dialog looks for the file before it has its ending, and "Dune" would replace "Dune.md" unasked. So the
  // question is ours, but for the portal's, which always asks.
  static void askWhereToSave(FileQuestion question, std::function<void(std::string)> answer) {
    auto* dialog = ask(question, [question, answer = std::move(answer)](const std::vector<std::string>& files) mutable {
      if (files.empty()) return answer({});
      QString file = text(files.front());
      const auto has = [&file](const std::string& ending) {
        return file.endsWith('.' + text(ending), Qt::CaseInsensitive);
      };
      // For the ending "md", "Dune.MD" is whole and stays, while "Dune" becomes "Dune.md". With no
      // endings asked for, any name is whole.
      const bool isWhole = question.endings.empty() || std::ranges::any_of(question.endings, has);
      if (!isWhole) file += '.' + text(question.endings.front());
      question.name = file.toStdString();
      // The portal has asked about the name as it was chosen. If an ending was added here, it has
      // not asked about that file, so the question is still ours.
      if (!QFileInfo::exists(file) || (isWhole && isOfPortal())) return answer(question.name);
      auto* const box = new QMessageBox(
          QMessageBox::Warning, text(question.title),
          plainText("“" + QFileInfo(file).fileName().toStdString() + "” already exists. Do you want to replace it?"),
          QMessageBox::Cancel, QApplication::activeWindow());
      const QAbstractButton* const replace = box->addButton("Replace", QMessageBox::DestructiveRole);
      box->setDefaultButton(QMessageBox::Cancel);
      box->setAttribute(Qt::WA_DeleteOnClose);
      QObject::connect(box, &QDialog::finished, box, [box, replace, question, answer = std::move(answer)] {
        // Anything but the Replace button, also closing the box, leads back to the dialog with the
        // completed name filled in. Nothing is answered until a choice is made or that dialog is
        // cancelled.
        box->clickedButton() == replace ? answer(question.name) : askWhereToSave(question, answer);
      });
      box->open();
    });
    dialog->setAcceptMode(QFileDialog::AcceptSave);
    // Otherwise Qt's own dialog would ask about replacing too, and the reader would be asked
    // twice.
    dialog->setOption(QFileDialog::DontConfirmOverwrite);
    dialog->selectFile(text(question.name));
    dialog->open();
  }

  // GNOME's own dialog belongs to no window there: a click beside it hides it behind one that takes nothing meanwhile.
  static void keepInFront(QFileDialog& dialog) {
    // The dialog is the receiver, so the connection ends with it and the reference stays valid.
    // Being queued, the hiding and showing wait until the change of focus is over.
    QObject::connect(
        qApp, &QGuiApplication::focusWindowChanged, &dialog,
        [&dialog](const QWindow* now) {
          const QWidget* const parent = dialog.parentWidget();
          if (!parent || !now || now != parent->windowHandle()) return;
          // Qt sets this attribute where the platform shows a dialog in place of Qt's own. Qt's
          // own needs no help here.
          if (!dialog.isVisible() || !dialog.testAttribute(Qt::WA_DontShowOnScreen)) return;
          // The folder and the name are read before hiding, because the dialog that is shown again
          // may start from the beginning.
          const QDir folder = dialog.directory();
          const QString file = dialog.selectedFiles().value(0);
          dialog.hide();
          dialog.show();
          dialog.setDirectory(folder);
          if (dialog.acceptMode() == QFileDialog::AcceptSave) dialog.selectFile(file);
        },
        Qt::QueuedConnection);
  }

  void tell(Event event) {
    // The zone may have changed during sleep or in the settings, so it is read before the
    // listeners run and they already see the new one.
    if (event == Event::wake || event == Event::active) readComputersZone();
    // A listener may add or remove others, so a copy is walked. One removed meanwhile is skipped
    // by the check below, and one added waits for the next event.
    const auto now = listeners_;
    for (const auto& [n, f] : now)
      if (listeners_.contains(n)) f(event);
  }

  // Asks the machine to wait with sleeping until our listeners have been told.
  void delaySleep() {
    QDBusMessage call = QDBusMessage::createMethodCall("org.freedesktop.login1", "/org/freedesktop/login1",
                                                       "org.freedesktop.login1.Manager", "Inhibit");
    // "delay" only puts the sleep off for a while, where "block" would forbid it.
    call << "sleep" << QApplication::applicationName() << "Saving what was read" << "delay";
    auto* watcher = new QDBusPendingCallWatcher(QDBusConnection::systemBus().asyncCall(call), qApp);
    QObject::connect(watcher, &QDBusPendingCallWatcher::finished, watcher, [this, watcher, alive = alive_] {
      const QDBusReply<QDBusUnixFileDescriptor> lock = *watcher;
      // The lock lasts as long as the descriptor is open, so it ends with its last holder, here or
      // at a listener. If the system refuses, awake_ stays as it was and nothing waits.
      if (*alive && lock.isValid()) awake_ = std::make_shared<QDBusUnixFileDescriptor>(lock.value());
      watcher->deleteLater();
    });
  }

  // Numbers only go up, so the listeners are told in the order in which they came.
  std::map<int, std::function<void(Event)>> listeners_;
  int next_ = 0;
  std::shared_ptr<QDBusUnixFileDescriptor> awake_;
  // Starts as false, so the first activation that is signalled is told as a change.
  bool active_ = false;
  QMetaObject::Connection connection_;
  std::shared_ptr<bool> alive_ = std::make_shared<bool>(true);  // for answers that come too late
};

std::unique_ptr<Desktop> makeDesktop() { return std::make_unique<QtDesktop>(); }

}  // namespace view

#include "desktop.moc"
