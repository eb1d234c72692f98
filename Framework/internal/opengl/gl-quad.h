// One draw: a program with all that it is given. It is gathered first, since that calls clients' providers, and then
// drawn in whichever context has the destination. That context's state is afterwards as it was.
#pragma once
#include <array>

#include "kernel/argument-floats.h"
#include "opengl/gl-program.h"

namespace VL {

struct GLInput {
  GLuint texture = 0, sampler = 0;
  GLTextureRef held;  // none for a client's texture
};

// From the client's units to the clip space, by columns, as its matrices say.
std::array<GLfloat, 16> client_matrix(const MacroContext&);

class GLQuad {
 public:
  explicit GLQuad(const GLProgram& program) : program_(program) {}

  std::vector<GLInput> inputs;  // by texture unit
  // A location of -1 takes nothing.
  void set(GLint location, const ArgumentFloats&);
  void set(GLint location, std::span<const GLint>);
  double pieceSide = 0;  // a larger quad goes to the driver in pieces, so that other work gets its turn; 0 for never

  // Into pixels of the device's framebuffer; the transform leads from those to the program's positions.
  void draw(const MacroContext&, const IRect& pixels, const Affine& toProgram, bool intoHalves) const;
  // Into a client's, where its fixed-function matrices put the part of a picture that covers the rectangle `all` of the
  // client's units, and with its tests and its blending.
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
