// How the pool keeps count of the work at each priority. For this layer.
#pragma once
#include "Work/Priority.h"

namespace work {

// Of the work that the thread does now. Exchanging it counts the thread there instead; None counts it nowhere, as while
// it waits.
Priority currentPriority();
Priority exchangePriority(Priority);

// Work that waits for a thread counts already.
void countHandedOver(Priority);
class HandedOverScope {
 public:
  explicit HandedOverScope(Priority);
  ~HandedOverScope();
  HandedOverScope(const HandedOverScope&) = delete;
  HandedOverScope& operator=(const HandedOverScope&) = delete;

 private:
  const Priority outer_;
};

void forgetOtherThreads();  // in the child of a fork

}  // namespace work
