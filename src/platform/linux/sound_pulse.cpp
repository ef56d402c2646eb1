#include <pulse/pulseaudio.h>
#include <sys/eventfd.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cmath>
#include <cstdlib>
#include <map>
#include <optional>
#include <set>
#include <vector>

#include "base/channel.h"
#include "base/guarded.h"
#include "base/log.h"
#include "base/text.h"
#include "base/thread.h"
#include "platform/linux/sound_server_link.h"
#include "platform/linux/sound_stream.h"
#include "platform/linux/web_sound_process.h"
#include "platform/process.h"
#include "platform/sound.h"

namespace zuno {

namespace {

using Clock = std::chrono::steady_clock;

constexpr std::string_view log_target = "zuno_cast::audio", device_target = "zuno_cast::audio_in";
// The office behind slide shows: the program that they start in plays on the pages' output, as the pages do.
constexpr std::string_view slides_program = "soffice.bin";
// What start_program keeps from others: whoever has it in its environment belongs on the pages' output.
constexpr const char *own_stream = "zuno.page", *own_stream_variable = "PULSE_PROP_zuno.page";
constexpr auto check_interval = std::chrono::seconds(1);
constexpr std::chrono::milliseconds shortest_pause{50}, longest_pause{800};  // between attempts to find a server
constexpr auto patience = std::chrono::seconds(4);  // with a server that does not answer

// What the program wants of the sound thread.
struct Wishes {
  std::string output;  // the name of the pages' own; empty before it is asked for
  float volume = 1, slides_volume = 1;
  bool muted = false, slides_muted = false, slides_heard = true;
  bool stop = false;
  std::vector<std::weak_ptr<SoundUse>> uses;
  std::vector<std::weak_ptr<const int>> guests;  // processes that are to be heard with the pages
};

// What the machine has to offer.
struct Devices {
  std::vector<SoundDevice> inputs, outputs;
  std::string speakers;
};

struct Shared {
  Guarded<Wishes> wishes;
  Guarded<Devices> devices;
  std::atomic<bool> apart{true}, playing{false}, slides_playing{false};
  int wake = eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK);

  void wake_up() const { eventfd_write(wake, 1); }
};
Shared& shared() {
  static Shared& all = *new Shared;  // the sound thread outlives the end of main
  return all;
}

// Waits for the next events, at most for `limit`, and lets their callbacks run.
void serve_events(pa_mainloop* loop, std::chrono::microseconds limit) {
  if (pa_mainloop_prepare(loop, int(limit.count())) < 0 || pa_mainloop_poll(loop) < 0) return;
  pa_mainloop_dispatch(loop);
}

// One connection to the server, and what the program has there. Only the sound thread uses it.
class Connection {
 public:
  // `after_hang`: the server has not answered for a while.
  Connection(pa_mainloop* loop, Shared& shared, bool after_hang)
      : loop_(loop), shared_(shared), is_loopback_lost_(after_hang) {
    context_ = pa_context_new(pa_mainloop_get_api(loop), "Zuno");
  }
  ~Connection() {
    streams_.clear();
    pa_context_disconnect(context_);
    pa_context_unref(context_);
  }

  bool open() {
    if (pa_context_connect(context_, real_sound_server(), PA_CONTEXT_NOAUTOSPAWN, nullptr) < 0) return false;
    waited_ = {};
    while (PA_CONTEXT_IS_GOOD(pa_context_get_state(context_)) && !hangs()) {
      if (is_open()) {
        pa_context_set_subscribe_callback(
            context_, [](auto*, auto, auto, void* data) { *static_cast<bool*>(data) = true; }, &changed_);
        const auto events = PA_SUBSCRIPTION_MASK_SINK | PA_SUBSCRIPTION_MASK_SINK_INPUT | PA_SUBSCRIPTION_MASK_SOURCE |
                            PA_SUBSCRIPTION_MASK_SERVER;
        return finish(pa_context_subscribe(context_, pa_subscription_mask_t(events), nullptr, nullptr));
      }
      wait_for_answer();
    }
    return false;
  }
  bool is_open() const { return pa_context_get_state(context_) == PA_CONTEXT_READY && !hangs(); }
  // The server is there, and does not answer.
  bool hangs() const { return waited_ >= patience; }

