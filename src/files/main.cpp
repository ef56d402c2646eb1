// The file dialog: `zuno-files WISH`, started by Zuno (platform/linux/web_dialogs.cpp), which knows the wish's members.
// Its standard input is a socket: there it writes what the operator has chosen, as one line, and it ends with it. Before
// that come the keys of the speaker's clicker, each as {"clicker": {"key", "scrolls"}}.

#include <unistd.h>

#include <QAbstractItemView>
#include <QApplication>
#include <QFileDialog>
#include <QKeyEvent>
#include <QMessageBox>
#include <QPushButton>
#include <QStandardPaths>
#include <QWindow>
#include <algorithm>
#include <cstdio>
#include <optional>

#include "base/channel.h"
#include "base/json.h"
#include "base/text.h"
#include "base/thread.h"
#include "platform/linux/dialog_looks.h"

namespace zuno {
namespace {

void tell(const Json& line) {
  static FILE* const program = fdopen(STDIN_FILENO, "w");
  fmt::print(program, "{}\n", line.dump());
  fflush(program);
}

QString to_qt(const Json& text) { return QString::fromStdString(text.text_or("")); }

// A network drive that has gone away may take minutes to say so.
bool answers_at_once(const QString& folder) {
  auto [there, answer] = make_channel<bool>();
  start_detached("zuno-folder", [folder, there = std::move(there)] { there.send(QFileInfo(folder).isDir()); });
  auto received = answer.receive_for(std::chrono::milliseconds(700));
  return received && *received;
}

QString first_folder(const Json& wish) {
  const QString path = to_qt(wish["defaultPath"]);
  const QString documents = QStandardPaths::writableLocation(QStandardPaths::DocumentsLocation);
  for (const QString& folder : {path, QFileInfo(path).path(), to_qt(wish["lastFolder"]), documents}) {
    if (QDir::isAbsolutePath(folder) && answers_at_once(folder)) return folder;
  }
  return QDir::homePath();
}

Json::Array list_of(const Json& value) { return value.as_array() ? *value.as_array() : Json::Array(); }

QStringList name_filters(const Json& wish) {
  QStringList filters;
  for (const Json& filter : list_of(wish["filters"])) {
    QStringList patterns;
    for (const Json& extension : list_of(filter["extensions"])) {  // the desktop's dialog tells capitals from small letters
      patterns << "*." + to_qt(extension).toLower() << "*." + to_qt(extension).toUpper();
    }
    filters << to_qt(filter["name"]) + " (" + patterns.join(' ') + ")";
  }
  return filters;
}

// Page Up and Page Down come from the speaker, unless the list of files has the keyboard and they move something in it.
class ClickerKeys : public QObject {
 public:
  using QObject::QObject;

  bool eventFilter(QObject* target, QEvent* event) override {
    if (event->type() != QEvent::KeyPress || !target->isWindowType()) return false;
    const auto* press = static_cast<QKeyEvent*>(event);
    const bool down = press->key() == Qt::Key_PageDown;
    if ((!down && press->key() != Qt::Key_PageUp) || press->modifiers()) return false;
    if (!press->isAutoRepeat()) moves_ = moves_list(down);  // held, it goes on with what it has begun
    tell(Json::Object{{"clicker", Json::Object{{"key", down ? "PageDown" : "PageUp"}, {"scrolls", moves_}}}});
    return !moves_;
  }

 private:
  static bool moves_list(bool down) {
    const QWidget* popup = QApplication::activePopupWidget();
    const auto* list = qobject_cast<const QAbstractItemView*>(popup ? popup : QApplication::focusWidget());
    if (!list || !list->model()) return false;
    const int row = list->currentIndex().row(), rows = list->model()->rowCount(list->rootIndex());
    return down ? row < rows - 1 : row > 0;
  }

