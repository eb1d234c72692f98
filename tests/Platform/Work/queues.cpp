/*
 * Tests the order, exclusion, waiting and priorities of work on queues and on the shared pool.
 * Many tests change plain variables without a lock, so that a queue that runs two items at once
 * gives a wrong result. Closures refer to local variables, and so each test waits with `sync`,
 * `Group::wait` or `join` before these go out of scope. Several failures would show as a test that
 * never ends.
 */
#include <gtest/gtest.h>

#include <condition_variable>
#include <thread>

#include "Work/Work.h"

using work::Group;
using work::Queue;

TEST(Queue, RunsInOrderAndSyncSeesAllBefore) {
  const auto queue = Queue::create("order");
  std::vector<int> seen;
  for (int i = 0; i < 20000; i++) {
    queue->async([&, i] { seen.push_back(i); });
    // The item with number i is already queued here, so at i = 1000 the size must be 1001.
    if (i % 1000 == 0) EXPECT_EQ(queue->sync([&] { return seen.size(); }), i + 1u);
  }
  queue->sync([&] {
    ASSERT_EQ(seen.size(), 20000u);
    for (int i = 0; i < 20000; i++) ASSERT_EQ(seen[i], i);
  });
}

TEST(Queue, QueuesOfOneTargetExcludeOneAnother) {
  const auto target = Queue::create("target");
  std::vector<std::shared_ptr<Queue>> queues{target, Queue::create("a", target)};
  // These four reach `target` only through "a", so exclusion has to hold across two levels.
  for (int i = 0; i < 4; i++) queues.push_back(Queue::create("b", queues[1]));
  long plain = 0;  // a lost update or the thread sanitizer shows an overlap
  std::vector<std::thread> threads;
  for (int t = 0; t < 6; t++)
    threads.emplace_back([&, t] {
      for (int i = 0; i < 10000; i++) {
        // The offset `t` makes the threads use different queues at the same i.
        const auto& queue = queues[(i + t) % queues.size()];
        const auto update = [&] { plain++; };
        if (i % 7 == 0)
          queue->sync(update);
        else if (i % 5 == 0)
          queue->soon(update);
        else
          queue->async(update);
      }
    });
  for (auto& t : threads) t.join();
  // Joining the threads only ends the adding of items. This waits for those still queued.
  for (auto& queue : queues) queue->sync([] {});
  EXPECT_EQ(target->sync([&] { return plain; }), 60000);
}

TEST(Queue, WaitsForOthersFromInsideAnItem) {
  std::vector<std::shared_ptr<Queue>> queues;
  for (int i = 0; i < 64; i++) queues.push_back(Queue::create("chain"));
  Group group;
  std::atomic<int> sum = 0;
  // Queue 0 waits for 1, and so on up to 62, which waits for 63. Queue 63 gets no items that wait,
  // so the chain has an end. With 64 in place of 63, it could close to a circle.
  for (int i = 0; i < 2000; i++) queues[i % 63]->async(group, [&, i] { queues[i % 63 + 1]->sync([&] { sum++; }); });
  group.wait();
  EXPECT_EQ(sum, 2000);
}

TEST(Queue, SyncFromInsideStopsWithAMessage) {
  // This style starts the program anew for the death test, as a fork of a process with several
  // threads copies only the calling one.
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  EXPECT_DEATH(
      {
        const auto target = Queue::create("target");
        Queue::create("a", target)->sync([&] { Queue::create("b", target)->sync([] {}); });
      },
      "sync on queue \"b\" from inside \"a\" would never return");
}

TEST(Group, WaitEndsWhenClosuresAreGone) {
  const auto queue = Queue::create("queue");
  for (int i = 0; i < 2000; i++) {
    Group group;
    const auto held = std::make_shared<int>();
    queue->async(group, [held] {});
    work::async(group, [held] {});
    group.wait();
    // Only `held` itself is left. A closure that has run but isn't destroyed yet would still
    // count.
    ASSERT_EQ(held.use_count(), 1);
  }
}

// 300 queues block until the last one runs. The pool knows that `Group::wait` blocks, but not that a condition variable
// does.
TEST(Pool, GrowsWhileItsThreadsBlock) {
  for (const bool known : {true, false}) {
    Group all, gate;
    std::mutex lock;
    std::condition_variable condition;
    bool open = false;
    gate.enter();
    for (int i = 0; i < 300; i++)
      Queue::create("blocked")->async(all, [&, known] {
        if (known) return gate.wait();
        std::unique_lock guard(lock);
        condition.wait(guard, [&] { return open; });
      });
    Queue::create("last")->async(all, [&] {
      gate.leave();
      // Under the lock, no waiter can find `open` false and then miss the notification before it
      // sleeps.
      std::lock_guard guard(lock);
      open = true;
      condition.notify_all();
    });
    all.wait();
  }
}

TEST(ForEach, CallsEachNumberOnceOnAFewThreadsAtOnce) {
  std::vector<int> calls(500);
  std::atomic<int> now = 0, most = 0;
  work::forEach(calls.size(), 3, [&](size_t i) {
    const int running = ++now;
    // Raises `most` to `running`. A failed exchange loads the current value into `seen`, so the
    // loop ends once another thread has stored an equal or higher one.
    for (int seen = most; seen < running && !most.compare_exchange_weak(seen, running);) {
    }
    calls[i]++;
    std::this_thread::sleep_for(std::chrono::microseconds(10));
    now--;
  });
  EXPECT_EQ(calls, std::vector<int>(500, 1));
  EXPECT_LE(most, 3);
  work::forEach(0, 3, [&](size_t) { ADD_FAILURE(); });
}

// Both kinds of work use all cores, in short pieces, so that low work can stop soon.
TEST(Priority, LowWorkRunsWhereHigherWorkLeavesRoomAndAlwaysEnds) {
  const auto piece = [](std::atomic<int>& count) {
    return [&count](size_t) {
      // Spins rather than sleeps, so that each piece really occupies a core.
      for (const auto end = std::chrono::steady_clock::now() + std::chrono::microseconds(300);
           std::chrono::steady_clock::now() < end;) {
      }
      count++;
    };
  };
  const size_t cores = work::processorCount();
  std::atomic<int> low = 0, usual = 0;
  std::atomic<bool> stop = false;
  std::thread background([&] {
    const work::PriorityScope scope(-1);
    while (!stop) work::forEach(64, cores, piece(low));
  });
  while (!low) std::this_thread::yield();
  int before, after;
  {
    const work::PriorityScope scope(0);
    before = low;
    work::forEach(size_t{400} * cores, cores, piece(usual));
    after = low;
  }
  EXPECT_EQ(usual, static_cast<int>(400 * cores));
  // With 8 cores, 3200 usual pieces run, and fewer than 1600 low ones may end in the meantime.
  EXPECT_LT(after - before, usual / 2);
  // Low work continues after the higher work has ended.
  while (low == after) std::this_thread::yield();
  stop = true;
  background.join();
}
