// From the nodes of a program to the calls that compute it.
#include <array>
#include <map>

#include "core/timer.h"
#include "gpu/kernel-set.h"
#include "gpu/quarn-context.h"
#include "gpu/quarn-program.h"
#include "graph/kernel-node.h"
#include "graph/leaf-node.h"
#include "graph/program-node.h"
#include "kernel-library/quarn-kernel.h"
#include "values/buffer.h"
#include "values/texture-sampler.h"
#include "values/vector.h"

namespace VL {
namespace {

// The calls that give a node's colour, in full and in half precision; -1 where none does. Kernels that make four pixels
// at once fill all places, in the order of kGroup.
struct ColorOutput {
  std::array<int64_t, 4> full{-1, -1, -1, -1}, half{-1, -1, -1, -1};
  bool isGroup() const { return full[1] >= 0 || half[1] >= 0; }
};
constexpr const char* kGroup[] = {"00", "10", "01", "11"};

class QuarnDAGHelper {
 public:
  // Without a descriptor only the arguments are made.
  QuarnDAGHelper(const ProgramRequest&, QuarnContext&, ObjectArray&, DAGDescriptor*);
  bool build();

  KernelArguments arguments;
  ArgumentLayout layout;
  ISize group{1, 1};

 private:
  using Arguments = std::vector<DAGArgument>;
  struct Place {  // at which a node is read
    int64_t coordinate;
    uint64_t warpDigest;
  };
  struct ImageArguments {
    uint64_t texture = 0, transform = 0, chroma = 0, chromaScale = 0;
    bool encoded = false;  // with the sRGB curve
  };

  int64_t call(Ref<QRNFunction>, Arguments);
  int64_t call(const std::string& name, Arguments);
  int64_t call(const Kernel&, Arguments);
  DAGArgument value(KernelArgumentType, Ref<Object>);
  uint64_t texture(KernelArgumentType, const Ref<Object>&);
  DAGArgument destination_transform() { return value(kArgument_dest_transform, objects_[0]); }

  ColorOutput& color(Node&, const Place&);
  ColorOutput kernel(const KernelNode&, const Place&);
  int64_t kernel_call(const KernelNode&, const Place&, size_t element);
  void kernel_argument(const KernelNode&, int32_t argument, int32_t child, const Place&, size_t element, Arguments&);
  void system_argument(KernelArgumentType, const Place&, Arguments&);
  int64_t in_precision(ColorOutput&, bool half, size_t element);
  int64_t read(int32_t input, const Place&);
  const ImageArguments& image(int32_t input);
  void sampler(const KernelNode&, int32_t argument, int32_t child, const Place&, Arguments&);
  void write(ColorOutput&, int64_t coordinate);

