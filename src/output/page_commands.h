#pragma once

namespace zuno {

struct App;

// Enters what the pages of the output windows report: program_ready, overlay_ready and curtain_ready (the page
// listens, send it its state) and program_shown and curtain_shown (the picture of that number has been drawn). And
// web_interact, by which the console hands the keyboard to the web page in Preview.
void add_output_page_commands(App& app);

}  // namespace zuno
