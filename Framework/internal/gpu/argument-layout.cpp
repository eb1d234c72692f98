/*
 * Assigns each argument of a program its byte offset in the buffer. The caller's running end is
 * rounded up to the alignment of the type, becomes the offset and then moves on by the size, so
 * offsets depend on the order in which arguments are added.
 */
#include "gpu/argument-layout.h"

namespace VL {

static constexpr uint64_t aligned(uint64_t offset, uint64_t alignment) {
  // Works only for powers of two. With offset 20 and alignment 16, 35 & ~15 gives 32.
  return (offset + alignment - 1) & ~(alignment - 1);
}

int32_t get_next_offset(KernelArgumentType type, uint64_t& end) {
  const auto place = [&end](uint64_t size, uint64_t alignment) {
    const uint64_t offset = aligned(end, alignment);
    end = offset + size;
    return static_cast<int32_t>(offset);
  };
  switch (type) {
    case kArgument_half: return place(2, 2);
    case kArgument_float:
    case kArgument_half2:
    case kArgument_int:
    case kArgument_uint: return place(4, 4);
    case kArgument_half2x2: return place(8, 4);
    case kArgument_float2:
    case kArgument_half3:
    case kArgument_half4:
    case kArgument_int2:
    case kArgument_uint2: return place(8, 8);
    case kArgument_half3x3: return place(24, 8);
    case kArgument_half4x4: return place(32, 8);
    case kArgument_float2x2: return place(16, 8);
    case kArgument_float3:
    case kArgument_float4:
    case kArgument_int3:
    case kArgument_int4:
    case kArgument_uint3:
    case kArgument_uint4:
    case kArgument_color: return place(16, 16);
    case kArgument_float3x3:
    case kArgument_sampler_transform:
    case kArgument_sampler_transform_row0:
    case kArgument_sampler_transform_row1:
    case kArgument_vertex_transform: return place(48, 16);
    case kArgument_float4x4:
    case kArgument_dest_transform:
    case kArgument_sampler_transform_and_extent:
    case kArgument_vertex_transform_packed: return place(64, 16);
    case kArgument_vertex_transform_row0:
    // The rows take no space of their own: they get the current end, unaligned, and leave it where
    // it is.
    case kArgument_vertex_transform_row1: return static_cast<int32_t>(end);
    default: return -1;
  }
}

int32_t ArgumentLayout::add_bytes(uint64_t length) {
  // After a size of 84, 10 bytes go to offset 96 and the size becomes 106.
  const uint64_t offset = aligned(size, 16);
  size = offset + length;
  return offsets.emplace_back(static_cast<int32_t>(offset));
}

}  // namespace VL
