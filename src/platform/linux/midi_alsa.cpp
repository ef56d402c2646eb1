/*
 * Connects the program to MIDI devices through the ALSA sequencer. open_midi opens the sequencer
 * and start subscribes to the system's announcements and to the devices already there. From then
 * on wait turns events into news: devices that come or go, and keys or controls that move.
 * Whatever is found, at the start or later, gathers in news_ until wait hands it out. send goes
 * the other way and sets a device's lights, and wake ends a wait through an eventfd.
 */
#include <alsa/asoundlib.h>
#include <poll.h>
#include <sys/eventfd.h>
#include <unistd.h>

#include <cerrno>

#include "base/file_descriptor.h"
#include "platform/midi.h"

namespace zuno {
namespace {

class Sequencer : public MidiConnection {
 public:
  Sequencer(snd_seq_t* sequencer, FileDescriptor wakes) : sequencer_(sequencer), wakes_(std::move(wakes)) {}
  // The sequencer belongs to this object from construction on, so it is closed even if start
  // fails.
  ~Sequencer() override { snd_seq_close(sequencer_); }

  bool start() {
    snd_seq_set_client_name(sequencer_, "Zuno");
    own_ = snd_seq_create_simple_port(sequencer_, "controllers", SND_SEQ_PORT_CAP_READ | SND_SEQ_PORT_CAP_WRITE,
                                      SND_SEQ_PORT_TYPE_APPLICATION);
    if (own_ < 0) return false;
    // Some devices send a clock all the time.
    for (int wanted :
         {SND_SEQ_EVENT_NOTEON, SND_SEQ_EVENT_CONTROLLER, SND_SEQ_EVENT_PORT_START, SND_SEQ_EVENT_PORT_EXIT}) {
      snd_seq_set_client_event_filter(sequencer_, wanted);
    }
    // First, so that no device comes unseen between the two.
    snd_seq_connect_from(sequencer_, own_, SND_SEQ_CLIENT_SYSTEM, SND_SEQ_PORT_SYSTEM_ANNOUNCE);
    // A device that starts after the subscription above can be met twice, here and as an
    // announcement. The second subscription then fails because it exists already, so connect
    // reports the device once.
    look_at_all();
    return true;
  }

  // Hands out waiting news at once, so the first call gives the devices that start found.
  // Otherwise it blocks without a time limit. The result can be empty, after a wake or an event
  // that makes no news.
  std::vector<MidiNews> wait() override {
    if (!news_.empty()) return std::exchange(news_, {});
    pollfd ready[] = {{wakes_.get(), POLLIN, 0}, {}};
    snd_seq_poll_descriptors(sequencer_, ready + 1, 1, POLLIN);
    poll(ready, 2, -1);
    // Reading sets the count back to 0; without it each later poll would return at once.
    if (ready[0].revents) {
      eventfd_t count = 0;
      eventfd_read(wakes_.get(), &count);
    }
    // The sequencer was opened as non-blocking, so the loop takes all that has come and ends when
    // nothing is left.
    snd_seq_event_t* event = nullptr;
    // What could not be kept is gone; what follows it is there.
    for (int left = 0; (left = snd_seq_event_input(sequencer_, &event)) >= 0 || left == -ENOSPC;) {
      if (left >= 0) take(*event);
    }
    return std::exchange(news_, {});
  }

  // The count stays until wait reads it, so a wake that comes before the wait isn't lost. Several
  // wakes in a row end one wait.
  void wake() override { eventfd_write(wakes_.get(), 1); }

  bool send(const MidiPort& port, MidiKey key, uint8_t value) override {
    snd_seq_event_t event;
    snd_seq_ev_clear(&event);
    snd_seq_ev_set_source(&event, static_cast<unsigned char>(own_));
    snd_seq_ev_set_dest(&event, static_cast<unsigned char>(port.client), static_cast<unsigned char>(port.number));
    // Past any queue: the event is delivered at once, not at a set time.
    snd_seq_ev_set_direct(&event);
    if (key.kind == MidiKey::Kind::Note) {
      snd_seq_ev_set_noteon(&event, key.channel, key.number, value);
    } else {
      snd_seq_ev_set_controller(&event, key.channel, key.number, value);
    }
    return snd_seq_event_output_direct(sequencer_, &event) >= 0;
  }