  // Makes the server what the program wants it to be.
  void arrange() {
    changed_ = false;
    const Wishes wishes = shared_.wishes.copy();
    look_around();
    if (!wishes.output.empty()) {
      arrange_output(wishes.output);
      arrange_speakers(wishes.output);
      arrange_guests(wishes);
      arrange_volume(wishes);
    }
    tell_devices(wishes.output);
    arrange_streams(wishes);
  }

  void take_output_away(const std::string& output) {
    look_around();
    streams_.clear();
    for (const Module& module : modules_) {
      if (module.argument.find(output) != std::string::npos) unload(module.index);
    }
  }

  // Until there is something to arrange.
  void serve() {
    const auto next_check = Clock::now() + check_interval;
    while (is_open() && !changed_ && Clock::now() < next_check) wait_for_event();
  }
  void ask_to_arrange() { changed_ = true; }

 private:
  struct Module {
    uint32_t index;
    std::string name, argument;
  };
  // An output of the server, or a stream that plays on one.
  struct Level {
    uint32_t index;
    pa_cvolume volume;
    bool muted;
  };
  struct Output {
    Level level;
    std::string name;
    SoundEndpoint endpoint;
  };
  struct Stream {
    Level level;
    uint32_t output;
    int process;  // 0: the server's own
    bool ours, slides;
    bool paused;
  };
  using SetVolume = pa_operation* (*)(pa_context*, uint32_t, const pa_cvolume*, pa_context_success_cb_t, void*);
  using SetMute = pa_operation* (*)(pa_context*, uint32_t, int, pa_context_success_cb_t, void*);

  void wait_for_event(std::chrono::microseconds limit = check_interval) { serve_events(loop_, limit); }

  // The whole machine may have stood still: that is not the server's silence.
  void wait_for_answer() {
    const auto begun = Clock::now();
    wait_for_event(std::chrono::milliseconds(500));
    waited_ += std::min<Clock::duration>(Clock::now() - begun, std::chrono::milliseconds(600));
  }

  // Whether the server has done it. Captures go on meanwhile.
  bool finish(pa_operation* operation) {
    if (!operation) return false;
    if (!hangs()) waited_ = {};
    while (pa_operation_get_state(operation) == PA_OPERATION_RUNNING && !hangs()) wait_for_answer();
    const bool done = pa_operation_get_state(operation) == PA_OPERATION_DONE;
    if (!done) pa_operation_cancel(operation);  // what it would fill may be gone by then
    pa_operation_unref(operation);
    return done;
  }

  void look_around() {
    modules_.clear();
    outputs_.clear();
    finish(pa_context_get_server_info(
        context_,
        [](auto*, const pa_server_info* info, void* self) {
          const char* name = info ? info->default_sink_name : nullptr;
          static_cast<Connection*>(self)->default_output_ = name ? name : "";
        },
        this));
    finish(pa_context_get_module_info_list(
        context_,
        [](auto*, const pa_module_info* info, int, void* self) {
          if (!info) return;
          static_cast<Connection*>(self)->modules_.push_back(
              {info->index, info->name, info->argument ? info->argument : ""});
        },
        this));
    finish(pa_context_get_sink_info_list(
        context_,
        [](auto*, const pa_sink_info* info, int, void* self) {
          if (!info) return;
          static_cast<Connection*>(self)->outputs_.push_back({{info->index, info->volume, info->mute != 0},
                                                              info->name,
                                                              {info->name, info->description, info->channel_map, PA_INVALID_INDEX,
                                                               info->sample_spec.rate}});
        },
        this));
    inputs_.clear();
    finish(pa_context_get_source_info_list(
        context_,
        [](auto*, const pa_source_info* info, int, void* self) {
          if (!info || info->monitor_of_sink != PA_INVALID_INDEX) return;
          static_cast<Connection*>(self)->inputs_.push_back(
              {info->name, info->description, info->channel_map, PA_INVALID_INDEX, info->sample_spec.rate});
        },
        this));
  }

