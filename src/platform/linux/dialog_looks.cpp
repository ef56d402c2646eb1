/*
 * Gives the toolkit's own dialogs Vietnamese words and dark colours. dress_dialogs installs a
 * translator, which Qt asks for each text it is about to show, and sets a style and palette for
 * the whole application. The language is looked up at each question, while the colours are set
 * once.
 */
#include "platform/linux/dialog_looks.h"

#include <QApplication>
#include <QPalette>
#include <QTranslator>
#include <map>
#include <string_view>

#include "base/text.h"

namespace zuno::web {

namespace {

// The keys must match Qt's English source texts to the letter, with "&" and line breaks: "Open"
// and "&Open" are two entries. In the translations "&" marks the shortcut key, and %1 and %2 must
// stay, since Qt fills them in afterwards.
const std::map<std::string_view, const char*> words{
    {"Look in:", "Thư mục:"},
    {"File &name:", "Tên &tệp:"},
    {"Files of type:", "Loại tệp:"},
    {"Directory:", "Thư mục:"},
    {"&Open", "&Mở"},
    {"Open", "Mở"},
    {"&Save", "&Lưu"},
    {"Save", "Lưu"},
    {"&Choose", "&Chọn"},
    {"Cancel", "Hủy"},
    {"&Cancel", "&Hủy"},
    {"OK", "OK"},
    {"&Yes", "&Có"},
    {"&No", "&Không"},
    {"Name", "Tên"},
    {"Size", "Cỡ"},
    {"Type", "Loại"},
    {"Kind", "Loại"},
    {"Date Modified", "Ngày sửa"},
    {"Computer", "Máy tính"},
    {"Folder", "Thư mục"},
    {"Back", "Quay lại"},
    {"Forward", "Tiến tới"},
    {"Parent Directory", "Thư mục cha"},
    {"List View", "Danh sách"},
    {"Detail View", "Chi tiết"},
    {"New Folder", "Thư mục mới"},
    {"&New Folder", "Thư mục &mới"},
    {"Create New Folder", "Tạo thư mục mới"},
    {"Create a New Folder", "Tạo thư mục mới"},
    {"&Rename", "Đổi &tên"},
    {"&Delete", "&Xóa"},
    {"Show &hidden files", "Hiện tệp ẩ&n"},
    {"%1 already exists.\nDo you want to replace it?", "%1 đã có.\nBạn có muốn thay thế không?"},
    {"%1\nFile not found.\nPlease verify the correct file name was given.", "%1\nKhông tìm thấy tệp."},
    {"%1\nDirectory not found.\nPlease verify the correct directory name was given.", "%1\nKhông tìm thấy thư mục."},
    {"Select Color", "Chọn màu"},
    {"&Basic colors", "Màu cơ &bản"},
    {"&Custom colors", "Màu &riêng"},
    {"&Add to Custom Colors", "&Thêm vào màu riêng"},
    {"&Pick Screen Color", "&Lấy màu trên màn hình"},
    {"Cursor at %1, %2\nPress ESC to cancel", "Con trỏ ở %1, %2\nNhấn ESC để hủy"},
    {"Hu&e:", "Sắc:"},
    {"&Sat:", "Bão hòa:"},
    {"&Val:", "Sáng:"},
    {"&Red:", "Đỏ:"},
    {"&Green:", "Lục:"},
    {"Bl&ue:", "Lam:"},
};

class DialogWords : public QTranslator {
 public:
  using QTranslator::QTranslator;

  // The context is ignored, so a word reads the same in whichever class asks for it.
  QString translate(const char*, const char* source, const char*, int) const override {
    // A null string means "not known here": Qt asks the next translator and in the end shows the
    // English text.
    if (ui_language() != Language::Vietnamese) return {};
    const auto word = words.find(source);
    return word == words.end() ? QString() : QString::fromUtf8(word->second);
  }
  // The base class judges by loaded translation files, of which there are none; the words come
  // from the table.
  bool isEmpty() const override { return false; }
};

void use_dark_colours() {
  // Fusion draws its controls from the palette, which a platform's native style need not do.
  QApplication::setStyle("fusion");
  const QColor back("#16181b"), field("#0d0f11"), text("#e6e8ea"), faint("#7d838a"), accent("#1f5fae");
  // In order: window text, button, light, dark, mid, text, bright text, base, window. This fills
  // all colour groups, so the disabled ones have to be changed afterwards.
  QPalette colours(text, back, back.lighter(150), back.darker(150), back.lighter(125), text, text, field, back);
  colours.setColor(QPalette::Highlight, accent);
  colours.setColor(QPalette::HighlightedText, text);
  colours.setColor(QPalette::PlaceholderText, faint);
  colours.setColor(QPalette::ToolTipBase, back);
  colours.setColor(QPalette::ToolTipText, text);
  for (auto role : {QPalette::Text, QPalette::WindowText, QPalette::ButtonText}) {
    colours.setColor(QPalette::Disabled, role, faint);
  }
  QApplication::setPalette(colours);
}

}  // namespace

void dress_dialogs() {
  // The application owns the translator and deletes it.
  QApplication::installTranslator(new DialogWords(qApp));
  use_dark_colours();
}

}  // namespace zuno::web
