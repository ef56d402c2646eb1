#include "media/image_sequence.h"

#include <fmt/format.h>

#include <algorithm>
#include <array>
#include <charconv>
#include <chrono>
#include <filesystem>
#include <utility>

#include "base/json.h"
#include "base/strings.h"
#include "media/file_lists.h"

namespace zuno {

namespace {

constexpr size_t most_images = 20000;

// A run of digits, which counts as a number, or of anything else, which comes first.
struct Run {
  bool is_number = false;
  uint64_t number = 0;
  std::string text;
  auto operator<=>(const Run&) const = default;
};

std::vector<Run> natural_order(std::string_view name) {
  const std::string text = lower_case(name);
  const auto is_digit = [](char c) { return c >= '0' && c <= '9'; };
  std::vector<Run> runs;
  for (size_t start = 0, end = 0; start < text.size(); start = end) {
    Run run{.is_number = is_digit(text[start])};
    while (end < text.size() && is_digit(text[end]) == run.is_number) ++end;
    run.text = text.substr(start, end - start);
    if (run.is_number &&
        std::from_chars(run.text.data(), run.text.data() + run.text.size(), run.number).ec != std::errc()) {
      run.number = UINT64_MAX;
    }
    runs.push_back(std::move(run));
  }
  return runs;
}

bool is_sequence_image(std::string_view name) {
  constexpr std::array<std::string_view, 6> kinds = {"png", "jpg", "jpeg", "gif", "bmp", "webp"};
  return std::ranges::find(kinds, lower_case(path_extension(name))) != kinds.end();
}

// Two pictures load at a time and eight wait: more only makes all of them late. Those that could not arrive in time, or
// that a page which is drawn seldom would leave out, are never asked for, and the newest one that is due is shown. The
// numbers count on through the loops. The first picture is kept, so that a new beginning shows it at once.
// Decoding takes most of a core at 1080p: in Preview (__zunoSpare) five pictures a second must do.
constexpr std::string_view player = R"html(<!doctype html>
<html><head><meta charset="utf-8"><title>Image sequence</title>
<script>if(parent===window)document.documentElement.style.background='#000'</script>
<style>html,body{margin:0;width:100%;height:100%;overflow:hidden;background:transparent}
canvas{display:block;width:100%;height:100%;object-fit:contain}</style></head><body><canvas></canvas>
<script>(()=>{
const FOLDER=$folder,NAMES=$names,FPS=$fps,LOOP=$loop,N=NAMES.length,LAST=LOOP?Infinity:N-1;
const canvas=document.querySelector('canvas'),pen=canvas.getContext('2d');
let first=null,held=new Map(),loading=0,next=0,start=0,shown=-1,waits=false,timer=0,turn=0,cost=30,spare=false,drawn=0,gap=16,decoder=null;
const draw=(picture,i)=>{
  if(canvas.width!==picture.width||canvas.height!==picture.height){canvas.width=picture.width;canvas.height=picture.height}
  pen.clearRect(0,0,canvas.width,canvas.height);
  pen.drawImage(picture,0,0);
  shown=i;
  window.__seqFrame=i%N;
};
const due=now=>start?Math.floor((now-start)*FPS/1000+.01):0;
async function load(i){
  const mine=turn,began=performance.now(),image=new Image();
  loading++;
  try{
    await new Promise((done,failed)=>{image.onload=done;image.onerror=failed;image.src=FOLDER+NAMES[i%N]+'?$version'});
    const before=decoder;
    let free;
    decoder=new Promise(done=>free=done);
    await before;
    try{
      if(mine===turn&&i>shown){
        const picture=await createImageBitmap(image);
        cost+=(performance.now()-began-cost)/8;
        if(i===0&&!first)first=picture;
        if(mine===turn&&i>shown)held.set(i,picture);
        else if(picture!==first)picture.close();
      }
    }finally{i<due(performance.now())?requestAnimationFrame(()=>setTimeout(free)):free()}
  }catch{await new Promise(done=>setTimeout(done,200))}
  loading--;
  fill();
}
function fill(){
  while(loading<2&&held.size+loading<8){
    const soonest=start?Math.ceil((performance.now()-start+cost)*FPS/1000):0;
    next=Math.max(next,Math.min(soonest,LAST));
    if(next>LAST)return;
    load(next);
    const step=Math.max(1,Math.floor(Math.max(gap,spare?200:0)*FPS/1000+.3));
    next=next<LAST?Math.min(next+step,LAST):next+1;
  }
}
function tick(now){
  requestAnimationFrame(tick);
  gap+=(Math.min(now-drawn,500)-gap)/8;
  drawn=now;
  if(!start&&!waits&&held.size)start=now-Math.min(...held.keys())*1000/FPS;
  const last=due(now);
  let newest=-1;
  for(const i of held.keys())if(i<=last&&i>newest)newest=i;
  if(newest>=0)draw(held.get(newest),newest);
  for(const [i,picture] of held)if(i<=newest){held.delete(i);if(picture!==first)picture.close()}
  fill();
}
window.__zunoSpare=()=>{spare=true};
window.__zunoEmpty=()=>N>0&&shown<0;
window.__zunoBegin=hold=>{
  clearTimeout(timer);
  spare=false;
  if(!waits){
    turn++;
    for(const picture of held.values())if(picture!==first)picture.close();
    held.clear();
    start=next=0;
    shown=-1;
    if(first){draw(first,0);next=1}
  }
  waits=Boolean(hold);
  if(hold)timer=setTimeout(__zunoBegin,1500);
  else if(shown===0)start=performance.now();
};
addEventListener('message',({data})=>{if(data&&data.zunoBegin)__zunoBegin(data.zunoBegin==='wait')});
if(N)requestAnimationFrame(tick);
})()</script></body></html>
)html";

}  // namespace

std::vector<std::string> list_sequence_images(const std::string& folder) {
  std::error_code problem;
  std::vector<std::pair<std::vector<Run>, std::string>> found;
  std::filesystem::directory_iterator entry(folder, problem);
  for (const std::filesystem::directory_iterator end; !problem && entry != end; entry.increment(problem)) {
    std::error_code unreadable;
    std::string name = entry->path().filename().native();
    if (!is_sequence_image(name) || is_companion_file(name) || !is_valid_utf8(name)) continue;
    if (!entry->is_regular_file(unreadable)) continue;
    found.emplace_back(natural_order(name), std::move(name));
  }
  std::ranges::stable_sort(found, {}, [](const auto& each) -> const auto& { return each.first; });
  if (found.size() > most_images) found.resize(most_images);
  std::vector<std::string> names;
  for (auto& [order, name] : found) names.push_back(std::move(name));
  return names;
}

std::string sequence_page(const ImageSequence& sequence, const std::vector<std::string>& images) {
  Json::Array names;
  for (const std::string& image : images) names.emplace_back(percent_encoded(image));
  std::string page(player);
  // A path without scheme and host: windows open the page as a file, frames from the program's own address.
  const std::string folder = percent_encoded(sequence.folder) + (sequence.folder.ends_with('/') ? "" : "/");
  // Pictures that were rendered anew under their old names: the browser keeps what it knows.
  replace_all(page, "$version", fmt::to_string(std::chrono::system_clock::now().time_since_epoch().count()));
  replace_all(page, "$folder", Json(folder).dump());
  replace_all(page, "$fps", fmt::format("{}", static_cast<float>(sequence.fps)));
  replace_all(page, "$loop", sequence.loop ? "true" : "false");
  replace_all(page, "$names", Json(std::move(names)).dump());
  return page;
}

}  // namespace zuno