  void load(const char* module, const std::string& argument) {
    finish(pa_context_load_module(
        context_, module, argument.c_str(), [](auto*, auto, auto*) {}, nullptr));
  }
  void unload(uint32_t index) { finish(pa_context_unload_module(context_, index, nullptr, nullptr)); }

  const Output* find_output(const std::string& name) const {
    auto found = std::ranges::find(outputs_, name, &Output::name);
    return found == outputs_.end() ? nullptr : &*found;
  }

  void arrange_output(const std::string& name) {
    if (find_output(name) || !shared_.apart) return;
    // With rewinds it begins by playing two seconds of silence ahead, for which a page's video would stand still.
    load("module-null-sink",
         "sink_name=" + name + " rate=48000 channels=2 norewinds=1 sink_properties=device.description=Zuno");
    const std::string why = pa_strerror(pa_context_errno(context_));
    look_around();
    if (find_output(name) || !is_open()) return;
    shared_.apart = false;
    log_message(LogLevel::Warn, log_target,
                trf("App-only audio capture is not supported here ({}) - recording all system sound",
                    "Máy này không hỗ trợ thu riêng âm thanh ứng dụng ({}) - thu toàn bộ âm thanh hệ thống", why));
  }

  // The pages' output is heard where everything else is. Also while nothing plays, though that costs the server 5 % of a
  // core: a loopback that has just begun drops a quarter of a second, and that would be a film's first.
  void arrange_speakers(const std::string& output) {
    speakers_ = default_output_;
    if (speakers_ == output) {
      auto other = std::ranges::find_if(outputs_, [&](const Output& one) { return one.name != output; });
      speakers_ = other == outputs_.end() ? "" : other->name;
      // Some servers prefer the newest output, and every program on the machine would be heard in the show.
      if (!speakers_.empty()) finish(pa_context_set_default_sink(context_, speakers_.c_str(), nullptr, nullptr));
    }
    const std::string from = "source=" + output + ".monitor ";
    const std::string wanted =
        from + "sink=" + speakers_ + " source_dont_move=true latency_msec=" + std::to_string(speakers_latency.count());
    bool stands = false;
    const bool is_lost = std::exchange(is_loopback_lost_, false);  // one that the server has slept through stays silent
    for (const Module& module : modules_) {
      if (module.name != "module-loopback" || !module.argument.starts_with(from)) continue;
      if (module.argument == wanted && !stands && !is_lost) {
        stands = true;
      } else {
        unload(module.index);
      }
    }
    if (!stands && !speakers_.empty() && find_output(output)) load("module-loopback", wanted);
  }

  std::vector<Stream> list_streams() {
    std::vector<Stream> streams;
    finish(pa_context_get_sink_input_info_list(
        context_,
        [](auto*, const pa_sink_input_info* info, int, void* data) {
          if (!info || !info->has_volume) return;
          const char* process = pa_proplist_gets(info->proplist, PA_PROP_APPLICATION_PROCESS_ID);
          const char* program = pa_proplist_gets(info->proplist, PA_PROP_APPLICATION_PROCESS_BINARY);
          const bool ours = pa_proplist_contains(info->proplist, own_stream) == 1;
          static_cast<std::vector<Stream>*>(data)->push_back({{info->index, info->volume, info->mute != 0},
                                                              info->sink,
                                                              process ? std::atoi(process) : 0,
                                                              ours,
                                                              ours && program && program == slides_program,
                                                              info->corked != 0});
        },
        &streams));
    return streams;
  }