 private:
  void look_at_all() {
    snd_seq_client_info_t* client = nullptr;
    snd_seq_client_info_alloca(&client);
    snd_seq_port_info_t* port = nullptr;
    snd_seq_port_info_alloca(&port);
    // The queries look for the next number after the one given, so -1 begins with client 0, and
    // with port 0 below.
    snd_seq_client_info_set_client(client, -1);
    while (snd_seq_query_next_client(sequencer_, client) >= 0) {
      snd_seq_port_info_set_client(port, snd_seq_client_info_get_client(client));
      snd_seq_port_info_set_port(port, -1);
      while (snd_seq_query_next_port(sequencer_, port) >= 0) connect(port);
    }
  }

  void take(const snd_seq_event_t& event) {
    // MIDI data has seven bits; the mask keeps a value within 0 to 127.
    const auto low = [](auto number) { return static_cast<uint8_t>(number & 127); };
    const MidiPort from{event.source.client, event.source.port, {}};
    // Announcements come from the system's port and name the port they are about in their data.
    // For keys and controls the source is the device itself.
    const MidiPort named{event.data.addr.client, event.data.addr.port, {}};
    switch (event.type) {
      case SND_SEQ_EVENT_PORT_START: {
        snd_seq_port_info_t* port = nullptr;
        snd_seq_port_info_alloca(&port);
        // The port may have gone again since it was announced; then there is nothing to connect.
        if (snd_seq_get_any_port_info(sequencer_, named.client, named.number, port) >= 0) connect(port);
        break;
      }
      case SND_SEQ_EVENT_PORT_EXIT: news_.push_back({MidiNews::What::PulledOut, named}); break;
      case SND_SEQ_EVENT_NOTEON: {
        const auto& note = event.data.note;
        const MidiKey key{MidiKey::Kind::Note, note.channel, low(note.note)};
        news_.push_back({MidiNews::What::Moved, from, key, low(note.velocity)});
        break;
      }
      case SND_SEQ_EVENT_CONTROLLER: {
        const auto& control = event.data.control;
        const MidiKey key{MidiKey::Kind::Control, control.channel, low(control.param)};
        news_.push_back({MidiNews::What::Moved, from, key, low(control.value)});
        break;
      }
      default: break;
    }
  }

  // Lights go to devices only: the system's own port would send them back as presses, and a synthesizer in the hall would
  // play them.
  void connect(snd_seq_port_info_t* info) {
    // Subscribes to a port in each direction that it allows. has_keys and has_lights are true only
    // if the subscription worked too, and a port with neither makes no news.
    MidiPort port{snd_seq_port_info_get_client(info), snd_seq_port_info_get_port(info), snd_seq_port_info_get_name(info)};
    const unsigned abilities = snd_seq_port_info_get_capability(info), type = snd_seq_port_info_get_type(info);
    if (port.client == SND_SEQ_CLIENT_SYSTEM || port.client == snd_seq_client_id(sequencer_)) return;
    if (port.name.starts_with("Midi Through")) return;
    port.has_keys = abilities & SND_SEQ_PORT_CAP_SUBS_READ &&
                    snd_seq_connect_from(sequencer_, own_, port.client, port.number) >= 0;
    port.has_lights = type & SND_SEQ_PORT_TYPE_HARDWARE && abilities & SND_SEQ_PORT_CAP_SUBS_WRITE &&
                      snd_seq_connect_to(sequencer_, own_, port.client, port.number) >= 0;
    if (port.has_keys || port.has_lights) news_.push_back({MidiNews::What::PluggedIn, std::move(port)});
  }

  snd_seq_t* const sequencer_;
  const FileDescriptor wakes_;
  // Our own port, the end of every subscription; negative until start has made it.
  int own_ = -1;
  std::vector<MidiNews> news_;
};

}  // namespace

std::unique_ptr<MidiConnection> open_midi() {
  if (access("/dev/snd/seq", R_OK | W_OK) != 0) return nullptr;  // else the library complains on the terminal
  FileDescriptor wakes(eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK));
  snd_seq_t* sequencer = nullptr;
  if (!wakes || snd_seq_open(&sequencer, "default", SND_SEQ_OPEN_DUPLEX, SND_SEQ_NONBLOCK) < 0) return nullptr;
  auto opened = std::make_unique<Sequencer>(sequencer, std::move(wakes));
  if (!opened->start()) return nullptr;
  return opened;
}

}  // namespace zuno
