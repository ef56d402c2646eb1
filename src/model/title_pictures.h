#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/json.h"
#include "model/cue.h"

namespace zuno {

// The pictures inside titles are megabytes of text ("data:image/png;base64,..."), and titles travel with every event
// that tells of the show. So a title in memory carries a short address in the place of each picture, of the same
// beginning ("data:image/zuno;" and an identifier), which means nothing outside this run. Only the show's file and the
// title's page hold the pictures themselves. Any thread may call these.

// Keeps the picture and answers its address; what is no large picture comes back as it is.
std::string keep_title_picture(std::string text);
// The picture behind an address; empty when there is none.
std::string title_picture(std::string_view address);

// Puts addresses in the place of all pictures of a title.
void take_out_title_pictures(Json& title);
// A page or a show's file with the pictures in the place of their addresses.
std::string with_title_pictures(std::string text);

// Above some size, forgets the pictures that no cue of the show names and that nobody has asked for lately: a dialog
// may still hold the address of one that it has not saved.
void forget_unused_title_pictures(const std::vector<CuePtr>& show);

// "data:", the MIME type and the bytes in Base64.
std::string picture_data_url(std::string_view mime, std::string_view bytes);

}  // namespace zuno
