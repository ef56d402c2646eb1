#include <gtest/gtest.h>
#include <unistd.h>

#include "base/channel.h"
#include "base/file_descriptor.h"
#include "platform/process.h"

namespace zuno {
namespace {

TEST(Companion, GetsTheFilesItIsHandedAndNoOthers) {
  int there[2], back[2];  // made without a mark that would close them in a started program
  ASSERT_EQ(pipe(there) + pipe(back), 0);
  const FileDescriptor its_input(there[0]), our_output(there[1]), our_input(back[0]), its_output(back[1]);
  ASSERT_EQ(write(our_output.get(), "sound\n", 6), 6);
  auto lines = make_channel<std::string>();
  const auto hear = [sender = std::move(lines.sender)](const std::optional<std::string>& line) {
    if (line) sender.send(*line);
  };
  // The later file first: put in place one after the other, the first would overwrite the second.
  const auto companion = Companion::start("/bin/sh", {"-c", "read a; read b <&4; echo $a $b >&3; exec ls /proc/self/fd >&0"},
                                          hear, {its_output.get(), its_input.get()});
  ASSERT_TRUE(companion) << companion.error().full();
  EXPECT_TRUE((*companion)->send("hello"));
  for (const char* descriptor : {"0", "1", "2", "3", "4", "5"}) {  // the last is the folder that is read
    const auto line = lines.receiver.receive_for(std::chrono::seconds(30));
    ASSERT_TRUE(line);
    EXPECT_EQ(*line.item, descriptor);
  }
  char answer[64];
  const ssize_t count = read(our_input.get(), answer, sizeof answer);
  EXPECT_EQ(std::string_view(answer, static_cast<size_t>(std::max<ssize_t>(count, 0))), "hello sound\n");
}

}  // namespace
}  // namespace zuno
