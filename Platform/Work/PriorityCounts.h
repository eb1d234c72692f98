// Counts the threads and queued items at each priority, so that giveWay() knows when the CPUs are taken. For this
// layer.
#pragma once
#include "Work/Priority.h"

namespace work {

// The priority at which this thread is counted; None while it waits.
Priority currentPriority();
Priority exchangePriority(Priority);  // returns the previous priority

void countQueued(Priority, int change);

void resetPriorityCounts();  // for a child of fork(): counts only the calling thread

}  // namespace work
