// From the nodes of a program to the functions that compute it.
#include <map>

#include "core/log.h"
#include "core/timer.h"
#include "device/context.h"
#include "graph/nodes/kernel-node.h"
#include "graph/nodes/sources/leaf-node.h"
#include "graph/programs/program-node.h"
#include "graph/programs/texture-sampler.h"
#include "software/software-program.h"

namespace VL {
namespace {

using Input = SWRendererFunctionInputNode;

class DAGHelper {
 public:
  DAGHelper(const ProgramRequest&, Context&, ObjectArray& arguments);
  bool build();
  std::vector<KernelArgumentType> types;
  SoftwareDAGDescriptor dag;

 private:
  // Where a node is wanted: at a coordinate, which a warp gives or else the pixel itself, and on a path from the root.
  struct Place {
    Input coordinate;
    uint64_t warpDigest;
  };
  struct ImageArguments {
    Input texture, transform, chroma, chromaScale;
    bool encoded;  // with the sRGB curve
  };

  Input argument(KernelArgumentType, Ref<Object>, Input::Kind = Input::kBuffer);
  Input function(const SWFunction& f, SoftwareDAGDescriptor::Inputs inputs, const Object* owner = nullptr) {
    return {dag.add_function(f, std::move(inputs), owner), Input::kOutput};
  }
  Input color(Node&, const Place&);
  Input kernel(const KernelNode&, const Place&);
  Input kernel_argument(const KernelNode&, int32_t argument, int32_t child, const Place&);
  Input read(int32_t input, const Place&);
  const ImageArguments& image(int32_t input);
  Input sampler(const KernelNode&, int32_t argument, int32_t child);
  int32_t input_here() const { return program_.input_at(path_); }

