// Programs in GLSL. All draw one rectangle, and differ in the fragment shader that colours the position `p0`.
#pragma once
#include "device/main-program.h"
#include "opengl/gl-device.h"

namespace VL {

class GLProgram {
 public:
  // Made in the context that is to draw with it: a driver may tie a program to the one that linked it.
  GLProgram(const MacroContext&, std::shared_ptr<GLDevice>, const std::string& fragmentShader, uint32_t contextIndex,
            NodeIndex);
  ~GLProgram();
  GLProgram(const GLProgram&) = delete;
  GLProgram& operator=(const GLProgram&) = delete;

  GLuint name() const { return name_; }                            // 0 when the driver refuses it
  const std::string& error() const { return error_; }              // then in the driver's words
  GLint location(const MacroContext&, const char* uniform) const;  // -1 for one that isn't used

  // Of the vertex shader: the rectangle, the way from its corners to the clip space, and that to `p0`.
  GLint bounds = -1, toClip = -1, vertexTransform = -1;
  GLint intoHalves = -1;  // of the fragment shader: whether its result is stored as half floats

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
    std::vector<GLint> arguments;  // their locations
    GLint outputSize = -1;         // for kernels that write their pixels themselves
  };
  // For a client's context, or without one for the device's. Null when that context can't be used.
  const Linked* linked(const LXLContext* client, NodeIndex);

 private:
  const std::shared_ptr<GLDevice> device_;
  std::optional<Linked> forDevice_, forClient_;
};

}  // namespace VL
