// Counts the threads and queued items at each priority, so that giveWay() knows when the CPUs are taken. For this
// layer.
#pragma once
#include "Work/Priority.h"

namespace work {

// The priority at which this thread is counted; None while it waits.
Priority currentPriority();
Priority exchangePriority(Priority);  // returns the one before

void countQueued(Priority, int change);

void resetPriorityCounts();  // in a child of fork(): leaves only this thread's

}  // namespace work