  // The streams of guests, and of what they started, come to the pages' output. Those of all others leave it: desktops
  // remember where a program has played, and the next call in a browser that was a guest once would be in the show.
  void arrange_guests(const Wishes& wishes) {
    const Output* pages = find_output(wishes.output);
    if (!pages) return;
    std::set<int> guests;
    for (const auto& guest : wishes.guests) {
      if (const auto process = guest.lock()) guests.insert(*process);
    }
    const auto is_guest = [&](int process) {
      for (int generation = 0; process > 1 && generation < 8; ++generation, process = parent_process(process)) {
        if (guests.contains(process)) return true;
      }
      return false;
    };
    for (const Stream& stream : list_streams()) {
      if (stream.ours || stream.process == 0) continue;
      const bool guest = is_guest(stream.process), is_there = stream.output == pages->level.index;
      if (guest && !is_there) {
        finish(pa_context_move_sink_input_by_index(context_, stream.level.index, pages->level.index, nullptr, nullptr));
      } else if (!guest && is_there && !speakers_.empty()) {
        finish(pa_context_move_sink_input_by_name(context_, stream.level.index, speakers_.c_str(), nullptr, nullptr));
      }
    }
  }

  // The pages' output has the wanted volume, so that a new stream obeys from its first sample; the streams themselves
  // play in full, whatever the desktop remembers of earlier ones.
  void arrange_volume(const Wishes& wishes) {
    std::vector<Stream> streams = list_streams();
    const Output* output = find_output(wishes.output);
    std::erase_if(streams, [&](const Stream& stream) { return !output || stream.output != output->level.index; });
    shared_.playing = !streams.empty();
    std::erase_if(streams, [](const Stream& stream) { return !stream.ours; });  // guests keep their own
    // Decks that wait keep the paused streams of their films. The newest that plays is what the audience hears.
    auto slides = std::ranges::find_if(streams.rbegin(), streams.rend(), [](const Stream& one) { return one.slides && !one.paused; });
    if (slides == streams.rend()) slides = std::ranges::find_if(streams.rbegin(), streams.rend(), &Stream::slides);
    slides_stream_ = slides == streams.rend() ? PA_INVALID_INDEX : slides->level.index;
    shared_.slides_playing = slides != streams.rend();
    if (!output) return;
    set_level(output->level, wishes.muted ? 0 : wishes.volume, pa_context_set_sink_volume_by_index,
              pa_context_set_sink_mute_by_index);
    for (const Stream& stream : streams) {
      const float slides_volume = wishes.slides_muted || !wishes.slides_heard ? 0 : wishes.slides_volume;
      set_level(stream.level, stream.slides ? slides_volume : 1, pa_context_set_sink_input_volume,
                pa_context_set_sink_input_mute);
    }
  }

  // In small steps, as a jump clicks; the server takes one about every 7 ms. Its own way to mute is such a jump.
  void set_level(const Level& now, float volume, SetVolume set_volume, SetMute set_mute) {
    constexpr int steps = 8;
    const auto set = [&](double level) {
      pa_cvolume wanted;
      pa_cvolume_set(&wanted, now.volume.channels, pa_sw_volume_from_linear(level));
      finish(set_volume(context_, now.index, &wanted, nullptr, nullptr));
    };
    double before = pa_sw_volume_to_linear(pa_cvolume_max(&now.volume));
    if (now.muted) {
      set(before = 0);
      finish(set_mute(context_, now.index, false, nullptr, nullptr));
    }
    if (std::abs(before - volume) <= 0.005) return;
    for (int step = 1; step <= steps && is_open(); ++step) {
      set(before + (volume - before) * step / steps);
      for (const auto next = Clock::now() + std::chrono::milliseconds(5); is_open() && Clock::now() < next;) {
        wait_for_event(std::chrono::milliseconds(1));
      }
    }
  }

  // Two of one make: "Microphone" and "Microphone (2)", whichever was plugged in first.
  static void number_same_names(std::vector<SoundDevice>& devices) {
    std::map<std::string, std::vector<SoundDevice*>> named;
    for (SoundDevice& device : devices) named[device.name].push_back(&device);
    for (auto& [name, same] : named) {
      std::ranges::sort(same, {}, &SoundDevice::id);
      for (size_t i = 1; i < same.size(); ++i) same[i]->name = fmt::format("{} ({})", name, i + 1);
    }
  }

