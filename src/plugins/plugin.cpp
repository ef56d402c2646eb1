/*
 * Takes a VST3 plug-in from a path to a running effect and back. Plugin::load opens the library,
 * creates the sound's half and the window's half, agrees on buses and 48 kHz, restores settings
 * and switches the sound on; the destructor undoes this, also when loading stopped halfway. Sound
 * goes from process() to call(), which points the buses at its memory, and comes back through
 * result_, where it is checked. Edits wait in handler_ until a block or settings() takes them;
 * processing_ keeps these two from running the plug-in at once.
 */
#include "plugins/plugin.h"

#include <fmt/format.h>

#include <algorithm>
#include <bit>
#include <chrono>
#include <cmath>
#include <filesystem>
#include <optional>
#include <set>
#include <thread>

#include "base/strings.h"
#include "platform/load_library.h"

namespace zuno::vst {

namespace fs = std::filesystem;

namespace {

// Plug-ins are often links to where they were unpacked, so links are followed.
Result<std::string> find_module(const std::string& path) {
  std::error_code ignored;
  if (fs::is_regular_file(path, ignored)) return path;
  const fs::path folder = fs::path(path) / "Contents" / "x86_64-linux";
  // For `Echo.vst3` this is Contents/x86_64-linux/Echo.so. A renamed folder no longer matches its
  // library, so failing that, any .so in there is taken.
  const fs::path named = folder / (std::string(path_stem(path)) + ".so");
  if (fs::is_regular_file(named, ignored)) return named.string();
  for (const fs::directory_entry& entry : fs::directory_iterator(folder, ignored)) {
    if (entry.path().extension() == ".so") return entry.path().string();
  }
  return fail(fmt::format("VST3 plugin not found: {}", path));
}

// The text of a field that need not end with a zero. Most write UTF-8, the older ones ISO 8859-1.
template <size_t size>
std::string field_text(const char (&field)[size]) {
  const std::string bytes(field, strnlen(field, size));
  if (is_valid_utf8(bytes)) return bytes;
  std::string text;
  for (const char byte : bytes) {
    const auto code = static_cast<unsigned char>(byte);
    // ISO 8859-1 codes are the first 256 of Unicode, so a byte from 0x80 on becomes two: 0xE9
    // gives 0xC0 | 3 = 0xC3, then 0x80 | 0x29 = 0xA9.
    if (code >= 0x80) text += static_cast<char>(0xC0 | code >> 6);
    text += static_cast<char>(code < 0x80 ? code : 0x80 | (code & 0x3F));
  }
  return text;
}

Result<Ref<IPluginFactory>> open_factory(const std::string& module) {
  auto loaded = load_library({module});
  if (!loaded) return fail(fmt::format("cannot load {}", module), loaded.error());
  // Two plug-ins from one library share its handle, and ModuleEntry must run only once for it.
  static std::set<void*> entered;
  if (entered.insert(loaded->handle()).second) {
    if (auto* enter = loaded->function<bool(void*)>("ModuleEntry")) enter(loaded->handle());
  }
  auto* get = loaded->function<IPluginFactory*()>("GetPluginFactory");
  if (!get) return fail("not a VST3 plugin (no GetPluginFactory)");
  Ref<IPluginFactory> factory(get());
  if (!factory) return fail("the plugin returned no factory");
  return factory;
}

Result<ClassInfo> find_effect(IPluginFactory& factory) {
  for (int32_t i = 0, count = factory.countClasses(); i < count; ++i) {
    ClassInfo info{};
    if (factory.getClassInfo(i, &info) == ok && field_text(info.category) == "Audio Module Class") return info;
  }
  return fail("the plugin has no audio effect");
}

template <class Interface>
Ref<Interface> create_object(IPluginFactory& factory, Id class_id) {
  void* object = nullptr;
  if (factory.createInstance(class_id, Interface::id, &object) != ok) return {};
  return Ref<Interface>(static_cast<Interface*>(object));
}

// Saved settings are those of the sound's half and of the window's half, each behind its length.
std::string length_mark(size_t length) {
  std::string mark;
  // Lowest byte first, four bytes: 300 (0x12C) becomes 2C 01 00 00.
  for (int shift = 0; shift < 32; shift += 8) mark += static_cast<char>(length >> shift);
  return mark;
}

// Cuts one part off the front of `state`. When the mark or the bytes it promises are not all
// there, it gives nothing and leaves `state` as it was.
std::optional<std::string_view> take_part(std::string_view& state) {
  if (state.size() < 4) return {};
  uint64_t length = 0;
  for (int i = 3; i >= 0; --i) length = length << 8 | static_cast<unsigned char>(state[static_cast<size_t>(i)]);
  // The check above keeps this difference from wrapping below zero. Ten bytes with a mark of 7 are
  // refused, as only 6 follow it.
  if (state.size() - 4 < length) return {};
  const std::string_view part = state.substr(4, length);
  state.remove_prefix(4 + length);
  return part;
}

template <class Object>
std::string read_state(Object& object) {
  const Ref<MemoryStream> stream(new MemoryStream);
  object.getState(stream.get());
  return stream->bytes();
}

}  // namespace

Result<std::shared_ptr<Plugin>> Plugin::load(const std::string& path, std::string_view state, IRunLoop& loop) {
  const std::string module = TRY(find_module(path));
  // From here on a failing step runs the destructor, which must cope with halves that are missing.
  std::shared_ptr<Plugin> plugin(new Plugin);
  TRY(plugin->create(module, path, loop));
  TRY(plugin->set_up_sound());
  if (!state.empty()) {
    plugin->set_settings(state);
  } else if (plugin->controller_) {
    // Without saved settings the controller does not know yet where the sound's half starts, so it
    // gets that state.
    const Ref<MemoryStream> fresh(new MemoryStream);
    if (plugin->component_->getState(fresh.get()) == ok) {
      // Writing left the place at the end, where the controller would find nothing to read.
      fresh->seek(0, IBStream::from_start, nullptr);
      plugin->controller_->setComponentState(fresh.get());
    }
  }
  // Only now: bus arrangements and setupProcessing are for a plug-in that is not active yet.
  plugin->component_->setActive(1);
  plugin->processor_->setProcessing(1);
  // One that crashes with its first sound does so now, while it is known which one loads.
  Sound silence{.sides = {}, .frames = 32};
  plugin->call(silence, nullptr);
  return plugin;
}

Result<> Plugin::create(const std::string& module, const std::string& path, IRunLoop& loop) {
  host_ = Ref(new HostApplication(loop));
  handler_ = Ref(new ComponentHandler);
  ignored_ = Ref(new IgnoredChanges);
  const Ref<IPluginFactory> factory = TRY(open_factory(module));
  // Before any object is created, so that the host is known to the factory by then.
  if (const auto newer = query<IPluginFactory3>(factory.get())) newer->setHostContext(host_.get());
  const ClassInfo effect = TRY(find_effect(*factory.get()));
  name_ = field_text(effect.name);
  if (name_.empty()) name_ = path_stem(path);

  component_ = create_object<IComponent>(*factory.get(), effect.id);
  if (!component_) return fail("cannot create the plugin");
  if (component_->initialize(host_.get()) != ok) return fail("the plugin did not initialize");
  initialized_ = true;
  processor_ = query<IAudioProcessor>(component_.get());
  if (!processor_) return fail("the plugin does not process audio");

  controller_ = query<IEditController>(component_.get());
  // One object may be both halves. Then it is initialized already and must be terminated only
  // once, which is what apart_ decides.
  apart_ = !controller_;
  if (apart_) {
    uint8_t id[16] = {};
    if (component_->getControllerClassId(id) == ok && std::ranges::any_of(id, [](uint8_t byte) { return byte != 0; })) {
      controller_ = create_object<IEditController>(*factory.get(), id);
    }
    // A controller that fails is dropped, and the plug-in runs without window and parameters.
    if (controller_ && controller_->initialize(host_.get()) != ok) controller_ = {};
  }
  connect_halves(true);
  if (controller_) controller_->setComponentHandler(handler_.get());
  return {};
}

void Plugin::connect_halves(bool together) {
  if (!controller_ || !apart_) return;
  const auto sound = query<IConnectionPoint>(component_.get()), window = query<IConnectionPoint>(controller_.get());
  if (!sound || !window || sound.get() == window.get()) return;
  // Both are told, as each can send messages only to the partner it knows.
  together ? sound->connect(window.get()) : sound->disconnect(window.get());
  together ? window->connect(sound.get()) : window->disconnect(sound.get());
}

Result<> Plugin::set_up_sound() {
  const int32_t inputs = component_->getBusCount(audio_media, input);
  Arrangement in = stereo, out = stereo;
  processor_->setBusArrangements(&in, std::min(inputs, 1), &out, 1);  // one that refuses says below what it takes
  if (inputs > 0) component_->activateBus(audio_media, input, 0, 1);
  component_->activateBus(audio_media, output, 0, 1);
  ProcessSetup setup{.most_frames = most_frames, .rate = 48'000};
  if (processor_->setupProcessing(&setup) != ok) return fail("the plugin does not support 48 kHz / 32-bit processing");
  in_ = buses(input);
  out_ = buses(output);
  return {};
}

// All buses get memory, as some plug-ins touch even those that are switched off.
std::vector<Bus> Plugin::buses(int32_t direction) {
  std::vector<Bus> found;
  // At least one, as call() uses in_[0] and out_[0] without asking, even for a plug-in without
  // inputs.
  const int32_t count = std::clamp(component_->getBusCount(audio_media, direction), 1, 64);
  for (int32_t i = 0; i < count; ++i) {
    Arrangement speakers = 0;
    if (processor_->getBusArrangement(direction, i, &speakers) != ok || speakers == 0) speakers = stereo;
    const int channels = std::popcount(speakers);
    // All channels start on shared memory: inputs read silence_, outputs write to unheard_. call()
    // points the first two of the first bus elsewhere.
    float* const nothing = direction == input ? silence_.data() : unheard_.data();
    channels_.emplace_back(static_cast<size_t>(channels), nothing);
    // The pointer stays good while channels_ grows: moving the inner vectors keeps their memory.
    found.push_back({.channels = channels, .samples = channels_.back().data()});
  }
  return found;
}

Plugin::~Plugin() {
  if (processor_) processor_->setProcessing(0);
  if (initialized_) component_->setActive(0);
  connect_halves(false);
  if (controller_) controller_->setComponentHandler(nullptr);
  if (controller_ && apart_) controller_->terminate();
  // The members then go in reverse order of declaration: the plug-in's halves first, and after
  // them the host's objects that they may still use.
  if (initialized_) component_->terminate();
}

std::string Plugin::settings() {
  // The sound's half learns of an edit with the next block. When none comes, a little silence tells it; some plug-ins
  // take no edit with an empty block.
  using namespace std::chrono_literals;
  for (int i = 0; i < 10 && handler_->is_waiting(); ++i) std::this_thread::sleep_for(5ms);
  if (handler_->is_waiting()) {
    std::lock_guard held(processing_);
    const Ref<ParameterChanges> changes(new ParameterChanges(handler_->take()));
    Sound silence{.sides = {}, .frames = 32};
    call(silence, changes.get());
  }
  const std::string sound = read_state(*component_.get());
  const std::string window = controller_ ? read_state(*controller_.get()) : "";
  // Both marks are written even for an empty half: 300 and 0 bytes make 4 + 300 + 4 + 0 = 308.
  return length_mark(sound.size()) + sound + length_mark(window.size()) + window;
}

void Plugin::set_settings(std::string_view state) {
  const auto sound = take_part(state);
  if (!sound) return;
  const std::string_view window = take_part(state).value_or("");
  component_->setState(Ref(new MemoryStream(*sound)).get());
  if (!controller_) return;
  // A second stream, as the first may have been read to its end. The controller's own settings
  // come after the sound's, so that these do not overwrite them.
  controller_->setComponentState(Ref(new MemoryStream(*sound)).get());
  if (!window.empty()) controller_->setState(Ref(new MemoryStream(window)).get());
}

void Plugin::edit(ParameterEdit edit) {
  // The handler brings it to the sound's half with the next block; the controller is told so that
  // the window can show it.
  handler_->performEdit(edit.parameter, edit.value);
  if (controller_) controller_->setParamNormalized(edit.parameter, edit.value);
}

std::vector<Parameter> Plugin::parameters() const {
  std::vector<Parameter> found;
  const int32_t count = controller_ ? std::min(controller_->getParameterCount(), 512) : 0;
  for (int32_t i = 0; i < count; ++i) {
    ParameterInfo info{};
    if (controller_->getParameterInfo(i, &info) != ok) continue;
    const std::u16string_view title(info.title, std::ranges::find(info.title, u'\0') - info.title);
    const std::string_view bytes(reinterpret_cast<const char*>(title.data()), title.size() * 2);
    found.push_back({utf8_from_utf16(bytes, true), info.id, controller_->getParamNormalized(info.id)});
  }
  return found;
}

void Plugin::process(Sound& sound, bool first) {
  // Never waits: while settings() runs the plug-in, this piece passes unchanged instead of coming
  // late.
  std::unique_lock held(processing_, std::try_to_lock);
  if (!held) return;
  const std::vector<ParameterEdit> edits = first ? handler_->take() : std::vector<ParameterEdit>();
  const Ref<ParameterChanges> changes(edits.empty() ? nullptr : new ParameterChanges(edits));
  if (call(sound, changes.get()) != ok) return;
  bool damaged = false;
  for (size_t side = 0; side < 2; ++side) {
    const auto& heard = result_[out_[0].channels == 1 ? 0 : side];
    for (size_t i = 0; i < sound.frames; ++i) {
      const bool good = std::isfinite(heard[i]);
      damaged |= !good;
      sound.sides[side][i] = good ? heard[i] : 0;  // others would keep what is no number for ever
    }
  }
  // One bad value counts the whole piece: 47 pieces of 512 frames in a row make 24,064 and pass
  // the limit of has_lost_sound(). One clean piece starts again from 0.
  damaged_frames_ = damaged ? damaged_frames_ + sound.frames : 0;
}

// A plug-in with one channel gets the middle of both sides.
Answer Plugin::call(Sound& sound, IParameterChanges* changes) {
  auto& [left, right] = sound.sides;
  // Must outlive the plug-in's process() below, which reads it through in_[0]; the next call sets
  // that pointer anew.
  std::array<float, most_frames> middle;
  if (in_[0].channels == 1) {
    for (size_t i = 0; i < sound.frames; ++i) middle[i] = (left[i] + right[i]) / 2;
    in_[0].samples[0] = middle.data();
  } else {
    in_[0].samples[0] = left.data();
    in_[0].samples[1] = right.data();
  }
  for (int side = 0; side < std::min(out_[0].channels, 2); ++side) out_[0].samples[side] = result_[static_cast<size_t>(side)].data();
  ProcessData data;
  data.frames = static_cast<int32_t>(sound.frames);
  data.inputs = static_cast<int32_t>(in_.size());
  data.outputs = static_cast<int32_t>(out_.size());
  data.in = in_.data();
  data.out = out_.data();
  data.changes_in = changes;
  data.changes_out = ignored_.get();
  // A plug-in may have written to its input, so the silence is renewed before each call.
  silence_.fill(0);
  return processor_->process(&data);
}

}  // namespace zuno::vst
