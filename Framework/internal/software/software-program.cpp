#include "software/software-program.h"

#include "kernel/argument-bytes.h"
#include "software/bitmap-sampler.h"
#include "values/buffer.h"
#include "values/vector.h"

namespace VL {

SoftwareDAG::SoftwareDAG(std::string name, std::vector<KernelArgumentType> types, SoftwareDAGDescriptor dag)
    : MainProgram(std::move(name), "", {std::move(types), {}}), dag_(std::move(dag)) {}

std::optional<SoftwareDAG::Arguments> SoftwareDAG::bind(const ObjectArray& objects) const {
  if (static_cast<int32_t>(objects.size()) != num_arguments()) return {};
  Arguments slots(objects.size());
  for (size_t i = 0; i < slots.size(); i++) {
    const KernelArgumentType type = argument_type(static_cast<int32_t>(i));
    if (is_texture(type)) {
      const auto* texture = object_cast<BitmapSampler>(objects[i].get());
      if (!texture) return {};
      slots[i].set(static_cast<const PixelSampler*>(texture));
      continue;
    }
    if (const auto* bytes = object_cast<Buffer>(objects[i].get())) {
      slots[i].set(bytes->data->bytes());
      continue;
    }
    const auto* vector = object_cast<Vector>(objects[i].get());
    if (!vector) return {};
    if (is_uniform(type) && type > kArgument_float4 && type != kArgument_color) {
      copy_argument(*vector, type, slots[i].bytes);
    } else if (is_uniform(type)) {
      slots[i].set(vec4{vector->values[0], vector->values[1], vector->values[2], vector->values[3]});
    } else {
      const float* v = vector->values;
      slots[i].transform = vector->matrix;
      slots[i].extent = {v[9], v[10], v[11], v[12]};  // stored after the matrix, if there is an extent
    }
  }
  return slots;
}

}  // namespace VL
