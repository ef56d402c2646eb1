/*
 * Opens PDF files with Poppler and draws single pages through Cairo into a buffer of pixels. An
 * open document keeps a descriptor of its file and the file's size and time, and after drawing
 * these decide whether the picture may be given out. When the library logs a message about a font
 * while it draws, the page is drawn once more through the library's C++ interface, and that
 * picture replaces the first if it succeeds.
 */
#include "media/pdf_document.h"

#include <fcntl.h>
#include <cpp/poppler-document.h>
#include <cpp/poppler-page-renderer.h>
#include <cpp/poppler-page.h>
#include <poppler.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <string_view>

#include "base/text.h"
#include "media/picture.h"

namespace zuno {
namespace {

// Takes an untyped pointer so that it serves pages, file names and the shared_ptr<void> of OpenPdf
// alike.
struct Release {
  void operator()(void* object) const { g_object_unref(object); }
};
using Page = std::unique_ptr<PopplerPage, Release>;

// Of 10 pages, 0 and 1 give index 0, and 12 gives index 9. This needs a page count of at least 1,
// which open_pdf_document ensures. The answer can be null, so callers test it.
Page get_page(const OpenPdf& pdf, uint32_t page) {
  const uint32_t index = std::clamp(page, 1u, pdf.page_count) - 1;
  return Page(poppler_document_get_page(static_cast<PopplerDocument*>(pdf.document.get()), static_cast<int>(index)));
}

// Words in a damaged font are left out of the page, and only a message on the same thread tells.
thread_local bool misses_font = false;

// Only ever sets the flag; render_pdf_page clears it before it draws.
void note_message(const char*, GLogLevelFlags, const char* message, void*) {
  misses_font |= std::string_view(message).find("font") != std::string_view::npos;
}

// The library's other way to draw, with coarser thin lines, takes another font then.
Result<> draw_with_other_fonts(const OpenPdf& pdf, uint32_t page, double width, double height, BgraImage& picture) {
  // Goes through the open descriptor, so it reads the file that was opened even if another has
  // taken over its name. `page` counts from 0 here.
  const std::unique_ptr<poppler::document> document(
      poppler::document::load_from_file(fmt::format("/proc/self/fd/{}", pdf.file->get())));
  const std::unique_ptr<poppler::page> found(document ? document->create_page(static_cast<int>(page)) : nullptr);
  if (!found) return fail("the page cannot be read");
  poppler::page_renderer renderer;
  renderer.set_render_hints(poppler::page_renderer::antialiasing | poppler::page_renderer::text_antialiasing);
  const int columns = static_cast<int>(picture.width), rows = static_cast<int>(picture.height);
  // The resolution is in dots per inch and a point is 1/72 inch: a page 612 points wide on 1224
  // columns needs 144.
  const poppler::image drawn = renderer.render_page(found.get(), 72 * columns / width, 72 * rows / height, 0, 0, columns, rows);
  // Tested before anything is copied, so that a failure leaves the first drawing whole.
  if (drawn.format() != poppler::image::format_argb32 || drawn.width() != columns || drawn.height() != rows) return fail("no picture");
  for (int y = 0; y < rows; ++y) {
    std::copy_n(drawn.const_data() + ptrdiff_t{y} * drawn.bytes_per_row(), size_t{4} * picture.width,
                picture.bytes.data() + size_t{4} * picture.width * static_cast<size_t>(y));
  }
  return {};
}

}  // namespace

bool can_be_read(const OpenPdf& pdf) {
  posix_fadvise(pdf.file->get(), 0, 1 << 20, POSIX_FADV_DONTNEED);  // memory may still hold what the drive no longer gives
  char first;
  // An empty file gives no byte and so counts as unreadable. An error from file_facts equals no
  // facts and gives false too.
  return pread(pdf.file->get(), &first, 1, 0) == 1 && file_facts(*pdf.file) == pdf.facts;
}

Result<OpenPdf> open_pdf_document(const std::filesystem::path& path) {
  // Set once for the whole process by the first call, while the flag behind it belongs to each
  // thread.
  [[maybe_unused]] static const guint listener = g_log_set_handler("Poppler", G_LOG_LEVEL_MASK, note_message, nullptr);
  auto file = std::make_shared<const FileDescriptor>(::open(path.c_str(), O_RDONLY | O_CLOEXEC));
  if (!*file) return fail(trf("cannot open PDF file: {}", "không mở được tệp PDF: {}", system_error(errno).text));
  // Taken before the library reads the file, so that one written over during loading no longer
  // matches in can_be_read.
  const FileFacts facts = TRY(file_facts(*file));
  std::unique_ptr<GFile, Release> name(g_file_new_for_path(path.c_str()));
  std::unique_ptr<char, decltype(&g_free)> address(g_file_get_uri(name.get()), g_free);
  GError* reason = nullptr;
  PopplerDocument* opened = poppler_document_new_from_file(address.get(), nullptr, &reason);
  if (!opened) {
    const std::string text = reason ? reason->message : "";
    if (reason) g_error_free(reason);
    return fail(trf("PDF is corrupt or password-protected: {}", "PDF hỏng hoặc có mật khẩu: {}", text));
  }
  // The document is owned from here on, so the return below releases it as well.
  OpenPdf pdf{std::shared_ptr<void>(opened, Release()), std::move(file), facts, 0};
  const int pages = poppler_document_get_n_pages(opened);
  if (pages <= 0) return fail(tr("PDF has no pages", "PDF không có trang nào"));
  pdf.page_count = static_cast<uint32_t>(pages);
  return pdf;
}

// A page that can't be loaded has the size 0 x 0.
PdfPageSize pdf_page_size(const OpenPdf& pdf, uint32_t page) {
  PdfPageSize size;
  if (const Page found = get_page(pdf, page)) poppler_page_get_size(found.get(), &size.width, &size.height);
  return size;
}

Result<BgraImage> render_pdf_page(const OpenPdf& pdf, uint32_t page, Size box) {
  const Page found = get_page(pdf, page);
  if (!found) return fail(tr("the page is damaged", "trang bị hỏng"));
  double width = 0, height = 0;
  poppler_page_get_size(found.get(), &width, &height);
  if (!(width > 0) || !(height > 0)) return fail(tr("the page has no size", "trang không có kích thước"));

  const Size size = fit_size(width, height, box);
  BgraImage picture;
  picture.width = static_cast<uint32_t>(size.w);
  picture.height = static_cast<uint32_t>(size.h);
  picture.bytes.assign(size_t{4} * picture.width * picture.height, 0xff);  // white paper
  // Cairo draws straight into the picture's bytes, which therefore must not move until the surface
  // is finished. This format ignores the fourth byte of a pixel.
  cairo_surface_t* surface =
      cairo_image_surface_create_for_data(picture.bytes.data(), CAIRO_FORMAT_RGB24, size.w, size.h, 4 * size.w);
  cairo_t* cairo = cairo_create(surface);
  cairo_scale(cairo, size.w / width, size.h / height);
  // A message left from opening the document or from an earlier page would cause a needless second
  // drawing.
  misses_font = false;
  poppler_page_render(found.get(), cairo);
  const cairo_status_t status = cairo_status(cairo);
  cairo_destroy(cairo);
  cairo_surface_finish(surface);
  cairo_surface_destroy(surface);
  if (status != CAIRO_STATUS_SUCCESS) return fail(cairo_status_to_string(status));
  // If this fails, the first drawing is kept.
  if (misses_font) (void)draw_with_other_fonts(pdf, std::clamp(page, 1u, pdf.page_count) - 1, width, height, picture);
  // The library leaves out what it can't read, and says nothing.
  if (!can_be_read(pdf)) return fail(tr("the file can no longer be read", "không đọc được tệp nữa"));
  return picture;
}

}  // namespace zuno
