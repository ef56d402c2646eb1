/*
 * Decodes a picture file with Qt into 32-bit pixels, packed row after row without gaps.
 */
#include <QImageReader>

#include "platform/picture_reading.h"

namespace zuno {

Result<BgraImage> read_picture(const std::filesystem::path& path) {
  QImageReader reader(QString::fromStdString(path));
  // The content decides, so a JPEG named .png is still read.
  reader.setDecideFormatFromContent(true);
  const QImage picture = reader.read().convertToFormat(QImage::Format_RGB32);
  // Converting a null picture gives null again, so this also catches a failed read.
  if (picture.isNull()) return fail(reader.errorString().toStdString());
  BgraImage image{{}, static_cast<uint32_t>(picture.width()), static_cast<uint32_t>(picture.height())};
  for (int y = 0; y < picture.height(); ++y) {
    const uchar* row = picture.constScanLine(y);
    image.bytes.insert(image.bytes.end(), row, row + size_t{image.width} * 4);
  }
  return image;
}

}  // namespace zuno
