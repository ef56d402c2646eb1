// zuno-library-trial FUNCTION FILE...: loads the files in this order and calls the function of the last one, if it has
// it. Says "ok" on its standard input, a socket, or why a file can't be loaded.

#include <unistd.h>

#include "platform/load_library.h"

int main(int count, char** words) {
  // Ends this program when the library hangs. It's never loaded by Zuno then: whatever else loads a library, and the end
  // of the program, would have to wait for it.
  constexpr unsigned longest_start_secs = 20;
  alarm(longest_start_secs);
  std::string answer = "ok";
  for (int i = 2; i < count; ++i) {
    const auto library = zuno::load_library({words[i]});
    if (!library) {
      answer = library.error().full();
      break;
    }
    if (i + 1 < count) continue;
    if (auto* begin = library->function<bool()>(words[1])) begin();
  }
  answer += '\n';
  const bool told = write(STDIN_FILENO, answer.data(), answer.size()) == ssize_t(answer.size());
  _exit(told ? 0 : 1);  // without the library's own end, which tells nothing about its use
}
