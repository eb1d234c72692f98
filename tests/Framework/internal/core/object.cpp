/*
 * Checks when reference-counted objects die, and how they print. Outside performDeferredRoot the
 * last release destroys at once; inside, destruction waits for the end of the scope. The tests
 * watch this through the count of live objects of one type, which spans threads, so each has to
 * leave it at 0 for the next.
 */
#include "core/object.h"

#include <gtest/gtest.h>

#include <thread>

#include "Work/Work.h"
#include "core/print.h"

using namespace VL;

namespace {

// Each link owns the next, so destroying the head directly would nest the destructors, one level
// for each link.
struct Link final : Object, InstanceCounted<Type::Buffer> {
  static constexpr Type kType = Type::Buffer;
  Type type() const override { return kType; }
  void print(FILE* stream, int) const override { VL::fprintf(stream, "link"); }
  Ref<Link> next;

  static Ref<Link> chain(int length) {
    Ref<Link> head;
    for (int i = 0; i < length; i++) {
      auto link = make<Link>();
      link->next = std::move(head);
      head = std::move(link);
    }
    return head;
  }
};

}  // namespace

TEST(Object, ALongChainIsDestroyedWithinItsScope) {
  auto chain = Link::chain(100000);
  EXPECT_EQ(Object::liveCount(Type::Buffer), 100000);
  Object::performDeferredRoot([&] {
    chain = nullptr;
    // The reference is gone, yet the 100000 links live until the scope ends.
    EXPECT_EQ(Object::liveCount(Type::Buffer), 100000);
  });
  EXPECT_EQ(Object::liveCount(Type::Buffer), 0);
}

TEST(Object, ScopesRunSideBySideAndInsideOneAnother) {
  std::vector<std::thread> threads;
  for (int t = 0; t < 8; t++)
    threads.emplace_back([] {
      for (int i = 0; i < 20; i++) {
        auto a = Link::chain(1000), b = Link::chain(1000);
        Object::performDeferredRoot([&] {
          a = nullptr;
          Object::performDeferredRoot([&] { b = nullptr; });
        });
      }
    });
  for (auto& t : threads) t.join();
  EXPECT_EQ(Object::liveCount(Type::Buffer), 0);
}

TEST(Object, OutsideAScopeTheLastReleaseDestroys) {
  const auto queue = work::Queue::create("other");
  const auto releaseNow = [] {
    auto link = make<Link>();
    const Ref<Link> second = link;
    link = nullptr;
    EXPECT_EQ(second->refCount(), 1u);
    const_cast<Ref<Link>&>(second) = nullptr;
    EXPECT_EQ(Object::liveCount(Type::Buffer), 0);
  };
  releaseNow();
  // The queue's work isn't part of the surrounding scope, so its last release must destroy at once
  // even while that scope is open.
  Object::performDeferredRoot([&] { queue->sync(releaseNow); });
}

TEST(Object, HasATypeNameAndADescription) {
  EXPECT_STREQ(name_for_type(Type::TextureImage), "TextueImage");
  for (uint32_t value : {26u, 89u, ~0u}) EXPECT_STREQ(name_for_type(static_cast<Type>(value)), "Unknown");
  const auto link = make<Link>();
  EXPECT_EQ(link->description(), bwFormat("<VL::Object Buffer %p ref=1>", link.get()));
  EXPECT_EQ(object_cast<Link>(link.get()), link.get());

  const auto text = stream_to_string([](FILE* f) {
    for (const LXRect& r : {LXRectInfinite, LXRectNull, LXRect{1, 2, 0, 4}, LXRect{0.5, -2, 1e7, 4}}) fprintf(f, r);
    fprintf(f, Ref<BWString>());
    // The text must be printed as it is, not taken as a format.
    fprintf(f, Ref<BWString>("100%s"));
  });
  EXPECT_EQ(text->str(), "[infinite][null][empty][0.5 -2 1e+07 4]nil100%s");
}
