/*
 * Fills settings with recognisable secrets and checks what a page is given: empty passwords, with
 * a flag that says whether one is set. It then builds the whole application state for a page and
 * compares it with the expected JSON.
 */
#include "state/page_forms.h"

#include <gtest/gtest.h>

#include "base/record.h"
#include "model/settings_file.h"
#include "model/show_file.h"
#include "state/log_ring.h"

namespace zuno {
namespace {

AppSettings with_secrets() {
  AppSettings settings = default_app_settings();
  settings.cast.streams[1].key = settings.cast.streams[2].passphrase = "dpapi:5ec4e7";
  settings.social.youtube_key = settings.call_turn_pass = settings.remote.password = "dpapi:5ec4e7";
  settings.call_turn_user = R"("remote":{"password":"")";  // looks like what the text form looks for
  return settings;
}

TEST(PageForms, NoSecretLeavesTheProcess) {
  const AppSettings settings = with_secrets();
  const std::string text = settings_text_for_page(settings);
  // All five secrets share this marker, so one search finds any that slips through.
  EXPECT_EQ(text.find("5ec4e7"), std::string::npos);
  EXPECT_NE(text.find(R"("tcpPort":8099,"password":"","passwordSet":true,"tsl":"")"), std::string::npos) << text;
  // The text form and the JSON form are made by separate calls and must agree in content.
  EXPECT_EQ(*parse_json(text), *parse_json(settings_for_page(settings).dump()));
  EXPECT_EQ(settings_for_page(default_app_settings())["remote"]["passwordSet"], Json(false));
  EXPECT_EQ(remote_cfg_for_page(settings.remote)["password"], Json(""));
}

TEST(PageForms, SnapshotHasItsKeys) {
  App app;
  *app.shared->show.lock() = new_empty_show();
  *app.shared->settings.lock() = with_secrets();
  // The snapshot carries the newest 300 entries: of 0 to 399 the first one left is 100.
  for (int i = 0; i < 400; ++i) remember_log({"", "INFO", std::to_string(i)});
  Json state = build_app_state(app, Json::Array{});
  EXPECT_TRUE(state["recovery"].is_null());
  EXPECT_EQ(state["logs"].as_array()->size(), 300u);
  EXPECT_EQ((*state["logs"].as_array())[0]["msg"], Json("100"));

  *app.shared->recovery.lock() = {{{.ch = 1, .cue_id = {}, .cue_name = {}, .index = 4}}};
  *app.shared->show_path.lock() = "/shows/a.zushow";
  state = build_app_state(app, Json::Array{});
  // The bulky parts are emptied so that the rest can be compared as one exact string.
  state["logs"] = state["settings"] = state["show"]["show"] = Json();
  EXPECT_EQ(state.dump(),
            R"({"active":0,"logs":null,"outputs":[],"recovery":{"items":[{"ch":1,)"
            R"("cueId":"00000000-0000-0000-0000-000000000000","cueName":null,"index":4}]},)"
            R"("settings":null,"show":{"dirty":false,"path":"/shows/a.zushow","show":null}})");
}

}  // namespace
}  // namespace zuno
