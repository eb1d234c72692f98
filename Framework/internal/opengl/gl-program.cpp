/*
 * Builds GLSL programs from one fixed vertex shader and a given fragment shader, and compiles a
 * kernel's program when it is first asked for. The GLProgram constructor compiles, links and then
 * looks up the shared uniforms; if a step fails, the name stays 0 and the driver's message is
 * kept. GLMainProgram::linked() holds up to two such programs, one for the client's context and
 * one for the device's, and adds the locations of the kernel's arguments.
 */
#include "opengl/gl-program.h"

#include "core/clock.h"
#include "core/log.h"
#include "core/timer.h"
#include "device/context.h"

namespace VL {
namespace {

// Computes the corners from gl_VertexID, so that an application's vertex arrays are neither read nor changed.
constexpr const char* kVertexShader = R"(
uniform vec4 bounds;
uniform mat4 toClip;
uniform mat3 vertexTransform;
varying vec2 p0;
void main() {
  vec2 corner = bounds.xy + bounds.zw * vec2(gl_VertexID & 1, gl_VertexID >> 1);
  gl_Position = toClip * vec4(corner, 0.0, 1.0);
  gl_ClipVertex = gl_ProjectionMatrixInverse * gl_Position;  // where a client's clip planes are
  p0 = (vec3(corner, 1.0) * vertexTransform).xy;
}
)";

// Rounds results to the nearest half float. Some drivers truncate instead, software ones for example, and the image
// would get darker with each pass. Values that are half floats already don't change.
constexpr const char* kStoredAsNearest = R"(
#undef main
#ifdef GL_ARB_shader_bit_encoding
uniform bool intoHalves;
vec4 nearestHalf(vec4 c) {
  uvec4 bits = floatBitsToUint(c);
  return uintBitsToFloat((bits + 0xFFFu + ((bits >> 13u) & 1u)) & ~0x1FFFu);
}
#endif
void main() {
  shade();
#ifdef GL_ARB_shader_bit_encoding
  if (intoHalves) RESULT = nearestHalf(RESULT);
#endif
}
)";

// The driver's message about a shader or program; empty if there is no error.
std::string complaint(GLuint object, GLenum status, PFNGLGETSHADERIVPROC get, PFNGLGETSHADERINFOLOGPROC getLog) {
  GLint good = GL_FALSE, length = 0;
  get(object, status, &good);
  // Leaves before the log is read, so that warnings about a good shader don't count as errors.
  if (good) return {};
  get(object, GL_INFO_LOG_LENGTH, &length);
  // The length that GL reports includes the terminating null, which is erased below with the
  // trailing newlines.
  std::string text(static_cast<size_t>(length), '\0');
  getLog(object, length, &length, text.data());
  // The view needs its explicit size of 2, or it would end before the null. If nothing else is in
  // the text, find_last_not_of returns npos, npos + 1 is 0, and the whole text is erased.
  text.erase(text.find_last_not_of(std::string_view("\n\0", 2)) + 1);
  // Callers take an empty string for success, so a failure without a log needs some text.
  return text.empty() ? "the driver doesn't say why" : text;
}

// Compiles a shader and attaches it to the program, which owns it from then on. Returns the driver's message.
std::string compile_shader(const MacroContext& gl, GLuint program, GLenum type, const std::string& source) {
  const GLuint shader = gl->CreateShader(type);
  // The parts are joined in this order: version and extensions, which GLSL wants first, then
  // definitions, the source and an epilogue. `#line` makes the driver count lines from the start
  // of `source`.
  const char* texts[] = {
      "#version 130\n#extension GL_ARB_texture_rectangle : enable\n#extension GL_ARB_shader_bit_encoding : enable\n",
      "#line 0\n", source.c_str(), ""};
  // The source's main() is renamed to shade(), and the epilogue supplies a main() that calls it
  // and may round RESULT. A shader may not write both gl_FragData and gl_FragColor, so RESULT must
  // be the one that the source uses. Of several outputs, only the first is rounded.
  if (type == GL_FRAGMENT_SHADER) {
    texts[1] = source.find("gl_FragData") != std::string::npos
                   ? "#define RESULT gl_FragData[0]\n#define main shade\n#line 0\n"
                   : "#define RESULT gl_FragColor\n#define main shade\n#line 0\n";
    texts[3] = kStoredAsNearest;
  }
  gl->ShaderSource(shader, std::size(texts), texts, nullptr);
  gl->CompileShader(shader);
  gl->AttachShader(program, shader);
  // This only marks the shader for deletion. It lives as long as it is attached, so its status can
  // still be read below.
  gl->DeleteShader(shader);
  return complaint(shader, GL_COMPILE_STATUS, gl->GetShaderiv, gl->GetShaderInfoLog);
}

}  // namespace

