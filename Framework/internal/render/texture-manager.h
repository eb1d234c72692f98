// The intermediates of the renders in progress: what one program computed and others read.
#pragma once
#include <map>
#include <memory>
#include <mutex>
#include <set>

#include "device/surface-cache.h"

namespace VL {

class Context;

// The result of one program for one region. Whoever still reads it holds it.
class intermediate_t {
 public:
  virtual ~intermediate_t() = default;  // backends free their texture

  SurfaceUse surface;  // none behind a plain texture
  Texture texture;
  DestinationDescriptor stored;  // as it was asked for
  LXRect roi = LXRectNull;
  bool needsRendering = true;  // false when an earlier render left the pixels
};
using Intermediate = std::shared_ptr<intermediate_t>;

const Ref<Plexa>& empty_surface();  // one clear pixel, for what has no region

class TextureManager {
 public:
  virtual ~TextureManager() = default;

  struct Request {
    const IntermediateDescriptor& descriptor;
    NodeContentDigest digest;
    LXRect region;
    uint64_t step;  // surfaces are rounded up to it, so that more requests can share them
  };
  virtual Intermediate create_intermediate(const Request&) = 0;  // null when there is no memory for it
  // One that an earlier render made of the same content, if it is still there, also as a part of more.
  virtual Intermediate find_intermediate(const Request&) { return nullptr; }
  // Its pixels as a texture that decodes sRGB. It lives as long as the intermediate.
  virtual Texture decoding_texture(intermediate_t& i) { return i.texture; }
  // Its last reader has been handed to the backend.
  virtual void retire(const Intermediate&) {}
  // The memory that is kept for later intermediates outside the surface cache, and how to give up all but some of them.
  virtual uint64_t wiredBytes() const { return 0; }
  virtual void purge_intermediates(uint64_t keep) {}

  // By the region that it was made for, until that region's last reader has it.
  void add_intermediate_for_node(const roiKey&, Intermediate);
  Intermediate get_intermediate_for_node(const roiKey&) const;
  Intermediate release_intermediate_for_node(const roiKey&);
  void release_all_intermediates();  // pending ones too

  // What a pass is about to read stays, whatever the memory.
  void add_to_pending(const roiKey&);
  void remove_from_pending(const roiKey&);
  // Lets go of an intermediate that is not pending and is cheap to make again when a reader wants it. Returns its
  // bytes, 0 when there is none.
  uint64_t releaseDeepIntermediate();

 protected:
  // How the surface cache knows an intermediate.
  static SurfaceContent content_of(const Request&, const Context&);

 private:
  mutable std::mutex lock_;
  std::map<roiKey, Intermediate> intermediates_;
  std::multiset<roiKey> pending_;
};

}  // namespace VL
