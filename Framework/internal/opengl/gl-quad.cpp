/*
 * Draws one quad as a strip of four corners, with its program, textures and uniforms bound for
 * just that time. draw() derives a clip matrix from a block of pixels, and draw_for_client() from
 * the application's own matrices; both end in draw_rectangle(), which binds, sends the uniforms
 * and draws at once or in pieces. The values collected by set() are only read there, so one GLQuad
 * can be drawn repeatedly.
 */
#include "opengl/gl-quad.h"

#include <algorithm>
#include <bit>

#include "core/settings.h"

namespace VL {
namespace {

// Binds a program and its inputs, and restores the old bindings at the end.
class Bindings {
 public:
  Bindings(const MacroContext& gl, GLuint program, const std::vector<GLInput>& inputs)
      : gl_(gl), program_(name(GL_CURRENT_PROGRAM)), unit_(name(GL_ACTIVE_TEXTURE)), before_(inputs.size()) {
    // The initializers have already read the old program and active unit, which would be lost from
    // here on.
    gl->UseProgram(program);
    for (GLuint i = 0; i < inputs.size(); ++i) {
      gl->ActiveTexture(GL_TEXTURE0 + i);
      // Both queries refer to the active unit, so ActiveTexture has to come first. Only the names
      // are kept; `held` stays nil.
      before_[i] = {name(GL_TEXTURE_BINDING_RECTANGLE), name(GL_SAMPLER_BINDING)};
      bind(i, inputs[i]);
    }
  }
  ~Bindings() {
    for (GLuint i = 0; i < before_.size(); ++i) {
      gl_->ActiveTexture(GL_TEXTURE0 + i);
      bind(i, before_[i]);
    }
    // Comes after the loop, which changes the active unit itself.
    gl_->ActiveTexture(unit_);
    gl_->UseProgram(program_);
  }

 private:
  GLuint name(GLenum of) const { return static_cast<GLuint>(gl_.integer(of)); }
  // BindTexture acts on the active unit but BindSampler on the one it is given, so callers
  // activate `unit` first.
  void bind(GLuint unit, const GLInput& input) const {
    gl_->BindTexture(GL_TEXTURE_RECTANGLE, input.texture);
    gl_->BindSampler(unit, input.sampler);
  }

