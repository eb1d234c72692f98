// Turns the nodes of a program into a graph of function calls (DAG) that computes it.
#include <array>
#include <map>

#include "Work/ForEach.h"
#include "Work/Limits.h"
#include "core/timer.h"
#include "gpu/kernel-archive.h"
#include "gpu/kernel-set.h"
#include "gpu/quarn-context.h"
#include "gpu/quarn-program.h"
#include "graph/nodes/sources/leaf-node.h"
#include "graph/programs/program-reader.h"
#include "kernel-library/quarn-kernel.h"
#include "values/buffer.h"
#include "values/vector.h"

namespace VL {
namespace {

// Indices of the calls that return a node's colour, as float and as half; -1: none yet. Kernels that compute four
// pixels at once set all four, in the order of kGroup.
struct ColorOutput {
  // Index 0 is a valid call, so tests must compare with 0 and not just check for a nonzero value.
  // A node can have both forms once one has been converted to the other.
  std::array<int64_t, 4> full{-1, -1, -1, -1}, half{-1, -1, -1, -1};
  // A single colour fills only element 0, so element 1 is enough to tell the two cases apart.
  bool isGroup() const { return full[1] >= 0 || half[1] >= 0; }
};
constexpr const char* kGroup[] = {"00", "10", "01", "11"};

// What the kernels of a program have in common.
struct Analysis {
  uint8_t links = Context::kLinkStitchable | Context::kLinkExtern;  // the forms in which every kernel is available
  KernelOrigins origins;
};

Analysis analyze_kernels(const ProgramNode& program, QuarnContext& context) {
  Analysis all;
  program.traverse_graph_preorder_stoppable([&](const ProgramNode::TreeVisit& v) {
    if (v.input >= 0) return true;
    const Ref<Node> converted = v.node->convert_to_kernel_node(context);
    const auto* node = dynamic_cast<const KernelNode*>(converted ? converted.get() : v.node);
    if (!node) return false;
    // Links can only lose bits. One kernel that is available as extern only leaves kLinkExtern for
    // the whole program, and two kernels with no form in common leave 0.
    all.links &= context.kernel_links(node->kernel());
    if (const QuarnKernel* own = node->kernel().quarn_kernel()) {
      const char* list = VL_HARVESTING_SPECIFIC_LIBRARY_LIST();
      all.origins.onlyBuiltin = false;
      all.origins.fromHarvestList |= list && own->isFromLibrary(list);
    }
    return !all.links;
  });
  return all;
}

// An application's kernels are compiled when their function() is first asked for. This does it for all kernels of a
// program in parallel.
void compile_kernels(const ProgramNode& program) {
  const std::vector<const Kernel*> kernels = program.clients_kernels();
  work::forEach(kernels.size(), work::processorCount(), [&](size_t i) {
    // The returned function is dropped here; the call is made for its effect on the kernel.
    // Kernels without a QuarnKernel have nothing to compile.
    if (const QuarnKernel* own = kernels[i]->quarn_kernel()) own->function();
  });
}

class QuarnDAGHelper {
 public:
  // The calls of a program, with the functions to take for them.
  struct Target {
    ConcatenatedDAGDescriptor& dag;
    const KernelSet& set;
  };
  // Without a target only the arguments are made.
  QuarnDAGHelper(const ProgramRequest&, QuarnContext&, ObjectArray&, const Target*);
  bool build();

  KernelArguments arguments;
  ArgumentLayout layout;
  // The largest output size among the kernels, taken separately for width and height.
  ISize group{1, 1};

 private:
  struct Place {  // the position at which a node is read
    // The index of the call that returns the coordinate. warpDigest keeps apart the colours of one
    // node that is read through different warps; it is 0 outside all warps.
    int64_t coordinate;
    uint64_t warpDigest;
  };
  struct ImageArguments {
    // A chroma of 0 means that there is no second plane. That can't clash with a real texture, as
    // number 0 belongs to the destination.
    uint64_t texture = 0, transform = 0, chroma = 0, chromaScale = 0;
    const char* read = "_vl_read_pixel";
    bool encoded = false;  // whether the pixels are stored with the sRGB curve
  };

