/*
 * Asks the X server, through its resource extension, how many resources and how much pixmap memory
 * this process holds there. The server lists its clients with their process ids, and the figures
 * of each connection that is ours are added up. Whatever gets no answer adds nothing.
 */
#include "platform/display_usage.h"

#include <unistd.h>
#include <xcb/res.h>

#include "platform/linux/x11_display.h"

namespace zuno {

using namespace x11;

DisplayUsage sample_display_usage() {
  const auto display = shared_display();
  DisplayUsage usage;
  // Asking for an extension that is not there would end the connection.
  if (!display || !xcb_get_extension_data(display->connection(), &xcb_res_id)->present) return usage;
  // Client 0 stands for all clients.
  const xcb_res_client_id_spec_t everybody{0, XCB_RES_CLIENT_ID_MASK_LOCAL_CLIENT_PID};
  const auto clients =
      reply(*display, xcb_res_query_client_ids_reply, xcb_res_query_client_ids(display->connection(), 1, &everybody));
  if (!clients) return usage;
  for (auto at = xcb_res_query_client_ids_ids_iterator(clients.get()); at.rem; xcb_res_client_id_value_next(&at)) {
    // One process can have several connections, so the search goes on after a match.
    if (at.data->length < 4 || *xcb_res_client_id_value_value(at.data) != static_cast<uint32_t>(getpid())) continue;
    const uint32_t client = at.data->spec.client;
    const auto kinds = reply(*display, xcb_res_query_client_resources_reply,
                             xcb_res_query_client_resources(display->connection(), client));
    const auto pixmaps = reply(*display, xcb_res_query_client_pixmap_bytes_reply,
                               xcb_res_query_client_pixmap_bytes(display->connection(), client));
    if (kinds) {
      const xcb_res_type_t* types = xcb_res_query_client_resources_types(kinds.get());
      for (int i = 0; i < xcb_res_query_client_resources_types_length(kinds.get()); ++i) usage.resources += types[i].count;
    }
    // The overflow counts whole 4 GiB: 1 with 1048576 bytes makes 4097 MB. The factor is a double,
    // so nothing wraps.
    if (pixmaps) usage.pixmap_mb += (pixmaps->bytes + pixmaps->bytes_overflow * 4294967296.0) / (1 << 20);
  }
  return usage;
}

}  // namespace zuno
