#include <QFileDialog>
#include <QStandardPaths>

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
    for (const std::string& extension : filter.extensions) patterns << "*." + web::to_qt(extension).toLower();
    filters << web::to_qt(filter.name) + " (" + patterns.join(' ') + ")";
  }
  if (!filters.isEmpty()) dialog->setNameFilters(filters);
  if (wish.kind == Kind::Save && !wish.filters.empty() && !wish.filters.front().extensions.empty()) {
    dialog->setDefaultSuffix(web::to_qt(wish.filters.front().extensions.front()));
  }
  const QString path = web::to_qt(wish.default_path);
  if (!path.isEmpty() && path != folder) dialog->selectFile(QFileInfo(path).fileName());

  QObject::connect(dialog, &QFileDialog::finished, dialog, [dialog, done = std::move(done)](int accepted) {
    std::vector<std::string> paths;
    if (accepted) {
      last_folder() = dialog->directory().absolutePath();
      for (const QString& path : dialog->selectedFiles()) paths.push_back(path.toStdString());
    }
    dialog->setDirectory(QDir::homePath());  // the library begins the next dialog there before it is told otherwise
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
