/*
 * Turns encoded picture bytes into pictures on worker threads and hands them back on the
 * application's thread. A job fetches the bytes, checks the size the header tells, decodes no
 * larger than the room asked for, takes a mean colour and posts the answer. A flag shared by the
 * job, the answer and the returned function lets a caller withdraw. A failure on the way arrives
 * as an empty result.
 */
#include <webp/decode.h>
#include <QBuffer>
#include <QCoreApplication>
#include <QFile>
#include <QImageReader>
#include <QPainter>
#include <QThreadPool>

#include <atomic>

#include "view/qt/bitmap.h"
#include "view/qt/services.h"

namespace view {

static constexpr qint64 most_pixels = 64'000'000;
static constexpr qint64 largest_file = 256 << 20;

// Goes down just before an answer is given, also for a withdrawn request, so within the last
// answer decoding() is already false.
static std::atomic<int> waiting{0};
bool decoding() { return waiting > 0; }

// The library fills up what a cut JPEG lacks with grey. Markers cannot stand within the data of a scan.
static bool isCut(const QByteArray& data) {
  if (!data.startsWith("\xFF\xD8")) return false;
  // A preview in the header may have an end mark of its own: an end at 400 before a scan at 600
  // still means a cut file. With no end at all the index is -1, which is smaller too.
  return data.lastIndexOf("\xFF\xD9") < data.lastIndexOf("\xFF\xDA");
}

static bool isWebp(const QByteArray& data) { return data.startsWith("RIFF") && data.mid(8, 4) == "WEBP"; }

// Qt's own reader for this format is a package of its own.
static QImage readWebp(const QByteArray& data, const QSize& room) {
  WebPDecoderConfig config;
  const auto* bytes = reinterpret_cast<const uint8_t*>(data.constData());
  if (!WebPInitDecoderConfig(&config) || WebPGetFeatures(bytes, size_t(data.size()), &config.input) != VP8_STATUS_OK)
    return {};
  QSize size(config.input.width, config.input.height);
  if (qint64(size.width()) * size.height() > most_pixels) return {};
  if (size.width() > room.width() || size.height() > room.height()) {
    // 10000 by 2 pixels in a room of 1000 by 1000 would become 1000 by 0, so each side is kept at
    // 1 or more.
    size = size.scaled(room, Qt::KeepAspectRatio).expandedTo({1, 1});
    config.options.use_scaling = 1, config.options.scaled_width = size.width(),
    config.options.scaled_height = size.height();
  }
  QImage image(size, QImage::Format_ARGB32_Premultiplied);
  config.output.colorspace = MODE_bgrA;
  // The library writes straight into the image's memory, and neither allocates nor frees it.
  config.output.is_external_memory = 1;
  config.output.u.RGBA = {image.bits(), int(image.bytesPerLine()), size_t(image.sizeInBytes())};
  return WebPDecode(bytes, size_t(data.size()), &config) == VP8_STATUS_OK ? image : QImage();
}

static QImage read(QByteArray& data, QSize room) {
  if (isWebp(data)) return readWebp(data, room);
  if (isCut(data)) return {};
  QBuffer buffer(&data);
  QImageReader reader(&buffer);
  reader.setAutoTransform(true);
  const QSize full = reader.size();
  if (!full.isValid() || full.isEmpty() || qint64(full.width()) * full.height() > most_pixels) return {};
  // Scaling comes before turning, so the room is turned first: 4000 by 3000 stored for a room of
  // 600 by 800 is scaled to 800 by 600 and ends as 600 by 800.
  if (reader.transformation() & QImageIOHandler::TransformationRotate90) room.transpose();
  if (full.width() > room.width() || full.height() > room.height())
    reader.setScaledSize(full.scaled(room, Qt::KeepAspectRatio).expandedTo({1, 1}));
  return reader.read();
}

// As it stands in a place of this shape that it can't fill without losing more than an eighth.
static QImage inPlace(const QImage& image, const QSize& most, double aspect, QRgb ground) {
  const double own = double(image.width()) / image.height();
  // For a square place 0.9 is near enough, as 7.2 is not below 7, but 0.8 gives 6.4 and gets a
  // ground. An aspect of 0 asks for no shape.
  if (aspect == 0 || std::min(own, aspect) * 8 >= std::max(own, aspect) * 7) return image;
  const QSize size = QSizeF(aspect, 1).scaled(most, Qt::KeepAspectRatio).toSize().expandedTo({1, 1});
  QImage place(size, QImage::Format_RGB32);
  place.fill(ground);
  const QImage whole = image.scaled(size, Qt::KeepAspectRatio, Qt::SmoothTransformation);
  QPainter(&place).drawImage((size.width() - whole.width()) / 2, (size.height() - whole.height()) / 2, whole);
  return place;
}

static Decoded decode(QByteArray data, Size room, double aspect) {
  const QSize most(int(std::clamp(room.w, 1.0, 32768.0)), int(std::clamp(room.h, 1.0, 32768.0)));
  QImage image = read(data, most);
  if (image.isNull()) return {};
  image.convertTo(image.hasAlphaChannel() ? QImage::Format_ARGB32_Premultiplied : QImage::Format_RGB32);

  quint64 sums[3] = {}, n = 0;
  // A longer side of 1000 gives steps of 15 and 67 samples along it.
  const int step = std::max(1, std::max(image.width(), image.height()) / 64);
  for (int y = 0; y < image.height(); y += step) {
    const auto* line = reinterpret_cast<const QRgb*>(image.constScanLine(y));
    for (int x = 0; x < image.width(); x += step, ++n)
      sums[0] += qRed(line[x]), sums[1] += qGreen(line[x]), sums[2] += qBlue(line[x]);
  }
  const QRgb mean = qRgb(int(sums[0] / n), int(sums[1] / n), int(sums[2] / n));
  // The mean comes first, as it is the ground here and the added bars must not count in it.
  image = inPlace(image, most, aspect, mean);
  const Size size{double(image.width()), double(image.height())};
  return {pictureOf(std::move(image)), size, mean & 0xFFFFFF};
}

class QtDecoder final : public Decoder {
 public:
  QtDecoder() {
    // The limit is in megabytes: 244 whole ones, and one for the fraction that the shift cuts off.
    QImageReader::setAllocationLimit(int(most_pixels * 4 >> 20) + 1);
    pool_.setMaxThreadCount(std::max(1, QThread::idealThreadCount() / 2));
  }
  ~QtDecoder() override {
    pool_.clear();
    pool_.waitForDone();
  }

