/*
 * Implements what plug-ins call in their host: a byte stream for settings, named attributes,
 * messages, and the passing on of parameter edits. Shared data is locked for each call, as calls
 * may come on different threads. Edits collect in ComponentHandler until take empties it, and
 * ParameterChanges offers a list of edits as queues of one point each. The edit count runs
 * separately, so changes can be noticed without taking them.
 */
#include "plugins/host_objects.h"

#include <algorithm>

namespace zuno::vst {

std::string MemoryStream::bytes() {
  std::lock_guard held(lock_);
  return bytes_;
}

Answer MemoryStream::read(void* buffer, int32_t count, int32_t* done) {
  std::lock_guard held(lock_);
  // place_ never lies behind the end, so the subtraction can't wrap. With 10 bytes and place 8, a
  // read of 5 gives 2; at the end it gives 0 and still answers ok.
  const size_t size = std::min<size_t>(static_cast<size_t>(std::max(count, 0)), bytes_.size() - place_);
  if (size) std::memcpy(buffer, bytes_.data() + place_, size);
  place_ += size;
  if (done) *done = static_cast<int32_t>(size);
  return ok;
}

Answer MemoryStream::write(void* buffer, int32_t count, int32_t* done) {
  std::lock_guard held(lock_);
  const auto size = static_cast<size_t>(std::max(count, 0));
  // Overwrites from the place on and grows only when needed: 5 bytes written at place 8 of 10 make
  // 13. Nothing behind them is cut off.
  if (bytes_.size() < place_ + size) bytes_.resize(place_ + size);
  if (size) std::memcpy(bytes_.data() + place_, buffer, size);
  place_ += size;
  if (done) *done = static_cast<int32_t>(size);
  return ok;
}

Answer MemoryStream::seek(int64_t offset, int32_t mode, int64_t* place) {
  std::lock_guard held(lock_);
  const auto size = static_cast<int64_t>(bytes_.size());
  const int64_t base = mode == from_end ? size : mode == from_here ? static_cast<int64_t>(place_) : 0;
  // The offset is clamped before it is added, so a huge one can't overflow. With 10 bytes and
  // place 4, 100 from here becomes 6 and ends at 10; -9 becomes -4 and ends at 0.
  place_ = static_cast<size_t>(std::clamp<int64_t>(offset, -base, size - base) + base);
  if (place) *place = static_cast<int64_t>(place_);
  return ok;
}

Answer MemoryStream::tell(int64_t* place) {
  std::lock_guard held(lock_);
  if (place) *place = static_cast<int64_t>(place_);
  return ok;
}

Answer AttributeList::set(const char* name, Value value) {
  std::lock_guard held(lock_);
  // A name set again gets the new value and its kind.
  values_.insert_or_assign(name ? name : "", std::move(value));
  return ok;
}

Answer AttributeList::setString(const char* name, const char16_t* text) {
  std::u16string copy;
  while (text && *text && copy.size() < 65'536) copy += *text++;
  // set takes the lock itself, so it must not be held here: the mutex isn't recursive.
  return set(name, std::move(copy));
}

Answer AttributeList::getString(const char* name, char16_t* text, uint32_t bytes) {
  std::lock_guard held(lock_);
  const auto* found = find<std::u16string>(name);
  if (!found) return no;
  if (bytes < 2) return ok;
  // The size is in bytes and includes the closing zero: 10 bytes hold 4 characters and the zero. A
  // longer text is cut, and the answer is still ok.
  const size_t count = std::min<size_t>(found->size(), bytes / 2 - 1);
  std::copy_n(found->data(), count, text);
  text[count] = 0;
  return ok;
}

Answer AttributeList::setBinary(const char* name, const void* data, uint32_t size) {
  const auto* bytes = static_cast<const uint8_t*>(data);
  return set(name, bytes ? std::vector<uint8_t>(bytes, bytes + size) : std::vector<uint8_t>());
}

Answer AttributeList::getBinary(const char* name, const void*& data, uint32_t& size) {
  std::lock_guard held(lock_);
  const auto* found = find<std::vector<uint8_t>>(name);
  if (!found) return no;
  // Points into the stored value, without a copy. Other names may be set meanwhile, but setting
  // this one again can make the pointer invalid.
  data = found->data();
  size = static_cast<uint32_t>(found->size());
  return ok;
}

const char* Message::getMessageID() {
  std::lock_guard held(lock_);
  // Valid until the id is set again or the message goes; the lock covers only this call.
  return id_.c_str();
}

void Message::setMessageID(const char* id) {
  std::lock_guard held(lock_);
  if (id) id_ = id;
}

Answer HostApplication::getName(char16_t* name) {
  constexpr char16_t ours[] = u"Zuno";
  // The count includes the closing zero, so the caller's buffer needs room for 5 characters.
  std::copy_n(ours, std::size(ours), name);
  return ok;
}

Answer HostApplication::createInstance(Id, Id interface_id, void** object) {
  *object = nullptr;
  // A new object starts with one reference, which passes to the caller. The cast matters, as a
  // void pointer must hold the address of the interface itself.
  if (same_id(interface_id, IMessage::id)) *object = static_cast<IMessage*>(new Message);
  if (same_id(interface_id, IAttributeList::id)) *object = static_cast<IAttributeList*>(new AttributeList);
  return *object ? ok : no;
}

void* HostApplication::other_interface(Id wanted) { return same_id(wanted, IRunLoop::id) ? &loop_ : nullptr; }

std::vector<ParameterEdit> ComponentHandler::take() {
  std::lock_guard held(lock_);
  return std::exchange(waiting_, {});
}

bool ComponentHandler::is_waiting() {
  std::lock_guard held(lock_);
  return !waiting_.empty();
}

Answer ComponentHandler::performEdit(uint32_t parameter, double value) {
  {
    std::lock_guard held(lock_);
    const auto same = std::ranges::find(waiting_, parameter, &ParameterEdit::parameter);
    if (same == waiting_.end()) {
      waiting_.push_back({parameter, value});
    } else {
      // Keeps its first place in the order: 3 to 0.2, 5 to 0.7, then 3 to 0.9 leaves 3 at 0.9
      // before 5 at 0.7.
      same->value = value;
    }
  }
  ++edits_;
  return ok;
}

// A preset chosen in the window, for one: the settings are others now.
Answer ComponentHandler::restartComponent(int32_t) {
  // No single value is known here, so nothing waits to be taken; the count alone makes Chain::tend
  // report the settings.
  ++edits_;
  return ok;
}

namespace {

// One edit as a queue whose single point lies at frame 0.
class ValueQueue final : public HostObject<IParamValueQueue> {
 public:
  explicit ValueQueue(ParameterEdit edit) : edit_(edit) {}
  uint32_t getParameterId() override { return edit_.parameter; }
  int32_t getPointCount() override { return 1; }
  Answer getPoint(int32_t index, int32_t& frame, double& value) override {
    if (index != 0) return no;
    frame = 0;
    value = edit_.value;
    return ok;
  }
  Answer addPoint(int32_t, double, int32_t&) override { return no; }

 private:
  const ParameterEdit edit_;
};

class IgnoredQueue final : public HostObject<IParamValueQueue> {
 public:
  uint32_t getParameterId() override { return 0; }
  int32_t getPointCount() override { return 0; }
  Answer getPoint(int32_t, int32_t&, double&) override { return no; }
  // Says ok to each point and drops it.
  Answer addPoint(int32_t, double, int32_t& index) override {
    index = 0;
    return ok;
  }
};

}  // namespace

ParameterChanges::ParameterChanges(const std::vector<ParameterEdit>& edits) {
  for (const ParameterEdit& edit : edits) queues_.emplace_back(new ValueQueue(edit));
}

IParamValueQueue* ParameterChanges::getParameterData(int32_t index) {
  // The pointer is lent without a new reference, so it lasts only as long as this object, unless
  // the caller adds one.
  return index >= 0 && index < getParameterCount() ? queues_[static_cast<size_t>(index)].get() : nullptr;
}

IParamValueQueue* IgnoredChanges::addParameterData(const uint32_t&, int32_t& index) {
  // Made at the first report and then handed out for every parameter, so later blocks allocate
  // nothing here.
  if (!queue_) queue_ = Ref<IParamValueQueue>(new IgnoredQueue);
  index = 0;
  return queue_.get();
}

}  // namespace zuno::vst
