#pragma once

#include <sys/types.h>

#include <atomic>
#include <chrono>
#include <mutex>
#include <string>

#include <com/sun/star/uno/XComponentContext.hpp>

namespace zuno {

// The office program behind this presenter. It ends with the presenter's main thread, which therefore starts it.
class Office {
 public:
  struct Options {
    std::string profile;  // a folder for this office alone
    bool hidden = false;  // prepares pictures: no windows, and it leaves the processor to others
  };
  explicit Office(Options options);
  ~Office();
  Office(const Office&) = delete;
  Office& operator=(const Office&) = delete;

  // Main thread. Starts it again when it asks for that; false once it is gone for good.
  bool tend();
  bool gone() const { return gone_; }
  // Its connections end a moment before the process is seen to. Not the main thread.
  bool gone_within(std::chrono::milliseconds limit) const;
  pid_t process() const { return process_; }
  // The way to its objects; waits until it is up. Null when it has ended or is not up after 90 s, which a busy machine may need. Not the main thread.
  com::sun::star::uno::Reference<com::sun::star::uno::XComponentContext> connect();

 private:
  bool start();
  void end_leftover() const;

  Options options_;
  std::string pipe_;
  std::atomic<pid_t> process_{0};
  std::atomic<bool> gone_{false};
  int starts_ = 0;
  std::mutex connecting_;
  com::sun::star::uno::Reference<com::sun::star::uno::XComponentContext> context_;
};

}  // namespace zuno