  std::function<void()> file(const std::string& path, Size most, double aspect, Answer answer) override {
    return start(most, aspect, std::move(answer), [path] {
      QFile file(QString::fromStdString(path));
      if (!file.open(QIODevice::ReadOnly) || file.size() > largest_file) return QByteArray();
      return file.readAll();
    });
  }
  std::function<void()> bytes(std::string data, Size most, Answer answer) override {
    // The byte array only points into the string, which the shared pointer keeps alive until the
    // job is done.
    return start(most, 0, std::move(answer), [data = std::make_shared<std::string>(std::move(data))] {
      return QByteArray::fromRawData(data->data(), qsizetype(data->size()));
    });
  }

 private:
  std::function<void()> start(Size most, double aspect, Answer answer, std::function<QByteArray()> read) {
    auto cancelled = std::make_shared<std::atomic<bool>>(false);
    ++waiting;
    const auto tell = [cancelled, answer = std::move(answer)](const Decoded& decoded) {
      --waiting;
      if (!*cancelled) answer(decoded);
    };
    // What was asked last is mostly what is in sight now.
    pool_.start(
        [=] {
          // A withdrawn job skips reading and decoding, but still posts its answer so that the
          // count goes down.
          const Decoded decoded = *cancelled ? Decoded() : decode(read(), most, aspect);
          QMetaObject::invokeMethod(QCoreApplication::instance(), [=] { tell(decoded); }, Qt::QueuedConnection);
        },
        ++asked_);
    return [cancelled] { *cancelled = true; };
  }

  QThreadPool pool_;
  int asked_ = 0;
};

std::unique_ptr<Decoder> makeDecoder() { return std::make_unique<QtDecoder>(); }

}  // namespace view
