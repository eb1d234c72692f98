#pragma once
#include "Sightline/Request.h"
#include "Velorin/VLImageProcessorKernel.h"

// Base class of processors that pass their whole input to a vision request, and return the map that it makes.
class MapProcessor : public VLImageProcessorKernel {
 public:
  // The request gets the image in sRGB, and its map counts as sRGB, too. Returns the empty image on failure.
  Ref<VLImage> mapOf(const Ref<VLImage>& picture, const LXRect& extent,
                     const Ref<BWDictionary>& arguments = nullptr) const;

  LXRect roiForInput(int, const Ref<BWDictionary>& arguments, const LXRect&) const final;
  VLFormat formatForInputAtIndex(int, const Ref<BWDictionary>&) const final { return kVLFormatBGRA8; }
  bool allowPartialOutputRegion() const final { return false; }
  bool processWithInputs(const Inputs&, const Ref<BWDictionary>& arguments, const Ref<VLImageProcessorOutput>&,
                         Ref<BWError>*) const final;

 protected:
  virtual const char* errorDomain() const = 0;
  virtual Ref<OQRequest> request(const BWDictionary& arguments) const = 0;
  // Checks the map that the request made of an image. It may be nil.
  virtual bool accepts(const Ref<Plexa>& map, const LXRect& picture, Ref<BWError>*) const = 0;
  static bool fail(Ref<BWError>*, const char* domain, const char* message);
};
