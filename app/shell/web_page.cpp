#include "app/shell/web_page.h"

#include <QBuffer>
#include <QContextMenuEvent>
#include <QCoreApplication>
#include <QGuiApplication>
#include <QJsonDocument>
#include <QJsonValue>
#include <QKeyEvent>
#include <QLabel>
#include <QOpenGLContext>
#include <QPointer>
#include <QQuickWidget>
#include <QRegularExpression>
#include <QThreadPool>
#include <QTimer>
#include <QWebChannel>
#include <QWebEnginePage>
#include <QWebEngineProfile>
#include <QWebEngineScript>
#include <QWebEngineScriptCollection>
#include <QWebEngineSettings>
#include <QWebEngineUrlRequestInterceptor>
#include <QWebEngineUrlRequestJob>
#include <QWebEngineUrlScheme>
#include <QWebEngineUrlSchemeHandler>
#include <QWebEngineView>
#include <QWindow>
#include <csignal>

#include "app/job.h"
#include "core/base/memory.h"
#include "core/features/reader/anchor.h"

namespace shell {

static const QByteArray scheme = "qvl-book";
static const QString opening = "qvl-opening=";  // begins the query of a document; pictures may have one of their own
static constexpr char script[] =
#ifndef Q_MOC_RUN  // which takes the braces in it for those of this file
#include "page_script.inc"
#endif
    ;

void prepareWebEngine() {
  QWebEngineUrlScheme books(scheme);
  books.setSyntax(QWebEngineUrlScheme::Syntax::Host);
  books.setFlags(QWebEngineUrlScheme::SecureScheme);
  QWebEngineUrlScheme::registerScheme(books);
  // Marks are painted by the first. Without the three after it, one table in a chapter makes the engine lay out all of
  // it in its old way, which writes marked letters in black, also on a dark page. With the last, no name is ever looked
  // up.
  qputenv("QTWEBENGINE_CHROMIUM_FLAGS",
          "--enable-blink-features=HighlightAPI,LayoutNGTableFragmentation,LayoutNGFlexFragmentation,"
          "LayoutNGGridFragmentation --host-resolver-rules=\"MAP * ~NOTFOUND\"");
  qputenv("QTWEBENGINE_ENABLE_LINUX_ACCESSIBILITY", "1");  // else a screen reader finds no word of a book
}

// Qt makes the first picture of a window with pages before it knows the size that the desktop gives it and the room of
// the title bar, and GNOME then makes the window as small as that picture. Qt drops it when the window has no size.
class FirstPicture final : public QObject {
 public:
  explicit FirstPicture(QWidget& window) : QObject(&window), window_(window) { window.installEventFilter(this); }

 private:
  bool eventFilter(QObject*, QEvent* event) override {
    if (event->type() != QEvent::Show || event->spontaneous()) return false;
    QWindow& outside = *window_.windowHandle();
    QOpenGLContext* const drawing = QOpenGLContext::currentContext();
    if (drawing && drawing->surface() == &outside) drawing->doneCurrent();  // or it breaks the next one when it goes
    const QSize least = outside.minimumSize();
    outside.setMinimumSize({0, 0});
    outside.resize(0, 0);  // until it comes up, right after this
    outside.setMinimumSize(least);
    return false;
  }

