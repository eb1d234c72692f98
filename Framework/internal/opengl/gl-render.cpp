// Renders one pass: binds its program and arguments, and draws to any kind of destination.
#include <cmath>

#include "core/clock.h"
#include "core/settings.h"
#include "core/timer.h"
#include "format/platform-format.h"
#include "graph/nodes/processors/processor-node.h"
#include "graph/programs/texture-sampler.h"
#include "kernel/argument-bytes.h"
#include "opengl/gl-context.h"
#include "opengl/gl-formats.h"
#include "render/backend-pass.h"
#include "render/completion.h"
#include "render/textures/sampler-binding.h"

namespace VL {

// Sampled halfway between the pixels that share a chroma sample, linear sampling returns their average.
static constexpr const char* kChromaCopy =
    "uniform sampler2DRect s0;\nvarying vec2 p0;\nvoid main() { gl_FragColor = texture2DRect(s0, p0); }\n";

// Decides whether the shader rounds its result itself. Going by the type covers half floats with
// any number of channels.
static bool stores_halves(const GLFormatInfo& format) { return format.type == GL_HALF_FLOAT; }

// Maps a texture that holds only the block `to` back to the destination: its corner (0, 0) becomes
// (to.x, to.y).
static Affine translation(const IRect& to) {
  return {1, 0, 0, 1, static_cast<double>(to.x), static_cast<double>(to.y)};
}

void GLContext::render_root_node(TileTask& task, const parentROI& self, Closure scheduled, Closure completed) {
  Completion completion(task, std::move(completed), std::move(scheduled));
  std::optional<LXRect> place;
  // An application's framebuffer gets no place, which makes render_node() use the client's context
  // and the node's own vertices.
  if (!std::holds_alternative<GLDrawable>(destination_.where))
    place = {0, 0, destination_.size.width, destination_.size.height};
  render_node(completion, self, place, [&](const Pass& pass) {
    // The type held in the destination picks the overload of draw_into().
    return std::visit([&](const auto& where) { return draw_into(pass, where); }, destination_.where);
  });
}

// OpenGL runs the commands of one context in order, so passes that read the result can be issued without waiting. For
// image processors, the pixels were copied to the surface by then.
void GLContext::render_intermediate_node(TileTask& task, const parentROI& self, intermediate_t& to, bool,
                                         Closure completed) {
  Completion completion(task, std::move(completed));
  // A processor node that has been rendered here needs no program. Its region is recorded at this
  // point because render_node(), which does so for other nodes, is skipped.
  if (render_processor_node(*this, task, self, to.surface.surface(), to.texture))
    return task.addROIForNode(static_cast<const ProgramNode&>(*self.node), self.roi());
  // The cast relies on this context being given only intermediates of its own kind.
  render_node(completion, self, LXRectFromIRect(IRectFromLXRect(to.roi)),
              [&](const Pass& pass) { return draw_into(pass, static_cast<GLIntermediate&>(to)); });
}

// Runs one pass in a fixed order: link the program, find the part to draw, bind the arguments,
// then call `draw`. A failed step reports its reason to the completion and ends the pass. `place`
// is the rectangle that the destination covers, or empty for the application's framebuffer.
void GLContext::render_node(Completion& completion, const parentROI& self, const std::optional<LXRect>& place,
                            const std::function<bool(const Pass&)>& draw) {
  const auto& node = static_cast<const ProgramNode&>(*self.node);
  const VerboseSignpostTimer timer(vl_signpost_log_render(), index(), node.index(), "render_node", 0);
  TileTask& task = completion.task();
  const LXRect tile = self.roi();
  task.addROIForNode(node, tile);

  auto* program = object_cast<GLMainProgram>(program_of_pass(*this, task, node));
  if (!program) return completion.fail(refusal_of_kernels(node, "with OpenGL"));
  // The program has to come from the context that will draw with it, which is the client's only if
  // there is no place.
  const GLMainProgram::Linked* linked = program->linked(place ? nullptr : client_.get(), node.index());
  if (!linked) return completion.fail("the OpenGL context can't be used");
  task.setCompileTimeForNode(node, program->untold_cost());
  // A refused program is returned like any other, with the name 0, so the null check above doesn't
  // catch it.
  if (!linked->name()) return completion.fail("a program can't be compiled: " + linked->error());

  // Relative to the origin of the destination: with a place at x = 100, a part that begins at 150
  // is drawn at 50. An empty part ends the pass without a failure.
  const LXRect part = place ? LXRectOffset(node.part_of(*place, tile), -place->x, -place->y) : tile;
  if (LXRectIsEmpty(part) || VL_NO_RENDER()) return;
  Pass pass{GLQuad(*linked), place ? node.from_pixels_of(*place) : node.vertex(), IRectFromLXRect(part),
            place ? Drawn::IntoPixels : Drawn::Anywhere};
  const std::string reason = bind_arguments(completion, self, *program, linked->arguments, pass);
  // Takes the collected inputs even if binding failed, so that the next pass starts with an empty
  // bound_.
  pass.quad.inputs = std::exchange(bound_, {});
  if (!reason.empty()) return completion.fail(reason);
  if (place) {
    const GLint size[] = {static_cast<GLint>(place->width), static_cast<GLint>(place->height)};
    // Most useful to kernels that have `_outputSize`; for others the location is -1 and set()
    // ignores it.
    pass.quad.set(linked->outputSize, size);
  }
  pass.quad.pieceSide = piece_side();

  const VerboseSignpostTimer quad(vl_signpost_log_render(), index(), node.index(), "quad", 12);
  const double start = now();
  if (!draw(pass)) completion.fail("OpenGL can't draw into the destination");
  // Counts failed draws too, and the waiting that some destinations do inside `draw`.
  task.incrementTimeForNode(node, now() - start);
}

// Hands the node's arguments to the quad by their locations and returns an empty string, or the
// reason why one can't be bound. Textures get consecutive units from 0 in the order of the
// arguments, which must match the order of the quad's inputs.
std::string GLContext::bind_arguments(Completion& completion, const parentROI& self, const GLMainProgram& program,
                                      std::span<const GLint> locations, Pass& pass) {
  const auto& node = static_cast<const ProgramNode&>(*self.node);
  const VerboseSignpostTimer timer(vl_signpost_log_render(), index(), node.index(), "bind_arguments", 11);
  const ObjectArray& objects = node.arguments();
  // Both lists are read with the same index below, so their sizes must agree.
  if (static_cast<int32_t>(objects.size()) != program.num_arguments()) return "the arguments don't fit the program";
  GLint unit = 0;
  for (int32_t i = 0; i < program.num_arguments(); ++i) {
    const KernelArgumentType type = program.argument_type(i);
    const GLint location = locations[static_cast<size_t>(i)];
    const auto* vector = object_cast<Vector>(objects[static_cast<size_t>(i)].get());
    const auto* sampler = object_cast<TextureSampler>(objects[static_cast<size_t>(i)].get());
    // The linked program doesn't use an argument without a location, so it takes no unit and its
    // sampler isn't bound. The vertex transform is sent by the quad itself.
    if (location < 0 || type == kArgument_vertex_transform) continue;
    if (is_texture(type) && sampler) {
      if (!bind_sampler(*this, self, *sampler, unit, type, completion.task(), completion.sources, pass.drawn))
        return bwFormat("no pixels from %s:%d", sampler->node->short_name(), sampler->node->index());
      // set() copies the number, so raising `unit` afterwards doesn't change what this sampler
      // gets.
      pass.quad.set(location, {&unit, 1});
      ++unit;
    } else if (type == kArgument_sampler_transform && sampler) {
      pass.quad.set(location, {sampler->transform(*this, node.region_of_child(self, sampler->index)), type});
    } else if (type >= kArgument_int && type <= kArgument_int4 && vector) {
      GLint whole[4];
      // The call fills `whole` before set() reads it, and its result is a size in bytes: 12 for
      // three integers, 12 / 4 = 3 values.
      pass.quad.set(location, {whole, copy_argument(*vector, type, whole) / sizeof(GLint)});
    } else if (is_uniform(type) && vector) {
      pass.quad.set(location, {*vector, type});
    } else {
      // Also reached if the object is missing or of another class than its type calls for.
      return bwFormat("argument %d of a program has the wrong type", i);
    }
  }
  return {};
}

// Drawing in pieces lets a GPU do other work in between. With a software driver it gains nothing.
double GLContext::piece_side() const {
  constexpr double kAtLowPriority = 256;
  // atof gives 0 for text that isn't a number, which counts as not set.
  const double asked = VL_SUBDIVIDE_QUADS() ? std::atof(VL_SUBDIVIDE_QUADS()) : 0;
  // A setting of at least 1 wins. Otherwise only a negative priority on an accelerated renderer
  // gives 256, and 0 means one piece.
  return asked >= 1 ? asked : priority_ < 0 && VLGLIsAccelerated() ? kAtLowPriority : 0;
}

// Draws into textures in the device's context and returns whether that went without a GL error.
// Encoding and blending are switched on or off explicitly each time, so an earlier draw's choice
// doesn't carry over.
bool GLContext::draw(const GLQuad& quad, std::span<const Texture> into, const IRect& pixels, const Affine& toProgram,
                     DrawOptions options) {
  const MacroContext gl(*device_->context);
  if (!gl) return false;
  // Declared after `gl`, so it is destroyed first, while the context is still held.
  const GLAttachment attachment(gl, into);
  (options.encodes ? gl->Enable : gl->Disable)(GL_FRAMEBUFFER_SRGB);
  (options.blends ? gl->Enable : gl->Disable)(GL_BLEND);
  quad.draw(gl, pixels, toProgram, options.halves);
  return !gl.hadError();
}

// Draws to a texture of the pass's size and copies that to memory, so that all other pixels there stay as they are.
bool GLContext::draw_into_memory(const Pass& pass, MemoryRows all, bool blends) {
  const auto encodes = static_cast<uint8_t>(destination_.descriptor.srgb & kSRGBTexture);
  const GLFormatInfo format = gl_format_info_for_format({destination_.descriptor.format, encodes});
  // Begins at the first pixel of the pass, as the texture's (0, 0) belongs there.
  const MemoryRows rows = all.from(pass.pixels, format);
  const ISize size{pass.pixels.width, pass.pixels.height};
  // Blending needs the pixels that are in memory now, so they are uploaded first. Without it the
  // draw replaces the whole texture, and a new one will do.
  const GLTextureRef to = blends ? device_->upload_texture(format, size, rows) : device_->new_texture(format, size);
  // The translation comes first: a pixel of the small texture becomes one of the destination, and
  // then a position in the program.
  if (!to || !draw(pass.quad, std::array{to->texture()}, to->whole(), translation(pass.pixels) * pass.toProgram,
                   {encodes != 0, blends, stores_halves(format)}))
    return false;
  const SignpostTimer timer(vl_signpost_log_render(), index(), 0, "readback_bitmap", 7, "[%zu %zu]", size.width,
                            size.height);
  return device_->read_pixels(*to, to->whole(), rows);
}

// Bitmaps are never blended with, whatever the default is.
bool GLContext::draw_into(const Pass& pass, MemoryRows bitmap) { return draw_into_memory(pass, bitmap, false); }

bool GLContext::draw_into(const Pass& pass, const Ref<Plexa>& surface) {
  if (PlexaGetPlaneCount(surface) == 2) return draw_into_planes(pass, surface);
  // The temporary LockedRows lives until the call returns, which covers both the upload and the
  // readback.
  return draw_into_memory(pass, LockedRows(surface, 0, 0), defaultBlendingEnabled());
}

bool GLContext::reduce_chroma(const GLTexture& from, const GLTexture& to, const IRect& pixels,
                              const Affine& toPixelsOfFirst) {
  // Compiled at the first use. If the context can't be had, the next call tries again; a program
  // that the driver refused stays, and each call returns false.
  if (!chromaCopy_)
    if (const MacroContext gl(*device_->context); gl) chromaCopy_.emplace(gl, device_, kChromaCopy, index(), 0);
  if (!chromaCopy_ || !chromaCopy_->name()) return false;
  GLQuad reduction(*chromaCopy_);
  // The average of neighbouring pixels comes from linear filtering, so a nearest sampler would
  // pick just one of them.
  reduction.inputs = {{from.name, device_->sampler(SampleMode::Linear, EdgeMode::Clamp)}};
  return draw(reduction, std::array{to.texture()}, pixels, toPixelsOfFirst, {});
}

// The program writes luma and chroma for each pixel; a second one subsamples the chroma. Passes begin at even pixels.
bool GLContext::draw_into_planes(const Pass& pass, const Ref<Plexa>& surface) {
  const PixelFormat f = format_from_Plexa(surface);
  const auto texture = [&](PixelFormat format, const IRect& r) {
    return device_->new_texture(gl_format_info_for_format({format}), {r.width, r.height});
  };
  const IRect& all = pass.pixels;
  // 4:2:0 gives x = 1 and y = 1, 4:2:2 gives 1 and 0, and 4:4:4 gives 0 and 0.
  const uint32_t x = !format_is_ycc_444(f), y = format_is_ycc_420(f);  // 1 if chroma is halved in that direction
  // The size is rounded up, so that an odd last column or row keeps its chroma: 101 pixels need
  // (101 + 1) >> 1 = 51 samples.
  const IRect shared{all.x >> x, all.y >> y, (all.width + x) >> x, (all.height + y) >> y};
  const PixelFormat stored = format_of_plane_old(f, 1);
  const GLTextureRef luma = texture(destination_.descriptor.format, all),
                     chroma = texture(chroma_of_each_pixel(stored), all), reduced = texture(stored, shared);
  if (!luma || !chroma || !reduced) return false;

  // Copies a whole texture to the place `at` in one plane, which is counted in samples of that
  // plane.
  const auto store = [&](size_t plane, const GLTexture& from, const IRect& at) {
    return device_->read_pixels(from, from.whole(), LockedRows(surface, plane, 0).from(at, from.format));
  };
  // `&&` fixes the order and stops at the first failure, so the surface isn't touched unless both
  // draws succeed. In a halved direction, the centre 0.5 of a sample maps to 2 * 0.5 = 1, the edge
  // between pixels 0 and 1; otherwise it stays at the centre of its pixel.
  return draw(pass.quad, std::array{luma->texture(), chroma->texture()}, luma->whole(),
              translation(all) * pass.toProgram, {}) &&
         reduce_chroma(*chroma, *reduced, reduced->whole(), Affine(1.0 + x, 0, 0, 1.0 + y, 0, 0)) &&
         store(0, *luma, all) && store(1, *reduced, shared);
}

bool GLContext::draw_into(const Pass& pass, const Texture& texture) {
  const bool drawn = draw(pass.quad, {&texture, 1}, pass.pixels, pass.toProgram,
                          {.encodes = destination_.holdsLight, .blends = defaultBlendingEnabled()});
  // Waits after a failed draw as well, and before the caller can hand the texture on.
  waitForCompletion();
  return drawn;
}

// The inputs must be complete before the application's context reads them, and the draw before they are reused.
bool GLContext::draw_into(const Pass& pass, const GLDrawable&) {
  waitForCompletion();
  const MacroContext gl(*client_);
  if (!gl) return false;
  pass.quad.draw_for_client(gl, pass.pixels, destination_.clientPicture, destination_.clientRect, pass.toProgram);
  // Finishes the client's context. The wait above was for the device's, and neither covers the
  // other.
  gl->Finish();
  return true;
}

bool GLContext::draw_into(const Pass& pass, GLIntermediate& to) {
  // texture_to_draw() has to succeed first, as to.pixels is used right after it.
  if (!textures_->texture_to_draw(to) ||
      !draw(pass.quad, std::array{to.pixels->texture()}, pass.pixels, pass.toProgram,
            {.encodes = (to.stored.srgb & kSRGBTexture) != 0, .halves = stores_halves(to.format)}))
    return false;
  const Ref<Plexa>& surface = to.surface.surface();
  // The copy to memory is made only for a surface that has a base address. Otherwise the texture
  // alone holds the result, and that counts as success.
  return !surface || !PlexaGetBaseAddress(surface) ||
         device_->read_pixels(*to.pixels, pass.pixels, LockedRows(surface, 0, 0).from(pass.pixels, to.format));
}

void GLContext::after_render() {
  const SignpostTimer timer(vl_signpost_log_render(), index(), 0, "after_render", 8);
  // Drops the references to input textures before the tile ends.
  bound_.clear();
  textures_->end_tile();
}

void GLContext::waitForCompletion() {
  const SignpostTimer timer(vl_signpost_log_render(), index(), 0, "finish_render", 16);
  // Blocks until the device's context has run its commands. If the context can't be used, it
  // returns at once and reports nothing.
  if (const MacroContext gl(*device_->context); gl) gl->Finish();
}

}  // namespace VL
