/*
 * Checks PDFs in three layers: opening and drawing a document, the queue that decides which page
 * is drawn next, and the renderer that joins both with a cache. The queue tests run on one thread
 * and play the worker themselves by calling take and finish, so each order is exact. The renderer
 * tests use two real threads and wait for a state instead of sleeping. Pages are told apart by
 * their grey alone, which make_pdf sets, so a number such as 85 says both which page was drawn and
 * from which version of the file.
 */
#include <sys/stat.h>

#include "media/media_cache.h"
#include "media/pdf_document.h"
#include "media/pdf_planning.h"
#include "media/pdf_renderer.h"
#include "media/picture.h"
#include "media_fixture.h"
#include "state/app.h"
#include "support/lost_drive.h"

namespace zuno {
namespace {

using PdfTest = MediaTest;

// The page keeps its proportions and touches the box on the side that is tighter: 612 x 792 in a
// height of 1080 is 834.5 wide, rounded to 835. A box of nothing still gives one pixel, so that no
// picture is empty.
TEST_F(PdfTest, PagesFillTheBoxOnOneSide) {
  struct Case {
    double width, height;
    Size box, expected;
  };
  for (const Case& c : {Case{612, 792, {1920, 1080}, {835, 1080}}, Case{842, 595, {320, 180}, {255, 180}},
                        Case{960, 540, {0, 0}, {1, 1}}}) {
    const auto pdf = open_pdf_document(make_pdf("a.pdf", 1, c.width, c.height));
    ASSERT_TRUE(pdf) << pdf.error().full();
    const auto picture = render_pdf_page(*pdf, 1, c.box);
    EXPECT_EQ((Size{static_cast<int>(picture->width), static_cast<int>(picture->height)}), c.expected);
  }
}

TEST_F(PdfTest, PageNumbersAreLimitedToTheDocument) {
  const auto pdf = open_pdf_document(make_pdf("a.pdf", 3));
  // The first byte is enough, as all channels of a grey pixel are equal.
  const auto grey = [&](uint32_t page) { return render_pdf_page(*pdf, page, {16, 9})->bytes[0]; };
  // Page 0 shows the first page and page 9 the last, here the third; a number outside the document
  // is no error.
  EXPECT_EQ(grey(0), grey(1));
  EXPECT_GT(grey(1), grey(2));
  EXPECT_EQ(grey(9), grey(3));
}

TEST_F(PdfTest, SaysWhyADocumentDoesNotOpen) {
  const std::string head = "%PDF-1.4\n1 0 obj<</Type/Catalog/Pages 2 0 R>>endobj\n2 0 obj<</Type/Pages/Count 0/Kids[]>>endobj\n";
  // The 32 filler bytes for each of O and U fit no password, so the document can be recognised as
  // encrypted but not be opened.
  const std::string locked = "3 0 obj<</Filter/Standard/V 1/R 2/P -4/O(" + std::string(32, 'o') + ")/U(" +
                             std::string(32, 'u') + ")>>endobj\ntrailer<</Root 1 0 R/Encrypt 3 0 R/ID[(a)(a)]>>";
  // The text before the colon is the program's own, the rest the reason from the system or the PDF
  // library. A document without pages opens well enough for the library and is turned away
  // afterwards.
  const std::pair<std::string, std::string> cases[] = {
      {(folder / "none.pdf").string(), "cannot open PDF file: No such file or directory"},
      {write("torn.pdf", "%PDF-1.7 nothing"), "PDF is corrupt or password-protected: PDF document is damaged"},
      {write("locked.pdf", head + locked), "PDF is corrupt or password-protected: Document is encrypted"},
      {write("empty.pdf", head + "trailer<</Root 1 0 R>>"), "PDF has no pages"}};
  for (const auto& [path, text] : cases) {
    const auto pdf = open_pdf_document(path);
    ASSERT_FALSE(pdf) << path;
    EXPECT_EQ(pdf.error().full(), text);
  }
}

// Each call makes a new object, even for the same key. The paths need not exist, because the queue
// only hands jobs out and does not open files.
PdfFilePtr file(std::string key) { return std::make_shared<PdfFile>(PdfFile{"/" + key, key, "/tmp/" + key}); }
constexpr Size page_box{1920, 1080};

// Now comes before Next, and Next before Preview. Within Now and Preview the latest wish is served
// first, since it is what somebody looks at; within Next the order of asking stays, so 4 comes
// before 5. Asking again can raise a job but not lower it.
TEST(PdfQueue, ServesTheUrgentAndTheLatestFirst) {
  PdfRenderQueue queue;
  const auto ask = [&, f = file("a")](uint32_t page, PdfUrgency urgency) {
    queue.enqueue({f, PdfJobKind::Page, page, page_box}, urgency);
  };
  ask(1, PdfUrgency::Preview);
  ask(2, PdfUrgency::Preview);
  ask(3, PdfUrgency::PreviewNext);
  ask(4, PdfUrgency::Next);
  ask(5, PdfUrgency::Next);
  ask(6, PdfUrgency::Now);
  ask(7, PdfUrgency::Now);
  ask(3, PdfUrgency::Now);          // moves forward
  ask(4, PdfUrgency::PreviewNext);  // stays where it is
  std::vector<uint32_t> order;
  for (int i = 0; i < 7; ++i) order.push_back(queue.take(false)->job.page);
  EXPECT_EQ(order, (std::vector<uint32_t>{3, 7, 6, 4, 5, 2, 1}));
}

TEST(PdfQueue, OneJobAnswersAllWhoAsked) {
  PdfRenderQueue queue;
  const PdfJob job{file("a"), PdfJobKind::Info, 0, {}};
  auto first = make_channel<Result<>>(), second = make_channel<Result<>>();
  queue.enqueue(job, PdfUrgency::Now, 0, std::move(first.sender));
  const auto taken = queue.take(true);
  // The job has been taken but not finished, so this second wish must neither start another run
  // nor be lost.
  queue.enqueue(job, PdfUrgency::Now, 0, std::move(second.sender));  // joins the run
  queue.finish(*taken, fail("broken"));
  EXPECT_EQ((*first.receiver.receive()).error().text, "broken");
  EXPECT_EQ((*second.receiver.receive()).error().text, "broken");
  // The failure is remembered for whoever looks later, but the job is no longer wanted.
  EXPECT_EQ(queue.failure(job), "broken");
  EXPECT_FALSE(queue.is_wanted(job));
  // Nobody works on the queue here, so the wait has to run out. The answer is the time limit and
  // not the earlier failure, so asking again is a new attempt.
  EXPECT_EQ(queue.submit_and_wait(job, std::chrono::seconds(0)).error().text, "PDF render exceeded 0 s");
}

// Page 2 is wanted by both clients and outlives the one that leaves; page 1 was wanted by that one
// alone and goes.
TEST(PdfQueue, WhoLeavesTakesOnlyItsOwnWishesAlong) {
  PdfRenderQueue queue;
  const uint64_t left = queue.new_client(), other = queue.new_client();
  const auto page = [f = file("a")](uint32_t number) { return PdfJob{f, PdfJobKind::Page, number, page_box}; };
  queue.enqueue(page(1), PdfUrgency::Preview, left);
  queue.enqueue(page(2), PdfUrgency::Preview, left);
  queue.enqueue(page(2), PdfUrgency::PreviewNext, other);
  queue.withdraw(left);
  EXPECT_FALSE(queue.is_wanted(page(1)));
  EXPECT_TRUE(queue.is_wanted(page(2)));
}

TEST(PdfQueue, ADocumentCanBePlannedAgainAtAnyMoment) {
  PdfRenderQueue queue;
  const PdfFilePtr document = file("a");
  queue.plan(document, {page_box});
  const auto plan = queue.take(false);
  // A plan starts as a single job, because the number of pages is known only to the worker that
  // opens the document. This call turns it into one job per page and box.
  queue.expand_plan(*plan, 3);
  queue.plan(document, {page_box});  // between the expansion and its end
  queue.finish(*plan, {});
  // The pages of the first expansion are dropped, so the total is 0 until the new plan has been
  // expanded. The end of the old run must not count for the new one.
  EXPECT_EQ(queue.progress_of("/a")->total, 0);
  const auto again = queue.take(false);
  ASSERT_EQ(again->job.kind, PdfJobKind::Plan);
  queue.expand_plan(*again, 3);
  queue.finish(*again, {});
  // Moves page 3 ahead of the others, which keep their order: 3, 1, 2.
  queue.promote(document, 3, 3);
  std::vector<uint32_t> order;
  for (int i = 0; i < 3; ++i) {
    const auto page = queue.take(false);
    order.push_back(page->job.page);
    // Failures count as done, or a single bad page would keep the progress from ever reaching its
    // total.
    queue.finish(*page, fail("a failed page is done too"));
  }
  EXPECT_EQ(order, (std::vector<uint32_t>{3, 1, 2}));
  EXPECT_EQ(queue.progress(), (std::vector<PrerenderProgress>{{"/a", "a", 3, 3, 3, page_box}}));
}

// All three jobs have the same urgency, so only setting the file aside can let the other one
// through.
TEST(PdfQueue, APageThatTakesForEverHoldsUpItsOwnFileOnly) {
  PdfRenderQueue queue;
  const PdfFilePtr endless = file("endless"), other = file("a");
  for (uint32_t page = 1; page <= 2; ++page) queue.enqueue({endless, PdfJobKind::Page, page, page_box}, PdfUrgency::Next);
  queue.enqueue({other, PdfJobKind::Page, 1, page_box}, PdfUrgency::Next);
  const auto taken = queue.take(true);
  queue.set_aside(*taken, "too long");
  // Page 2 was never taken, yet it fails with the same words: the whole file is set aside, not
  // just the page.
  EXPECT_EQ(queue.failure({endless, PdfJobKind::Page, 2, page_box}), "too long");
  EXPECT_EQ(queue.take(true)->job.file, other);
  // The late end of the run lifts the block: the failure is gone and page 2 is handed out after
  // all.
  queue.finish(*taken, {});  // after all
  EXPECT_EQ(queue.failure({endless, PdfJobKind::Page, 2, page_box}), std::nullopt);
  EXPECT_EQ(queue.take(true)->job.page, 2);
}

// The real threads on real files.
class RendererTest : public MediaTest {
 protected:
  RendererTest() {
    urgent_ = std::thread([this] { renderer.work(true); });
    other_ = std::thread([this] { renderer.work(false); });
  }
  ~RendererTest() override {
    // Closing the queue lets both work loops return. The joins must follow here, before the
    // renderer is destroyed and before the base class removes the folder the threads may write to.
    renderer.queue.close();
    urgent_.join();
    other_.join();
  }
  // The grey of a page as the output page would load it.
  int shown(PdfView& view, uint32_t page) {
    view.want_page(page, page_box, PdfPriority::OnAir);
    EXPECT_TRUE(wait_until([&] { return view.page_state(page, page_box) == PdfPageState::Ready; }));
    const auto bytes = renderer.cache.read(view.page_address(page, page_box).substr(7));
    return bytes ? decode_page_jpeg(*bytes)->bytes[0] : -1;
  }

