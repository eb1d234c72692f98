// How fine the sources are that an image is made of.
#pragma once
#include "Velorin/VLImage.h"

struct SourceSamples {
  // As files say of them, whatever their pixels are held in. A watermark's 8 bits say nothing of the scan below it, and
  // metadata that are gone nothing of the pixels. Masks and maps count for nothing below a picture: they are read
  // without colours.
  bool deep = false, isFloat = false;

  int32_t heldBits = 0;   // of the finest pixels, whatever a file says of them
  bool whole = false;     // the image's own values are theirs, from 0 to 1
  bool straight = false;  // some come with colours that alpha hasn't been multiplied into

  // Whether bytes hold the image without loss: it has those of its source, in sRGB or as plain numbers.
  bool areBytes() const { return whole && heldBits <= 8 && isUsual_; }

  explicit SourceSamples(const VLImage&);

 private:
  bool isUsual_ = false;

  void add(const BWDictionary* properties);
  void add(const VL::Image& source);
};