GLProgram::GLProgram(const MacroContext& gl, std::shared_ptr<GLDevice> device, const std::string& fragmentShader,
                     uint32_t context, NodeIndex node)
    : device_(std::move(device)) {
  const GLuint program = gl->CreateProgram();
  {
    const VerboseSignpostTimer timer(vl_signpost_log_render(), context, node, "compile_shader", 20);
    error_ = compile_shader(gl, program, GL_VERTEX_SHADER, kVertexShader);
    // Appended, so that the log shows the complaints about both shaders.
    error_ += compile_shader(gl, program, GL_FRAGMENT_SHADER, fragmentShader);
  }
  if (error_.empty()) {
    const VerboseSignpostTimer timer(vl_signpost_log_compile(), context, node, "link_shader", 0);
    gl->LinkProgram(program);
    error_ = complaint(program, GL_LINK_STATUS, gl->GetProgramiv, gl->GetProgramInfoLog);
  }
  // After this return the name is 0 and the locations are -1, so the destructor has nothing to
  // release.
  if (!error_.empty()) {
    vl_logger_compile().log(BWLog::Error, "OpenGL refuses a program: %{public}s", error_);
    gl->DeleteProgram(program);
    return;
  }
  // Must be set before the lookups, as location() returns -1 while the name is 0.
  name_ = program;
  bounds = location(gl, "bounds");
  toClip = location(gl, "toClip");
  vertexTransform = location(gl, "vertexTransform");
  intoHalves = location(gl, "intoHalves");
}

GLProgram::~GLProgram() {
  // There is no MacroContext here to delete the program with, so the device takes over its name.
  if (name_) device_->release_program(name_);
}

GLint GLProgram::location(const MacroContext& gl, const char* uniform) const {
  return name_ && uniform ? gl->GetUniformLocation(name_, uniform) : -1;
}

GLMainProgram::GLMainProgram(const Context& context, std::shared_ptr<GLDevice> device, std::string name,
                             std::string source, KernelArguments arguments)
    : MainProgram(std::move(name), std::move(source), std::move(arguments)), device_(std::move(device)) {
  contextIndex = context.index();
  constexpr int32_t kDesktopAPI = -1;
  // This only logs; the object is created all the same, and compiled later.
  if (const size_t size = vector_arguments_size(&context); size > context.max_fragment_uniform_size())
    vl_logger_render().log(BWLog::Error, "Program exceeds GLES%d uniform size limit. (%d > %zu)\n", kDesktopAPI, size,
                           context.max_fragment_uniform_size());
}

const GLMainProgram::Linked* GLMainProgram::linked(const LXLContext* client, NodeIndex node) {
  std::optional<Linked>& program = client ? forClient_ : forDevice_;
  if (program) return &*program;
  const VerboseSignpostTimer timer(vl_signpost_log_compile(), contextIndex, node, "compile_gl", 28);
  const double start = now();
  const MacroContext gl(client ? *client : *device_->context);
  // Nothing is stored yet, so a later call tries the context again. Once emplaced, even a refused
  // program is kept, and callers must check its name().
  if (!gl) return nullptr;
  std::vector<GLint> locations(static_cast<size_t>(num_arguments()));
  program.emplace(gl, device_, source(), contextIndex, node);
  // The index is that of the kernel's argument. Unused arguments get -1, and so do all arguments
  // of a refused program.
  for (size_t i = 0; i < locations.size(); ++i)
    locations[i] = program->location(gl, argument_name(static_cast<int32_t>(i)));
  program->arguments = std::move(locations);
  program->outputSize = program->location(gl, "_outputSize");
  compileTime = now() - start;
  return &*program;
}

}  // namespace VL
