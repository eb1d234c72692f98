// What the process makes once and keeps, such as the static objects of functions.
#pragma once

namespace work {

// Around such making, on any thread: a fork waits for its end, however long it takes. A child would find the thing half
// made, and wait in vain for the thread that was at it. The static objects of all functions of the library are made
// within one, without a word (see Making.cpp).
class Making {
 public:
  Making() { begin(); }
  ~Making() { end(); }
  Making(const Making&) = delete;
  Making& operator=(const Making&) = delete;

  static void begin();
  static void end();
};

bool isMaking();  // whether this thread is within one

// The steps of a fork.
void awaitMaking();
// From here on others begin nothing. False while they make something, and then they go on unless told otherwise.
bool stopMaking(bool inAnyCase = false);
void resumeMaking(bool inChild);

}  // namespace work