  void tell_devices(const std::string& own_output) {
    const auto entry = [](const SoundEndpoint& one) {
      return SoundDevice{one.id, one.name.empty() ? one.id : one.name, one.channels.channels, one.rate};
    };
    Devices devices;
    devices.speakers = speakers_;
    for (const SoundEndpoint& input : inputs_) devices.inputs.push_back(entry(input));
    for (const Output& output : outputs_) {
      if (output.name != own_output) devices.outputs.push_back(entry(output.endpoint));
    }
    number_same_names(devices.inputs);
    number_same_names(devices.outputs);
    *shared_.devices.lock() = std::move(devices);
  }

  // What a use needs of the server; none when that is not there.
  std::optional<SoundEndpoint> endpoint_of(const SoundUse& use, const Wishes& wishes) const {
    if (use.of == SoundUse::Of::Input) {
      auto found = std::ranges::find(inputs_, use.id, &SoundEndpoint::id);
      return found == inputs_.end() ? std::nullopt : std::optional(*found);
    }
    if (use.of == SoundUse::Of::Output) {
      const Output* output = find_output(use.id.empty() ? speakers_ : use.id);
      return output ? std::optional(output->endpoint) : std::nullopt;
    }
    if (use.of == SoundUse::Of::Slides) {
      if (slides_stream_ == PA_INVALID_INDEX) return {};
      return SoundEndpoint{wishes.output + ".monitor", {}, {}, slides_stream_};
    }
    const bool pages = (use.of == SoundUse::Of::Pages && shared_.apart) || speakers_.empty();
    return SoundEndpoint{(pages ? wishes.output : speakers_) + ".monitor", {}, {}, PA_INVALID_INDEX};
  }

  void arrange_streams(const Wishes& wishes) {
    std::erase_if(streams_, [&](const std::unique_ptr<SoundStream>& stream) {
      return !stream->is_good() || !stream->keep([&](const SoundUse& use) {
        const std::optional<SoundEndpoint> endpoint = endpoint_of(use, wishes);
        return endpoint && stream->is_at(*endpoint);
      });
    });
    for (const std::weak_ptr<SoundUse>& weak : wishes.uses) {
      const std::shared_ptr<SoundUse> use = weak.lock();
      if (!use) continue;
      const std::optional<SoundEndpoint> endpoint = endpoint_of(*use, wishes);
      const std::string why = endpoint ? unfit(*use, *endpoint) : std::string(tr("device not connected", "thiết bị chưa kết nối"));
      if (why.empty()) serve_use(use, *endpoint);
      if (use->is_device()) tell_missing(*use, why);
    }
  }

  void serve_use(const std::shared_ptr<SoundUse>& use, const SoundEndpoint& endpoint) {
    if (std::ranges::any_of(streams_, [&](const auto& stream) { return stream->serves(use); })) return;
    const bool plays = use->of == SoundUse::Of::Output;
    const auto shared = std::ranges::find_if(
        streams_, [&](const auto& stream) { return !plays && !stream->plays() && stream->is_at(endpoint); });
    if (shared != streams_.end()) return (*shared)->join(use);
    streams_.push_back(std::make_unique<SoundStream>(context_, use, endpoint));
  }

  static std::string unfit(const SoundUse& use, const SoundEndpoint& endpoint) {
    const uint32_t last = 2 * use.pair + 2;
    if (use.pair == 0 || last <= endpoint.channels.channels) return {};
    return trf("the device has only {} channels (pair {}-{} not available)",
               "thiết bị chỉ có {} kênh (không có cặp {}-{})", endpoint.channels.channels, last - 1, last);
  }

  // Once that a device is missing and once that it is back. A server that has just started finds its devices one by one.
  void tell_missing(SoundUse& use, const std::string& why) {
    if (use.running) {
      use.missing = false;
      if (!std::exchange(use.told, false)) return;
      log_message(LogLevel::Info, device_target, trf("{}: connected again", "{}: đã kết nối lại", use.what));
      return;
    }
    if (!std::exchange(use.missing, true)) use.missing_since = Clock::now();
    if (use.told || Clock::now() - use.missing_since < check_interval) return;
    use.told = true;
    log_message(LogLevel::Warn, device_target, fmt::format("{}: {}", use.what, why.empty() ? pa_strerror(pa_context_errno(context_)) : why));
  }

