// Turns the nodes of a program into the CPU functions that compute it.
#include <map>

#include "Work/ForEach.h"
#include "Work/Limits.h"
#include "core/timer.h"
#include "device/context.h"
#include "graph/nodes/sources/leaf-node.h"
#include "graph/programs/program-reader.h"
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
  // Where a node's colour is needed: at the pixel itself, or at the coordinate that a warp returns.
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
  Input read(int32_t input, const Place&);
  ImageArguments image(int32_t input);
  Input sampler(const Ref<TextureSampler>&);

  const ProgramRequest& request_;
  const ProgramNode& program_;
  Context& context_;
  ProgramReader reader_;
  ObjectArray& arguments_;
  std::map<uint64_t, Input> colors_;  // the colours of nodes that are computed already
  bool good_ = true;
};

DAGHelper::DAGHelper(const ProgramRequest& request, Context& context, ObjectArray& arguments)
    : types(arguments.size(), kArgument_vertex_transform),
      request_(request),
      program_(request.program),
      context_(context),
      reader_(request, context),
      arguments_(arguments) {}

Input DAGHelper::argument(KernelArgumentType type, Ref<Object> object, Input::Kind kind) {
  types.push_back(type);
  arguments_.push_back(std::move(object));
  return {types.size() - 1, kind};
}

bool DAGHelper::build() {
  const VerboseSignpostTimer timer(vl_signpost_log_render(), context_.index(), program_.index(), "build_dag", 5);
  const Input place = function(builtin::init_destcoord(), {{0, Input::kBuffer}});
  Input out = color(request_.top, {place, 0});
  if (program_.descriptor.srgb & kSRGBEncode) out = function(builtin::linear_to_srgb(), {out});
  function(builtin::write_pixel(), {{0, Input::kTexture}, out, {0, Input::kThreadPosition}});
  dag.create_pipeline();
  return good_ && !reader_.failed();
}

// The colour of the reader's current node. It is computed once for each warp that reads it.
Input DAGHelper::color(Node& node, const Place& place) {
  const uint64_t id = reader_.id(node, place.warpDigest);
  if (const auto known = colors_.find(id); known != colors_.end()) return known->second;
  if (const int32_t input = reader_.input(); input >= 0) return colors_[id] = read(input, place);
  const Ref<const KernelNode> form = reader_.kernel(node);
  if (!form) return place.coordinate;
  Input result = kernel(*form, place);
  if (form->type() == Type::WarpKernelNode)
    reader_.below(0, [&, coordinate = result] { result = color(*node.child(0), {coordinate, id}); });
  return colors_[id] = result;
}

// Adds the function of a kernel, after those that its arguments need.
Input DAGHelper::kernel(const KernelNode& node, const Place& place) {
  const Kernel& k = node.kernel();
  good_ &= k.software().function != nullptr;
  SoftwareDAGDescriptor::Inputs inputs;
  reader_.parameters(node, [&](const KernelParameter& p) {
    switch (p.gets) {
      case KernelParameter::Gets::Value: inputs.push_back(argument(p.type, p.value)); break;
      case KernelParameter::Gets::Color: inputs.push_back(color(*p.node, place)); break;
      case KernelParameter::Gets::Sampler: inputs.push_back(sampler(p.texture)); break;
      case KernelParameter::Gets::Table: inputs.push_back(argument(p.type, p.texture, Input::kTexture)); break;
      case KernelParameter::Gets::Place: break;  // all functions get the coordinate
    }
  });
  inputs.push_back(place.coordinate);
  return function(k.software(), std::move(inputs), k.is_builtin() ? nullptr : &k);
}

// The arguments by which an input is read.
DAGHelper::ImageArguments DAGHelper::image(int32_t input) {
  Node* node = program_.child(input);
  ImageArguments a;
  const Ref<Object> texture = reader_.texture(input);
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
  const ImageArguments a = image(input);
  const Input color = a.chroma.index ? function(builtin::read_pixel_420(),
                                                {a.texture, a.transform, a.chroma, a.chromaScale, place.coordinate})
                                     : function(builtin::read_pixel(), {a.texture, a.transform, place.coordinate});
  return a.encoded ? function(builtin::srgb_to_linear(), {color}) : color;
}

// An input that a kernel samples at positions of its own choice.
Input DAGHelper::sampler(const Ref<TextureSampler>& texture) {
  const Input slot = argument(kArgument_sampler, texture, Input::kTexture);
  const Input transform = argument(kArgument_sampler_transform_and_extent, texture);
  return {dag.add_sampler_builder(slot.index, transform.index), Input::kBuilderOutput};
}

}  // namespace

Ref<MainProgram> create_sw_dag(const ProgramRequest& request, Context& context, ObjectArray& arguments) {
  // An application's kernels are compiled when software() is first called, so do that for all of them in parallel.
  const std::vector<const Kernel*> kernels = request.program.clients_kernels();
  work::forEach(kernels.size(), work::processorCount(), [&](size_t i) { kernels[i]->software(); });
  DAGHelper helper(request, context, arguments);
  if (!helper.build()) return nullptr;
  return make<SoftwareDAG>(request.name, std::move(helper.types), std::move(helper.dag));
}

void create_sw_args(const ProgramRequest& request, Context& context, ObjectArray& arguments) {
  DAGHelper(request, context, arguments).build();
}

}  // namespace VL
