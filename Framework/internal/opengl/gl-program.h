// GLSL programs. All draw one rectangle, and differ in the fragment shader, which computes the colour at position `p0`.
#pragma once
#include "device/main-program.h"
#include "opengl/gl-device.h"

namespace VL {

class GLProgram {
 public:
  // Create it in the context that will draw with it: a driver may tie a program to the context that linked it.
  GLProgram(const MacroContext&, std::shared_ptr<GLDevice>, const std::string& fragmentShader, uint32_t contextIndex,
            NodeIndex);
  ~GLProgram();
  GLProgram(const GLProgram&) = delete;
  GLProgram& operator=(const GLProgram&) = delete;

  GLuint name() const { return name_; }                            // 0 if the driver refuses it
  const std::string& error() const { return error_; }              // the driver's message if it refuses the program
  GLint location(const MacroContext&, const char* uniform) const;  // -1 for one that isn't used

  // Uniforms of the vertex shader: the rectangle, and the transforms of its corners to clip space and to `p0`.
  GLint bounds = -1, toClip = -1, vertexTransform = -1;
  GLint intoHalves = -1;  // uniform of the fragment shader: whether its result is stored as half floats

 private:
  const std::shared_ptr<GLDevice> device_;
  GLuint name_ = 0;
  std::string error_;
};

// Compiled by the render that first needs it, and only once, also when that fails.
class GLMainProgram final : public MainProgram, InstanceCounted<Type::GLMainProgram> {
 public:
  static constexpr Type kType = Type::GLMainProgram;
  GLMainProgram(const Context&, std::shared_ptr<GLDevice>, std::string name, std::string source, KernelArguments);
  Type type() const override { return kType; }
  void compile(NodeIndex node) override { linked(nullptr, node); }

  struct Linked : GLProgram {
    using GLProgram::GLProgram;
    std::vector<GLint> arguments;  // the locations of the program's arguments
    GLint outputSize = -1;         // for kernels that write their pixels themselves
  };
  // The program for a client's context, or for the device's if `client` is null. Null if that context can't be used.
  const Linked* linked(const LXLContext* client, NodeIndex);

 private:
  const std::shared_ptr<GLDevice> device_;
  std::optional<Linked> forDevice_, forClient_;
};

}  // namespace VL
