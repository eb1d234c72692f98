// The precision of the sources of an image.
#pragma once
#include "Velorin/VLImage.h"

struct SourceSamples {
  // Whether any source has more than 8 bits per channel, or floats: as its metadata say, or else its pixel format.
  // Masks and maps, which are read without colour matching, don't count if the image has colours.
  bool deep = false, isFloat = false;

  int32_t heldBits = 0;   // the most bits per channel in the pixel formats of the sources, whatever the metadata say
  bool whole = false;     // whether the image's values are those of its sources, from 0 to 1
  bool straight = false;  // whether some source isn't premultiplied

  // Whether 8 bits hold the image without loss: its values are those of its source, in sRGB or as plain numbers.
  bool areBytes() const { return whole && heldBits <= 8 && isUsual_; }

  explicit SourceSamples(const VLImage&);

 private:
  bool isUsual_ = false;

  void add(const BWDictionary* properties);
  void add(const VL::Image& source);
};
