/*
 * Plays to an SDI card through a separate program, which is controlled by its arguments and
 * answers in lines of text. CardProgram starts it and turns its lines into answers or errors.
 * DecklinkOutput also hands it the reading end of a pipe, waits for its first answer, and then
 * writes each picture or block of sound behind a CardFrameHead. Listing the cards uses the same
 * program with other arguments and no pipe.
 */
#include "devices/decklink.h"

#include <fcntl.h>
#include <poll.h>
#include <signal.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <filesystem>

#include "base/channel.h"
#include "base/file_descriptor.h"
#include "base/strings.h"
#include "base/text.h"
#include "base/thread.h"
#include "platform/process.h"

namespace zuno {
namespace {

using namespace std::chrono_literals;

constexpr auto patience = 6s;       // with a driver that looks for its cards, or opens one
constexpr auto longest_write = 3s;  // else the card no longer takes pictures
constexpr int pipe_size = 1 << 20;  // fewer changes between the two programs

Error not_found(std::string_view device) {
  return Error(trf("DeckLink \"{}\" not found", "Không tìm thấy DeckLink \"{}\"", device));
}

// The program that drives a card.
class CardProgram {
 public:
  static Result<std::unique_ptr<CardProgram>> start(const std::vector<std::string>& arguments, const std::vector<int>& files = {}) {
    auto [sender, receiver] = make_channel<std::string>();
    const std::string path = std::filesystem::path(program_path()).parent_path() / ZUNO_CARD_PROGRAM;
    // Called with each line, and with none when the program's output ends. Closing the channel
    // then lets next() tell a program that has ended from one that is silent.
    auto hear = [lines = std::move(sender)](std::optional<std::string> line) mutable {
      if (line) {
        lines.send(std::move(*line));
      } else {
        lines.close();
      }
    };
    auto companion = TRY(Companion::start(path, arguments, std::move(hear), files));
    return std::unique_ptr<CardProgram>(new CardProgram(std::move(companion), std::move(receiver)));
  }

  struct Answer {
    std::string word, rest;
  };
  // An answer that says why something can't be done is an error.
  Result<Answer> next(std::string_view device = {}, std::string_view mode = {}) {
    auto line = lines_.receive_for(patience);
    if (line.state == ReceiveState::TimedOut) {
      return fail(tr("the DeckLink driver does not answer", "driver DeckLink không trả lời"));
    }
    if (!line) return fail(tr("the program for DeckLink cards has ended", "chương trình cho card DeckLink đã dừng"));
    // "refused no signal" splits into "refused" and "no signal". For "ready" there is no blank, so
    // both limits fall on the end of the line and the rest is empty.
    const size_t blank = std::min(line->find(' '), line->size());
    Answer answer{line->substr(0, blank), line->substr(std::min(blank + 1, line->size()))};
    if (auto reason = why_not(answer, device, mode)) return std::unexpected(std::move(*reason));
    return answer;
  }

 private:
  CardProgram(std::unique_ptr<Companion> companion, Receiver<std::string> lines)
      : companion_(std::move(companion)), lines_(std::move(lines)) {}

  // Words that are not listed here, such as "device", "end" and "ready", are no errors and go to
  // the caller.
  static std::optional<Error> why_not(const Answer& answer, std::string_view device, std::string_view mode) {
    using namespace card_answer;
    if (answer.word == no_driver) {
      return Error(tr("Blackmagic Desktop Video is not installed (no DeckLink driver)",
                      "Chưa cài Blackmagic Desktop Video (không có driver DeckLink)"));
    }
    if (answer.word == old_driver) return Error(tr("DeckLink driver too old", "Driver DeckLink quá cũ"));
    if (answer.word == no_plugin) {
      return Error(trf("the package gstreamer1.0-plugins-bad is not installed ({})",
                       "chưa cài gói gstreamer1.0-plugins-bad ({})", answer.rest));
    }
    if (answer.word == no_card) return not_found(device);
    if (answer.word == no_output) {
      return Error(trf("\"{}\" has no output or the Desktop Video driver version is not supported",
                       "\"{}\" không có ngõ ra hoặc phiên bản driver Desktop Video không được hỗ trợ", device));
    }
    if (answer.word == refused) {
      return Error(trf("DeckLink \"{}\" cannot output {} (in use or mode not supported)",
                       "DeckLink \"{}\" không phát được {} (đang bận hoặc không hỗ trợ chế độ này)", device, mode),
                   Error(answer.rest));
    }
    return {};
  }

