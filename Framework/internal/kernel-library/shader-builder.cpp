#include "kernel-library/shader-builder.h"

#include "core/timer.h"
#include "device/context.h"
#include "graph/nodes/swizzle-node.h"
#include "kernel-library/quill-adapter.h"

namespace VL {
namespace {

// Desktop GLSL has no precisions, and its textures are addressed in pixels.
constexpr const char* kDesktopGLSL =
    "#define precision /**/\n#define highp /**/\n#define lowp /**/\n#define sampler2D sampler2DRect\n"
    "#define texture2D texture2DRect\n";

// Products are rounded before they are added, as on the other backends; kernels that make noise depend on it.
constexpr const char* kExactOpenCL = "#pragma OPENCL FP_CONTRACT OFF\n";

// 1, 0, and the weights of the low and the high byte of a 16-bit value, for the swizzles of samplers.
const char* constants(Type context) {
  switch (context) {
    case Type::CLContext: return "static constant float4 _vl_constants = (float4)(1.0,0.0,1.0/257.0,256.0/257.0);\n";
    case Type::QuarnContext:
      return "static constant quarn::float4 _vl_constants = quarn::float4(1.0,0.0,1.0/257.0,256.0/257.0);\n";
    default: return "const lowp vec4 _vl_constants = vec4(1.0,0.0,1.0/257.0,256.0/257.0);\n";
  }
}

KernelArguments vertexTransform(const Context& context) {
  if (context.type() == Type::CLContext)
    return {{kArgument_vertex_transform_row0, kArgument_vertex_transform_row1},
            {"vertexTransform0", "vertexTransform1"}};
  return {{kArgument_vertex_transform}, {"vertexTransform"}};
}

// Whether the program's last kernel has no result but writes its pixels itself.
bool writesDestination(const ProgramNode& program) {
  const Node* node = program.colors();
  if (const auto* s = object_cast<SwizzleNode>(node)) {
    const Kernel* kernel = Kernel::builtin(s->swizzletype());
    return kernel && kernel->returnType() == KernelReturnType::None;
  }
  return node && is_kernel_node(node->type()) &&
         static_cast<const KernelNode*>(node)->kernel().returnType() == KernelReturnType::None;
}

}  // namespace

GeneratedProgram generate_program(Context& context, const ProgramRequest& request, ObjectArray& objects) {
  constexpr uint32_t kTraceCode = 4, kInline = 5;
  const VerboseSignpostTimer timer(vl_signpost_log_render(), context.index(), request.program.index(),
                                   "construct_shader", kTraceCode);
  GeneratedProgram out{"", vertexTransform(context)};
  QuillAdapter adapter(context, request, out.arguments, objects, false);
  adapter.convertTree(request.top);
  if (writesDestination(request.program)) adapter.setWritesDestination();
  const bool archived = context.type() == Type::QuarnContext && VL_HARVEST_BIN_ARCHIVE() == 2;
  const std::string text = adapter.constructShader(
      archived ? "vlKernelMain" : request.name, context.type() == Type::CLContext && !VL_SHOULD_INLINE() ? kInline : 0);
  if (text.empty()) return out;
  if (context.type() == Type::GLContext) out.source = kDesktopGLSL;
  if (context.type() == Type::CLContext) out.source = kExactOpenCL;
  if (general_kernel_of(request.program)) out.source += constants(context.type());
  out.source += text;
  return out;
}

void generate_arguments(Context& context, const ProgramRequest& request, ObjectArray& objects) {
  KernelArguments arguments;
  QuillAdapter(context, request, arguments, objects, true).convertTree(request.top);
}

}  // namespace VL
