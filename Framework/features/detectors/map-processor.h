#pragma once
#include "Sightline/Request.h"
#include "Velorin/VLImageProcessorKernel.h"

// The base of processors that hand their whole input to a request, and whose output is the map that it makes.
class MapProcessor : public VLImageProcessorKernel {
 public:
  // The request sees the picture in sRGB, and its map is taken to be in that too. The empty image on failure.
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
  // Whether what the request has made of a picture, which may be nothing, will do.
  virtual bool accepts(const Ref<Plexa>& map, const LXRect& picture, Ref<BWError>*) const = 0;
  static bool fail(Ref<BWError>*, const char* domain, const char* message);
};
