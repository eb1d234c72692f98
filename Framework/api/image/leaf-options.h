// What the ways to make an image from pixels have in common: reading their options, and the steps behind the source.
#pragma once
#include "Velorin/VLImage.h"
#include "core/complaints.h"
#include "graph/nodes/sources/leaf-node.h"

// Options that only the library gives.
inline constexpr const char* kSurfaceFormat = "VLImageSurfaceFormat";  // of the pixels, where no surface is of it
inline constexpr const char* kAlphaSkip = "kVLImageAlphaSkip";
inline constexpr const char* kAsStored = "kVLImageAsStored";  // an OpenGL texture's values, never decoded
inline constexpr const char* kRequestSurfaceFormat = "kVLImageRequestSurfaceFormat";  // of pictures made on demand

// Set only when it is the object for true: a number does not set it.
bool optionFlag(const BWDictionary* options, const char* key);
// The first of the keys that is there, as a truth value of any kind.
bool optionBool(const BWDictionary* options, std::initializer_list<const char*> keys, bool standard);

float OptionHeadroom(const BWDictionary* options);  // 0 for none, or from 1 on
// 0 when the key gives none. The messages name the key.
uint64_t getContentDigestFromOptions(const BWDictionary* options, const char* key = kVLImageContentDigest);

// Metadata as an image keeps it.
Ref<BWDictionary> dictionaryDeepCopy(const BWDictionary*);
Ref<BWDictionary> dictionaryDeepCopyExceptOrientation(const BWDictionary*);

// The space in which a source's values are. None, and no colour matching, for the null object or when colour management
// is off.
Ref<LXColorSpace> matchingSpace(const BWDictionary* options, const std::function<Ref<LXColorSpace>()>& own);

// The options that all sources read in one way. `caller` is the method's name for the log.
struct LeafOptions {
  LeafOptions() = default;
  LeafOptions(const BWDictionary* options, const char* caller);
  VL::SourceModes modes;  // alpha is the source's own affair
  bool clearEdges = false, flipped = true, toneMap = false;
  Ref<BWDictionary> properties;
  Ref<BWObject> depthData, portraitMatte, segmentationMatte;
  void takeCompanions(const BWDictionary* options);  // these three
  int orientation = 0;
  float headroom = 0;
  uint64_t digest = 0;
  VL::PixelMemory memory;  // from which a provider copies
};
// With clear edges or without.
VL::AlphaMode alphaMode(VL::AlphaMode, bool clearEdges);

// Over the source: colour matching when there is a space, the flip that puts its first row on top, its orientation.
Ref<VLImage> finishedLeaf(Ref<VL::Image> leaf, ISize, const Ref<LXColorSpace>&, const LeafOptions&);

// The whole image over a block. Of the dictionary only alpha, tiles and what providers alone have are read.
Ref<VLImage> providedImage(VLImage::ProviderBlock, ISize, VLFormat, const Ref<LXColorSpace>&,
                           const Ref<BWDictionary>& options, LeafOptions, bool surfaceCache = true);

// The options in a dictionary that may be changed.
Ref<BWDictionary> editableOptions(const Ref<BWDictionary>&);
// Remembers what an image was made from, unless options changed how it looks.
Ref<VLImage> withOriginal(Ref<VLImage>, const Ref<BWObject>& original, const BWDictionary* options);
