// One draw call: a program with its arguments. They are collected first, as that may call an application's providers.
// Then the quad is drawn in the context that has the destination, whose state is restored.
#pragma once
#include <array>

#include "kernel/argument-floats.h"
#include "opengl/gl-program.h"

namespace VL {

struct GLInput {
  GLuint texture = 0, sampler = 0;
  GLTextureRef held;  // nil for an application's texture
};

// From the application's coordinates to clip space: its projection times its modelview matrix, in column-major order.
std::array<GLfloat, 16> client_matrix(const MacroContext&);

class GLQuad {
 public:
  explicit GLQuad(const GLProgram& program) : program_(program) {}

  std::vector<GLInput> inputs;  // by texture unit
  // A location of -1 is ignored.
  void set(GLint location, const ArgumentFloats&);
  void set(GLint location, std::span<const GLint>);
  double pieceSide = 0;  // larger quads are drawn in pieces, so that the GPU can do other work in between; 0: never

  // Draws into pixels of the device's framebuffer. `toProgram` maps them to the program's positions.
  void draw(const MacroContext&, const IRect& pixels, const Affine& toProgram, bool intoHalves) const;
  // Draws into the application's framebuffer, with its fixed-function matrices, tests and blending. The whole image has
  // the size `picture` and covers the rectangle `all` in the application's coordinates; `part` is drawn.
  void draw_for_client(const MacroContext&, const IRect& part, const LXSize& picture, const LXRect& all,
                       const Affine& toProgram) const;

 private:
  struct Integers {
    GLint location;
    size_t count;
    GLint values[4];
  };
  void draw_rectangle(const MacroContext&, const LXRect&, const GLfloat (&toClip)[16], const Affine& toProgram,
                      double longerSide, bool intoHalves) const;

  const GLProgram& program_;
  std::vector<std::pair<GLint, ArgumentFloats>> floats_;
  std::vector<Integers> integers_;
};

}  // namespace VL
