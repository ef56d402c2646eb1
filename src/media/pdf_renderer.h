#pragma once

#include <functional>
#include <memory>
#include <string>

#include "engine/services.h"
#include "media/page_cache.h"
#include "media/pdf_queue.h"

namespace zuno {

// Makes the pages of PDF documents: a queue of wishes, two threads that draw, a cache of what they drew. The
// program has one; it lives until the process ends. Any thread may use it.
class PdfRenderer {
 public:
  // `page_done` is called by the threads after each job, when something that is shown may have become ready.
  explicit PdfRenderer(std::function<void()> page_done) : page_done_(std::move(page_done)) {}

  // One thread draws only what is urgent, so that an operator's wish never waits for work in the background.
  void start();
  // The body of one thread; ends when the queue is closed.
  void work(bool urgent_only);

  // The page count from memory, from the disk, or from a thread that opens the document (up to 60 s).
  Result<uint32_t> page_count(const PdfFilePtr& file);
  // What the engine's PDF session holds; waits like page_count.
  Result<std::unique_ptr<PdfView>> open_view(const std::string& path);

  PdfRenderQueue queue;
  PageCache cache;

 private:
  std::function<void()> page_done_;
};

PdfRenderer& pdf_renderer();
// Before the first use of pdf_renderer().
void make_pdf_renderer(std::function<void()> page_done);

// The count that an earlier run, or this one, has left in the document's cache folder.
std::optional<uint32_t> read_pdf_doc_info(const PdfFile& file);

}  // namespace zuno
