#pragma once

#include <QIODevice>
#include <memory>
#include <optional>
#include <string>

namespace zuno::web {

// A file on its way to a page. The browser engine reads it on the one thread that carries everything between the
// program and its pages; a disk that is slow or gone must not hold that up. So the file is read ahead on other threads,
// and nothing here waits but open().
class PageFile : public QIODevice {
 public:
  // `path` as pages know it; `first` is where the part begins that the page asks for.
  PageFile(std::string path, std::optional<qint64> first);
  // Any thread. False also when the file does not reach as far as `first`: the browser engine does not check that, and
  // would take the whole program with it when a film on air is replaced by a shorter one.
  bool open(OpenMode mode) override;
  // As it was when the file was opened, whatever happens to it on the disk meanwhile.
  qint64 size() const override;

 protected:
  qint64 readData(char* bytes, qint64 most) override;  // 0: not there yet, readyRead will tell
  qint64 writeData(const char*, qint64) override { return -1; }

 private:
  class Reader;
  const std::string path_;
  const std::optional<qint64> first_;
  std::shared_ptr<Reader> reader_;
};

}  // namespace zuno::web
