#pragma once

#include <chrono>
#include <cstdint>
#include <string>

namespace zuno {

// Waits until the window shows a picture that its page has drawn in that width (physical pixels); false when none comes
// before `limit`. Meanwhile a mark of four dark pixels stands in the page's last corner. For pages that nobody sees yet,
// and for any thread but the UI thread. `mark_limit`: how long to look for the mark once the page has drawn itself, for
// pages from elsewhere: what fills their whole screen covers it.
bool wait_until_page_drawn(const std::string& label, int32_t width, std::chrono::milliseconds limit,
                           std::chrono::milliseconds mark_limit = std::chrono::minutes(1));

// The page of a window that tells_when_drawn has drawn. After a crash the audience sees that from here on.
void show_page_after_crash(const std::string& label);

// Waits until the window shows anything at all: one that has drawn nothing yet is black.
void wait_until_page_seen(const std::string& label, std::chrono::milliseconds limit);

}  // namespace zuno
