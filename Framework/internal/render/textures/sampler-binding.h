// How programs of backends with textures get their inputs: each sampler argument finds its texture.
#pragma once
#include <vector>

#include "device/surface-cache.h"
#include "format/pixel-format.h"

class LXImage;

namespace VL {

class Bitmap;
class Context;
class ProgramNode;
class TextureSampler;
class TileTask;
enum KernelArgumentType : int32_t;

// Where a pass draws its pixels: into pixels of the destination, or anywhere, by an application's matrices.
enum class Drawn : uint8_t { IntoPixels, Anywhere };

// The slot and the sampler modes for an input of a program.
SamplerSlot slot_of_sampler(const ProgramNode&, const TextureSampler&, int32_t argument, KernelArgumentType, Drawn);

// For backends without 10-bit textures: the format of one plane of a source that has two, or the source's own.
TextureDescriptor texture_of_plane(const TextureDescriptor& source, int32_t plane);

// Binds the pixels that a pass reads of an input to an argument. Returns false if there are none. The caller must keep
// the surfaces in `held` until the device has read them.
bool bind_sampler(Context&, const parentROI& pass, const TextureSampler&, int32_t argument, KernelArgumentType,
                  TileTask&, std::vector<SurfaceUse>& held, Drawn = Drawn::IntoPixels);

// The bytes of an image that has no surface. Null when they are not of that format's size, or too many for a texture.
Ref<Bitmap> pixels_for_texture(const Context&, const Ref<LXImage>&, PixelFormat);

}  // namespace VL