  bool moves_ = false;
};

// Without a parent the dialog could open below the console.
bool show_over_console(QDialog& dialog, const Json& wish) {
  dialog.winId();  // makes its window
  dialog.windowHandle()->setTransientParent(QWindow::fromWinId(WId(wish["console"].number_or(0))));
  return dialog.exec();
}

// A name typed without its ending gets it here, and not from the dialog: that one asks about replacing only the file whose
// name was typed. None when the operator keeps that file.
std::optional<QString> complete_name(const QString& path, const Json& wish) {
  const Json::Array filters = list_of(wish["filters"]);
  const Json::Array endings = filters.empty() ? filters : list_of(filters.front()["extensions"]);
  const auto has_ending = [&](const Json& ending) { return path.endsWith("." + to_qt(ending), Qt::CaseInsensitive); };
  if (endings.empty() || std::ranges::any_of(endings, has_ending)) return path;
  const QString whole = path + "." + to_qt(endings.front());
  if (!QFileInfo::exists(whole)) return whole;

  QMessageBox question(QMessageBox::Question, "Zuno",
                       QString::fromStdString(trf("{} exists already. Replace it?", "Đã có {}. Thay tệp đó?",
                                                  QFileInfo(whole).fileName().toStdString())));
  const QAbstractButton* replace = question.addButton(to_qt(tr("Replace", "Thay")), QMessageBox::DestructiveRole);
  QPushButton* cancel = question.addButton(to_qt(tr("Cancel", "Hủy")), QMessageBox::RejectRole);
  question.setEscapeButton(cancel);
  question.setDefaultButton(cancel);
  show_over_console(question, wish);
  return question.clickedButton() == replace ? std::optional(whole) : std::nullopt;
}

// Null when the operator has cancelled.
Json ask_for_files(const Json& wish) {
  const std::string kind = wish["kind"].text_or("");
  const QString folder = first_folder(wish), path = to_qt(wish["defaultPath"]);
  QFileDialog dialog(nullptr, to_qt(wish["title"]), folder);
  dialog.setAcceptMode(kind == "save" ? QFileDialog::AcceptSave : QFileDialog::AcceptOpen);
  dialog.setFileMode(kind == "folder"                 ? QFileDialog::Directory
                     : kind == "save"                 ? QFileDialog::AnyFile
                     : wish["multiple"].bool_or(true) ? QFileDialog::ExistingFiles
                                                      : QFileDialog::ExistingFile);
  dialog.setOption(QFileDialog::ShowDirsOnly, kind == "folder");
  dialog.setOption(QFileDialog::HideNameFilterDetails);
  if (const QStringList filters = name_filters(wish); !filters.isEmpty()) dialog.setNameFilters(filters);
  if (!path.isEmpty() && path != folder) dialog.selectFile(QFileInfo(path).fileName());

  if (!show_over_console(dialog, wish)) return {};
  Json::Array paths;
  for (const QString& chosen : dialog.selectedFiles()) {
    const auto whole = kind == "save" ? complete_name(chosen, wish) : chosen;
    if (whole) paths.push_back(whole->toStdString());
  }
  return Json::Object{{"folder", dialog.directory().absolutePath().toStdString()},
                      {"chosen", kind == "files" ? Json(paths) : paths.empty() ? Json() : paths.front()}};
}

}  // namespace
}  // namespace zuno

int main(int count, char** words) {
  using namespace zuno;
  start_detached("zuno-files-end", [] {  // however stuck the dialog is
    char byte;
    while (read(STDIN_FILENO, &byte, 1) > 0) {}
    _exit(0);
  });
  const Json wish = parse_json(count > 1 ? words[1] : "").value_or(Json());
  set_ui_language(language_from_code(wish["language"].text_or("")));
  qputenv("QT_QPA_PLATFORM", "xcb");  // as the console, on every desktop
  QApplication app(count, words);
  app.setApplicationName("Zuno");
  web::dress_dialogs();
  app.installEventFilter(new ClickerKeys(&app));
  const Json answer = ask_for_files(wish);
  if (!answer.is_null()) tell(answer);
}
