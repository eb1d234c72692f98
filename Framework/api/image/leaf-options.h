// Shared by all functions that make an image from pixels: they read the same options, and append the same steps.
#pragma once
#include "Velorin/VLImage.h"
#include "core/complaints.h"
#include "graph/nodes/sources/leaf-node.h"

// Options that only the library itself sets. The first is the format of the pixels, if that is one that surfaces can't
// have.
inline constexpr const char* kSurfaceFormat = "VLImageSurfaceFormat";
inline constexpr const char* kAlphaSkip = "kVLImageAlphaSkip";
inline constexpr const char* kAsStored = "kVLImageAsStored";  // an OpenGL texture's values are never decoded
// The format in which to ask an LXImage's provider for a surface.
inline constexpr const char* kRequestSurfaceFormat = "kVLImageRequestSurfaceFormat";

// Whether the option is set to `true`. Other values, such as 1, don't count.
bool optionFlag(const BWDictionary* options, const char* key);
// Returns the first of these options that is given, as a boolean. It can have a value of any kind.
bool optionBool(const BWDictionary* options, std::initializer_list<const char*> keys, bool standard);

float OptionHeadroom(const BWDictionary* options);  // returns at least 1, or 0 if the headroom is unknown
// Returns a digest of the option's value, or 0 if there is none. Messages name the key.
uint64_t getContentDigestFromOptions(const BWDictionary* options, const char* key = kVLImageContentDigest);

// Copies metadata for an image.
Ref<BWDictionary> dictionaryDeepCopy(const BWDictionary*);
Ref<BWDictionary> dictionaryDeepCopyExceptOrientation(const BWDictionary*);

// The colour space of a source's values. Nil, which turns colour matching off, if the option is BWNull or colour
// management is off.
Ref<LXColorSpace> matchingSpace(const BWDictionary* options, const std::function<Ref<LXColorSpace>()>& own);

// The options that all sources read in the same way. `caller` is the name of the method, for the log.
struct LeafOptions {
  LeafOptions() = default;
  LeafOptions(const BWDictionary* options, const char* caller);
  VL::SourceModes modes;  // all modes but alpha, which each source determines itself
  bool clearEdges = false, flipped = true, toneMap = false;
  Ref<BWDictionary> properties;
  Ref<BWObject> depthData, portraitMatte, segmentationMatte;
  void takeCompanions(const BWDictionary* options);  // reads the depth data and the mattes above
  int orientation = 0;
  float headroom = 0;
  uint64_t digest = 0;
  VL::PixelMemory memory;  // the memory from which a provider copies the pixels
};
// Returns the same alpha mode, or with `clearEdges` its variant for a source whose edge pixels are transparent.
VL::AlphaMode alphaMode(VL::AlphaMode, bool clearEdges);

// Appends to a source the colour matching, if there is a space, the flip that puts the first row on top, and the
// orientation.
Ref<VLImage> finishedLeaf(Ref<VL::Image> leaf, ISize, const Ref<LXColorSpace>&, const LeafOptions&);

// Makes an image of a provider block. From `options` it only reads alpha, tiles and what only providers have.
Ref<VLImage> providedImage(VLImage::ProviderBlock, ISize, VLFormat, const Ref<LXColorSpace>&,
                           const Ref<BWDictionary>& options, LeafOptions, bool surfaceCache = true);

// Returns a copy of the options that can be changed.
Ref<BWDictionary> editableOptions(const Ref<BWDictionary>&);
// Stores what the image was made from, unless options changed how it looks.
Ref<VLImage> withOriginal(Ref<VLImage>, const Ref<BWObject>& original, const BWDictionary* options);
