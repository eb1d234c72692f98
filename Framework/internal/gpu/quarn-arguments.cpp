// Binds a program's arguments: its inputs as textures, everything else in one buffer.
#include "core/timer.h"
#include "gpu/argument-writer.h"
#include "gpu/quarn-context.h"
#include "gpu/quarn-program.h"
#include "graph/programs/program-node.h"
#include "graph/programs/texture-sampler.h"
#include "render/textures/sampler-binding.h"
#include "values/buffer.h"

namespace VL {

// Walks the program's arguments in step with the node's objects. The type decides how an object is
// written: images go to bind_sampler(), all else lands in the buffer at the offset that the
// program gives. An early return undoes nothing, so after a non-empty result the buffer, the bound
// inputs and sources may be partly filled.
std::string QuarnContext::bind_arguments(TileTask& task, const parentROI& self, const QuarnProgram& program,
                                         const Output& to, ISize threads, std::vector<uint8_t>& buffer,
                                         std::vector<SurfaceUse>& sources) {
  const auto& node = static_cast<const ProgramNode&>(*self.node);
  const VerboseSignpostTimer timer(vl_signpost_log_render(), index(), node.index(), "bind_arguments", 11);
  const ObjectArray& objects = node.arguments();
  // The loop indexes the objects by the program's count, so this check also keeps it inside the
  // array.
  if (static_cast<int32_t>(objects.size()) != program.num_arguments()) return "the arguments don't fit the program";
  const Affine vertex = node.from_pixels_of(to.place);
  const double w = static_cast<double>(threads.width), h = static_cast<double>(threads.height);
  const double pw = static_cast<double>(program.groupWidth), ph = static_cast<double>(program.groupHeight);

  ArgumentWriter writer(buffer);
  int32_t textures = 0;
  for (int32_t i = 0; i < program.num_arguments(); ++i) {
    const KernelArgumentType type = program.argument_type(i);
    const int32_t offset = program.argument_offset(i);
    const Object* object = objects[static_cast<size_t>(i)].get();
    const auto* vector = object_cast<Vector>(object);
    const auto* sampler = object_cast<TextureSampler>(object);
    const auto* bytes = object_cast<Buffer>(object);
    // The three transforms of the output depend on the node, the output and the thread counts, so
    // the object at such an index isn't looked at.
    if (type == kArgument_vertex_transform) {
      writer.write(offset, vertex);
    } else if (type == kArgument_vertex_transform_packed) {
      writer.write(offset, vertex, pw, ph, w, h);
    } else if (type == kArgument_dest_transform) {
      writer.write(offset, vertex.inverse(), pw, ph, w, h);
    } else if (is_texture(type) && sampler) {
      // Images are numbered in the order they are met, apart from the argument index. The limit is
      // 30, so numbers 0 to 29 pass and the 31st image ends the binding.
      if (static_cast<uint64_t>(textures) >= max_texture_image_units())
        return bwFormat("a kernel reads more than %d images", textures);
      if (!bind_sampler(*this, self, *sampler, textures, type, task, sources))
        return bwFormat("no pixels from %s:%d", sampler->node->short_name(), sampler->node->index());
      ++textures;
    } else if ((type == kArgument_sampler_transform || type == kArgument_sampler_transform_and_extent) && sampler) {
      const Affine m = sampler->transform(*this, node.region_of_child(self, sampler->index));
      const LXRect& r = sampler->rect;
      if (type == kArgument_sampler_transform)
        writer.write(offset, m);
      else
        writer.write(offset, m, r.x, r.y, r.width, r.height);
    } else if (bytes) {
      // A Buffer without data is accepted, and nothing is written at its offset.
      if (bytes->data) writer.write(offset, static_cast<const uint8_t*>(bytes->data->bytes()), bytes->data->length());
    } else if (is_uniform(type) && vector) {
      writer.write(offset, *vector, type);
    } else {
      return bwFormat("argument %d of a program has the wrong type", i);
    }
    // Tested after each argument, so that the message names the one that was too large.
    if (!writer.all_fit()) return bwFormat("argument %d of a program doesn't fit its place", i);
  }
  return {};
}

}  // namespace VL
