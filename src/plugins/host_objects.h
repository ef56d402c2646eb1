#pragma once

#include <atomic>
#include <map>
#include <functional>
#include <mutex>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "plugins/interfaces.h"

// The objects that a plug-in gets from its host. It may call them on any thread.
namespace zuno::vst {

// Counts the references to an object; the first is its maker's, and the object goes with the last.
template <class Interface>
class HostObject : public Interface {
 public:
  Answer queryInterface(Id wanted, void** object) override {
    const bool is_it = same_id(wanted, FUnknown::id) || same_id(wanted, Interface::id);
    *object = is_it ? static_cast<Interface*>(this) : other_interface(wanted);
    if (!*object) return no_interface;
    if (is_it) addRef();
    return ok;
  }
  uint32_t addRef() override { return ++references_; }
  uint32_t release() override {
    const uint32_t left = --references_;
    if (left == 0) delete this;
    return left;
  }

 protected:
  virtual ~HostObject() = default;
  // Of another object that belongs to this one, with a reference.
  virtual void* other_interface(Id) { return nullptr; }

 private:
  std::atomic<uint32_t> references_{1};
};

// Bytes that a plug-in's settings are written to or read from.
class MemoryStream final : public HostObject<IBStream> {
 public:
  explicit MemoryStream(std::string_view bytes = {}) : bytes_(bytes) {}
  std::string bytes();

  Answer read(void* buffer, int32_t count, int32_t* done) override;
  Answer write(void* buffer, int32_t count, int32_t* done) override;
  Answer seek(int64_t offset, int32_t mode, int64_t* place) override;
  Answer tell(int64_t* place) override;

 private:
  std::mutex lock_;
  std::string bytes_;
  size_t place_ = 0;
};

// Named values of four kinds; one of another kind than asked for counts as missing.
class AttributeList final : public HostObject<IAttributeList> {
 public:
  Answer setInt(const char* name, int64_t value) override { return set(name, value); }
  Answer getInt(const char* name, int64_t& value) override { return get(name, value); }
  Answer setFloat(const char* name, double value) override { return set(name, value); }
  Answer getFloat(const char* name, double& value) override { return get(name, value); }
  Answer setString(const char* name, const char16_t* text) override;
  Answer getString(const char* name, char16_t* text, uint32_t bytes) override;
  Answer setBinary(const char* name, const void* data, uint32_t size) override;
  Answer getBinary(const char* name, const void*& data, uint32_t& size) override;

 private:
  using Value = std::variant<int64_t, double, std::u16string, std::vector<uint8_t>>;
  Answer set(const char* name, Value value);
  template <class T>
  const T* find(const char* name) {
    const auto found = values_.find(name ? name : "");
    return found == values_.end() ? nullptr : std::get_if<T>(&found->second);
  }
  template <class T>
  Answer get(const char* name, T& value) {
    std::lock_guard held(lock_);
    const T* found = find<T>(name);
    if (found) value = *found;
    return found ? ok : no;
  }

  std::mutex lock_;
  std::map<std::string, Value, std::less<>> values_;
};

// What the two halves of a plug-in send each other.
class Message final : public HostObject<IMessage> {
 public:
  const char* getMessageID() override;
  void setMessageID(const char* id) override;
  IAttributeList* getAttributes() override { return attributes_.get(); }

 private:
  std::mutex lock_;
  std::string id_;
  Ref<AttributeList> attributes_{new AttributeList};
};

// Who loads the plug-in. `loop` serves it on the main thread.
class HostApplication final : public HostObject<IHostApplication> {
 public:
  explicit HostApplication(IRunLoop& loop) : loop_(loop) {}
  Answer getName(char16_t* name) override;
  Answer createInstance(Id class_id, Id interface_id, void** object) override;

 private:
  void* other_interface(Id wanted) override;
  IRunLoop& loop_;
};

struct ParameterEdit {
  uint32_t parameter;
  double value;  // 0 to 1
};

// Hears what the operator turns in a plug-in's window. The sound has it from the next block on.
class ComponentHandler final : public HostObject<IComponentHandler> {
 public:
  // What has been turned since the last call, in that order; each parameter once, with its newest value.
  std::vector<ParameterEdit> take();
  bool is_waiting();  // for somebody to take
  // How often anything has been turned.
  uint32_t edits() const { return edits_; }

  Answer beginEdit(uint32_t) override { return ok; }
  Answer performEdit(uint32_t parameter, double value) override;
  Answer endEdit(uint32_t) override { return ok; }
  Answer restartComponent(int32_t) override;

 private:
  std::mutex lock_;
  std::vector<ParameterEdit> waiting_;
  std::atomic<uint32_t> edits_{0};
};

// The edits that go with one block, all at its first frame. Lives as long as the call.
class ParameterChanges final : public HostObject<IParameterChanges> {
 public:
  explicit ParameterChanges(const std::vector<ParameterEdit>& edits);
  int32_t getParameterCount() override { return static_cast<int32_t>(queues_.size()); }
  IParamValueQueue* getParameterData(int32_t index) override;
  IParamValueQueue* addParameterData(const uint32_t&, int32_t&) override { return nullptr; }

 private:
  std::vector<Ref<IParamValueQueue>> queues_;
};

// Takes what a plug-in reports of its own parameters, which nobody asks for: without it some complain at every block.
class IgnoredChanges final : public HostObject<IParameterChanges> {
 public:
  int32_t getParameterCount() override { return 0; }
  IParamValueQueue* getParameterData(int32_t) override { return nullptr; }
  IParamValueQueue* addParameterData(const uint32_t&, int32_t& index) override;

 private:
  Ref<IParamValueQueue> queue_;
};

}  // namespace zuno::vst
