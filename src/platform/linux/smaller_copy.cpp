#include <QBuffer>
#include <QImageReader>
#include <QImageWriter>
#include <algorithm>
#include <cmath>
#include <mutex>

#include "platform/picture_files.h"

namespace zuno {

namespace {

constexpr int most_megabytes = 512;  // of one picture, unpacked

Result<QImage> read_smaller(QImageReader& reader, double pixels) {
  static std::mutex reading;  // one at a time: several large ones together would fill the memory
  std::lock_guard held(reading);
  QImageReader::setAllocationLimit(most_megabytes);
  reader.setDecideFormatFromContent(true);
  reader.setAutoTransform(true);  // the copy no longer says how the camera was held
  const QSize size = reader.size();
  if (size.isEmpty()) return fail(reader.errorString().toStdString());
  const double scale = std::min(1.0, std::sqrt(pixels / (double(size.width()) * size.height())));
  // Set before reading: most pictures are then scaled row by row and never lie in memory as a whole. Grey, interlaced and
  // their like do.
  reader.setScaledSize((QSizeF(size) * scale).toSize().expandedTo({1, 1}));
  QImage smaller = reader.read();
  if (smaller.isNull()) return fail(reader.errorString().toStdString());
  return smaller;
}

Result<> write_picture(QImageWriter& writer, const QImage& picture) {
  writer.setQuality(92);
  if (!writer.write(picture)) return fail(writer.errorString().toStdString());
  return {};
}

}  // namespace

Result<> write_smaller_copy(const std::filesystem::path& picture, const std::filesystem::path& copy, const char* format,
                            double pixels) {
  QImageReader reader(QString::fromStdString(picture));
  const QImage smaller = TRY(read_smaller(reader, pixels));
  QImageWriter writer(QString::fromStdString(copy), format);
  return write_picture(writer, smaller);
}

Result<SmallPicture> smaller_copy(std::string_view picture, double pixels) {
  QByteArray bytes = QByteArray::fromRawData(picture.data(), static_cast<qsizetype>(picture.size())), copy;
  QBuffer source(&bytes), target(&copy);
  QImageReader reader(&source);
  const QImage smaller = TRY(read_smaller(reader, pixels));
  const bool see_through = smaller.hasAlphaChannel();
  QImageWriter writer(&target, see_through ? "png" : "jpg");
  TRY(write_picture(writer, smaller));
  return SmallPicture{copy.toStdString(), see_through};
}

}  // namespace zuno