  const ProgramRequest& request_;
  const ProgramNode& program_;
  QuarnContext& context_;
  ObjectArray& objects_;
  DAGDescriptor* const dag_;
  int64_t calls_ = 0;
  uint64_t textures_ = 1;  // 0 is the destination
  std::string path_;
  std::map<uint64_t, ColorOutput> colors_;  // of nodes that are computed already
  std::map<uint64_t, ImageArguments> images_;
  bool good_ = true;
};

DAGArgument output(int64_t call) { return {DAGArgument::FunctionOutput, static_cast<uint64_t>(call), 0}; }
constexpr DAGArgument kThread{DAGArgument::ThreadPositionInGrid, 0, 0};
constexpr DAGArgument kOutputRect{DAGArgument::Buffer, 0, 0};
constexpr DAGArgument kDestination{DAGArgument::Texture2DWrite, 0, 0};
constexpr DAGArgument kDestinationPlane{DAGArgument::Texture2DWrite, QuarnContext::kPlaneTexture, 0};

QuarnDAGHelper::QuarnDAGHelper(const ProgramRequest& request, QuarnContext& context, ObjectArray& objects,
                               DAGDescriptor* dag)
    : request_(request), program_(request.program), context_(context), objects_(objects), dag_(dag) {
  arguments.types.push_back(kArgument_vertex_transform_packed);  // the program node's first argument
  layout.add(kArgument_vertex_transform_packed);
}

int64_t QuarnDAGHelper::call(Ref<QRNFunction> function, Arguments inputs) {
  if (dag_) {
    good_ &= static_cast<bool>(function);
    dag_->add_call(std::move(function), std::move(inputs));
  }
  return calls_++;
}

int64_t QuarnDAGHelper::call(const std::string& name, Arguments inputs) {
  const KernelSet& set = dag_ && dag_->stitched() ? KernelSet::stitchable() : KernelSet::linkable();
  return call(dag_ ? set.function(name) : nullptr, std::move(inputs));
}

int64_t QuarnDAGHelper::call(const Kernel& kernel, Arguments inputs) {
  const QuarnKernel* own = kernel.quarn_kernel();
  return own ? call(own->function(), std::move(inputs)) : call(std::string(kernel.name()), std::move(inputs));
}

// An argument that lies in the buffer.
DAGArgument QuarnDAGHelper::value(KernelArgumentType type, Ref<Object> object) {
  const auto* bytes = object_cast<Buffer>(object.get());
  const int32_t offset = bytes ? layout.add_bytes(bytes->data ? bytes->data->length() : 0) : layout.add(type);
  arguments.types.push_back(type);
  objects_.push_back(std::move(object));
  return {DAGArgument::Buffer, 0, static_cast<uint64_t>(offset)};
}

// Each texture is bound with a sampler of its own, whose number is one less.
uint64_t QuarnDAGHelper::texture(KernelArgumentType type, const Ref<Object>& object) {
  value(type, object);
  return textures_++;
}
static void append_texture(std::vector<DAGArgument>& inputs, uint64_t texture) {
  inputs.push_back({DAGArgument::Texture2D, texture, 0});
  inputs.push_back({DAGArgument::Sampler, texture - 1, 0});
}

bool QuarnDAGHelper::build() {
  const VerboseSignpostTimer timer(vl_signpost_log_render(), context_.index(), program_.index(), "build_dag", 5);
  const int64_t coordinate = call(
      "_vl_init_destcoord", {kThread, kOutputRect, {DAGArgument::Buffer, 0, static_cast<uint64_t>(layout.offsets[0])}});
  if (request_.affine) path_ = "0";  // the root's transform is the vertex transform
  write(color(request_.top, {coordinate, 0}), coordinate);
  return good_;
}

void QuarnDAGHelper::write(ColorOutput& c, int64_t coordinate) {
  if (c.full[0] < 0 && c.half[0] < 0) return;  // the kernel has written its pixels
  const bool half = c.half[0] >= 0;
  const std::string suffix = half ? "_h" : "";
  const auto& from = half ? c.half : c.full;
  if (c.isGroup()) {
    const DAGArgument transform = destination_transform();
    for (size_t i = 0; i < 4; ++i)
      call("_vl_group_write_" + std::string(kGroup[i]) + suffix,
           {kDestination, output(from[i]), output(coordinate), kOutputRect, transform});
    return;
  }
  int64_t out = from[0];
  if (program_.descriptor.srgb & kSRGBEncode) out = call("_vl_linear_to_srgb" + suffix, {output(out)});
  call("_vl_write_pixel" + suffix, {kDestination, output(out), kThread, kOutputRect});
}

// The colour of the node at the end of the path. Each node is computed once for each warp that reads it.
ColorOutput& QuarnDAGHelper::color(Node& node, const Place& place) {
  const int32_t input = program_.input_at(path_);
  const uint64_t id = hash_dag_node_id(input < 0 ? &node : program_.child(input), place.warpDigest, path_);
  if (const auto known = colors_.find(id); known != colors_.end()) return known->second;
  ColorOutput result;
  if (input >= 0) {
    result.full[0] = read(input, place);
    return colors_[id] = result;
  }
  const Ref<Node> converted = node.convert_to_kernel_node(context_);
  const Node& form = converted ? *converted : node;
  switch (form.type()) {
    case Type::WarpKernelNode: {
      const int64_t coordinate = kernel_call(static_cast<const KernelNode&>(form), place, 0);
      path_.push_back('0');
      result = color(*node.child(0), {coordinate, id});
      path_.pop_back();
      break;
    }
    case Type::ColorKernelNode:
    case Type::GeneralKernelNode: result = kernel(static_cast<const KernelNode&>(form), place); break;
    default: good_ = false;
  }
  return colors_[id] = result;
}

ColorOutput QuarnDAGHelper::kernel(const KernelNode& node, const Place& place) {
  const Kernel& k = node.kernel();
  group = {std::max(group.width, k.outputSize().width), std::max(group.height, k.outputSize().height)};
  ColorOutput result;
  const bool half = k.returnType() == KernelReturnType::Half4;
  auto& to = half ? result.half : result.full;
  to[0] = kernel_call(node, place, 0);
  if (k.returnType() == KernelReturnType::None) {
    to[0] = -1;
  } else if (k.outputSize() == ISize{2, 2}) {
    const DAGArgument all = output(to[0]);
    for (size_t i = 0; i < 4; ++i)
      to[i] = call("_vl_group_output_" + std::string(kGroup[i]) + (half ? "_h" : ""), {all});
  } else if (std::any_of(colors_.begin(), colors_.end(), [](const auto& c) { return c.second.isGroup(); })) {
    for (size_t i = 1; i < 4; ++i) to[i] = kernel_call(node, place, i);
  }
  return result;
}

int64_t QuarnDAGHelper::kernel_call(const KernelNode& node, const Place& place, size_t element) {
  const Kernel& k = node.kernel();
  const bool warp = node.type() == Type::WarpKernelNode;
  Arguments inputs;
  for (int32_t i = 0, child = 0; i < k.num_arguments(); ++i) {
    const KernelArgumentType type = k.argument_type(i);
    if (type >= kArgument_dest_coord) {
      system_argument(type, place, inputs);
    } else if (!dynamic_cast<const Node*>(node.get_argument(i))) {
      inputs.push_back(value(type, Ref<Object>(const_cast<Object*>(node.get_argument(i)))));
    } else {
      // What a warp moves is no argument of its function.
      if (!warp || type != kArgument_sample) kernel_argument(node, i, child, place, element, inputs);
      ++child;
    }
  }
  return call(k, std::move(inputs));
}

void QuarnDAGHelper::kernel_argument(const KernelNode& node, int32_t i, int32_t child, const Place& place,
                                     size_t element, Arguments& inputs) {
  path_.push_back(static_cast<char>('0' + child));
  const KernelArgumentType type = node.kernel().argument_type(i);
  if (type == kArgument_sampler) {
    sampler(node, i, child, place, inputs);
  } else if (type != kArgument_sampler2D) {
    ColorOutput& from = color(*node.child(child), place);
    inputs.push_back(output(in_precision(from, node.kernel().takes_half_color(i), element)));
  } else if (const int32_t input = program_.input_at(path_); input >= 0) {
    inputs.push_back(
        {DAGArgument::Texture2D, texture(type, make<TextureSampler>(Ref<Node>(program_.child(input)), input)), 0});
  } else {
    good_ = false;
  }
  path_.pop_back();
}

// What kernels are told of their place and their destination, structures by their members.
void QuarnDAGHelper::system_argument(KernelArgumentType type, const Place& place, Arguments& inputs) {
  const auto structure = [&] {
    inputs.insert(inputs.end(),
                  {output(place.coordinate), kThread, kOutputRect, destination_transform(), kDestination});
  };
  switch (type) {
    case kArgument_dest_coord: inputs.push_back(output(place.coordinate)); break;
    case kArgument_dest_coord_priv_struct:
    case kArgument_dest_coord_priv_struct_half:
      structure();
      inputs.push_back(kDestinationPlane);
      break;
    case kArgument_dest_coord_group_struct:
    case kArgument_dest_coord_group_struct_half: structure(); break;
    case kArgument_dest_gid: inputs.push_back(kThread); break;
    case kArgument_dest_extent: inputs.push_back(kOutputRect); break;
    case kArgument_dest_transform: inputs.push_back(destination_transform()); break;
    case kArgument_dest_image: inputs.push_back(kDestination); break;
    case kArgument_dest_image_plane: inputs.push_back(kDestinationPlane); break;
    default: good_ = false;
  }
}

int64_t QuarnDAGHelper::in_precision(ColorOutput& c, bool half, size_t element) {
  auto &wanted = half ? c.half : c.full, &other = half ? c.full : c.half;
  if (wanted[element] < 0 && other[element] < 0) element = 0;  // one colour for the whole group
  if (wanted[element] < 0 && other[element] >= 0)
    wanted[element] = call(half ? "_vl_float_to_half" : "_vl_half_to_float", {output(other[element])});
  good_ &= wanted[element] >= 0;
  return wanted[element];
}

// The arguments by which an input is read, once for each of its regions.
const QuarnDAGHelper::ImageArguments& QuarnDAGHelper::image(int32_t input) {
  Node* node = program_.child(input);
  const auto [entry, isNew] = images_.try_emplace(hash_image_node_id(node, static_cast<uint32_t>(input)));
  ImageArguments& a = entry->second;
  if (!isNew) return a;
  const auto sampler = make<TextureSampler>(Ref<Node>(node), input);
  if (program_.child_can_sample_nearest(input)) sampler->sampleMode = SampleMode::Nearest;
  a.texture = texture(kArgument_sampler, sampler);
  a.transform = value(kArgument_sampler_transform, sampler).offset;
  if (const auto* leaf = dynamic_cast<const LeafNode*>(node); leaf && leaf->plane_count() > 1) {
    const vec2 scale = leaf->chroma_scale_fix();
    a.chroma = texture(kArgument_image_chroma, make<TextureSampler>(Ref<Node>(node), input));
    a.chromaScale = value(kArgument_float2, make<Vector>(scale.x, scale.y)).offset;
  }
  const auto* program = object_cast<ProgramNode>(node);
  a.encoded = program && program->descriptor.srgb & kSRGBEncode;
  return a;
}

int64_t QuarnDAGHelper::read(int32_t input, const Place& place) {
  const ImageArguments& a = image(input);
  Arguments inputs;
  append_texture(inputs, a.texture);
  inputs.push_back(output(place.coordinate));
  inputs.push_back({DAGArgument::Buffer, 0, a.transform});
  if (a.chroma) {
    append_texture(inputs, a.chroma);
    inputs.push_back({DAGArgument::Buffer, 0, a.chromaScale});
  }
  const int64_t color = call(a.chroma ? "_vl_read_pixel_420" : "_vl_read_pixel", std::move(inputs));
  return a.encoded ? call("_vl_srgb_to_linear", {output(color)}) : color;
}

// An input that a kernel samples where it likes.
void QuarnDAGHelper::sampler(const KernelNode& kernel, int32_t i, int32_t child, const Place& place,
                             Arguments& inputs) {
  const Ref<TextureSampler> sampler = program_.sampler_of_argument(kernel, i, child, path_);
  if (!sampler) {
    good_ = false;
    return;
  }
  const auto* program = object_cast<ProgramNode>(sampler->node.get());
  sampler->decodesSRGB = program && program->descriptor.srgb & kSRGBEncode;
  append_texture(inputs, texture(kArgument_sampler, sampler));
  inputs.push_back(value(kArgument_sampler_transform_and_extent, sampler));
  inputs.push_back(output(place.coordinate));
}

// How the program's kernels can be had: all in one form, or not at all.
uint8_t links_of(const ProgramNode& program, const QuarnContext& context) {
  uint8_t links = Context::kLinkStitchable | Context::kLinkExtern;
  program.traverse_graph_preorder_stoppable([&](const ProgramNode::TreeVisit& v) {
    if (v.input >= 0) return true;
    const Ref<Node> converted = v.node->convert_to_kernel_node(const_cast<QuarnContext&>(context));
    if (const auto* node = dynamic_cast<const KernelNode*>(converted ? converted.get() : v.node))
      links &= context.kernel_links(node->kernel());
    return !links;
  });
  return links;
}

}  // namespace

Ref<MainProgram> create_quarn_dag(const ProgramRequest& request, QuarnContext& context, ObjectArray& objects) {
  const uint8_t links = links_of(request.program, context);
  const bool stitched = VL_ENABLE_FUNCTION_STITCHING() && links & Context::kLinkStitchable;
  if (!stitched && !(links & Context::kLinkExtern)) return nullptr;
  const size_t before = objects.size();
  DAGDescriptor dag(stitched);
  QuarnDAGHelper helper(request, context, objects, &dag);
  if (!helper.build()) {
    objects.resize(before);
    return nullptr;
  }
  const auto program =
      make<QuarnDAG>(context, request.name, std::move(dag), std::move(helper.arguments), std::move(helper.layout));
  program->groupWidth = helper.group.width;
  program->groupHeight = helper.group.height;
  return program;
}

void create_quarn_args(const ProgramRequest& request, QuarnContext& context, ObjectArray& objects) {
  QuarnDAGHelper(request, context, objects, nullptr).build();
}

}  // namespace VL