  pa_mainloop* loop_;
  Shared& shared_;
  pa_context* context_;
  bool changed_ = true, is_loopback_lost_;
  Clock::duration waited_{};  // for the present answer
  std::string default_output_, speakers_;
  std::vector<Module> modules_;
  std::vector<Output> outputs_;
  std::vector<SoundEndpoint> inputs_;
  std::vector<std::unique_ptr<SoundStream>> streams_;
  uint32_t slides_stream_ = PA_INVALID_INDEX;
};

// Lets `first` go when the server has been arranged for the first time, or is not there.
void run_sound_thread(Sender<int> first) {
  prefer_this_thread();
  Shared& all = shared();
  pa_mainloop* loop = pa_mainloop_new();
  Connection* current = nullptr;
  pa_mainloop_api* api = pa_mainloop_get_api(loop);
  api->io_new(
      api, all.wake, PA_IO_EVENT_INPUT,
      [](auto*, auto*, int file, auto, void* data) {
        eventfd_t ignored;
        eventfd_read(file, &ignored);
        if (Connection* connection = *static_cast<Connection**>(data)) connection->ask_to_arrange();
      },
      &current);

  bool warned = false, told_of_hang = false;
  auto pause = shortest_pause;
  while (!all.wishes.lock()->stop) {
    {
      Connection connection(loop, all, told_of_hang);
      bool served = false;
      if (connection.open()) {
        current = &connection;
        pause = shortest_pause;
        while (connection.is_open()) {
          connection.arrange();
          if (!connection.is_open()) break;
          served = true;
          if (std::exchange(warned, false)) {
            told_of_hang = false;
            show_sound_server_to_pages(true);
            end_web_sound_process();
            log_message(LogLevel::Info, log_target,
                        tr("The sound server is there again", "Đã có lại máy chủ âm thanh"));
          }
          first.close();
          connection.serve();
          if (const Wishes wishes = all.wishes.copy(); wishes.stop) {
            connection.take_output_away(wishes.output);
            return;
          }
        }
        current = nullptr;
        all.playing = all.slides_playing = false;
        *all.devices.lock() = {};
      }
      const bool hangs = connection.hangs() && !std::exchange(told_of_hang, true);
      if (hangs) {
        warned = true;
        show_sound_server_to_pages(false);
        log_message(LogLevel::Error, log_target,
                    tr("The computer's sound server does not answer: films play without sound until it does",
                       "Máy chủ âm thanh của máy không trả lời: video phát không có tiếng cho đến khi nó trả lời"));
      }
      if (served || hangs) end_web_sound_process();
    }
    if (!std::exchange(warned, true)) {
      log_message(
          LogLevel::Warn, log_target,
          tr("There is no sound server: the program runs on, recordings are silent until there is one",
             "Không có máy chủ âm thanh: chương trình vẫn chạy, bản ghi không có tiếng cho đến khi có máy chủ"));
    }
    first.close();
    const auto next_attempt = Clock::now() + pause;
    for (auto left = pause; left.count() > 0 && !all.wishes.lock()->stop;
         left = std::chrono::ceil<std::chrono::milliseconds>(next_attempt - Clock::now())) {
      serve_events(loop, left);
    }
    pause = std::min(pause * 2, longest_pause);
  }
}

Guarded<Receiver<int>>& end_of_sound() {
  static auto& ended = *new Guarded<Receiver<int>>;
  return ended;
}

}  // namespace

