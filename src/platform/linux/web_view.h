#pragma once

#include <QWebEngineView>
#include <string>

#include "platform/web_window.h"

namespace zuno::web {

// One native window with one page in it. It reports what happens to it to the registry.
class Window : public QWebEngineView {
 public:
  explicit Window(const WebWindowOptions& options);

  const std::string& label() const { return label_; }
  void show_page();
  void set_focusable(bool focusable);
  void set_frame(bool frame);  // while it is hidden
  // On the screen, and for whoever copies the window, nothing changes until it is let go.
  void keep_picture(bool keep);
  bool is_clicked() const { return clicked_; }  // and no key was pressed since
  // Before the page is loaded anew or replaced. One that hangs shares its process with the next from the same site,
  // which would wait for ever.
  void end_hung_page();

 protected:
  bool event(QEvent* event) override;
  bool eventFilter(QObject* part, QEvent* event) override;
  void closeEvent(QCloseEvent* event) override;
  void moveEvent(QMoveEvent* event) override;
  void resizeEvent(QResizeEvent* event) override;
  void changeEvent(QEvent* event) override;
  void contextMenuEvent(QContextMenuEvent* event) override;
  void dragEnterEvent(QDragEnterEvent* event) override;
  void dragMoveEvent(QDragMoveEvent* event) override;
  void dragLeaveEvent(QDragLeaveEvent* event) override;
  void dropEvent(QDropEvent* event) override;

 private:
  void files_over(bool over);

  const std::string label_;
  const bool maximized_;
  bool files_over_ = false, clicked_ = false;
};

// A page that failed to load is asked for again, not what stands in its place.
void reload(QWebEnginePage& page);
void open(QWebEnginePage& page, const QUrl& address);

}  // namespace zuno::web
