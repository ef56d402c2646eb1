/*
 * Turns the callbacks of a running slide show into a small state that other threads can read or
 * wait for. The callbacks that matter go through change(), which edits the state under the lock,
 * wakes the waiters and then calls news_. The start of a transition resets the state for the next
 * slide, click effects raise its count, and the end of the animations makes it still.
 */
#pragma once

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <functional>
#include <mutex>

#include <com/sun/star/animations/XAnimationNode.hpp>
#include <com/sun/star/beans/NamedValue.hpp>
#include <com/sun/star/presentation/EffectNodeType.hpp>
#include <com/sun/star/presentation/XSlideShowListener.hpp>
#include <cppuhelper/implbase1.hxx>

namespace zuno {

// Where a show stands: the office tells no click number, so its steps are counted. The office waits for every one of
// these calls, which therefore only note what happened.
class ShowEvents : public cppu::WeakImplHelper1<com::sun::star::presentation::XSlideShowListener> {
 public:
  struct State {
    int slides = 0;       // slides shown so far
    int clicks = 0;       // steps done on this one
    bool moving = false;  // its transition runs
    bool still = true;    // every effect of the slide has run
    bool ended = false;   // past the last slide
  };
  explicit ShowEvents(std::function<void()> news) : news_(std::move(news)) {}

  State state() {
    std::lock_guard held(lock_);
    return state_;
  }
  // The test runs with the lock held, so it must not call state() or set_clicks(), which would
  // lock again. False when the limit passes and the test still fails.
  template <class Test>
  bool wait(std::chrono::milliseconds limit, Test test) {
    std::unique_lock held(lock_);
    return changed_.wait_for(held, limit, [&] { return test(state_); });
  }
  void set_clicks(int clicks) {
    change([&](State& state) { state.clicks = clicks; });
  }

  void SAL_CALL slideTransitionStarted() override {
    // In the order of the fields: after 3 slides and 2 clicks this gives 4 slides, 0 clicks,
    // moving, not still, not ended.
    change([](State& state) { state = {state.slides + 1, 0, true, false, false}; });
  }
  void SAL_CALL beginEvent(const com::sun::star::uno::Reference<com::sun::star::animations::XAnimationNode>& node) override {
    const int kind = kind_of(node);
    using namespace com::sun::star::presentation;
    // The root of the slide's effects begins once the transition is over, so moving ends here and
    // slideTransitionEnded() has nothing to do.
    if (kind == EffectNodeType::TIMING_ROOT) change([](State& state) { state.moving = false; });
    // A click group inside another click group belongs to the same step and would count it twice.
    if (kind == EffectNodeType::ON_CLICK && !lies_in_click(node)) {
      change([](State& state) {
        ++state.clicks;
        state.still = false;
      });
    }
  }
  void SAL_CALL slideAnimationsEnded() override {
    change([](State& state) {
      state.still = true;
      state.moving = false;
    });
  }
  void SAL_CALL paused() override {
    change([](State& state) { state.ended = true; });
  }
  void SAL_CALL resumed() override {
    change([](State& state) { state.ended = false; });
  }
  void SAL_CALL endEvent(const com::sun::star::uno::Reference<com::sun::star::animations::XAnimationNode>&) override {}
  void SAL_CALL repeat(const com::sun::star::uno::Reference<com::sun::star::animations::XAnimationNode>&, sal_Int32) override {}
  void SAL_CALL slideTransitionEnded() override {}
  void SAL_CALL slideEnded(sal_Bool) override {}
  void SAL_CALL hyperLinkClicked(const rtl::OUString&) override {}
  void SAL_CALL disposing(const com::sun::star::lang::EventObject&) override {}

 private:
  static int kind_of(const com::sun::star::uno::Reference<com::sun::star::animations::XAnimationNode>& node) {
    for (const auto& entry : node->getUserData()) {
      sal_Int16 kind = 0;
      if (entry.Name == "node-type" && (entry.Value >>= kind)) return kind;
    }
    // Also when the entry holds another type; 0 equals neither of the kinds that are asked for.
    return 0;
  }
  // Files of PowerPoint 2007 mark the group around an effect as a click, too.
  static bool lies_in_click(const com::sun::star::uno::Reference<com::sun::star::animations::XAnimationNode>& node) {
    using com::sun::star::uno::UNO_QUERY;
    com::sun::star::uno::Reference<com::sun::star::animations::XAnimationNode> around(node->getParent(), UNO_QUERY);
    // Goes up until a parent is missing or is no animation node: the query then gives null.
    for (; around.is(); around.set(around->getParent(), UNO_QUERY)) {
      if (kind_of(around) == com::sun::star::presentation::EffectNodeType::ON_CLICK) return true;
    }
    return false;
  }
  template <class Change>
  void change(Change change) {
    {
      std::lock_guard held(lock_);
      change(state_);
      changed_.notify_all();
    }
    // Called after the lock is released, so that it may ask for state() itself.
    news_();
  }

  std::function<void()> news_;
  std::mutex lock_;
  std::condition_variable changed_;
  State state_;
};

}  // namespace zuno
