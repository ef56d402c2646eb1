#include <QFileDialog>
#include <QStandardPaths>

#include "base/text.h"
#include "platform/linux/web_internal.h"
#include "platform/linux/web_registry.h"
#include "platform/linux/web_view.h"
#include "platform/web_window.h"

namespace zuno {

void ask_for_files(const FileDialog& wish, std::function<void(std::vector<std::string>)> done) {
  // Without a parent the dialog could open below the console.
  auto* dialog = new QFileDialog(web::window_named("main"));
  dialog->setAttribute(Qt::WA_DeleteOnClose);
  if (!wish.title.empty()) dialog->setWindowTitle(web::to_qt(wish.title));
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
  // A show's files lie together: the next dialog opens where the last one was used.
  static QString last_folder = QStandardPaths::writableLocation(QStandardPaths::DocumentsLocation);
  dialog->setDirectory(QDir(last_folder).exists() ? last_folder : QDir::homePath());
  if (!wish.default_path.empty()) {
    const QFileInfo start(web::to_qt(wish.default_path));
    if (start.isAbsolute()) dialog->setDirectory(start.isDir() ? start.filePath() : start.path());
    if (!start.isDir()) dialog->selectFile(start.fileName());
  }

  QObject::connect(dialog, &QFileDialog::finished, dialog, [dialog, done = std::move(done)](int accepted) {
    std::vector<std::string> paths;
    if (accepted) {
      last_folder = dialog->directory().absolutePath();
      for (const QString& path : dialog->selectedFiles()) paths.push_back(path.toStdString());
    }
    done(std::move(paths));
  });
  dialog->open();
}

}  // namespace zuno
