#pragma once

#include <cstdint>
#include <filesystem>
#include <memory>

#include "base/file_descriptor.h"
#include "base/geometry.h"
#include "base/result.h"
#include "media/media_cache.h"
#include "platform/window_tools.h"

namespace zuno {

// An open PDF document. Any number of threads may draw pages at once, also of the same file, as long as each
// has opened a document of its own.
struct OpenPdf {
  std::shared_ptr<void> document;
  std::shared_ptr<const FileDescriptor> file;
  FileFacts facts;          // of the file when it was opened
  uint32_t page_count = 0;  // never 0
};

// False once the file's drive has gone away, also when it is back, and once the file has been written over: then the
// document has to be opened anew.
bool can_be_read(const OpenPdf& pdf);

// Fails with one of three texts: the file cannot be opened; it is corrupt or needs a password; it has no pages.
Result<OpenPdf> open_pdf_document(const std::filesystem::path& path);

struct PdfPageSize {
  double width = 0, height = 0;  // points
};
PdfPageSize pdf_page_size(const OpenPdf& pdf, uint32_t page);

// The page on white, as large as fits the box with its aspect kept. Pages count from 1; 0 is the first, and
// those beyond the end are the last.
Result<BgraImage> render_pdf_page(const OpenPdf& pdf, uint32_t page, Size box);

}  // namespace zuno
