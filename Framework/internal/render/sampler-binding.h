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

// Where the pixels of a pass are drawn: into pixels of the destination, or wherever a client's matrices put them.
enum class Drawn : uint8_t { IntoPixels, Anywhere };

// How a program reads an input.
SamplerSlot slot_of_sampler(const ProgramNode&, const TextureSampler&, int32_t argument, KernelArgumentType, Drawn);

// What backends without 10-bit textures read of a source: a plane, where there are two, or all of it.
TextureDescriptor texture_of_plane(const TextureDescriptor& source, int32_t plane);

// Binds what a pass reads of an input to an argument, by the context's bind functions; false when there is nothing to
// bind. The surfaces that the device then reads are handed to the caller, who keeps them until it is done.
bool bind_sampler(Context&, const parentROI& pass, const TextureSampler&, int32_t argument, KernelArgumentType,
                  TileTask&, std::vector<SurfaceUse>& held, Drawn = Drawn::IntoPixels);

// The bytes of an image that has no surface. Null when they are not of that format's size, or too many for a texture.
Ref<Bitmap> pixels_for_texture(const Context&, const Ref<LXImage>&, PixelFormat);

}  // namespace VL