  Ref<QRNFunction> function(const std::string& name);
  int64_t call(Ref<QRNFunction>, DAGArguments);
  int64_t call(const std::string& name, DAGArguments inputs) { return call(function(name), std::move(inputs)); }
  int64_t call(const Kernel&, DAGArguments);
  void append_structure(DAGArguments&, const std::string& builder, DAGArguments members);
  DAGArgument value(KernelArgumentType, Ref<Object>);
  uint64_t texture(KernelArgumentType, const Ref<Object>&);
  // Each use appends another argument that holds objects_[0], so the array must not be empty. The
  // reference is copied into the parameter before the array grows.
  DAGArgument destination_transform() { return value(kArgument_dest_transform, objects_[0]); }

  ColorOutput& color(Node&, const Place&, bool halfWanted);
  ColorOutput kernel(const KernelNode&, const Place&);
  int64_t kernel_call(const KernelNode&, const Place&, size_t element);
  void system_argument(KernelArgumentType, const Place&, DAGArguments&);
  int64_t in_precision(ColorOutput&, bool half, size_t element);
  int64_t read(int32_t input, const Place&, bool half);
  ImageArguments image(int32_t input);
  void sampler(const Ref<TextureSampler>&, const Place&, DAGArguments&);
  void write(ColorOutput&, int64_t coordinate, bool allThreads);

