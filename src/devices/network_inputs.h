#pragma once

namespace zuno {

// Live inputs from NDI and OMT sources: enters "ndi://NAME" and "omt://NAME or ADDRESS" among the addresses that can be
// received.
void add_network_source_schemes();

}  // namespace zuno