  // Must be declared first: members are initialized in this order, and name() uses it for the next
  // two. The context must outlive this object.
  const MacroContext& gl_;
  const GLuint program_, unit_;
  std::vector<GLInput> before_;
};

// Sets a uniform of the program in use. Lengths 1 to 4 pick entries 0 to 3, and square matrices
// with 2 to 4 lines pick entries 0 to 2: a 3x3 matrix uses UniformMatrix3fv.
void send(const MacroContext& gl, GLint location, const ArgumentFloats& v) {
  const std::array vectors{gl->Uniform1fv, gl->Uniform2fv, gl->Uniform3fv, gl->Uniform4fv};
  const std::array matrices{gl->UniformMatrix2fv, gl->UniformMatrix3fv, gl->UniformMatrix4fv};
  if (v.is_matrix())
    matrices[v.lines - 2](location, 1, GL_FALSE, v.values);
  else
    vectors[v.length - 1](location, 1, v.values);
}

// Vertices 0 to 3 become the corners (0,0), (1,0), (0,1) and (1,1), which is the order of a strip.
void draw_corners(const MacroContext& gl) { gl->DrawArrays(VL_LIMIT_RENDER() ? GL_POINTS : GL_TRIANGLE_STRIP, 0, 4); }

// Draws the whole quad several times, each time with another scissor box.
void draw_in_pieces(const MacroContext& gl, GLint side) {
  const bool scissors = gl->IsEnabled(GL_SCISSOR_TEST);
  GLint box[4], all[4];
  gl->GetIntegerv(GL_SCISSOR_BOX, box);
  // The area to cover is what the state lets through: the scissor box if the test is on, otherwise
  // the viewport.
  gl->GetIntegerv(scissors ? GL_SCISSOR_BOX : GL_VIEWPORT, all);
  // An application's scissor box may be larger than any framebuffer.
  const GLint limit = gl.integer(GL_MAX_VIEWPORT_DIMS);
  // Added in 64 bits, as the origin plus a huge width could overflow a GLint.
  const auto end = [&](int i) { return static_cast<GLint>(std::min<int64_t>(int64_t{all[i]} + all[i + 2], limit)); };
  gl->Enable(GL_SCISSOR_TEST);
  // Negative origins are cut off at 0. An area 600 wide with a side of 256 gives pieces at 0, 256
  // and 512, the last one 88 wide.
  for (GLint x = std::max(all[0], 0); x < end(0); x += side)
    for (GLint y = std::max(all[1], 0); y < end(1); y += side) {
      gl->Scissor(x, y, std::min(side, end(0) - x), std::min(side, end(1) - y));
      draw_corners(gl);
      // Hands over each piece on its own, so that other work can get in between.
      gl->Flush();
    }
  gl->Scissor(box[0], box[1], box[2], box[3]);
  if (!scissors) gl->Disable(GL_SCISSOR_TEST);
}

}  // namespace

void GLQuad::set(GLint location, const ArgumentFloats& values) {
  // Empty values are dropped, since send() indexes its table with length - 1.
  if (location >= 0 && values.length) floats_.emplace_back(location, values);
}

void GLQuad::set(GLint location, std::span<const GLint> values) {
  // Copies the values, so the caller may change its own afterwards. There is room for four at
  // most.
  if (location >= 0) std::ranges::copy(values, integers_.emplace_back(location, values.size()).values);
}

// Draws a square whose side is a power of two, and cuts it to the pixels with the scissor box. This makes the
// interpolated positions exact.
void GLQuad::draw(const MacroContext& gl, const IRect& pixels, const Affine& toProgram, bool intoHalves) const {
  const uint64_t longer = std::max(pixels.width, pixels.height);
  // For 300 x 200 pixels the side is 512, so the scale, 2 / 512, is an exact float. The driver's
  // limit may make it smaller.
  const GLint side = std::min(static_cast<GLint>(std::bit_ceil(longer)), gl.integer(GL_MAX_VIEWPORT_DIMS));
  gl->Viewport(pixels.x, pixels.y, side, side);
  gl->Scissor(pixels.x, pixels.y, static_cast<GLsizei>(pixels.width), static_cast<GLsizei>(pixels.height));
  const GLfloat scale = 2.f / static_cast<GLfloat>(side);
  // Maps the square to -1 to 1. With pixels.x = 100 and a side of 512, 100 becomes -1 and 612
  // becomes 1.
  const GLfloat x = -1 - scale * static_cast<GLfloat>(pixels.x), y = -1 - scale * static_cast<GLfloat>(pixels.y);
  const auto length = static_cast<uint64_t>(side);
  // `longer` is passed rather than `side`, so that the pixels left by the scissor box decide about
  // drawing in pieces.
  draw_rectangle(gl, LXRectFromIRect({pixels.x, pixels.y, length, length}),
                 {scale, 0, 0, 0, 0, scale, 0, 0, 0, 0, 1, 0, x, y, 0, 1}, toProgram, static_cast<double>(longer),
                 intoHalves);
}

std::array<GLfloat, 16> client_matrix(const MacroContext& gl) {
  GLfloat modelview[16], projection[16];
  // Starts with zeros, because the loops add up the products in place.
  std::array<GLfloat, 16> toClip{};
  gl->GetFloatv(GL_MODELVIEW_MATRIX, modelview);
  gl->GetFloatv(GL_PROJECTION_MATRIX, projection);
  for (int column = 0; column < 4; ++column)
    for (int row = 0; row < 4; ++row)
      for (int i = 0; i < 4; ++i) toClip[4 * column + row] += projection[4 * i + row] * modelview[4 * column + i];
  return toClip;
}

void GLQuad::draw_for_client(const MacroContext& gl, const IRect& part, const LXSize& picture, const LXRect& all,
                             const Affine& toProgram) const {
  const auto m = client_matrix(gl);
  // Neither side of `picture` may be 0.
  const auto x = static_cast<GLfloat>(all.width / picture.width), y = static_cast<GLfloat>(all.height / picture.height);
  const auto left = static_cast<GLfloat>(all.x), bottom = static_cast<GLfloat>(all.y);
  GLfloat toClip[16];
  // Puts a scale and a shift before the client's matrix, so that corners stay in pixels of the
  // picture. If a picture 400 wide covers 200 units from 50 on, x is 0.5, and the corner at 400
  // lands at 0.5 * 400 + 50 = 250.
  for (int row = 0; row < 4; ++row) {
    toClip[row] = x * m[row];
    toClip[4 + row] = y * m[4 + row];
    toClip[8 + row] = m[8 + row];
    toClip[12 + row] = left * m[row] + bottom * m[4 + row] + m[12 + row];
  }
  draw_rectangle(gl, LXRectFromIRect(part), toClip, toProgram, static_cast<double>(std::max(part.width, part.height)),
                 false);
}

void GLQuad::draw_rectangle(const MacroContext& gl, const LXRect& rect, const GLfloat (&toClip)[16],
                            const Affine& toProgram, double longerSide, bool intoHalves) const {
  // Must come before the uniforms, which go to the program in use, and stay alive until the draw
  // is issued.
  const Bindings bindings(gl, program_.name(), inputs);
  send(gl, program_.bounds, {*make<Vector>(rect), kArgument_float4});
  send(gl, program_.vertexTransform, {toProgram, kArgument_vertex_transform});
  gl->UniformMatrix4fv(program_.toClip, 1, GL_FALSE, toClip);
  const GLint halves = intoHalves;
  // The uniform is missing if the driver lacks the bit encoding extension. GL ignores the location
  // -1.
  gl->Uniform1iv(program_.intoHalves, 1, &halves);
  for (const auto& [location, values] : floats_) send(gl, location, values);
  const std::array vectors{gl->Uniform1iv, gl->Uniform2iv, gl->Uniform3iv, gl->Uniform4iv};
  for (const Integers& i : integers_) vectors[i.count - 1](i.location, 1, i.values);

  // The first test also ensures that the cast gives at least 1, without which the loops over the
  // pieces wouldn't advance.
  if (pieceSide >= 1 && longerSide > pieceSide)
    draw_in_pieces(gl, static_cast<GLint>(pieceSide));
  else
    draw_corners(gl);
}

}  // namespace VL