  const ProgramRequest& request_;
  const ProgramNode& program_;
  QuarnContext& context_;
  ProgramReader reader_;
  ObjectArray& objects_;
  const Target* const target_;
  uint64_t textures_ = 1;                   // index of the next texture; texture 0 is the destination
  // color() hands out references into this map while nested calls add entries. A std::map keeps
  // such references valid; a container that moves its elements would not.
  std::map<uint64_t, ColorOutput> colors_;  // the colours of nodes that are computed already
  // Once false it stays false. Building goes on after a failure, but no more calls are added, and
  // build() reports the failure at its end.
  bool good_ = true;
};

DAGArgument output(int64_t call) { return result_of(static_cast<uint64_t>(call)); }
constexpr DAGArgument kThread{DAGArgument::ThreadPositionInGrid, 0, 0};
constexpr DAGArgument kOutputRect{DAGArgument::Buffer, 0, 0};
constexpr DAGArgument kDestination{DAGArgument::Texture2DWrite, 0, 0};
constexpr DAGArgument kDestinationPlane{DAGArgument::Texture2DWrite, QuarnContext::kPlaneTexture, 0};
std::string suffix(bool half) { return half ? "_h" : ""; }

QuarnDAGHelper::QuarnDAGHelper(const ProgramRequest& request, QuarnContext& context, ObjectArray& objects,
                               const Target* target)
    : request_(request),
      program_(request.program),
      context_(context),
      reader_(request, context),
      objects_(objects),
      target_(target) {
  arguments.types.push_back(kArgument_vertex_transform_packed);  // the program node's first argument
  // The buffer starts with 16 bytes for the rectangle, so this argument gets offset 16 and the
  // layout then ends at 80. No object is pushed for it here, unlike in value().
  layout.add(kArgument_vertex_transform_packed);
}

Ref<QRNFunction> QuarnDAGHelper::function(const std::string& name) {
  return target_ && good_ ? target_->set.function(name) : nullptr;
}

int64_t QuarnDAGHelper::call(Ref<QRNFunction> f, DAGArguments inputs) {
  good_ &= f || !target_;
  // Without a target the index is 0 and not -1, so later tests see a computed colour and take the
  // same branches as when the graph is built. Both runs therefore add their arguments in the same
  // order.
  return target_ && good_ ? static_cast<int64_t>(target_->dag.add_call(std::move(f), std::move(inputs))) : 0;
}

int64_t QuarnDAGHelper::call(const Kernel& kernel, DAGArguments inputs) {
  // An application's kernel brings its own function; others are looked up by name in the target's
  // set.
  const QuarnKernel* own = kernel.quarn_kernel();
  return call(own ? own->function() : function(kernel.name()), std::move(inputs));
}

void QuarnDAGHelper::append_structure(DAGArguments& inputs, const std::string& builder, DAGArguments members) {
  Ref<QRNFunction> f = function(builder);
  good_ &= f || !target_;
  if (!target_ || !good_) return;
  // A structure may expand to several arguments, which take consecutive places in the inputs of
  // the call.
  for (const DAGArgument& a : target_->dag.structure(std::move(f), std::move(members))) inputs.push_back(a);
}

// Adds an argument that is passed in the buffer.
DAGArgument QuarnDAGHelper::value(KernelArgumentType type, Ref<Object> object) {
  // A Buffer has no fixed size, so its length is taken from the data, or is 0 if there is none.
  // Other objects are laid out by their type.
  const auto* bytes = object_cast<Buffer>(object.get());
  const int32_t offset = bytes ? layout.add_bytes(bytes->data ? bytes->data->length() : 0) : layout.add(type);
  // Types, offsets and objects must grow together: an argument is matched to its offset and its
  // object by position.
  arguments.types.push_back(type);
  objects_.push_back(std::move(object));
  return {DAGArgument::Buffer, 0, static_cast<uint64_t>(offset)};
}

// Each texture is bound with a sampler of its own, whose number is one less.
uint64_t QuarnDAGHelper::texture(KernelArgumentType type, const Ref<Object>& object) {
  // Sampler and chroma types aren't stored in the buffer, so their layout entry is -1 and the size
  // doesn't change. The entry is still needed to keep the lists in step. The first texture gets
  // number 1 and sampler 0.
  value(type, object);
  return textures_++;
}
void append_texture(DAGArguments& inputs, uint64_t texture) {
  inputs.push_back({DAGArgument::Texture2D, texture, 0});
  inputs.push_back({DAGArgument::Sampler, texture - 1, 0});
}

bool QuarnDAGHelper::build() {
  const VerboseSignpostTimer timer(vl_signpost_log_render(), context_.index(), program_.index(), "build_dag", 5);
  const DAGArgument vertex{DAGArgument::Buffer, 0, static_cast<uint64_t>(layout.offsets[0])};
  // If a kernel sets the size of its thread groups, all of their threads must run, those outside the image too.
  const auto* general = object_cast<GeneralKernelNode>(program_.root());
  // Only the root is asked, as it is the kernel that determines the thread groups here.
  const bool allThreads = general && general->groups.any();
  if (target_) {
    Ref<QRNFunction> earlyOut = function(allThreads ? "_vl_early_out_nothing" : "_vl_early_out");
    if (!earlyOut) return false;
    // The early out comes before the calls that compute the pixel, so it is added first.
    target_->dag.add_early_out(std::move(earlyOut), {kThread, vertex});
  }
  const int64_t coordinate = call("_vl_init_destcoord", {kThread, kOutputRect, vertex});
  // The outermost colour has no warp, hence digest 0. It is requested as float, but a kernel that
  // returns half keeps its half result.
  write(color(request_.top, {coordinate, 0}, false), coordinate, allThreads);
  return good_ && !reader_.failed();
}

void QuarnDAGHelper::write(ColorOutput& c, int64_t coordinate, bool allThreads) {
  if (c.full[0] < 0 && c.half[0] < 0) return;  // the kernel has written its pixels
  // Half wins if both forms exist, and the same choice picks the write function, so no conversion
  // is needed just for storing.
  const bool half = c.half[0] >= 0;
  const auto stored = [&](size_t i) {
    const DAGArgument color = output(half ? c.half[i] : c.full[i]);
    // The colour is encoded last, after all kernels have worked on linear values. read() undoes
    // this when the result becomes another program's input.
    return program_.descriptor.srgb & kSRGBEncode ? output(call("_vl_linear_to_srgb" + suffix(half), {color})) : color;
  };
  // With allThreads, threads outside the image get this far too, so even a single colour must go
  // through the group functions, which check the rectangle.
  if (!c.isGroup() && !allThreads) {
    call("_vl_write_pixel" + suffix(half), {kDestination, stored(0), kThread, kOutputRect});
    return;
  }
  // The functions _vl_group_write_… skip pixels outside the rectangle.
  const DAGArgument transform = destination_transform();
  // A single colour uses only "_vl_group_write_00". For a group in half, i = 1 gives
  // "_vl_group_write_10_h".
  for (size_t i = 0; i < (c.isGroup() ? 4 : 1); ++i)
    call("_vl_group_write_" + (kGroup[i] + suffix(half)),
         {kDestination, stored(i), output(coordinate), kOutputRect, transform});
}

// The colour of the reader's current node. It is computed once for each warp that reads it.
ColorOutput& QuarnDAGHelper::color(Node& node, const Place& place, bool halfWanted) {
  const uint64_t id = reader_.id(node, place.warpDigest);
  // A known colour adds neither calls nor arguments, so a node that two kernels read at the same
  // place is computed once. Its precision may differ from halfWanted; in_precision() converts it
  // where needed.
  if (const auto known = colors_.find(id); known != colors_.end()) return known->second;
  // The result is built in a local and stored last, because the recursion below adds entries of
  // its own.
  ColorOutput result;
  if (const int32_t input = reader_.input(); input >= 0) {
    (halfWanted ? result.half : result.full)[0] = read(input, place, halfWanted);
  } else if (const Ref<const KernelNode> form = reader_.kernel(node); !form) {
    good_ = false;
  } else if (form->type() != Type::WarpKernelNode) {
    result = kernel(*form, place);
  } else {
    // A warp's kernel returns a coordinate, not a colour. The child is read at that coordinate,
    // and the warp's id becomes the digest, so the same child read without this warp gets an entry
    // of its own.
    const int64_t coordinate = kernel_call(*form, place, 0);
    reader_.below(0, [&] { result = color(*node.child(0), {coordinate, id}, halfWanted); });
  }
  return colors_[id] = result;
}

ColorOutput QuarnDAGHelper::kernel(const KernelNode& node, const Place& place) {
  const Kernel& k = node.kernel();
  // Kernels with outputs of 1x1 and 2x2 together give a group of 2x2.
  group = {std::max(group.width, k.outputSize().width), std::max(group.height, k.outputSize().height)};
  ColorOutput result;
  const bool half = k.returnType() == KernelReturnType::Half4;
  auto& to = half ? result.half : result.full;
  // This call must come before the search of colors_ below, since it is what enters the colours of
  // this kernel's inputs there.
  to[0] = kernel_call(node, place, 0);
  if (k.returnType() == KernelReturnType::None) {
    // The call stays in the graph for what it writes, but returns no colour. With -1, write()
    // leaves the pixels alone.
    to[0] = -1;
  } else if (k.outputSize() == ISize{2, 2}) {
    const DAGArgument all = output(to[0]);
    // The kernel runs once and returns all four pixels together; each of these calls takes one of
    // them out. For i = 2 that is "_vl_group_output_01".
    for (size_t i = 0; i < 4; ++i) to[i] = call("_vl_group_output_" + (kGroup[i] + suffix(half)), {all});
  } else if (std::any_of(colors_.begin(), colors_.end(), [](const auto& c) { return c.second.isGroup(); })) {
    // If any colour so far is a group, a kernel for single pixels runs once for each of the four,
    // each time with the inputs of that pixel. Every run also appends its own copies of the values
    // and textures it takes.
    for (size_t i = 1; i < 4; ++i) to[i] = kernel_call(node, place, i);
  }
  return result;
}

int64_t QuarnDAGHelper::kernel_call(const KernelNode& node, const Place& place, size_t element) {
  DAGArguments inputs;
  // The inputs are pushed in the order in which the reader reports the parameters, and that order
  // must match the kernel's function. `element` matters only for colours; the other arguments are
  // the same for all four pixels.
  reader_.parameters(node, [&](const KernelParameter& p) {
    switch (p.gets) {
      case KernelParameter::Gets::Value: inputs.push_back(value(p.type, p.value)); break;
      case KernelParameter::Gets::Color: {
        const bool half = node.kernel().takes_half_color(p.index);
        inputs.push_back(output(in_precision(color(*p.node, place, half), half, element)));
        break;
      }
      case KernelParameter::Gets::Sampler: sampler(p.texture, place, inputs); break;
      case KernelParameter::Gets::Table:
        // A table is read without a sampler, so only the texture is passed. It still uses up a
        // texture number, and with it the sampler number one below.
        inputs.push_back({DAGArgument::Texture2D, texture(p.type, p.texture), 0});
        break;
      case KernelParameter::Gets::Place: system_argument(p.type, place, inputs); break;
    }
  });
  return call(node.kernel(), std::move(inputs));
}

// Arguments that tell a kernel its position and its destination.
void QuarnDAGHelper::system_argument(KernelArgumentType type, const Place& place, DAGArguments& inputs) {
  const DAGArgument coordinate = output(place.coordinate);
  switch (type) {
    case kArgument_dest_coord: inputs.push_back(coordinate); break;
    case kArgument_dest_coord_priv_struct:
    case kArgument_dest_coord_priv_struct_half:
      append_structure(inputs, "_vl_dest_struct_builder" + suffix(type == kArgument_dest_coord_priv_struct_half),
                       {coordinate, kThread, kOutputRect, destination_transform(), kDestination, kDestinationPlane});
      break;
    case kArgument_dest_coord_group_struct:
    case kArgument_dest_coord_group_struct_half:
      append_structure(inputs, "_vl_group_destination_builder" + suffix(type == kArgument_dest_coord_group_struct_half),
                       {coordinate, kThread, kOutputRect, destination_transform(), kDestination});
      break;
    case kArgument_dest_gid: inputs.push_back(kThread); break;
    case kArgument_dest_extent: inputs.push_back(kOutputRect); break;
    case kArgument_dest_transform: inputs.push_back(destination_transform()); break;
    case kArgument_dest_image: inputs.push_back(kDestination); break;
    case kArgument_dest_image_plane: inputs.push_back(kDestinationPlane); break;
    // A type that isn't handled here would leave the inputs one short, so the whole build fails.
    default: good_ = false;
  }
}

int64_t QuarnDAGHelper::in_precision(ColorOutput& c, bool half, size_t element) {
  auto &wanted = half ? c.half : c.full, &other = half ? c.full : c.half;
  // If the colour isn't computed for each of the group's four pixels, all of them get the first one.
  if (wanted[element] < 0 && other[element] < 0) element = 0;
  if (wanted[element] < 0 && other[element] >= 0)
    wanted[element] = call(half ? "_vl_float_to_half" : "_vl_half_to_float", {output(other[element])});
  good_ &= wanted[element] >= 0;
  return wanted[element];
}

// The arguments by which an input is read.
QuarnDAGHelper::ImageArguments QuarnDAGHelper::image(int32_t input) {
  Node* node = program_.child(input);
  ImageArguments a;
  const Ref<TextureSampler> sampler = reader_.texture(input);
  // One sampler object is added once for each thing that is taken from it: its texture, its
  // transform and, with two planes, its chroma texture. The order fixes the texture numbers, so
  // chroma's is always above 0.
  a.texture = texture(kArgument_sampler, sampler);
  a.transform = value(kArgument_sampler_transform, sampler).offset;
  if (const auto* leaf = dynamic_cast<const LeafNode*>(node); leaf && leaf->plane_count() > 1) {
    a.read = leaf->output_depth() == 1 ? "_vl_read_pixel_420_r_rg" : "_vl_read_pixel_420";
    const vec2 scale = leaf->chroma_scale_fix();
    a.chroma = texture(kArgument_image_chroma, sampler);
    a.chromaScale = value(kArgument_float2, make<Vector>(scale.x, scale.y)).offset;
  }
  const auto* program = object_cast<ProgramNode>(node);
  // Only the result of another program can carry the curve here, and only if that program was told
  // to encode.
  a.encoded = program && program->descriptor.srgb & kSRGBEncode;
  return a;
}

int64_t QuarnDAGHelper::read(int32_t input, const Place& place, bool half) {
  const ImageArguments a = image(input);
  DAGArguments inputs;
  append_texture(inputs, a.texture);
  // The functions expect texture, sampler, coordinate and transform first; those for two planes
  // then take the chroma texture, its sampler and its scale.
  inputs.push_back(output(place.coordinate));
  inputs.push_back({DAGArgument::Buffer, 0, a.transform});
  if (a.chroma) {
    append_texture(inputs, a.chroma);
    inputs.push_back({DAGArgument::Buffer, 0, a.chromaScale});
  }
  // For a half colour from two planes the name becomes "_vl_read_pixel_420_h".
  const int64_t color = call(a.read + suffix(half), std::move(inputs));
  return a.encoded ? call("_vl_srgb_to_linear" + suffix(half), {output(color)}) : color;
}

// An input that a kernel samples at positions of its own choice.
void QuarnDAGHelper::sampler(const Ref<TextureSampler>& sampler, const Place& place, DAGArguments& inputs) {
  const auto* program = object_cast<ProgramNode>(sampler->node.get());
  // The kernel samples inside its own code, so no decoding call can be placed behind each read as
  // in read(). The sampler carries the flag instead.
  sampler->decodesSRGB = program && program->descriptor.srgb & kSRGBEncode;
  DAGArguments members;
  append_texture(members, texture(kArgument_sampler, sampler));
  // This type takes 64 bytes, 16 more than the plain transform that read() uses.
  members.push_back(value(kArgument_sampler_transform_and_extent, sampler));
  members.push_back(output(place.coordinate));
  append_structure(inputs, "_vl_sampler_builder", std::move(members));
}

}  // namespace

Ref<MainProgram> create_quarn_dag(const ProgramRequest& request, QuarnContext& context, ObjectArray& objects) {
  const Analysis analysis = analyze_kernels(request.program, context);
  // Stitching needs the setting, a stitchable form of every kernel and a set that isn't empty. If
  // one of them is missing, the whole program is linked the legacy way; the two are never mixed.
  const bool stitched =
      VL_ENABLE_FUNCTION_STITCHING() && analysis.links & Context::kLinkStitchable && !KernelSet::stitchable().empty();
  if (!stitched && (!(analysis.links & Context::kLinkExtern) || KernelSet::linkable().empty())) return nullptr;
  auto dag = stitched ? ConcatenatedDAGDescriptor::stitchable() : ConcatenatedDAGDescriptor::legacy();
  const QuarnDAGHelper::Target target{*dag, stitched ? KernelSet::stitchable() : KernelSet::linkable()};
  // The helper appends to the caller's array as it goes. Remembering the size lets a failed build
  // drop just what it added.
  const size_t before = objects.size();
  // Programs in an archive need no functions.
  const bool archived = context.archive()->contains(request.program.compute_kernel_digest(context));
  if (!archived) compile_kernels(request.program);
  // For an archived program the helper gets no target, so it collects arguments and layout but
  // adds no calls to the graph.
  QuarnDAGHelper helper(request, context, objects, archived ? nullptr : &target);
  if (!helper.build()) {
    objects.resize(before);
    return nullptr;
  }
  const auto program = make<QuarnDAG>(context, request.name, std::move(dag), analysis.origins,
                                      std::move(helper.arguments), std::move(helper.layout));
  program->groupWidth = helper.group.width;
  program->groupHeight = helper.group.height;
  return program;
}

void create_quarn_args(const ProgramRequest& request, QuarnContext& context, ObjectArray& objects) {
  // Walks the program in the same order as create_quarn_dag(), so the objects line up with the
  // offsets in the layout that was made there. The layout of this temporary helper is thrown away.
  QuarnDAGHelper(request, context, objects, nullptr).build();
}

}  // namespace VL
