// A plug-in for the tests: its first parameter is the gain. Copies of the file behave as their names say: "mono" has one
// channel, "crash" ends its program while it loads and "late" while it works, "slow" takes 100 ms for each block, "heavy" has
// 1 MB of settings, "number" gives what is none.
#include <dlfcn.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cstdlib>
#include <limits>
#include <string_view>
#include <thread>
#include <vector>

#include "plugins/interfaces.h"

namespace {

using namespace zuno::vst;

// Asks the loader which shared object holds this very function, so each copy of the file learns
// the name it was loaded under. The answer stays in a static; dladdr runs again only while no name
// has been found.
std::string_view file_name() {
  static Dl_info info{};
  if (!info.dli_fname) dladdr(reinterpret_cast<void*>(&file_name), &info);
  return info.dli_fname;
}
// The word may stand anywhere in what dladdr reports, folders included if it gives a path. A
// folder called "slow" would slow down every copy in it.
bool is_named(std::string_view word) { return file_name().find(word) != std::string_view::npos; }

// Starts with one reference, which belongs to whoever called createView, and deletes itself when
// the last is released. The count is a plain integer, so addRef and release must not run on two
// threads at once.
class View final : public IPlugView {
 public:
  Answer queryInterface(Id wanted, void** object) override {
    const bool is_it = same_id(wanted, FUnknown::id) || same_id(wanted, IPlugView::id);
    *object = is_it ? this : nullptr;
    if (is_it) addRef();
    return is_it ? ok : no_interface;
  }
  uint32_t addRef() override { return ++references_; }
  uint32_t release() override {
    // The count is copied first because no member may be touched after the delete.
    const uint32_t left = --references_;
    if (left == 0) delete this;
    return left;
  }
  Answer isPlatformTypeSupported(const char* type) override { return type == std::string_view("X11EmbedWindowID") ? ok : no; }
  Answer attached(void*, const char*) override { return ok; }
  Answer removed() override { return ok; }
  Answer onWheel(float) override { return no; }
  Answer onKeyDown(char16_t, int16_t, int16_t) override { return no; }
  Answer onKeyUp(char16_t, int16_t, int16_t) override { return no; }
  Answer getSize(ViewRect* size) override {
    *size = {0, 0, 400, 200};
    return ok;
  }
  Answer onSize(ViewRect*) override { return ok; }
  Answer onFocus(uint8_t) override { return ok; }
  Answer setFrame(IPlugFrame*) override { return ok; }
  Answer canResize() override { return no; }
  Answer checkSizeConstraint(ViewRect*) override { return ok; }

 private:
  uint32_t references_ = 1;
};

// Component, processor and controller are one object with one reference count. Still there are two
// gains: setParamNormalized changes only shown_, while the sound follows gain_, which process and
// setState set. A host has to pass a change on to process before it is heard.
class Gain final : public IComponent, public IAudioProcessor, public IEditController {
 public:
  Answer queryInterface(Id wanted, void** object) override {
    *object = nullptr;
    // Each base has its own place within the object, so the pointer must be cast to the wanted
    // interface before it becomes a void*. FUnknown is answered by way of IComponent, which gives
    // the same pointer each time.
    if (same_id(wanted, FUnknown::id) || same_id(wanted, IComponent::id)) *object = static_cast<IComponent*>(this);
    if (same_id(wanted, IAudioProcessor::id)) *object = static_cast<IAudioProcessor*>(this);
    if (same_id(wanted, IEditController::id)) *object = static_cast<IEditController*>(this);
    if (*object) addRef();
    return *object ? ok : no_interface;
  }
  uint32_t addRef() override { return ++references_; }
  uint32_t release() override {
    const uint32_t left = --references_;
    if (left == 0) delete this;
    return left;
  }

  Answer initialize(FUnknown*) override {
    // Ends the program when the host initializes the instance; opening the library and listing its
    // classes still work.
    if (is_named("crash")) std::abort();
    return ok;
  }
  Answer terminate() override { return ok; }
  Answer getControllerClassId(uint8_t*) override { return no; }
  Answer setIoMode(int32_t) override { return ok; }
  int32_t getBusCount(int32_t type, int32_t) override { return type == audio_media; }
  Answer getBusInfo(int32_t, int32_t, int32_t, void*) override { return no; }
  Answer getRoutingInfo(void*, void*) override { return no; }
  Answer activateBus(int32_t, int32_t, int32_t, uint8_t) override { return ok; }
  Answer setActive(uint8_t) override { return ok; }
  Answer setState(IBStream* state) override {
    double value = 1;
    int32_t size = 0;
    // A state that is too short leaves the gain as it was, and the answer is ok all the same.
    // Whatever follows the first eight bytes is not read.
    if (state->read(&value, sizeof value, &size) == ok && size == sizeof value) gain_ = value;
    return ok;
  }
  // The gain comes first because setState reads it from the start. In "heavy" 1,000,000 zero bytes
  // follow, so its state has 1,000,008 bytes; otherwise the second write has a length of 0.
  Answer getState(IBStream* state) override {
    const double value = gain_;
    state->write(const_cast<double*>(&value), sizeof value, nullptr);
    std::vector<char> ballast(is_named("heavy") ? 1'000'000 : 0);
    return state->write(ballast.data(), static_cast<int32_t>(ballast.size()), nullptr);
  }

