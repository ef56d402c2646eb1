/*
 * Passes the pieces of each live input on to its readers and keeps the inputs findable by key. A
 * new header goes to the readers who can follow it, each fragment goes into the backlog and to the
 * readers, and a subscriber gets header, backlog and a queue together. All of that happens under
 * the channel's one lock, so no piece is missing or doubled between backlog and queue. A closed
 * channel stays closed.
 */
#include "network/live_channel.h"

#include <algorithm>
#include <map>

#include "base/guarded.h"
#include "containers/fragment_file.h"

namespace zuno {

namespace {

// Of the pictures since the last key picture. More of them than this is no stream that anybody can join.
constexpr size_t most_backlog = 64 << 20;

using Channels = std::map<std::string, LiveChannelPtr, std::less<>>;
Guarded<Channels>& channels() {
  static Guarded<Channels> all;
  return all;
}

}  // namespace

void LiveChannel::set_live_status(std::string text) {
  set_arriving(std::move(text), {}, false);
}

void LiveChannel::set_arriving(std::string text, std::string when_silent, bool flawed) {
  std::lock_guard held(lock_);
  status_ = std::move(text);
  silent_status_ = std::move(when_silent);
  flawed_ = flawed;
}

LiveStatus LiveChannel::get_live_status() {
  std::lock_guard held(lock_);
  const auto now = std::chrono::steady_clock::now();
  // After `set_live_status` the silent text is empty, so its words stay however long no picture
  // comes.
  const bool active = pushed_ && now - *pushed_ < std::chrono::seconds(2);
  return {active || silent_status_.empty() ? status_ : silent_status_, active, flawed_};
}

// With the lock held. A reader whose queue is full is too slow for a live picture.
void LiveChannel::send(const LivePiece& piece) {
  // Erasing moves the next reader to index i, so i grows only when the reader stays.
  for (size_t i = 0; i < readers_.size();) {
    Reader& reader = readers_[i];
    reader.started |= piece.kind == LivePiece::Kind::KeyPicture;
    // Before its first key picture a reader gets formats only; the skipped pictures don't count as
    // a full queue.
    const bool wanted = reader.started || piece.kind == LivePiece::Kind::Format;
    if (!wanted || reader.queue.send(piece) == SendResult::Sent) {
      ++i;
    } else {
      readers_.erase(readers_.begin() + static_cast<ptrdiff_t>(i));
    }
  }
}

void LiveChannel::set_live_init(std::vector<uint8_t> init, std::string codecs, bool more_tracks) {
  std::lock_guard held(lock_);
  if (closed_ || (init_ && *init_ == init && codecs_ == codecs)) return;
  const bool goes_on = init_ && codecs_ == codecs && have_same_tracks(*init_, init);
  init_ = std::make_shared<const std::vector<uint8_t>>(std::move(init));
  codecs_ = std::move(codecs);
  // These pictures were made for the former header, and whoever joins now gets the new one.
  backlog_.clear();
  backlog_bytes_ = 0;
  // Before the send, so that the readers who leave never see the new format in their queue.
  std::erase_if(readers_, [&](const Reader& reader) { return more_tracks || (!goes_on && reader.on_new_format == NewFormat::End); });
  send({LivePiece::Kind::Format, init_, std::chrono::steady_clock::now()});
  format_came_.notify_all();
}

void LiveChannel::push_live_fragment(std::vector<uint8_t> fragment, bool key_picture, bool after_pause) {
  const auto now = std::chrono::steady_clock::now();
  // Backlog and queues share these bytes; only the pointer is copied for each reader.
  const LivePiece piece{key_picture ? LivePiece::Kind::KeyPicture : LivePiece::Kind::Picture,
                        std::make_shared<const std::vector<uint8_t>>(std::move(fragment)), now, after_pause};
  std::lock_guard held(lock_);
  if (closed_) return;
  pushed_ = now;
  // Past 64 MiB the backlog is dropped and stays empty until the next key picture, because its
  // remainder could not be decoded. Whoever subscribes meanwhile starts with that key picture.
  if (key_picture || backlog_bytes_ > most_backlog) {
    backlog_.clear();
    backlog_bytes_ = 0;
  }
  if (key_picture || !backlog_.empty()) {
    backlog_.push_back(piece);
    backlog_bytes_ += piece.data->size();
  }
  send(piece);
}

std::optional<LiveSubscription> LiveChannel::subscribe_live_channel(NewFormat on_new_format, size_t most_pieces) {
  std::lock_guard held(lock_);
  if (closed_ || !init_) return {};
  auto [sender, receiver] = make_channel<LivePiece>(most_pieces);
  readers_.push_back({std::move(sender), on_new_format, !backlog_.empty()});
  return LiveSubscription{codecs_, init_, backlog_, std::move(receiver)};
}

bool LiveChannel::has_readers() {
  std::lock_guard held(lock_);
  return !readers_.empty();
}

bool LiveChannel::wait_for_format(std::chrono::milliseconds limit) {
  std::unique_lock held(lock_);
  // A limit that passes without a format also gives true; subscribing then shows that there is
  // none.
  format_came_.wait_for(held, limit, [&] { return closed_ || init_; });
  return !closed_;
}

void LiveChannel::close() {
  std::lock_guard held(lock_);
  closed_ = true;
  readers_.clear();
  init_.reset();
  backlog_.clear();
  format_came_.notify_all();
}

LiveChannelPtr get_live_channel(std::string_view key) {
  auto all = channels().lock();
  auto found = all->find(key);
  // Still under the registry's lock, so two callers with a new key get the same channel.
  if (found == all->end()) found = all->emplace(key, std::make_shared<LiveChannel>(std::string(key))).first;
  return found->second;
}

LiveChannelPtr find_live_channel(std::string_view key) {
  auto all = channels().lock();
  auto found = all->find(key);
  return found == all->end() ? nullptr : found->second;
}

void remove_live_channel(const LiveChannelPtr& channel) {
  {
    auto all = channels().lock();
    auto found = all->find(channel->key);
    if (found != all->end() && found->second == channel) all->erase(found);
  }
  // Outside the registry's lock, so other keys needn't wait while the readers are let go.
  channel->close();
}

}  // namespace zuno
