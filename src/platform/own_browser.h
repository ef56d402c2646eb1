#pragma once

#include <string_view>

namespace zuno {

// The pages that this program shows (strangers' on air, too) and its own ports. Any thread.
//
// Pages may reach those ports only as web_window.h says. But the browser engine sends a request that was redirected
// while it is still being refused: so what they may send carries this header, and the ports refuse our browser's
// requests without it.
inline constexpr std::string_view page_mark_header = "x-zuno-page";
// Whether a request with this User-Agent and this mark comes from our browser and was not let through.
bool is_refused_page(std::string_view program, std::string_view mark);

}  // namespace zuno
