// The intermediates of the renders in progress, which one program computes and others read.
#pragma once
#include <map>
#include <memory>
#include <mutex>
#include <set>

#include "device/surface-cache.h"

namespace VL {

class Context;

// The result of one program for one region. Its readers hold references to it.
class intermediate_t {
 public:
  virtual ~intermediate_t() = default;  // backends free their texture

  SurfaceUse surface;  // empty for a plain texture
  Texture texture;
  DestinationDescriptor stored;  // how the result is stored, as requested
  LXRect roi = LXRectNull;
  bool needsRendering = true;  // false when an earlier render left the pixels
};
using Intermediate = std::shared_ptr<intermediate_t>;

const Ref<Plexa>& empty_surface();  // one transparent pixel, for inputs without a region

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
  // Returns the same content from an earlier render if it is still there, perhaps as a part of a larger one.
  virtual Intermediate find_intermediate(const Request&) { return nullptr; }
  // Returns a texture of the same pixels that decodes sRGB. It lives as long as the intermediate.
  virtual Texture decoding_texture(intermediate_t& i) { return i.texture; }
  // Called when the last reader was submitted to the backend.
  virtual void retire(const Intermediate&) {}
  // The memory that is kept for later intermediates outside the surface cache; and how to free all but `keep` of them.
  virtual uint64_t wiredBytes() const { return 0; }
  virtual void purge_intermediates(uint64_t keep) {}

  // Intermediates are found by program and region, until the region's last reader was rendered.
  void add_intermediate_for_node(const roiKey&, Intermediate);
  Intermediate get_intermediate_for_node(const roiKey&) const;
  Intermediate release_intermediate_for_node(const roiKey&);
  void release_all_intermediates();  // pending ones too

  // Pending intermediates are about to be read by a pass, so they stay even if memory is short.
  void add_to_pending(const roiKey&);
  void remove_from_pending(const roiKey&);
  // Frees an intermediate that is not pending and is cheap to compute again if another reader needs it. Returns its
  // bytes, 0 if there is none.
  uint64_t releaseDeepIntermediate();

 protected:
  // The key of an intermediate in the surface cache.
  static SurfaceContent content_of(const Request&, const Context&);

 private:
  mutable std::mutex lock_;
  std::map<roiKey, Intermediate> intermediates_;
  std::multiset<roiKey> pending_;
};

}  // namespace VL
