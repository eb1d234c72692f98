/*
 * Pairs PlexaLock() with PlexaUnlock() under the same options, and holds a reference so that the
 * surface outlives the scope.
 */
#pragma once
#include "Plexa/Plexa.h"

// Keeps a surface locked for a scope.
class SurfaceLock {
 public:
  SurfaceLock(const Ref<Plexa>& surface, uint32_t options) : surface_(surface), options_(options) {
    PlexaLock(surface_, options_);
  }
  // A copy would unlock a second time for one lock.
  SurfaceLock(const SurfaceLock&) = delete;
  ~SurfaceLock() { PlexaUnlock(surface_, options_); }

 private:
  const Ref<Plexa> surface_;
  const uint32_t options_;
};
