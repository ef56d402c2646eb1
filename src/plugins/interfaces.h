/*
 * Lets host and plug-in call each other's objects without sharing code: an interface is a class of
 * pure virtual functions, and a call finds its function by position alone. So neither the order of
 * the functions nor the layout of the structs passed along may change. Objects are counted by
 * references; query() asks an object for another of its interfaces, and Ref gives the reference
 * back when it ends. The way leads from IPluginFactory to IComponent, on to IAudioProcessor and
 * IEditController, and from the controller to IPlugView.
 */
#pragma once

#include <cstdint>
#include <cstring>
#include <utility>

// The binary interface between VST3 plug-ins and their host: tables of operations in a fixed order, found by 16-byte ids.
// Declared after its public description; only what this host calls or offers has full arguments.
namespace zuno::vst {

using Answer = int32_t;
// Success is zero, so an answer must be compared with `ok`: taken as a truth value, it would say
// the opposite.
constexpr Answer ok = 0, no = 1, no_interface = -1;
using Id = const uint8_t*;

struct InterfaceId {
  uint8_t bytes[16];
  constexpr InterfaceId(uint32_t a, uint32_t b, uint32_t c, uint32_t d) : bytes() {
    const uint32_t words[] = {a, b, c, d};
    // The highest byte of a word comes first, whatever the machine's own order. For i = 5 it is
    // word 1, shifted by 24 - 8 = 16 bits: of 0x30994752 that leaves 0x99.
    for (int i = 0; i < 16; ++i) bytes[i] = static_cast<uint8_t>(words[i / 4] >> (24 - i % 4 * 8));
  }
  operator Id() const { return bytes; }
};
inline bool same_id(Id a, Id b) { return std::memcmp(a, b, 16) == 0; }

// These three come first in the table of each interface. There is no virtual destructor, as it
// would add entries and shift those after it; an object goes by release(), never by delete.
struct FUnknown {
  static constexpr InterfaceId id{0x00000000, 0x00000000, 0xC0000000, 0x00000046};
  virtual Answer queryInterface(Id id, void** object) = 0;
  virtual uint32_t addRef() = 0;
  virtual uint32_t release() = 0;
};

// --- What the host gives

struct IBStream : FUnknown {
  static constexpr InterfaceId id{0xC3BF6EA2, 0x30994752, 0x9B6BF990, 0x1EE33E9B};
  enum { from_start, from_here, from_end };
  virtual Answer read(void* buffer, int32_t count, int32_t* done) = 0;
  virtual Answer write(void* buffer, int32_t count, int32_t* done) = 0;
  virtual Answer seek(int64_t offset, int32_t mode, int64_t* place) = 0;
  virtual Answer tell(int64_t* place) = 0;
};

struct IAttributeList : FUnknown {
  static constexpr InterfaceId id{0x1E5F0AEB, 0xCC7F4533, 0xA2544011, 0x38AD5EE4};
  virtual Answer setInt(const char* name, int64_t value) = 0;
  virtual Answer getInt(const char* name, int64_t& value) = 0;
  virtual Answer setFloat(const char* name, double value) = 0;
  virtual Answer getFloat(const char* name, double& value) = 0;
  virtual Answer setString(const char* name, const char16_t* text) = 0;
  virtual Answer getString(const char* name, char16_t* text, uint32_t bytes) = 0;
  virtual Answer setBinary(const char* name, const void* data, uint32_t size) = 0;
  virtual Answer getBinary(const char* name, const void*& data, uint32_t& size) = 0;
};

struct IMessage : FUnknown {
  static constexpr InterfaceId id{0x936F033B, 0xC6C047DB, 0xBB0882F8, 0x13C1E613};
  virtual const char* getMessageID() = 0;
  virtual void setMessageID(const char* id) = 0;
  virtual IAttributeList* getAttributes() = 0;
};

struct IHostApplication : FUnknown {
  static constexpr InterfaceId id{0x58E595CC, 0xDB2D4969, 0x8B6AAF8C, 0x36A664E5};
  virtual Answer getName(char16_t* name) = 0;
  virtual Answer createInstance(Id class_id, Id interface_id, void** object) = 0;
};

// Told by the controller when the user turns something: beginEdit, any number of performEdit,
// endEdit. Values run from 0 to 1, whatever the parameter's own unit.
struct IComponentHandler : FUnknown {
  static constexpr InterfaceId id{0x93A0BEA3, 0x0BD045DB, 0x8E890B0C, 0xC1E46AC6};
  virtual Answer beginEdit(uint32_t parameter) = 0;
  virtual Answer performEdit(uint32_t parameter, double value) = 0;
  virtual Answer endEdit(uint32_t parameter) = 0;
  virtual Answer restartComponent(int32_t flags) = 0;
};

struct IParamValueQueue : FUnknown {
  static constexpr InterfaceId id{0x01263A18, 0xED074F6F, 0x98C9D356, 0x4686F9BA};
  virtual uint32_t getParameterId() = 0;
  virtual int32_t getPointCount() = 0;
  virtual Answer getPoint(int32_t index, int32_t& frame, double& value) = 0;
  virtual Answer addPoint(int32_t frame, double value, int32_t& index) = 0;
};

struct IParameterChanges : FUnknown {
  static constexpr InterfaceId id{0xA4779663, 0x0BB64A56, 0xB44384A8, 0x466FEB9D};
  virtual int32_t getParameterCount() = 0;
  virtual IParamValueQueue* getParameterData(int32_t index) = 0;
  virtual IParamValueQueue* addParameterData(const uint32_t& parameter, int32_t& index) = 0;
};

struct IEventHandler : FUnknown {  // the plug-in's
  static constexpr InterfaceId id{0x561E65C9, 0x13A0496F, 0x813A2C35, 0x654D7983};
  virtual void onFDIsSet(int descriptor) = 0;
};

struct ITimerHandler : FUnknown {  // the plug-in's
  static constexpr InterfaceId id{0x10BDD94F, 0x41424774, 0x821FAD8F, 0xECA72CA9};
  virtual void onTimer() = 0;
};

// Linux has no event loop common to all programs, so a plug-in has its host watch its descriptors
// and run its timers, and is called back through the two handlers above.
struct IRunLoop : FUnknown {
  static constexpr InterfaceId id{0x18C35366, 0x97764F1A, 0x9C5B8385, 0x7A871389};
  virtual Answer registerEventHandler(IEventHandler* handler, int descriptor) = 0;
  virtual Answer unregisterEventHandler(IEventHandler* handler) = 0;
  virtual Answer registerTimer(ITimerHandler* handler, uint64_t milliseconds) = 0;
  virtual Answer unregisterTimer(ITimerHandler* handler) = 0;
};

struct ViewRect {
  int32_t left = 0, top = 0, right = 0, bottom = 0;
};
struct IPlugView;

struct IPlugFrame : FUnknown {
  static constexpr InterfaceId id{0x367FAF01, 0xAFA94693, 0x8D4DA2A0, 0xED0882A3};
  virtual Answer resizeView(IPlugView* view, ViewRect* size) = 0;
};

// --- What the plug-in gives

struct ClassInfo {
  // The plug-in fills these 116 bytes itself (16 + 4 + 32 + 64), so a field made shorter would
  // have it write past the end.
  uint8_t id[16];
  int32_t cardinality;
  char category[32], name[64];
};

struct IPluginFactory : FUnknown {
  static constexpr InterfaceId id{0x7A4D811C, 0x52114A1F, 0xAED9D2EE, 0x0B43BF9F};
  // The arguments are loose, but the entry must stay: without it countClasses() would take its
  // place, and each later call would reach the function before the one meant.
  virtual Answer getFactoryInfo(void* info) = 0;
  virtual int32_t countClasses() = 0;
  virtual Answer getClassInfo(int32_t index, ClassInfo* info) = 0;
  virtual Answer createInstance(Id class_id, Id interface_id, void** object) = 0;
};

// Follows the first version directly: getClassInfo2 is what the second one added, so the table
// comes out the same as with a step between.
struct IPluginFactory3 : IPluginFactory {
  static constexpr InterfaceId id{0x4555A2AB, 0xC1234E57, 0x9B122910, 0x36878931};
  virtual Answer getClassInfo2(int32_t index, void* info) = 0;
  virtual Answer getClassInfoUnicode(int32_t index, void* info) = 0;
  virtual Answer setHostContext(FUnknown* host) = 0;
};

enum MediaType { audio_media };
enum Direction { input, output };

// Order of calls: initialize, buses and setup, setActive(1), and back with setActive(0) before
// terminate.
struct IComponent : FUnknown {
  static constexpr InterfaceId id{0xE831FF31, 0xF2D54301, 0x928EBBEE, 0x25697802};
  virtual Answer initialize(FUnknown* host) = 0;
  virtual Answer terminate() = 0;
  virtual Answer getControllerClassId(uint8_t* class_id) = 0;
  virtual Answer setIoMode(int32_t mode) = 0;
  virtual int32_t getBusCount(int32_t type, int32_t direction) = 0;
  virtual Answer getBusInfo(int32_t type, int32_t direction, int32_t index, void* info) = 0;
  virtual Answer getRoutingInfo(void* in, void* out) = 0;
  virtual Answer activateBus(int32_t type, int32_t direction, int32_t index, uint8_t on) = 0;
  virtual Answer setActive(uint8_t on) = 0;
  virtual Answer setState(IBStream* state) = 0;
  virtual Answer getState(IBStream* state) = 0;
};

struct ProcessSetup {
  int32_t mode = 0, sample_size = 0, most_frames = 0;  // real time, 32-bit floats
  double rate = 0;
};
// Owns nothing: `samples` is a list of `channels` pointers, which must stay valid during the call.
struct Bus {
  int32_t channels = 0;
  uint64_t silent_channels = 0;
  float** samples = nullptr;
};
// `in` and `out` point to as many buses as `inputs` and `outputs` say. The zeros of the first two
// fields match those of ProcessSetup, which the plug-in was set up with.
struct ProcessData {
  int32_t mode = 0, sample_size = 0, frames = 0, inputs = 0, outputs = 0;
  Bus *in = nullptr, *out = nullptr;
  IParameterChanges *changes_in = nullptr, *changes_out = nullptr;
  void *events_in = nullptr, *events_out = nullptr, *context = nullptr;
};

// Which speakers a bus serves, one bit for each channel.
using Arrangement = uint64_t;
// The number of set bits is the number of channels: 3 has two, 0x80000 one. Mono has a bit of its
// own, since bit 0 alone would be the left speaker.
constexpr Arrangement stereo = 3, mono = 0x80000;

// Another face of the component's object, found with query(). setupProcessing belongs before
// setActive(1), setProcessing(1) after it.
struct IAudioProcessor : FUnknown {
  static constexpr InterfaceId id{0x42043F99, 0xB7DA453C, 0xA569E79D, 0x9AAEC33D};
  virtual Answer setBusArrangements(Arrangement* in, int32_t inputs, Arrangement* out, int32_t outputs) = 0;
  virtual Answer getBusArrangement(int32_t direction, int32_t index, Arrangement* arrangement) = 0;
  virtual Answer canProcessSampleSize(int32_t size) = 0;
  virtual uint32_t getLatencySamples() = 0;
  virtual Answer setupProcessing(ProcessSetup* setup) = 0;
  virtual Answer setProcessing(uint8_t on) = 0;
  virtual Answer process(ProcessData* data) = 0;
  virtual uint32_t getTailSamples() = 0;
};

struct ParameterInfo {
  uint32_t id;
  char16_t title[128], short_title[128], units[128];
  int32_t steps;
  double standard;
  int32_t unit, flags;
};

struct IEditController : FUnknown {
  static constexpr InterfaceId id{0xDCD7BBE3, 0x7742448D, 0xA874AACC, 0x979C759E};
  virtual Answer initialize(FUnknown* host) = 0;
  virtual Answer terminate() = 0;
  virtual Answer setComponentState(IBStream* state) = 0;
  virtual Answer setState(IBStream* state) = 0;
  virtual Answer getState(IBStream* state) = 0;
  virtual int32_t getParameterCount() = 0;
  virtual Answer getParameterInfo(int32_t index, ParameterInfo* info) = 0;
  virtual Answer getParamStringByValue(uint32_t parameter, double value, char16_t* text) = 0;
  virtual Answer getParamValueByString(uint32_t parameter, char16_t* text, double* value) = 0;
  virtual double normalizedParamToPlain(uint32_t parameter, double value) = 0;
  virtual double plainParamToNormalized(uint32_t parameter, double value) = 0;
  virtual double getParamNormalized(uint32_t parameter) = 0;
  virtual Answer setParamNormalized(uint32_t parameter, double value) = 0;
  virtual Answer setComponentHandler(IComponentHandler* handler) = 0;
  virtual IPlugView* createView(const char* name) = 0;
};

// Knows its partner only from its own connect(), so a pair needs two calls, one each way.
struct IConnectionPoint : FUnknown {
  static constexpr InterfaceId id{0x70A4156F, 0x6E6E4026, 0x989148BF, 0xAA60D8D1};
  virtual Answer connect(IConnectionPoint* other) = 0;
  virtual Answer disconnect(IConnectionPoint* other) = 0;
  virtual Answer notify(IMessage* message) = 0;
};

// `type` names the kind of window handle that attached() gets, so isPlatformTypeSupported() is
// asked first. removed() must come before that window goes.
struct IPlugView : FUnknown {
  static constexpr InterfaceId id{0x5BC32507, 0xD06049EA, 0xA6151B52, 0x2B755B29};
  virtual Answer isPlatformTypeSupported(const char* type) = 0;
  virtual Answer attached(void* window, const char* type) = 0;
  virtual Answer removed() = 0;
  virtual Answer onWheel(float distance) = 0;
  virtual Answer onKeyDown(char16_t key, int16_t code, int16_t modifiers) = 0;
  virtual Answer onKeyUp(char16_t key, int16_t code, int16_t modifiers) = 0;
  virtual Answer getSize(ViewRect* size) = 0;
  virtual Answer onSize(ViewRect* size) = 0;
  virtual Answer onFocus(uint8_t has) = 0;
  virtual Answer setFrame(IPlugFrame* frame) = 0;
  virtual Answer canResize() = 0;
  virtual Answer checkSizeConstraint(ViewRect* size) = 0;
};

// One reference to an object behind such an interface.
template <class Interface>
class Ref {
 public:
  Ref() = default;
  // Takes over a reference that the pointer already carries and adds none. A pointer that is only
  // lent would be released once too often.
  explicit Ref(Interface* owned) : object_(owned) {}
  // Leaves the other empty, so that one reference is released once. With this declared, a Ref
  // cannot be copied, only moved.
  Ref(Ref&& other) noexcept : object_(std::exchange(other.object_, nullptr)) {}
  // `other` leaves with the old object and releases it after the new one is in place; assigning {}
  // thus lets go of it.
  Ref& operator=(Ref other) noexcept {
    std::swap(object_, other.object_);
    return *this;
  }
  ~Ref() {
    if (object_) object_->release();
  }

  Interface* get() const { return object_; }
  Interface* operator->() const { return object_; }
  explicit operator bool() const { return object_ != nullptr; }

 private:
  Interface* object_ = nullptr;
};

// The same object by another of its interfaces; empty when it has none of that kind.
template <class Interface>
Ref<Interface> query(FUnknown* object) {
  void* found = nullptr;
  if (!object || object->queryInterface(Interface::id, &found) != ok) return {};
  // The answer is used and not a cast of `object`, as each interface of an object may have its
  // table at another address.
  return Ref<Interface>(static_cast<Interface*>(found));
}

}  // namespace zuno::vst
