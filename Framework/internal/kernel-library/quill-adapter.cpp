#include "kernel-library/quill-adapter.h"

#include "Quill/Compiler.h"
#include "core/log.h"
#include "device/context.h"
#include "graph/nodes/affine-node.h"
#include "graph/nodes/clamp-node.h"
#include "graph/nodes/sample-mode-node.h"
#include "graph/nodes/sources/leaf-node.h"
#include "graph/nodes/swizzle-node.h"
#include "kernel-library/program-texts.h"
#include "values/vector.h"

namespace VL {

const GeneralKernelNode* general_kernel_of(const ProgramNode& program) {
  const GeneralKernelNode* found = nullptr;
  program.traverse_graph_preorder_stoppable([&](const ProgramNode::TreeVisit& v) {
    if (!found && v.input < 0) found = object_cast<GeneralKernelNode>(v.node);
    return found || v.input >= 0;
  });
  return found;
}

static bool names_arrays(const Context& context, const ProgramNode& program) {
  const GeneralKernelNode* general = context.type() == Type::GLContext ? general_kernel_of(program) : nullptr;
  return general && general->is_color_general();
}

QuillAdapter::QuillAdapter(Context& context, ProgramNode& program, KernelArguments& arguments, ObjectArray& objects,
                           bool argumentsOnly)
    : context_(context),
      program_(program),
      arguments_(arguments),
      objects_(objects),
      graph_(argumentsOnly ? nullptr : quill_filter_createGraph()),
      arrayNames_(names_arrays(context, program)) {
  for (const ProgramNode::Input& input : program.inputs())
    inputs_.try_emplace(input.path, static_cast<int32_t>(inputs_.size()));
}

QuillAdapter::~QuillAdapter() {
  if (graph_) quill_filter_destroyGraph(graph_);
}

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

quill_node* QuillAdapter::cast(quill_node* node, bool isHalf, const Kernel* reader) const {
  if (!reader || reader->half_color_inputs() == isHalf) return node;
  return wrap(node, isHalf ? "vec4 _cast_hvec4_to_vec4(hvec4 v) { return vec4(v); }"
                           : "hvec4 _cast_vec4_to_hvec4(vec4 v) { return hvec4(v); }");
}

void QuillAdapter::convertTree(Node& top, bool belowRoot) {
  quill_node* root = convert({&top, nullptr, 0, belowRoot ? "0" : "", 0});
  if (program_.descriptor.srgb & kSRGBEncode)
    root = wrap(root, "vec4 _vl_linear_to_srgb(vec4 s) { return _linear_to_srgb(s); }");
  if (graph_) quill_filter_assignRoot(graph_, root);
}

quill_node* QuillAdapter::convert(const Place& place) {
  const std::string path = place.path + static_cast<char>('0' + place.index);
  const auto input = inputs_.find(path.substr(1));
  const bool isInput = input != inputs_.end();
  const Node* node = isInput ? program_.child(input->second) : place.node;
  const uint64_t key = hash_dag_node_id(node, place.digest, path);
  const auto id = std::make_pair(key, place.reader && place.reader->half_color_inputs());
  if (const auto known = converted_.find(id); known != converted_.end()) return known->second;
  quill_node* result = isInput ? read_pixel(input->second, place.reader) : convert_node(place, path, key);
  return converted_[id] = result;
}

quill_node* QuillAdapter::convert_node(const Place& place, const std::string& path, uint64_t key) {
  const Ref<Node> form = place.node->convert_to_kernel_node(context_);
  const Node* node = form ? form.get() : place.node;
  switch (node->type()) {
    case Type::ColorKernelNode:
    case Type::GeneralKernelNode: {
      const auto& kernelNode = static_cast<const KernelNode&>(*node);
      return cast(image_kernel(place, path, kernelNode), kernelNode.kernel().returnType() == KernelReturnType::Half4,
                  place.reader);
    }
    case Type::WarpKernelNode: return warp_kernel(place, path, static_cast<const WarpKernelNode&>(*node), key);
    default: x_log("Invalid DAG node type\n"); return nullptr;
  }
}

// Colour and general kernels: functions whose arguments are other functions, images and numbers.
quill_node* QuillAdapter::image_kernel(const Place& place, const std::string& path, const KernelNode& node) {
  const Kernel& kernel = node.kernel();
  const auto* general = object_cast<GeneralKernelNode>(&node);
  quill_node* function = make_node(quill_filter_createKernel, kernel.source() ? kernel.source() : "");
  int32_t child = 0;
  for (int32_t i = 0; i < kernel.num_arguments(); ++i) {
    const KernelArgumentType type = kernel.argument_type(i);
    if (node.argument_of_child(child) != i) {
      if (is_uniform(type)) add(function, uniform(type, Ref<Object>(const_cast<Object*>(node.get_argument(i)))));
      continue;
    }
    Node* below = node.child(child);
    const std::string belowPath = path + static_cast<char>('0' + child);
    if (type == kArgument_sampler2D) {
      add(function, read_table(*below, belowPath));
    } else if (general && (type == kArgument_sampler || type == kArgument_image_chroma)) {
      const auto& domains = general->roi_rects();
      const LXRect domain =
          static_cast<size_t>(child) < domains.size() ? domains[static_cast<size_t>(child)] : LXRectNull;
      add(function, sampler(below, belowPath, type, domain, kernel.half_color_inputs()));
    } else {
      add(function, convert({below, &kernel, place.digest, path, child}));
    }
    ++child;
  }
  return function;
}

quill_node* QuillAdapter::warp_kernel(const Place& place, const std::string& path, const WarpKernelNode& node,
                                      uint64_t key) {
  const Kernel& kernel = node.kernel();
  quill_node* position = make_node(quill_filter_createCoordinateTransform, kernel.source() ? kernel.source() : "");
  for (int32_t i = 0; i < kernel.num_arguments(); ++i)
    if (is_uniform(kernel.argument_type(i)))
      add(position, uniform(kernel.argument_type(i), Ref<Object>(const_cast<Object*>(node.get_argument(i)))));
  quill_node* update = make_node(quill_filter_createPositionUpdate);
  quill_node* below = convert({node.child(0), place.reader, key, path, 0});
  if (graph_) {
    quill_filter_setPositionUpdatePosition(update, position);
    quill_filter_setPositionUpdateContinuation(update, below);
  }
  return update;
}

// Where two planes are read, the second one has the format of the first and coordinates of its own.
quill_node* QuillAdapter::read_pixel(int32_t input, const Kernel* reader) {
  Node* node = program_.child(input);
  const auto* program = object_cast<ProgramNode>(node);
  const bool decode = program && (program->descriptor.srgb & kSRGBEncode);
  const bool half = reader && reader->half_color_inputs() && !decode;
  const bool leaf = node->type() == Type::SurfaceNode || node->type() == Type::ProviderNode;
  const LeafNode* planes = leaf && node->plane_count() == 2 ? static_cast<const LeafNode*>(node) : nullptr;
  // A context that takes packed planes as they are unpacks them as it samples.
  const bool packed =
      planes && planes->output_is_packed() && !context_.format_is_directly_supported_for_input(kVLFormatR10p);
  const PixelRead read = !planes ? PixelRead::OnePlane : packed ? PixelRead::TwoPackedPlanes : PixelRead::TwoPlanes;
  quill_node* function = make_node(quill_filter_createSampleTransform, pixel_read_text(read, half).c_str());
  const Ref<TextureSampler> texture = make<TextureSampler>(Ref<Node>(node), input);
  add(function, image(texture, kArgument_sampler, half));
  if (planes) add(function, image(texture, kArgument_image_chroma, half));
  add(function, make_node(quill_filter_createUsePosition));
  if (planes) add(function, chroma_scale(*planes));
  add(function, transform(texture));
  if (!decode) return function;
  return cast(wrap(function, "vec4 _vl_srgb_to_linear(vec4 s) { return _srgb_to_linear(s); }"), false, reader);
}

quill_node* QuillAdapter::read_table(Node& node, const std::string& path) {
  const auto input = inputs_.find(path.substr(1));
  const int32_t index = input == inputs_.end() ? 0 : input->second;
  return image(make<TextureSampler>(Ref<Node>(&node), index), kArgument_sampler2D, false);
}

// An input that a general kernel samples. What stands between the two becomes part of the way it is sampled.
quill_node* QuillAdapter::sampler(Node* node, std::string path, KernelArgumentType type, const LXRect& domain,
                                  bool half) {
  Affine affine;
  SampleMode sampleMode = SampleMode::Point;
  EdgeMode edgeMode = EdgeMode::Default;
  auto input = inputs_.find(path.substr(1));
  for (; input == inputs_.end() && node; input = inputs_.find(path.substr(1))) {
    if (const auto* a = object_cast<AffineNode>(node)) affine = a->transform() * affine;
    if (const auto* mode = object_cast<SampleModeNode>(node)) sampleMode = mode->mode();
    if (object_cast<ClampNode>(node)) edgeMode = EdgeMode::Clamp;
    if (const auto* s = object_cast<SwizzleNode>(node); s && swizzle_ == kSwizzle_identity) swizzle_ = s->swizzletype();
    node = node->child(0);
    path += '0';
  }
  if (input == inputs_.end()) return nullptr;

  Node* source = program_.child(input->second);
  const auto texture =
      make<TextureSampler>(Ref<Node>(source), input->second, affine.inverse(), domain, sampleMode, edgeMode);
  if (const auto* program = object_cast<ProgramNode>(source); program && (program->descriptor.srgb & kSRGBEncode)) {
    texture->decodesSRGB = context_.supports_sRGB_texture_for_format(program->descriptor.format, Context::kSRGBRead);
    if (!texture->decodesSRGB) encoded_.push_back(input->second);
  }
  ++samplers_;

  const Ref<Object> extent = make<Vector>(domain);
  const int32_t index = imageCount_++;
  const std::string name = bwFormat("_s%d", index);
  switch (context_.type()) {
    case Type::CLContext:
      argument(type, name, texture);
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
      argument(type, "", texture);
      argument(kArgument_sampler_transform_and_extent, "", texture);
      break;
    default: break;
  }
  return make_node(quill_filter_createSampler, index, half);
}

quill_node* QuillAdapter::image(const Ref<TextureSampler>& texture, KernelArgumentType type, bool half) {
  auto& known = type == kArgument_image_chroma ? chromaImages_ : images_;
  const auto [found, isNew] =
      known.try_emplace(hash_image_node_id(texture->node.get(), static_cast<uint32_t>(texture->index)));
  if (isNew) {
    argument(type, bwFormat(arrayNames_ ? "_samplers[%d]" : "_i%d", imageCount_), texture);
    found->second = make_node(quill_filter_createImage, imageCount_++, half);
  }
  return found->second;
}

quill_node* QuillAdapter::transform(const Ref<TextureSampler>& texture) {
  const auto [found, isNew] =
      transforms_.try_emplace(hash_image_node_id(texture->node.get(), static_cast<uint32_t>(texture->index)));
  if (isNew) {
    // In the arrays a transform stands where its image does.
    const int32_t index = arrayNames_ ? imageCount_ - 1 : uniformCount_++;
    argument(kArgument_sampler_transform, bwFormat(arrayNames_ ? "_transforms[%d]" : "_t%d", index), texture);
    found->second = make_node(quill_filter_createTransformMatrix, index);
  }
  return found->second;
}

quill_node* QuillAdapter::chroma_scale(const LeafNode& leaf) {
  const auto [found, isNew] = chromaScales_.try_emplace(leaf.imageIndex());
  if (isNew) {
    const vec2 scale = leaf.chroma_scale_fix();
    found->second = uniform(kArgument_float2, make<Vector>(scale.x, scale.y));
  }
  return found->second;
}

quill_node* QuillAdapter::uniform(KernelArgumentType type, Ref<Object> value) {
  // The compiler's numbers for the types from float to color; it takes the exact type from the function.
  static constexpr int kCodes[] = {0, 1, 2, 3, 12, 5, 6, 16, 17, 18, 19, 20, 21, 22, 7, 0, 0, 0, 0, 0, 0, 0, 3};
  argument(type, bwFormat("_u%d", uniformCount_), std::move(value));
  return make_node(quill_filter_createUniform, uniformCount_++, kCodes[type - kArgument_float]);
}

std::string QuillAdapter::constructShader(const std::string& entryPoint, uint32_t options) {
  quill_filter_addLibraryFunction(graph_, std::string(quill::Compiler::standardLibrary()).c_str());
  quill_filter_parseNodesInGraph(graph_);
  if (QUILL_DUMP_GRAPH()) quill_filter_dumpGraph(graph_);

  // All samplers of a program decode, or none.
  if (!encoded_.empty() && static_cast<int32_t>(encoded_.size()) == samplers_)
    quill_filter_setSamplerNeedsSRGBToLinear(graph_);
  else
    for (int32_t i : encoded_)
      x_log("Cannot use sRGB texture binding with format %s for sampler %d in kernel '%s'.\n",
            name_for_format(program_.child(i)->output_format()), i, general_kernel_of(program_)->kernel().name());
  if (const char* mask = SwizzlerMask(swizzle_))
    quill_filter_setSamplerSwizzleMask(graph_, mask);
  else if (const char* expression = swizzle_expression(swizzle_))
    quill_filter_setSamplerSwizzleMacro(graph_, expression);
  if (arrayNames_) quill_filter_setImagesInArrays(graph_);
  quill_filter_setMainEntryPointName(graph_, entryPoint.c_str());
  const Type type = context_.type();
  quill_filter_synthesizeMainInGraphOfType(graph_, type == Type::QuarnContext ? 2 : type == Type::CLContext ? 1 : 0);
  if (QUILL_PRINT_GRAPH()) quill_filter_printGraph(graph_);
  const char* text = quill_filter_getStringForGraphWithOptions(graph_, options);
  return text ? text : "";
}

}  // namespace VL
