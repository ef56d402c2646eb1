#include <QImageReader>
#include <QImageWriter>
#include <algorithm>
#include <cmath>

#include "platform/picture_files.h"

namespace zuno {

Result<> write_smaller_copy(const std::filesystem::path& picture, const std::filesystem::path& copy, const char* format,
                            double pixels) {
  QImageReader reader(QString::fromStdString(picture));
  reader.setDecideFormatFromContent(true);
  reader.setAutoTransform(true);  // the copy no longer says how the camera was held
  const QSize size = reader.size();
  if (size.isEmpty()) return fail(reader.errorString().toStdString());
  const double scale = std::min(1.0, std::sqrt(pixels / (double(size.width()) * size.height())));
  // Set before reading: the picture is then scaled row by row and never lies in memory as a whole.
  reader.setScaledSize((QSizeF(size) * scale).toSize().expandedTo({1, 1}));
  const QImage smaller = reader.read();
  if (smaller.isNull()) return fail(reader.errorString().toStdString());
  QImageWriter writer(QString::fromStdString(copy), format);
  writer.setQuality(92);
  if (!writer.write(smaller)) return fail(writer.errorString().toStdString());
  return {};
}

}  // namespace zuno
