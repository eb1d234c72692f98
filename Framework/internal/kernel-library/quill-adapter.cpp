/*
 * Turns a program's tree of kernel nodes into a graph for the Quill compiler and, in the same
 * walk, lists the arguments that the program takes. convertTree() starts at the top with color(),
 * which reads an input or converts a kernel or a warp; their parameters lead back to color() for
 * the nodes below. Images and uniforms are numbered by counters as they are met, so the order of
 * the walk decides both the names and the order of the arguments. constructShader() makes the text
 * from the finished graph, so convertTree() must come first.
 */
#include "kernel-library/quill-adapter.h"

#include "Quill/Compiler.h"
#include "core/log.h"
#include "device/context.h"
#include "graph/nodes/sources/leaf-node.h"
#include "graph/nodes/swizzle-node.h"
#include "kernel-library/program-texts.h"
#include "values/vector.h"

namespace VL {

// Finds the first one in preorder, or null. A node that is an input of the program doesn't count,
// even if it is a general kernel, because the program only reads its pixels.
const GeneralKernelNode* general_kernel_of(const ProgramNode& program) {
  const GeneralKernelNode* found = nullptr;
  program.traverse_graph_preorder_stoppable([&](const ProgramNode::TreeVisit& v) {
    if (!found && v.input < 0) found = object_cast<GeneralKernelNode>(v.node);
    return found || v.input >= 0;
  });
  return found;
}

// Decides whether images and transforms are elements of arrays, such as _samplers[0] and
// _transforms[0], or have names of their own, such as _i0 and _t0. Only OpenGL programs use the
// arrays.
static bool names_arrays(const Context& context, const ProgramNode& program) {
  const GeneralKernelNode* general = context.type() == Type::GLContext ? general_kernel_of(program) : nullptr;
  return general && general->is_color_general();
}

// With `argumentsOnly` there is no graph, but convertTree() can still make its walk and fill
// `arguments` and `objects`. constructShader() needs the graph.
QuillAdapter::QuillAdapter(Context& context, const ProgramRequest& request, KernelArguments& arguments,
                           ObjectArray& objects, bool argumentsOnly)
    : context_(context),
      program_(request.program),
      reader_(request, context),
      arguments_(arguments),
      objects_(objects),
      graph_(argumentsOnly ? nullptr : quill_filter_createGraph()),
      arrayNames_(names_arrays(context, request.program)) {}

QuillAdapter::~QuillAdapter() {
  if (graph_) quill_filter_destroyGraph(graph_);
}

// The three lists are parallel: a type, a name and an object at one index belong together, so they
// may only grow here.
void QuillAdapter::argument(KernelArgumentType type, std::string name, Ref<Object> object) {
  arguments_.types.push_back(type);
  arguments_.names.push_back(std::move(name));
  objects_.push_back(std::move(object));
}

quill_node* QuillAdapter::wrap(quill_node* node, const char* text) const {
  quill_node* outer = make_node(quill_filter_createKernel, text);
  add(outer, node);
  return outer;
}

// Here `isHalf` is the precision that the node's result has, and the reader's is the one it needs.
// Without a reader, as at the top of the tree, the node stays as it is.
quill_node* QuillAdapter::cast(quill_node* node, bool isHalf, const Kernel* reader) const {
  if (!reader || reader->half_color_inputs() == isHalf) return node;
  return wrap(node, isHalf ? "vec4 _cast_hvec4_to_vec4(hvec4 v) { return vec4(v); }"
                           : "hvec4 _cast_vec4_to_hvec4(vec4 v) { return hvec4(v); }");
}

void QuillAdapter::convertTree(Node& top) {
  // At the top no kernel reads the colour and no warp has moved the position.
  quill_node* root = color(top, {nullptr, 0});
  // The encoding goes around the whole tree, so the kernels inside compute with linear values.
  if (program_.descriptor.srgb & kSRGBEncode)
    root = wrap(root, "vec4 _vl_linear_to_srgb(vec4 s) { return _linear_to_srgb(s); }");
  if (graph_) quill_filter_assignRoot(graph_, root);
}

// The colour of the reader's current node. It is computed once for each warp that reads it, and for each precision.
quill_node* QuillAdapter::color(Node& node, const Place& place) {
  const uint64_t id = reader_.id(node, place.warpDigest);
  // A node that is read by a kernel in half precision and by another in full precision gets two
  // entries, since each holds a result already cast for its reader.
  const auto key = std::make_pair(id, place.reader && place.reader->half_color_inputs());
  // The search is by key, so an entry counts even if its node is null. Converting it again would
  // list its arguments twice.
  if (const auto known = converted_.find(key); known != converted_.end()) return known->second;
  // This comes before the question for a kernel, because an input is sampled as an image and its
  // own tree is not made part of this program.
  if (const int32_t input = reader_.input(); input >= 0) return converted_[key] = read_pixel(input, place.reader);
  const Ref<const KernelNode> form = reader_.kernel(node);
  if (!form) return nullptr;
  return converted_[key] = form->type() == Type::WarpKernelNode ? warped(node, *form, place, id) : kernel(*form, place);
}

quill_node* QuillAdapter::kernel(const KernelNode& node, const Place& place) {
  const Kernel& k = node.kernel();
  quill_node* function = make_node(quill_filter_createKernel, k.source() ? k.source() : "");
  parameters(function, node, place);
  return cast(function, k.returnType() == KernelReturnType::Half4, place.reader);
}

// The warp's kernel computes a new position, and the update node makes the colour below it be
// computed there. The warp's own parameters still belong to the place above, so they are converted
// with `place` and not with the new digest.
quill_node* QuillAdapter::warped(Node& node, const KernelNode& warp, const Place& place, uint64_t id) {
  const char* source = warp.kernel().source();
  quill_node* position = make_node(quill_filter_createCoordinateTransform, source ? source : "");
  parameters(position, warp, place);
  quill_node* update = make_node(quill_filter_createPositionUpdate);
  quill_node* below = nullptr;
  // The colour passes through a warp unchanged, so the reader above the warp decides the precision
  // and `update` needs no cast. Passing `id` as the digest keeps colours below this warp apart
  // from the same nodes read at other positions.
  reader_.below(0, [&] { below = color(*node.child(0), {place.reader, id}); });
  if (graph_) {
    quill_filter_setPositionUpdatePosition(update, position);
    quill_filter_setPositionUpdateContinuation(update, below);
  }
  return update;
}

// Adds the inputs of a function in the order of the kernel's parameters, by which the compiler
// matches them. For a colour, this kernel becomes the reader, so the node below is cast to the
// precision that it takes.
void QuillAdapter::parameters(quill_node* function, const KernelNode& node, const Place& place) {
  const Kernel& k = node.kernel();
  reader_.parameters(node, [&](const KernelParameter& p) {
    switch (p.gets) {
      case KernelParameter::Gets::Value:
        if (is_uniform(p.type)) add(function, uniform(p.type, p.value));
        break;
      case KernelParameter::Gets::Color: add(function, color(*p.node, {&k, place.warpDigest})); break;
      case KernelParameter::Gets::Sampler: add(function, sampler(p, k.half_color_inputs())); break;
      case KernelParameter::Gets::Table: add(function, image(p.texture, p.type, false)); break;
      case KernelParameter::Gets::Place: break;  // the compiler supplies the position
    }
  });
}

// Reads a pixel of an input. If that has two planes, the second one is another image with the same format and
// scaled coordinates.
quill_node* QuillAdapter::read_pixel(int32_t input, const Kernel* reader) {
  Node* node = program_.child(input);
  const auto* program = object_cast<ProgramNode>(node);
  const bool decode = program && (program->descriptor.srgb & kSRGBEncode);
  // An input that must be decoded is read in full precision, because the decoding function takes a
  // vec4. The cast to half, if the reader wants it, follows the decoding.
  const bool half = reader && reader->half_color_inputs() && !decode;
  const bool leaf = node->type() == Type::SurfaceNode || node->type() == Type::ProviderNode;
  const LeafNode* planes = leaf && node->plane_count() == 2 ? static_cast<const LeafNode*>(node) : nullptr;
  // A context that supports packed planes unpacks them when it samples.
  const bool packed =
      planes && planes->output_is_packed() && !context_.format_is_directly_supported_for_input(kVLFormatR10p);
  const PixelRead read = !planes ? PixelRead::OnePlane : packed ? PixelRead::TwoPackedPlanes : PixelRead::TwoPlanes;
  quill_node* function = make_node(quill_filter_createSampleTransform, pixel_read_text(read, half).c_str());
  const Ref<TextureSampler> texture = reader_.texture(input);
  // The order must be that of the parameters in pixel_read_text(): image, chroma image, position,
  // chroma factor, transform. An input with one plane has just the image, the position and the
  // transform.
  add(function, image(texture, kArgument_sampler, half));
  if (planes) add(function, image(texture, kArgument_image_chroma, half));
  add(function, make_node(quill_filter_createUsePosition));
  if (planes) add(function, chroma_scale(*planes));
  add(function, transform(texture));
  if (!decode) return function;
  return cast(wrap(function, "vec4 _vl_srgb_to_linear(vec4 s) { return _srgb_to_linear(s); }"), false, reader);
}

// An input that a general kernel samples.
quill_node* QuillAdapter::sampler(const KernelParameter& parameter, bool half) {
  const Ref<TextureSampler>& texture = parameter.texture;
  // The program has one swizzle for its samplers: the first that is not the identity stays.
  if (swizzle_ == kSwizzle_identity) swizzle_ = parameter.swizzle;
  if (const auto* program = object_cast<ProgramNode>(texture->node.get());
      program && (program->descriptor.srgb & kSRGBEncode)) {
    // An input that was written with sRGB encoding has to be linear again for the kernel. Where
    // the format allows it, the texture does this when it is sampled.
    texture->decodesSRGB = context_.supports_sRGB_texture_for_format(program->descriptor.format, Context::kSRGBRead);
    // Left for constructShader(), which compares the length of this list with `samplers_`. With 2
    // of 2 samplers here the compiler decodes; with 1 of 2 it can't, and a message is logged.
    if (!texture->decodesSRGB) encoded_.push_back(texture->index);
  }
  ++samplers_;

  const Ref<Object> extent = make<Vector>(texture->rect);
  // Shares its counter with image(), so that no two images of a program have the same index.
  const int32_t index = imageCount_++;
  const std::string name = bwFormat("_s%d", index);
  // Each API takes a sampler in its own form: OpenCL gets the transform as two rows and the extent
  // apart, OpenGL gets elements of three arrays, and Quarn gets two arguments without names, the
  // second with transform and extent together.
  switch (context_.type()) {
    case Type::CLContext:
      argument(parameter.type, name, texture);
      argument(kArgument_sampler_transform_row0, name + "_transform0", texture);
      argument(kArgument_sampler_transform_row1, name + "_transform1", texture);
      argument(kArgument_float4, name + "_extent", extent);
      break;
    case Type::GLContext:
      argument(kArgument_sampler, bwFormat("_samplers[%d]", index), texture);
      argument(kArgument_sampler_transform, bwFormat("_transforms[%d]", index), texture);
      argument(kArgument_float4, bwFormat("_extents[%d]", index), extent);
      break;
    case Type::QuarnContext:
      argument(parameter.type, "", texture);
      argument(kArgument_sampler_transform_and_extent, "", texture);
      break;
    default: break;
  }
  return make_node(quill_filter_createSampler, index, half);
}

quill_node* QuillAdapter::image(const Ref<TextureSampler>& texture, KernelArgumentType type, bool half) {
  // The name must be made before the counter moves on, so that it has the same index as the node.
  argument(type, bwFormat(arrayNames_ ? "_samplers[%d]" : "_i%d", imageCount_), texture);
  return make_node(quill_filter_createImage, imageCount_++, half);
}

quill_node* QuillAdapter::transform(const Ref<TextureSampler>& texture) {
  // In the arrays, a transform has the index of its image.
  const int32_t index = arrayNames_ ? imageCount_ - 1 : uniformCount_++;
  argument(kArgument_sampler_transform, bwFormat(arrayNames_ ? "_transforms[%d]" : "_t%d", index), texture);
  return make_node(quill_filter_createTransformMatrix, index);
}

quill_node* QuillAdapter::chroma_scale(const LeafNode& leaf) {
  const vec2 scale = leaf.chroma_scale_fix();
  return uniform(kArgument_float2, make<Vector>(scale.x, scale.y));
}

// The table is indexed by the distance from kArgument_float and has 23 entries, so `type` must lie
// 0 to 22 past it. parameters() ensures this by asking is_uniform() first.
quill_node* QuillAdapter::uniform(KernelArgumentType type, Ref<Object> value) {
  // The compiler's numbers for the types from float to color; it takes the exact type from the function.
  static constexpr int kCodes[] = {0, 1, 2, 3, 12, 5, 6, 16, 17, 18, 19, 20, 21, 22, 7, 0, 0, 0, 0, 0, 0, 0, 3};
  argument(type, bwFormat("_u%d", uniformCount_), std::move(value));
  return make_node(quill_filter_createUniform, uniformCount_++, kCodes[type - kArgument_float]);
}

std::string QuillAdapter::constructShader(const std::string& entryPoint, uint32_t options) {
  // The reader may have failed during convertTree(); an empty text reports that to the caller.
  if (reader_.failed()) return "";
  // Added before the parsing, so that the kernels' calls of library functions can be resolved.
  quill_filter_addLibraryFunction(graph_, std::string(quill::Compiler::standardLibrary()).c_str());
  quill_filter_parseNodesInGraph(graph_);
  if (QUILL_DUMP_GRAPH()) quill_filter_dumpGraph(graph_);

  // The compiler can have all samplers of a program decode sRGB, or none.
  if (!encoded_.empty() && static_cast<int32_t>(encoded_.size()) == samplers_)
    quill_filter_setSamplerNeedsSRGBToLinear(graph_);
  else
    for (int32_t i : encoded_)
      x_log("Cannot use sRGB texture binding with format %s for sampler %d in kernel '%s'.\n",
            name_for_format(program_.child(i)->output_format()), i, general_kernel_of(program_)->kernel().name());
  // Swizzles that only reorder channels have a mask. Those that join two bytes to one value need
  // an expression, and for the rest neither is set.
  if (const char* mask = SwizzlerMask(swizzle_))
    quill_filter_setSamplerSwizzleMask(graph_, mask);
  else if (const char* expression = swizzle_expression(swizzle_))
    quill_filter_setSamplerSwizzleMacro(graph_, expression);
  if (arrayNames_) quill_filter_setImagesInArrays(graph_);
  quill_filter_setMainEntryPointName(graph_, entryPoint.c_str());
  const Type type = context_.type();
  // The compiler's numbers for the target language: 2 for Quarn, 1 for OpenCL and 0 for OpenGL.
  quill_filter_synthesizeMainInGraphOfType(graph_, type == Type::QuarnContext ? 2 : type == Type::CLContext ? 1 : 0);
  if (QUILL_PRINT_GRAPH()) quill_filter_printGraph(graph_);
  const char* text = quill_filter_getStringForGraphWithOptions(graph_, options);
  return text ? text : "";
}

}  // namespace VL