  std::unique_ptr<Companion> companion_;
  Receiver<std::string> lines_;
};

class DecklinkOutput : public FrameOutput {
 public:
  static Result<std::unique_ptr<FrameOutput>> open(std::string device, const DecklinkMode& mode) {
    int ends[2];
    // Close-on-exec keeps both ends out of other programs. A stray copy of the writing end would
    // hide from the reader that we have closed ours.
    if (pipe2(ends, O_CLOEXEC) != 0) return std::unexpected(system_error(errno));
    // Closed when open() returns. From then on the card program alone holds the reading end, so
    // its exit shows as EPIPE when we write.
    const FileDescriptor theirs(ends[0]);
    std::unique_ptr<DecklinkOutput> output(new DecklinkOutput(std::move(device), mode, FileDescriptor(ends[1])));
    // A wish: if the system refuses it, the pipe keeps its usual size.
    fcntl(ends[1], F_SETPIPE_SZ, pipe_size);
    // Concerns our end alone. It lets write_all limit its waiting with poll, where a blocking
    // write could hang for good.
    fcntl(ends[1], F_SETFL, O_NONBLOCK);
    prefer_this_thread();  // and with it the program that it starts: what goes out must be in time
    output->program_ = TRY(CardProgram::start({"send", output->device_, std::string(mode.name)}, {theirs.get()}));
    // Frames may follow only after this answer; an error ends open() and gives up the output.
    TRY(output->answer());
    // Writing to a program that has ended must be an error and not the end of this one.
    sigset_t signals;
    // The mask belongs to the calling thread, so the frames must be sent from the thread that
    // opened the output. It is set after the program has started, which would otherwise inherit
    // it.
    sigemptyset(&signals);
    sigaddset(&signals, SIGPIPE);
    pthread_sigmask(SIG_BLOCK, &signals, nullptr);
    return output;
  }

  Result<> send_picture(const RawPicture& picture) override {
    return send(CardFrameHead::Kind::Picture, picture.nv12->data(), picture.nv12->size(), picture.time);
  }
  Result<> send_sound(const RawSound& sound) override {
    return send(CardFrameHead::Kind::Sound, sound.samples.data(), sound.samples.size() * sizeof(int16_t), sound.time);
  }

 private:
  DecklinkOutput(std::string device, const DecklinkMode& mode, FileDescriptor pipe)
      : device_(std::move(device)), mode_(mode), pipe_(std::move(pipe)) {}

  Result<> answer() {
    TRY(program_->next(device_, mode_.name));
    return {};
  }

  // The reader finds the next head by counting `bytes`. After an error the pipe may hold part of a
  // frame, so the output can't be used any further.
  Result<> send(CardFrameHead::Kind kind, const void* data, size_t bytes, int64_t time) {
    const CardFrameHead head{kind, uint32_t(bytes), time};
    TRY(write_all(&head, sizeof head));
    return write_all(data, bytes);
  }

  Result<> write_all(const void* data, size_t bytes) {
    for (auto* at = static_cast<const uint8_t*>(data); bytes > 0;) {
      // A nearly full pipe may take just a part, and the loop goes on behind it.
      const ssize_t count = write(pipe_.get(), at, bytes);
      if (count >= 0) {
        at += count;
        bytes -= size_t(count);
        continue;
      }
      if (errno == EINTR) continue;
      // The reason that the program gave, or the message that it has ended, is returned in place
      // of the general one below.
      if (errno == EPIPE) TRY(answer());  // why it ended
      pollfd room{pipe_.get(), POLLOUT, 0};
      // The time starts anew after each part that is written, so a slow card passes as long as it
      // keeps taking something.
      if (errno == EAGAIN && poll(&room, 1, int(std::chrono::milliseconds(longest_write).count())) > 0) continue;
      return fail(tr("the DeckLink card takes no more pictures", "card DeckLink không nhận hình nữa"));
    }
    return {};
  }

  const std::string device_;
  const DecklinkMode mode_;
  FileDescriptor pipe_;
  std::unique_ptr<CardProgram> program_;
};

}  // namespace

// Reads one line for each card until another word, normally "end", closes the list. A missing
// driver comes back as an error, not as an empty list.
Result<std::vector<std::string>> list_decklink_devices() {
  const auto program = TRY(CardProgram::start({"devices"}));
  std::vector<std::string> names;
  for (;;) {
    auto answer = TRY(program->next());
    if (answer.word != card_answer::device) return names;
    names.push_back(valid_utf8(answer.rest));
  }
}

Result<> find_decklink_device(const std::string& device) {
  const auto devices = TRY(list_decklink_devices());
  // Compared with the names as list_decklink_devices returns them, after valid_utf8.
  if (std::ranges::find(devices, device) == devices.end()) return std::unexpected(not_found(device));
  return {};
}

Result<std::unique_ptr<FrameOutput>> open_decklink_output(const std::string& device, const DecklinkMode& mode) {
  return DecklinkOutput::open(device, mode);
}

}  // namespace zuno
