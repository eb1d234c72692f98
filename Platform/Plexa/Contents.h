// The inside of a surface.
#pragma once
#include <atomic>
#include <mutex>

#include "Basework/Dictionary.h"
#include "Plexa/DeviceWork.h"
#include "Plexa/Purgeable.h"

struct Plexa::Contents {
  PlexaProperties properties;
  PlexaPlane whole;  // the surface as its own only plane
  Ref<Plexa> owner;  // the surface whose memory this one shows, if any
  std::shared_ptr<PlexaPurgeablePages> pages = std::make_shared<PlexaPurgeablePages>(0);
  char* base = nullptr;
  uint32_t id = 0;
  std::atomic<uint32_t> seed = 0;
  std::atomic<uint32_t> locks = 0;
  std::mutex lock;  // guards what follows
  Ref<BWDictionary> values = make<BWDictionary>();
  std::vector<std::function<void()>> releaseBlocks;
  std::vector<std::shared_ptr<const void>> kept;
  std::shared_ptr<const PlexaDeviceWork> writer;  // the last one
  PlexaDeviceWork::List readers;                  // since then

  Contents& ofMemory() { return owner ? owner->contents->ofMemory() : *this; }
};
