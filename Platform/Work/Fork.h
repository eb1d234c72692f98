// A child of fork() has none of this layer's threads, and starts its own when it needs them. For this layer.
#pragma once

namespace work {

// From here on a fork lets the pool's work end first, so that the child finds no lock held and no queue half served.
void heedForks();

// The steps of that, in their order.
void settlePool();
void holdEvents();
void holdPool();
void releasePool(bool inChild);
void releaseEvents(bool inChild);

}  // namespace work
