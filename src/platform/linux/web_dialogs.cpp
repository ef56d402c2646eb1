#include <QFileDialog>
#include <QMessageBox>
#include <QPushButton>
#include <QStandardPaths>
#include <algorithm>

#include "base/channel.h"
#include "base/text.h"
#include "base/worker_pool.h"
#include "platform/linux/web_internal.h"
#include "platform/linux/web_registry.h"
#include "platform/linux/web_view.h"
#include "platform/web_window.h"

namespace zuno {

namespace {

// Where the last dialog was used: a show's files lie together.
QString& last_folder() {
  static QString folder = QStandardPaths::writableLocation(QStandardPaths::DocumentsLocation);
  return folder;
}

// A network drive that has gone away may take minutes to say so.
bool answers_at_once(const QString& folder) {
  auto [there, answer] = make_channel<bool>();
  run_blocking([folder, there = std::move(there)] { there.send(QFileInfo(folder).isDir()); });
  auto received = answer.receive_for(std::chrono::milliseconds(700));
  return received && *received;
}

// A name typed without its ending gets it here, and not from the dialog: that one asks about replacing only the file whose
// name was typed.
void complete_name(const std::string& typed, const FileDialog& wish, std::function<void(std::vector<std::string>)> done) {
  const QString path = web::to_qt(typed);
  const auto has_ending = [&](const std::string& extension) {
    return path.endsWith("." + web::to_qt(extension), Qt::CaseInsensitive);
  };
  const auto& endings = wish.filters.empty() ? std::vector<std::string>() : wish.filters.front().extensions;
  if (endings.empty() || std::ranges::any_of(endings, has_ending)) return done({typed});
  const QString whole = path + "." + web::to_qt(endings.front());
  if (!QFileInfo::exists(whole)) return done({whole.toStdString()});

  auto* question = new QMessageBox(QMessageBox::Question, "Zuno",
                                   web::to_qt(trf("{} exists already. Replace it?", "Đã có {}. Thay tệp đó?",
                                                  QFileInfo(whole).fileName().toStdString())),
                                   QMessageBox::NoButton, web::window_named("main"));
  const QAbstractButton* replace = question->addButton(web::to_qt(tr("Replace", "Thay")), QMessageBox::DestructiveRole);
  QPushButton* cancel = question->addButton(web::to_qt(tr("Cancel", "Hủy")), QMessageBox::RejectRole);
  question->setEscapeButton(cancel);
  question->setDefaultButton(cancel);
  question->setAttribute(Qt::WA_DeleteOnClose);
  QObject::connect(question, &QMessageBox::finished, question, [question, replace, whole, done = std::move(done)] {
    done(question->clickedButton() == replace ? std::vector{whole.toStdString()} : std::vector<std::string>());
  });
  question->open();
}

void show_dialog(const FileDialog& wish, const QString& folder, std::function<void(std::vector<std::string>)> done) {
  // Without a parent the dialog could open below the console.
  auto* dialog = new QFileDialog(web::window_named("main"), web::to_qt(wish.title), folder);
  dialog->setAttribute(Qt::WA_DeleteOnClose);
  using Kind = FileDialog::Kind;
  dialog->setAcceptMode(wish.kind == Kind::Save ? QFileDialog::AcceptSave : QFileDialog::AcceptOpen);
  dialog->setFileMode(wish.kind == Kind::OpenFiles    ? QFileDialog::ExistingFiles
                      : wish.kind == Kind::OpenFolder ? QFileDialog::Directory
                      : wish.kind == Kind::Save       ? QFileDialog::AnyFile
                                                      : QFileDialog::ExistingFile);
  dialog->setOption(QFileDialog::ShowDirsOnly, wish.kind == Kind::OpenFolder);

  QStringList filters;
  for (const FileFilter& filter : wish.filters) {
    QStringList patterns;
    for (const std::string& extension : filter.extensions) {  // the desktop's dialog tells capitals from small letters
      patterns << "*." + web::to_qt(extension).toLower() << "*." + web::to_qt(extension).toUpper();
    }
    filters << web::to_qt(filter.name) + " (" + patterns.join(' ') + ")";
  }
  dialog->setOption(QFileDialog::HideNameFilterDetails);
  if (!filters.isEmpty()) dialog->setNameFilters(filters);
  const QString path = web::to_qt(wish.default_path);
  if (!path.isEmpty() && path != folder) dialog->selectFile(QFileInfo(path).fileName());

  QObject::connect(dialog, &QFileDialog::finished, dialog, [dialog, wish, done = std::move(done)](int accepted) {
    std::vector<std::string> paths;
    if (accepted) {
      last_folder() = dialog->directory().absolutePath();
      for (const QString& path : dialog->selectedFiles()) paths.push_back(path.toStdString());
    }
    dialog->setDirectory(QDir::homePath());  // the library begins the next dialog there before it is told otherwise
    if (wish.kind == Kind::Save && !paths.empty()) return complete_name(paths.front(), wish, done);
    done(std::move(paths));
  });
  dialog->open();
}

}  // namespace

void ask_for_files(const FileDialog& wish, std::function<void(std::vector<std::string>)> done) {
  // The dialog looks at its folder on the UI thread, which must not wait: all screens would stand still.
  run_blocking([wish, last = last_folder(), done = std::move(done)]() mutable {
    const QString path = web::to_qt(wish.default_path);
    QString folder = QDir::homePath();
    for (const QString& wanted : {path, QFileInfo(path).path(), last}) {
      if (!QDir::isAbsolutePath(wanted) || !answers_at_once(wanted)) continue;
      folder = wanted;
      break;
    }
    run_on_ui([wish = std::move(wish), folder, done = std::move(done)] { show_dialog(wish, folder, done); });
  });
}

}  // namespace zuno