  const ProgramRequest& request_;
  const ProgramNode& program_;
  Context& context_;
  ObjectArray& arguments_;
  std::string path_;
  std::map<uint64_t, Input> colors_;  // of nodes that are computed already
  std::map<uint64_t, ImageArguments> images_;
  bool good_ = true;
};

DAGHelper::DAGHelper(const ProgramRequest& request, Context& context, ObjectArray& arguments)
    : types(arguments.size(), kArgument_vertex_transform),
      request_(request),
      program_(request.program),
      context_(context),
      arguments_(arguments) {}

Input DAGHelper::argument(KernelArgumentType type, Ref<Object> object, Input::Kind kind) {
  types.push_back(type);
  arguments_.push_back(std::move(object));
  return {types.size() - 1, kind};
}

bool DAGHelper::build() {
  const VerboseSignpostTimer timer(vl_signpost_log_render(), context_.index(), program_.index(), "build_dag", 5);
  const Input place = function(builtin::init_destcoord(), {{0, Input::kBuffer}});
  if (request_.affine) path_ = "0";  // the root's transform is the vertex transform
  Input out = color(request_.top, {place, 0});
  if (program_.descriptor.srgb & kSRGBEncode) out = function(builtin::linear_to_srgb(), {out});
  function(builtin::write_pixel(), {{0, Input::kTexture}, out, {0, Input::kThreadPosition}});
  dag.create_pipeline();
  return good_;
}

// The colour of the node at the end of the path. Each node is computed once for each warp that reads it.
Input DAGHelper::color(Node& node, const Place& place) {
  const int32_t input = input_here();
  const uint64_t id = hash_dag_node_id(input < 0 ? &node : program_.child(input), place.warpDigest, path_);
  if (const auto known = colors_.find(id); known != colors_.end()) return known->second;
  if (input >= 0) return colors_[id] = read(input, place);

  const Ref<Node> converted = node.convert_to_kernel_node(context_);
  const Node& form = converted ? *converted : node;
  switch (form.type()) {
    case Type::WarpKernelNode: {
      const Input coordinate = kernel(static_cast<const KernelNode&>(form), place);
      path_.push_back('0');
      const Input result = color(*node.child(0), {coordinate, id});
      path_.pop_back();
      return colors_[id] = result;
    }
    case Type::ColorKernelNode:
    case Type::GeneralKernelNode: return colors_[id] = kernel(static_cast<const KernelNode&>(form), place);
    default: good_ = false; return place.coordinate;
  }
}

// Adds the function of a kernel, after those that its arguments need.
Input DAGHelper::kernel(const KernelNode& node, const Place& place) {
  const Kernel& k = node.kernel();
  good_ &= k.software().function != nullptr;
  const bool warp = node.type() == Type::WarpKernelNode;
  SoftwareDAGDescriptor::Inputs inputs;
  for (int32_t i = 0, child = 0; i < k.num_apply_arguments(); i++) {
    const auto* image = dynamic_cast<const Node*>(node.get_argument(i));
    if (!image) {
      inputs.push_back(argument(k.argument_type(i), const_cast<Object*>(node.get_argument(i))));
    } else {
      // What a warp moves is no argument of its function.
      if (!warp || k.argument_type(i) != kArgument_sample) inputs.push_back(kernel_argument(node, i, child, place));
      child++;
    }
  }
  inputs.push_back(place.coordinate);
  return function(k.software(), std::move(inputs), k.is_builtin() ? nullptr : &k);
}

Input DAGHelper::kernel_argument(const KernelNode& node, int32_t i, int32_t child, const Place& place) {
  path_.push_back(static_cast<char>('0' + child));
  const KernelArgumentType type = node.kernel().argument_type(i);
  Input result;
  if (type == kArgument_sampler)
    result = sampler(node, i, child);
  else if (type != kArgument_sampler2D)
    result = color(*node.child(child), place);
  else if (const int32_t input = input_here(); input >= 0)
    result = argument(type, make<TextureSampler>(program_.child(input), input), Input::kTexture);
  else
    good_ = false;
  path_.pop_back();
  return result;
}

// The arguments by which an input is read, once for each of its regions.
const DAGHelper::ImageArguments& DAGHelper::image(int32_t input) {
  Node* node = program_.child(input);
  const auto [entry, isNew] = images_.try_emplace(hash_image_node_id(node, static_cast<uint32_t>(input)));
  ImageArguments& a = entry->second;
  if (!isNew) return a;
  const Ref<Object> texture = make<TextureSampler>(node, input);
  a.texture = argument(kArgument_sampler, texture, Input::kTexture);
  a.transform = argument(kArgument_sampler_transform, texture);
  if (const auto* leaf = dynamic_cast<const LeafNode*>(node); leaf && leaf->plane_count() > 1) {
    const vec2 scale = leaf->chroma_scale_fix();
    a.chroma = argument(kArgument_image_chroma, texture, Input::kTexture);
    a.chromaScale = argument(kArgument_float2, make<Vector>(scale.x, scale.y));
  }
  const auto* program = object_cast<ProgramNode>(node);
  a.encoded = program && (program->descriptor.srgb & kSRGBEncode);
  return a;
}

Input DAGHelper::read(int32_t input, const Place& place) {
  const ImageArguments& a = image(input);
  const Input color = a.chroma.index ? function(builtin::read_pixel_420(),
                                                {a.texture, a.transform, a.chroma, a.chromaScale, place.coordinate})
                                     : function(builtin::read_pixel(), {a.texture, a.transform, place.coordinate});
  return a.encoded ? function(builtin::srgb_to_linear(), {color}) : color;
}

// An input that a kernel samples where it likes.
Input DAGHelper::sampler(const KernelNode& kernel, int32_t i, int32_t child) {
  const Ref<Object> texture = program_.sampler_of_argument(kernel, i, child, path_);
  if (!texture) {
    good_ = false;
    return {};
  }
  const Input slot = argument(kArgument_sampler, texture, Input::kTexture);
  const Input transform = argument(kArgument_sampler_transform_and_extent, texture);
  return {dag.add_sampler_builder(slot.index, transform.index), Input::kBuilderOutput};
}

}  // namespace

Ref<MainProgram> create_sw_dag(const ProgramRequest& request, Context& context, ObjectArray& arguments) {
  DAGHelper helper(request, context, arguments);
  if (!helper.build()) return nullptr;
  return make<SoftwareDAG>(request.name, std::move(helper.types), std::move(helper.dag));
}

void create_sw_args(const ProgramRequest& request, Context& context, ObjectArray& arguments) {
  DAGHelper(request, context, arguments).build();
}

}  // namespace VL
