/*
 * Keeps a room with two seats for each call and carries messages from one side's post to the other
 * side's get. Both pass through enter, which drops old rooms and decides who may sit where, and
 * both hold the one lock while they touch a room. Messages are numbered across the room, so the
 * number a page gives with its next get also confirms what it has received. A get that finds
 * nothing sleeps until a post wakes it or its patience ends.
 */
#include "calls/call_rooms.h"

#include <algorithm>
#include <array>

#include "model/call_source.h"

namespace zuno {
namespace {

using namespace std::chrono_literals;

constexpr size_t most_rooms = 200, most_waiting = 200, most_bytes_waiting = 256 << 10;
constexpr auto room_lasts = 60s;  // after the host's last question
// A page whose network is away keeps its place for a while; one that was closed makes room for the guest's next one.
constexpr auto place_lasts = 20s, left_place_lasts = 3s;
constexpr std::array<std::string_view, 5> types = {"hello", "offer", "answer", "ice", "bye"};

}  // namespace

void CallRooms::close_old_rooms(Clock::time_point now) {
  // Only the host's questions count: a guest who goes on asking does not keep the room, and its
  // waiting messages go with it.
  std::erase_if(rooms_, [&](const auto& entry) { return now - entry.second.host.asked > room_lasts; });
}

// Call it with the lock held; the returned pointer is good only until the lock is released, as
// another thread may then remove the room.
CallRooms::Room* CallRooms::enter(std::string_view name, CallSide side, std::string_view key, std::string_view who, bool says_hello,
                                  Clock::time_point now, Answer& refusal) {
  close_old_rooms(now);
  auto found = rooms_.find(name);
  if (found == rooms_.end()) {
    if (side == CallSide::Guest || !says_hello) {
      refusal = {404, "no such call - ask the producer for a new link"};
      return nullptr;
    }
    if (rooms_.size() >= most_rooms) {
      refusal = {503, "server busy"};
      return nullptr;
    }
    found = rooms_.emplace(name, Room()).first;
    found->second.key = key;
  }
  Room& room = found->second;
  if (side == CallSide::Host && room.key != key) {
    refusal = {403, "bad key"};
    return nullptr;
  }
  if (side == CallSide::Guest) who = key;
  Seat& seat = room.seat(side);
  if (seat.who != who) {
    // A seat silent for 5 s is free if its page said bye, but still taken if it did not. Even a
    // free one is given only to a hello, so a mere get cannot take it over.
    const bool is_free = seat.who.empty() || now - seat.asked > (seat.left ? left_place_lasts : place_lasts);
    if (!is_free || !says_hello) {
      refusal = {409, "server busy"};
      return nullptr;
    }
    seat.who = who;
  }
  seat.asked = now;
  return &room;
}

CallRooms::Answer CallRooms::post(std::string_view name, CallSide side, std::string_view text, Clock::time_point now) {
  const auto message = parse_json(text);
  if (!message) return {400, "bad message"};
  const std::string type = (*message)["type"].text_or(""), key = (*message)["key"].text_or(""),
                    who = (*message)["who"].text_or("");
  if (std::ranges::find(types, type) == types.end()) return {400, "bad message"};
  if (!is_call_id(name)) return {400, "bad room"};
  if (!is_call_id(key)) return {403, "bad key"};

  // Where the server has begun anew, it knows of nobody: those who were in the call come back before those who waited.
  if ((*message)["waits"].bool_or(false) && now - begun_ < place_lasts) return {409, "server busy"};

  std::lock_guard held(lock_);
  Answer refusal;
  Room* room = enter(name, side, key, who, type == "hello", now, refusal);
  if (!room) return refusal;
  Seat &own = room->seat(side), &other = room->seat(side == CallSide::Host ? CallSide::Guest : CallSide::Host);
  // Whoever says hello begins anew: nothing of what was said before is for this page, or about it.
  if (type == "hello") {
    own.waiting.clear();
    other.waiting.clear();
  }
  own.left = type == "bye";
  std::string data = (*message)["data"].dump();
  size_t bytes = data.size();
  for (const Message& each : other.waiting) bytes += each.data.size();
  if (other.waiting.size() >= most_waiting || bytes > most_bytes_waiting) return {503, "server busy"};
  // Read before the number goes up: with 7 as the last number, this message becomes 8 and the
  // sender is told 7, from where its own gets can begin.
  const uint64_t since = room->last;
  other.waiting.push_back({++room->last, type, std::move(data)});
  // Wakes the waiting gets of all rooms, because they share one condition; each looks into its own
  // seat again.
  came_.notify_all();
  return {200, Json(Json::Object{{"since", since}, {"stun", stun_port_}}).dump()};
}

CallRooms::Answer CallRooms::get(std::string_view name, CallSide side, std::string_view key, std::string_view who, uint64_t since,
                                 const std::function<bool()>& is_there, std::chrono::milliseconds patience) {
  const auto deadline = Clock::now() + patience;
  std::unique_lock held(lock_);
  while (true) {
    Answer refusal;
    Room* room = enter(name, side, key, who, false, Clock::now(), refusal);
    if (!room) return refusal;
    auto& waiting = room->seat(side).waiting;
    // Messages leave the queue only when a later get names their number, so an answer lost on the
    // way is given again.
    std::erase_if(waiting, [&](const Message& message) { return message.number <= since; });
    if (!waiting.empty() || Clock::now() >= deadline) {
      Json::Array messages;
      for (const Message& message : waiting) {
        messages.push_back(Json::Object{{"n", message.number}, {"type", message.type}, {"data", parse_json(message.data).value_or(Json())}});
      }
      return {200, Json(Json::Object{{"messages", std::move(messages)}}).dump()};
    }
    // Wakes at least once a second, even without a message, to find out whether the asker is still
    // there.
    came_.wait_until(held, std::min(deadline, Clock::now() + 1s));
    // The question may read from a connection, so it is asked without the lock. The room can
    // vanish meanwhile, which is why the loop enters it anew.
    held.unlock();
    const bool waits = is_there();
    held.lock();
    if (!waits) return {};
  }
}

}  // namespace zuno