  QWidget& window_;
};

void prepareForPages(QWidget& window) {
  if (!QGuiApplication::platformName().startsWith("wayland")) return;
  new FirstPicture(window);
  // Or Qt makes the window anew for its first page, and for one with the keyboard writes to the title bar it has freed.
  (new QQuickWidget(&window))->hide();
}

static QUrl addressOf(const std::string& path) {
  QUrl url;
  url.setScheme(scheme);
  url.setHost("book");
  url.setPath('/' + QString::fromStdString(path), QUrl::DecodedMode);
  return url;
}

static std::string pathOf(const QUrl& url) {
  QString path = url.path(QUrl::FullyDecoded);
  while (path.startsWith('/')) path.remove(0, 1);
  return path.toStdString();
}

// The engine may draw a page of XHTML before any script runs beside it. The script shows it when it has pages.
static void hide(QByteArray& page) {
  static const QRegularExpression start("<html(?=[\\s>])(?![^>]*\\shidden)");
  const QRegularExpressionMatch match = start.match(QString::fromLatin1(page.left(4096)));
  if (match.hasMatch()) page.insert(match.capturedEnd(), " hidden=\"\"");
}

// Comics may have pictures for pages.
static QByteArray pageWith(const QUrl& picture) {
  const QString name = picture.fileName(QUrl::FullyEncoded).toHtmlEscaped();
  return (R"(<html xmlns="http://www.w3.org/1999/xhtml"><body><img src="./)" + name + R"("/></body></html>)").toUtf8();
}

// One letter of Chinese, Japanese or Korean says as much as several others.
static bool isWrittenInWideLetters(const QByteArray& page) {
  qsizetype wide = 0, others = 0;
  const std::string start = features::xhtml_text(std::string_view(page).substr(0, 100'000));
  for (const QChar letter : QString::fromStdString(start)) {
    if (!letter.isLetter()) continue;
    const QChar::Script script = letter.script();
    const bool is_wide = script == QChar::Script_Han || script == QChar::Script_Hiragana ||
                         script == QChar::Script_Katakana || script == QChar::Script_Hangul;
    ++(is_wide ? wide : others);
  }
  return 5 * wide > others;
}

namespace {

class Files final : public QWebEngineUrlSchemeHandler {
 public:
  explicit Files(std::shared_ptr<interface::ReaderBook> book) : book_(std::move(book)) {}

  void requestStarted(QWebEngineUrlRequestJob* request) override {
    job_.run(book_->resource(pathOf(request->requestUrl())),
             [request = QPointer(request), this](const core::Result<model::ReaderResource>& file) {
               if (!request) return;
               if (!file) return request->fail(QWebEngineUrlRequestJob::UrlNotFound);
               auto* const bytes = new QBuffer(request);
               bytes->setData(file->bytes.data(), qsizetype(file->bytes.size()));
               QByteArray type = QByteArray::fromStdString(file->media_type);
               const bool isDocument = request->requestUrl().query().startsWith(opening);
               if (isDocument && type.startsWith("image/") && type != "image/svg+xml")
                 bytes->setData(pageWith(request->requestUrl())), type = "application/xhtml+xml";
               if (isDocument && type == "application/xhtml+xml") hide(bytes->buffer());
               request->reply(type, bytes);
               if (isDocument && onDocument) onDocument(request->requestUrl(), bytes->data());
             });
  }

  std::function<void(const QUrl&, const QByteArray&)> onDocument;  // the engine has got it

 private:
  std::shared_ptr<interface::ReaderBook> book_;
  app::Job job_;
};

class Filter final : public QWebEngineUrlRequestInterceptor {
  void interceptRequest(QWebEngineUrlRequestInfo& request) override {
    const QString wanted = request.requestUrl().scheme();
    request.block(wanted != scheme && wanted != "data");
  }
};

// What the script speaks with.
class Reader final : public QObject {
  Q_OBJECT
 public:
  std::function<void(std::string)> heard, came, loaded;
  Q_INVOKABLE void post(const QString& json) {
    if (heard) heard(json.toStdString());
  }
  Q_INVOKABLE void comes(const QString& address) {
    if (came) came(address.toStdString());
  }
  Q_INVOKABLE void stands(const QString& address) {
    if (loaded) loaded(address.toStdString());
  }
};

class Document final : public QWebEnginePage {
 public:
  using QWebEnginePage::QWebEnginePage;

 private:
  // Links are followed by the reader, whom the script tells of clicks.
  bool acceptNavigationRequest(const QUrl& url, NavigationType type, bool main_frame) override {
    if (!main_frame) return type == NavigationTypeOther && url.scheme() == scheme;
    return type == NavigationTypeTyped;
  }
};

class Window final : public QWebEngineView {
  // The engine calls this itself, so the event does not go on to the window around it.
  void contextMenuEvent(QContextMenuEvent* event) override {
    if (!page()->hasSelection() || !parentWidget()) return;
    QContextMenuEvent above(event->reason(), mapToParent(event->pos()), event->globalPos());
    QCoreApplication::sendEvent(parentWidget(), &above);
  }
};

class WebPage final : public app::BookPage {
 public:
  explicit WebPage(std::shared_ptr<interface::ReaderBook> book) : window_(new Window) {
    auto* const profile = new QWebEngineProfile;  // keeps nothing on disk
    auto* const files = new Files(std::move(book));
    auto* const filter = new Filter;
    document_ = new Document(profile, window_);
    for (QObject* part : std::initializer_list<QObject*>{profile, files, filter})
      part->setParent(window_);  // after the document, which goes first
    profile->installUrlSchemeHandler(scheme, files);
    profile->setUrlRequestInterceptor(filter);

    const auto add_script = [this](const char* source, QWebEngineScript::InjectionPoint when) {
      QWebEngineScript part;
      part.setSourceCode(source);
      part.setInjectionPoint(when);
      part.setWorldId(QWebEngineScript::ApplicationWorld);
      document_->scripts().insert(part);
    };
    // The engine's own signals come later: 0.1 s for a chapter of 500 KB. Nothing is seen until there are pages.
    add_script(R"(const tell = (method) => qt.webChannelTransport.send(JSON.stringify(
                    {type: 6, id: 0, object: "reader", method, args: [location.href]}));
                  tell("comes");
                  addEventListener("load", () => tell("stands"));
                  document.documentElement?.style?.setProperty("display", "none", "important"))",
               QWebEngineScript::DocumentCreation);
    add_script(script, QWebEngineScript::DocumentReady);
    auto* const reader = new Reader;
    reader->setParent(document_);
    reader->heard = [this](std::string json) {
      if (!opening_)
        QTimer::singleShot(drawing, &alive_, [this, drawn = openings_] {
          if (drawn == openings_) uncover();
        });
      if (onMessage) onMessage(std::move(json));
    };
    reader->came = [this](const std::string& address) { has_come_ = address == here(); };
    reader->loaded = [this](const std::string& address) {
      if (address == here()) loaded(true);
    };
    auto* const channel = new QWebChannel(document_);
    channel->registerObject("reader", reader);
    document_->setWebChannel(channel, QWebEngineScript::ApplicationWorld);

    using Settings = QWebEngineSettings;
    for (const auto off : {Settings::JavascriptEnabled, Settings::LocalStorageEnabled, Settings::PluginsEnabled,
                           Settings::ShowScrollBars, Settings::AutoLoadIconsForPage})
      document_->settings()->setAttribute(off, false);
    QObject::connect(document_, &QWebEnginePage::loadFinished, &alive_, [this](bool ok) {
      if (!opening_) return;
      // A refused link ends as a failed load too, also as one with the load that it met. So the document itself is
      // asked whether it stands.
      ask("[location.href, typeof qvl]", [=, address = here(), this](const std::optional<std::string>& now) {
        if (address != here() || !opening_) return;
        if (ok && !(now && now->contains('"' + address + '"'))) return;  // it was the document before
        const bool stands = now == "[\"" + address + "\",\"object\"]";
        if (stands || ++tries_ > most_tries) return loaded(stands);
        // The engine does not always give the scripts to a process that follows one that has ended.
        const QList<QWebEngineScript> scripts = document_->scripts().toList();
        document_->scripts().clear();
        document_->scripts().insert(scripts);
        document_->load(address_);
      });
    });
    QObject::connect(document_, &QWebEnginePage::renderProcessTerminated, &alive_, [this] {
      const bool was_left = isHeldUp();
      opening_ = true;  // also a document that stood has failed now
      given_ = 0;
      // The engine takes no other document before it is done with this one.
      QTimer::singleShot(0, &alive_, [=, this, lost = openings_] {
        if (was_left) return load();
        if (lost == openings_) loaded(false);
      });
    });
    // The engine waits for the document before, which may never be done.
    files->onDocument = [this](const QUrl& address, const QByteArray& page) {
      setFonts(page);
      ++given_;
      QTimer::singleShot(longest_silence, &alive_, [=, this] {
        const auto process = pid_t(document_->renderProcessPid());
        if (address == address_ && isHeldUp() && process > 0) ::kill(process, SIGKILL);
      });
    };
    window_->setPage(document_);
    before_ = new QLabel(window_);
    before_->setAttribute(Qt::WA_TransparentForMouseEvents);
    before_->hide();
    window_->setAcceptDrops(false);
  }
  ~WebPage() override {
    // What a long evening's pages were drawn in. Asked for once the window has gone, too.
    QTimer::singleShot(0, qApp, [] { QThreadPool::globalInstance()->start(core::give_back_freed_memory); });
    if (!window_) return;  // its window went first
    auto* const reader = document_->findChild<Reader*>();
    reader->heard = reader->came = reader->loaded = {};
    if (!is_placed_) delete window_;  // else its window does
  }

  void* makeWidget(void* parent) override {
    if (!window_) return nullptr;
    is_placed_ = true;
    window_->setParent(static_cast<QWidget*>(parent));
    return window_;
  }
  void focus() override {
    if (window_) window_->setFocus();
  }
  bool needs(const view::KeyPress& key) override {
    if (key.key == "Tab" && !(key.modifiers & (view::Ctrl | view::Alt))) return !std::exchange(passes_tab_, false);
    return key.key == "C" && key.modifiers == view::Ctrl;
  }
  void passTab(bool backwards) override {
    QWidget* const keys = window_ ? window_->focusProxy() : nullptr;
    if (!keys || !keys->hasFocus() || std::exchange(passes_tab_, true)) return;
    QCoreApplication::postEvent(
        keys, new QKeyEvent(QEvent::KeyPress, Qt::Key_Tab, backwards ? Qt::ShiftModifier : Qt::NoModifier));
  }

  void open(std::string path) override {
    path_ = std::move(path);
    if (window_) load();
  }
  void run(std::string command) override {
    if (window_) document_->runJavaScript(QString::fromStdString(command), QWebEngineScript::ApplicationWorld);
  }
  void ask(std::string command, std::function<void(std::optional<std::string>)> answer) override {
    if (!window_) return;
    // As text: the engine's own conversion loses the difference between null and nothing.
    const QString asked = QString::fromStdString("JSON.stringify(" + command + ")");
    document_->runJavaScript(asked, QWebEngineScript::ApplicationWorld,
                             [alive = QPointer(&alive_), answer = std::move(answer)](const QVariant& json) {
                               if (!alive) return;
                               const bool known = json.typeId() == QMetaType::QString;
                               answer(known ? std::optional(json.toString().toStdString()) : std::nullopt);
                             });
  }
  void setGround(std::uint32_t rgb) override {
    if (window_) document_->setBackgroundColor(QColor(rgb));
  }

 private:
  void load() {
    if (window_->isVisible() && openings_ > 0 && !opening_ && before_->isHidden()) {  // else this one has no pages yet
      before_->setPixmap(window_->grab());
      before_->resize(window_->size());
      before_->show();
      before_->raise();
    }
    opening_ = true;
    address_ = addressOf(path_);
    address_.setQuery(opening + QString::number(++openings_));  // else the same document, opened before, might answer
    tries_ = 0;
    has_come_ = false;
    document_->load(address_);
  }
  // For what names none. The engine would take those of the desktop's language, and in a Chinese one the apostrophe is
  // as wide as any letter. It hears of them before the script lays out the page.
  void setFonts(const QByteArray& page) {
    using Settings = QWebEngineSettings;
    const bool are_those_of_desktop = isWrittenInWideLetters(page);
    for (const auto& [kind, name] : {std::pair(Settings::StandardFont, "Noto Serif"),
                                     {Settings::SerifFont, "Noto Serif"},
                                     {Settings::SansSerifFont, "Noto Sans"},
                                     {Settings::FixedFont, "Noto Sans Mono"}})
      are_those_of_desktop ? document_->settings()->resetFontFamily(kind)
                           : document_->settings()->setFontFamily(kind, name);
  }
  void uncover() {
    if (window_) before_->hide();
  }
  std::string here() const { return address_.toString(QUrl::FullyEncoded).toStdString(); }
  bool isHeldUp() const { return opening_ && !has_come_ && given_ > 1; }
  void loaded(bool ok) {
    if (!ok) uncover();
    if (std::exchange(opening_, false) && onLoaded) onLoaded(ok);
  }

  QPointer<Window> window_;
  Document* document_ = nullptr;  // goes with the window
  QLabel* before_ = nullptr;      // the page before, until the next one is drawn: else the window is blank
  static constexpr std::chrono::milliseconds drawing{60};  // once it has pages
  std::string path_;                                       // opened last
  QUrl address_;                                           // of it, when it was loaded
  int openings_ = 0;
  int given_ = 0;          // documents, to the engine's process
  bool has_come_ = false;  // the last of them
  static constexpr std::chrono::seconds longest_silence{3};
  bool is_placed_ = false, opening_ = false, passes_tab_ = false;
  static constexpr int most_tries = 3;
  int tries_ = 0;
  QObject alive_;  // receives signals as long as this lives
};

}  // namespace

std::shared_ptr<app::BookPage> makeBookPage(std::shared_ptr<interface::ReaderBook> book) {
  return std::make_shared<WebPage>(std::move(book));
}

}  // namespace shell

#include "web_page.moc"
