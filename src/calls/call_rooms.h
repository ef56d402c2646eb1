#pragma once

#include <chrono>
#include <condition_variable>
#include <deque>
#include <functional>
#include <map>
#include <mutex>
#include <string>

#include "base/json.h"

namespace zuno {

enum class CallSide { Host, Guest };

// Where the two pages of a call leave each other messages until picture and sound go straight from one to the other. The
// host's first hello makes the room, with its key. Host and guest are the first who say hello there, for as long as they keep
// asking: the show may be open on another computer as well, and the link in another browser. Any thread may use it.
class CallRooms {
 public:
  using Clock = std::chrono::steady_clock;
  // `stun_port`: where this server tells browsers how they are seen from the internet; both pages learn it.
  explicit CallRooms(uint16_t stun_port = 0) : stun_port_(stun_port) {}

  // The status of HTTP, and JSON or a text that says what is wrong.
  struct Answer {
    int status = 200;
    std::string body;
  };

  // {type, key, who, waits, data}, as it came; `who` is the host's computer, `waits` that the place was another's
  // when this page asked before. The answer's `since` is where the sender's own messages begin.
  Answer post(std::string_view room, CallSide side, std::string_view message, Clock::time_point now = Clock::now());
  // The messages for this side after number `since`, as soon as there are any, at the latest after `patience`.
  // `is_there`: whether whoever asks still waits.
  Answer get(std::string_view room, CallSide side, std::string_view key, std::string_view who, uint64_t since,
             const std::function<bool()>& is_there, std::chrono::milliseconds patience = std::chrono::seconds(20));

 private:
  struct Message {
    uint64_t number;
    std::string type;
    std::string data;  // JSON
  };
  struct Seat {
    std::string who;  // the host's computer, the guest's key
    Clock::time_point asked;  // last
    bool left = false;
    std::deque<Message> waiting;
  };
  struct Room {
    std::string key;  // the host's
    uint64_t last = 0;  // message
    Seat host, guest;
    Seat& seat(CallSide side) { return side == CallSide::Host ? host : guest; }
  };

  void close_old_rooms(Clock::time_point now);
  // The room, when this side may be there; else why not.
  Room* enter(std::string_view room, CallSide side, std::string_view key, std::string_view who, bool says_hello,
              Clock::time_point now, Answer& refusal);

  const uint16_t stun_port_;
  const Clock::time_point begun_ = Clock::now();
  std::mutex lock_;
  std::condition_variable came_;
  std::map<std::string, Room, std::less<>> rooms_;
};

}  // namespace zuno