  PdfRenderer renderer{nullptr};

 private:
  std::thread urgent_, other_;
};

TEST_F(RendererTest, ShowsTheNewPagesOfAChangedFile) {
  const std::string path = make_pdf("a.pdf", 2);
  auto view = renderer.open_view(path);
  ASSERT_TRUE(view) << view.error().full();
  EXPECT_EQ((*view)->page_count(), 2);
  EXPECT_EQ(shown(**view, 2), 0);
  // The place of the page depends on the version of the file, so it has to be found before the
  // file is overwritten.
  const std::filesystem::path drawn = (*identify_pdf(path))->page_file(2, page_box);
  // A page can be ready before it has reached the disk, hence the separate wait.
  ASSERT_TRUE(wait_until([&] { return std::filesystem::exists(drawn); }));

  make_pdf("a.pdf", 3, 960, 540, 0.8);
  EXPECT_FALSE((*view)->outdated());  // nobody has looked yet
  auto changed = renderer.open_view(path);
  EXPECT_TRUE((*view)->outdated());
  EXPECT_FALSE((*changed)->outdated());
  EXPECT_EQ((*changed)->page_count(), 3);
  // The last page is as dark as make_pdf was told: 0.8 * 255 = 204. JPEG may be off by a little.
  EXPECT_NEAR(shown(**changed, 3), 204, 2);

  // What is on air stays when its screen gets another size.
  const Size larger{1280, 720};
  (*view)->want_page(2, larger, PdfPriority::OnAir);
  ASSERT_TRUE(wait_until([&] { return (*view)->page_state(2, larger) == PdfPageState::Ready; }));
  const auto bytes = renderer.cache.read((*view)->page_address(2, larger).substr(7));
  ASSERT_TRUE(bytes);
  // Still the black of the old file. Page 2 of the new one would have 1 - 0.2 * 2 / 3 of white, or
  // 221.
  EXPECT_EQ(decode_page_jpeg(*bytes)->bytes[0], 0);
}

TEST_F(RendererTest, AChangedFileIsNoticedAlsoWhenNobodyAsksForIt) {
  const std::string path = make_pdf("a.pdf", 1);
  auto view = renderer.open_view(path);
  ASSERT_TRUE(view) << view.error().full();
  App app;
  Cue cue;
  cue.kind = SourceKind::Pdf;
  cue.source = path;
  // The pump learns of the file only through the show, so the cue has to be in it.
  app.shared->show.lock()->cues.push_back(std::make_shared<const Cue>(cue));
  make_pdf("a.pdf", 2);
  make_pdf_renderer({});
  std::thread pump([&] { prerender_progress_pump(app); });
  // Nobody opens the file again here, unlike in the test before. A failure must not end the test
  // at once either, for the thread has to be joined first.
  EXPECT_TRUE(wait_until([&] { return (*view)->outdated(); }));
  app.exiting = true;
  pump.join();
}

TEST_F(RendererTest, PrerendersTheWholeDocumentAgainWhenItsFolderIsGone) {
  const std::string path = make_pdf("a.pdf", 5);
  const PdfFilePtr document = *identify_pdf(path);
  // The first round draws everything, the second finds it all on disk, and the third has to start
  // over because the folder was removed in between.
  for (int round = 0; round < 3; ++round) {
    renderer.queue.plan(document, {{640, 360}, page_box});
    ASSERT_TRUE(wait_until([&] {
      const auto progress = renderer.queue.progress_of(path);
      // Two boxes for 5 pages make 10. The total is compared as well, since a plan that has not
      // been expanded yet has a total of 0.
      return progress->total == 10 && progress->done == 10;
    }));
    for (uint32_t page = 1; page <= 5; ++page) {
      EXPECT_TRUE(std::filesystem::exists(document->page_file(page, page_box)));
      EXPECT_TRUE(std::filesystem::exists(document->thumbnail_file(page)));
    }
    if (round == 1) std::filesystem::remove_all(document->folder);  // the round before found everything made
  }
  auto view = renderer.open_view(path);
  EXPECT_EQ((*view)->thumbnail(5), document->thumbnail_file(5).string());
}

TEST_F(RendererTest, ATornPageFileIsMadeAnew) {
  const std::string path = make_pdf("a.pdf", 1);
  const PdfFilePtr document = *identify_pdf(path);
  // Begins like a JPEG, so the damage shows only when the page is decoded.
  std::ofstream(document->page_file(1, page_box)) << "\xff\xd8 torn";
  EXPECT_EQ(shown(**renderer.open_view(path), 1), 0);
  // The good page is also written over the torn one, or each later start would stumble over it
  // again. That may happen after the page was shown.
  ASSERT_TRUE(wait_until([&] { return read_page_jpeg(document->page_file(1, page_box)).has_value(); }));
}

TEST_F(RendererTest, ADocumentIsShownAlsoWhenNothingCanBeKeptOfIt) {
  std::filesystem::create_directories(folder / "data/cache");
  // A plain file takes the place of the folder for PDFs, so every attempt to make folders below it
  // fails. Pages must then come from memory alone.
  write("data/cache/pdf", "no folder can be made here");
  auto view = renderer.open_view(make_pdf("a.pdf", 2));
  ASSERT_TRUE(view) << view.error().full();
  EXPECT_EQ(shown(**view, 2), 0);
}

TEST_F(RendererTest, NoPageIsDrawnOfAFileThatCannotBeRead) {
  const std::string path = make_pdf("a.pdf", 3);
  // Opened before the drive is lost, so the drawing itself meets the error and not the opening.
  const OpenPdf open = *open_pdf_document(path);
  auto view = renderer.open_view(path);
  EXPECT_NEAR(shown(**view, 2), 85, 2);
  lose_drive_of(path);
  // An error is wanted here and not a blank page, which would otherwise be kept and shown as if it
  // were the real one.
  EXPECT_FALSE(render_pdf_page(open, 3, page_box));
  EXPECT_EQ(shown(**view, 3), 0);  // the drive is back
}

TEST_F(RendererTest, AFailureReachesTheSession) {
  const std::string path = make_pdf("a.pdf", 2);
  const PdfFilePtr document = *identify_pdf(path);
  // A stored page count and a stored first page are put in place by hand. The 90 is a grey that
  // the PDF itself does not contain, so it proves where page 1 came from.
  std::ofstream(document->folder / "doc.json") << R"({"pages":2})";
  const auto drawn = encode_page_jpeg({std::vector<uint8_t>(4 * 16 * 9, 90), 16, 9});
  ASSERT_TRUE(write_cache_file(document->page_file(1, page_box), drawn->data(), drawn->size()));
  auto view = renderer.open_view(path);  // knows the page count without opening the document
  // From here on page 1 can come only from the disk, while page 2 needs the document and has to
  // fail.
  std::filesystem::remove(path);
  EXPECT_EQ(shown(**view, 1), 90);  // drawn before
  (*view)->want_page(2, page_box, PdfPriority::OnAir);
  ASSERT_TRUE(wait_until([&] { return (*view)->page_state(2, page_box) == PdfPageState::Failed; }));
  // The session gets the whole chain of reasons: the step that failed, then the message of
  // open_pdf_document with the system's text.
  EXPECT_EQ((*view)->page_error(2, page_box), "open PDF: cannot open PDF file: No such file or directory");
}

TEST_F(RendererTest, ADocumentWhoseDriveHasGoneAwayHoldsUpNoOther) {
  const std::string lost = folder / "away.pdf";
  ASSERT_EQ(mkfifo(lost.c_str(), 0600), 0);  // whoever opens it waits for ever
  std::ofstream((*identify_pdf(lost))->folder / "doc.json") << R"({"pages":40})";
  auto left = renderer.open_view(lost);
  // Far more wishes than the renderer has threads, with the same priority as the page wanted
  // below. If each were let wait on the pipe, no thread would be left.
  for (uint32_t page = 1; page <= 40; ++page) (*left)->want_page(page, page_box, PdfPriority::OnAir);
  auto view = renderer.open_view(make_pdf("a.pdf", 2));
  ASSERT_TRUE(view) << view.error().full();
  EXPECT_EQ(shown(**view, 2), 0);
}

}  // namespace
}  // namespace zuno