void start_page_sound(const std::string& name) {
  shared().wishes.lock()->output = name;
  link_sound_server(name);
  auto [first, arranged] = make_channel<int>();
  auto [last, ended] = make_channel<int>();
  *end_of_sound().lock() = std::move(ended);
  start_detached("zuno-sound", [first = std::move(first), last = std::move(last)]() mutable {
    run_sound_thread(std::move(first));
    last.close();
  });
  arranged.receive_for(std::chrono::seconds(2));
  // The web engine's streams go to the output of this name.
  if (!shared().apart) return;
  setenv("PULSE_SINK", name.c_str(), 1);
  setenv(own_stream_variable, "1", 1);
}

void stop_page_sound() {
  shared().wishes.lock()->stop = true;
  shared().wake_up();
  end_of_sound().copy().receive_for(std::chrono::seconds(1));
  unlink_sound_server();
}

bool is_page_sound_apart() { return shared().apart; }

static std::shared_ptr<SoundUse> begin_use(SoundUse::Of of, const std::function<void(SoundUse&)>& describe) {
  auto made = std::shared_ptr<SoundUse>(new SoundUse, [](SoundUse* gone) {
    delete gone;
    shared().wake_up();
  });
  made->of = of;
  describe(*made);
  {
    auto wishes = shared().wishes.lock();
    std::erase_if(wishes->uses, [](const std::weak_ptr<SoundUse>& one) { return one.expired(); });
    wishes->uses.push_back(made);
  }
  shared().wake_up();
  return made;
}

SoundCapture capture_sound(SoundTap tap, SoundReceiver receiver) {
  constexpr SoundUse::Of taps[] = {SoundUse::Of::Pages, SoundUse::Of::Speakers, SoundUse::Of::Slides};
  return begin_use(taps[static_cast<size_t>(tap)],
                   [&](SoundUse& use) {
                     use.receive = [receiver = std::move(receiver)](const int16_t* samples, size_t frames, uint32_t) {
                       receiver(samples, frames);
                     };
                   });
}

std::vector<SoundDevice> sound_inputs() { return shared().devices.lock()->inputs; }
std::vector<SoundDevice> sound_outputs() { return shared().devices.lock()->outputs; }
std::string speakers_id() { return shared().devices.lock()->speakers; }

SoundDeviceUse capture_input(const std::string& what, const std::string& id, InputReceiver receiver) {
  const auto use = begin_use(SoundUse::Of::Input, [&](SoundUse& made) {
    made.what = what;
    made.id = id;
    made.receive = std::move(receiver);
  });
  return {use, &use->running};
}

SoundDeviceUse play_on_output(const std::string& what, const std::string& id, uint32_t pair, SoundSupplier supplier) {
  const auto use = begin_use(SoundUse::Of::Output, [&](SoundUse& made) {
    made.what = what;
    made.id = id;
    made.pair = pair;
    made.supply = std::move(supplier);
  });
  return {use, &use->running};
}

static void wish_volume(float Wishes::*volume, bool Wishes::*muted, float wanted, bool silent) {
  {
    auto wishes = shared().wishes.lock();
    wanted = std::clamp(wanted, 0.0f, 1.0f);
    if ((*wishes).*volume == wanted && (*wishes).*muted == silent) return;
    (*wishes).*volume = wanted;
    (*wishes).*muted = silent;
  }
  shared().wake_up();
}

void set_page_volume(float volume, bool muted) { wish_volume(&Wishes::volume, &Wishes::muted, volume, muted); }
void set_slides_volume(float volume, bool muted) {
  wish_volume(&Wishes::slides_volume, &Wishes::slides_muted, volume, muted);
}
void let_slides_be_heard(bool heard) {
  shared().wishes.lock()->slides_heard = heard;
  shared().wake_up();
}

SoundGuest host_program_sound(int process) {
  SoundGuest guest(new int(process), [](const int* gone) {
    delete gone;
    shared().wake_up();
  });
  {
    auto wishes = shared().wishes.lock();
    std::erase_if(wishes->guests, [](const std::weak_ptr<const int>& one) { return one.expired(); });
    wishes->guests.push_back(guest);
  }
  shared().wake_up();
  return guest;
}

bool are_pages_playing() { return shared().playing; }
bool are_slides_playing() { return shared().slides_playing; }

}  // namespace zuno
