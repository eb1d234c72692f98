// The data of a surface, for the files of this layer only.
#pragma once
#include <atomic>
#include <mutex>

#include "Basework/Dictionary.h"
#include "Plexa/DeviceWork.h"
#include "Plexa/Purgeable.h"

struct Plexa::Contents {
  PlexaProperties properties;
  PlexaPlane whole;  // the whole surface, described as a single plane
  Ref<Plexa> owner;  // the surface whose memory this one shares, if any
  std::shared_ptr<PlexaPurgeablePages> pages = std::make_shared<PlexaPurgeablePages>(0);
  char* base = nullptr;
  uint32_t id = 0;
  std::atomic<uint32_t> seed = 0;
  std::atomic<uint32_t> locks = 0;
  std::mutex lock;  // guards the members below
  Ref<BWDictionary> values = make<BWDictionary>();
  std::vector<std::function<void()>> releaseBlocks;
  std::vector<std::shared_ptr<const void>> kept;
  std::shared_ptr<const PlexaDeviceWork> writer;  // the last work that writes
  PlexaDeviceWork::List readers;                  // work that reads, and was added after `writer`

  Contents& ofMemory() { return owner ? owner->contents->ofMemory() : *this; }
};
