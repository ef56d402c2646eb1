/*
 * Draws a square picture of one colour with a short label centred on it in white. draw_label trims
 * and shortens the text and picks the letter height; draw_text adds places to break, has lines_of
 * wrap the text, and paints the lines. The result holds the image's raw bytes.
 */
#include "platform/label_picture.h"

#include <QImage>
#include <QPainter>
#include <QRegularExpression>
#include <QTextLayout>
#include <algorithm>

#include "base/strings.h"

namespace zuno {
namespace {

// Needs most to be at least 1. When one line more than that begins, the last one kept is made
// again from its start to the end of the text, cut with an ellipsis to fit the width.
QStringList lines_of(const QString& text, const QFont& font, qreal width, int most) {
  QTextLayout layout(text, font);
  QTextOption option;
  option.setWrapMode(QTextOption::WrapAtWordBoundaryOrAnywhere);
  layout.setTextOption(option);
  QStringList lines;
  layout.beginLayout();
  for (QTextLine line = layout.createLine(); line.isValid(); line = layout.createLine()) {
    if (lines.size() == most) {
      const qsizetype last = layout.lineAt(most - 1).textStart();
      lines.back() = QFontMetricsF(font).elidedText(text.mid(last), Qt::ElideRight, width);
      break;
    }
    line.setLineWidth(width);
    lines << text.mid(line.textStart(), line.textLength()).trimmed();
  }
  layout.endLayout();
  return lines;
}

// "StartStopRecording" and "heavy_photo" break where a person would break them.
QString with_breaks(QString text) {
  // Both patterns match places, not letters, so the replacement only puts in zero-width spaces:
  // Start|Stop|Recording, heavy_|photo.
  static const QRegularExpression joints("(?<=\\p{Ll})(?=\\p{Lu})|(?<=_)",
                                         QRegularExpression::UseUnicodePropertiesOption);
  return text.replace(joints, QString(QChar(0x200B)));
}

void draw_text(QImage& picture, const QString& text, int letter_height) {
  // A size of 144 gives a margin of 10 and a width of 124.
  const int size = picture.width(), margin = size / 14;
  const qreal width = size - 2 * margin;
  QFont font(QStringLiteral("Inter"));
  font.setPixelSize(letter_height);
  font.setBold(true);
  const qreal line_height = QFontMetricsF(font).height();
  const QStringList lines = lines_of(with_breaks(text), font, width, std::max(1, static_cast<int>(size / line_height)));
  QPainter painter(&picture);
  painter.setFont(font);
  painter.setPen(Qt::white);
  qreal top = (size - line_height * static_cast<qreal>(lines.size())) / 2;
  for (const QString& line : lines) {
    painter.drawText(QRectF(margin, top, width, line_height), Qt::AlignCenter, line);
    top += line_height;
  }
}

}  // namespace

BgraImage draw_label(uint32_t size, KeyColour colour, std::string_view text) {
  constexpr qsizetype most_letters = 40, few_letters = 6;
  // On a little-endian machine this format lies in memory as blue, green, red, 255, and its rows
  // have no padding.
  QImage picture(static_cast<int>(size), static_cast<int>(size), QImage::Format_RGB32);
  picture.fill(QColor(colour.red, colour.green, colour.blue));
  const std::string_view label = trimmed(text);
  // Counted in whole code points, so that the cut at 40 can't split a surrogate pair.
  const auto letters = QString::fromUtf8(label.data(), static_cast<qsizetype>(label.size())).toUcs4();
  if (!letters.isEmpty()) {
    const auto* first = reinterpret_cast<const char32_t*>(letters.data());
    const auto drawn = QString::fromUcs4(first, std::min(letters.size(), most_letters));
    // At size 144, up to 6 letters are 36 pixels high and longer labels 24.
    draw_text(picture, drawn, static_cast<int>(size) / (letters.size() > few_letters ? 6 : 4));
  }
  const auto* bytes = picture.constBits();
  return {{bytes, bytes + picture.sizeInBytes()}, size, size};
}

}  // namespace zuno