  Answer setBusArrangements(Arrangement* in, int32_t, Arrangement* out, int32_t) override {
    return *in == speakers() && *out == speakers() ? ok : no;
  }
  Answer getBusArrangement(int32_t, int32_t, Arrangement* arrangement) override {
    *arrangement = speakers();
    return ok;
  }
  Answer canProcessSampleSize(int32_t size) override { return size == 0 ? ok : no; }
  uint32_t getLatencySamples() override { return 0; }
  Answer setupProcessing(ProcessSetup*) override { return ok; }
  Answer setProcessing(uint8_t) override { return ok; }
  uint32_t getTailSamples() override { return 0; }
  Answer process(ProcessData* data) override {
    if (is_named("slow")) std::this_thread::sleep_for(std::chrono::milliseconds(100));
    // The count rises only in "late", as the name is tested first. Blocks 1 to 20 pass, and the
    // 21st ends the program.
    if (is_named("late") && ++blocks_ > 20) std::abort();
    IParameterChanges* changes = data->changes_in;
    for (int32_t i = 0; changes && i < changes->getParameterCount(); ++i) {
      IParamValueQueue* queue = changes->getParameterData(i);
      int32_t frame = 0;
      double value = 0;
      // Only the first point of a queue is read and its frame is ignored, so a new gain holds for
      // the whole block, even if the point lies in the middle. Other parameter ids are passed
      // over.
      if (queue->getParameterId() == 0 && queue->getPoint(0, frame, value) == ok) gain_ = value;
    }
    // Loaded once, so that a setState from another thread can't change the gain within a block.
    const auto gain = is_named("number") ? std::numeric_limits<float>::quiet_NaN() : static_cast<float>(gain_.load());
    // Without frames no bus is touched, so a call that brings nothing but parameter changes needs
    // no buffers. The input must have at least as many channels as the output.
    for (int32_t channel = 0; data->frames > 0 && channel < data->out->channels; ++channel) {
      for (int32_t i = 0; i < data->frames; ++i) data->out->samples[channel][i] = data->in->samples[channel][i] * gain;
    }
    return ok;
  }

  Answer setComponentState(IBStream*) override { return ok; }
  int32_t getParameterCount() override { return 1; }
  Answer getParameterInfo(int32_t index, ParameterInfo* info) override {
    if (index != 0) return no;
    *info = {};
    // The title was zeroed just before, so the four copied letters are followed by a terminating
    // zero.
    std::ranges::copy(std::u16string_view(u"Gain"), info->title);
    info->standard = 1;
    return ok;
  }
  Answer getParamStringByValue(uint32_t, double, char16_t*) override { return no; }
  Answer getParamValueByString(uint32_t, char16_t*, double*) override { return no; }
  double normalizedParamToPlain(uint32_t, double value) override { return value; }
  double plainParamToNormalized(uint32_t, double value) override { return value; }
  double getParamNormalized(uint32_t) override { return shown_; }
  Answer setParamNormalized(uint32_t, double value) override {
    shown_ = value;
    return ok;
  }
  Answer setComponentHandler(IComponentHandler*) override { return ok; }
  IPlugView* createView(const char*) override { return new View; }

 private:
  static Arrangement speakers() { return is_named("mono") ? mono : stereo; }
  std::atomic<uint32_t> references_{1};
  std::atomic<double> gain_{1};  // of the sound
  double shown_ = 1;
  int blocks_ = 0;
};

// The one factory is a static object, so its references aren't counted and release never deletes
// it.
class Factory final : public IPluginFactory {
 public:
  Answer queryInterface(Id wanted, void** object) override {
    const bool is_it = same_id(wanted, FUnknown::id) || same_id(wanted, IPluginFactory::id);
    *object = is_it ? this : nullptr;
    return is_it ? ok : no_interface;
  }
  uint32_t addRef() override { return 1; }
  uint32_t release() override { return 1; }
  Answer getFactoryInfo(void*) override { return no; }
  int32_t countClasses() override { return 2; }
  Answer getClassInfo(int32_t index, ClassInfo* info) override {
    *info = {};
    // The index is the first byte of the id, and the others stay zero. Thus createInstance knows
    // the audio class by a 1 and refuses the controller class, which is only listed.
    info->id[0] = static_cast<uint8_t>(index);
    std::ranges::copy(std::string_view(index == 0 ? "Component Controller Class" : "Audio Module Class"), info->category);
    std::ranges::copy(std::string_view("Gain"), info->name);
    return ok;
  }
  Answer createInstance(Id class_id, Id interface_id, void** object) override {
    *object = nullptr;
    if (class_id[0] != 1) return no;
    // Holds the object while it is asked for the interface. The reference the caller keeps is the
    // one that queryInterface adds.
    const Ref<IComponent> made(new Gain);
    return made->queryInterface(interface_id, object);
  }
};

}  // namespace

// C linkage keeps the name unmangled, so a host can look it up with dlsym, and the visibility
// exports it even when other symbols are hidden.
extern "C" __attribute__((visibility("default"))) IPluginFactory* GetPluginFactory() {
  static Factory factory;
  return &factory;
}
