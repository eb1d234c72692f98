// Draws a program over no pixels ahead of its render, so that the driver generates its code. Small textures replace its
// inputs and outputs.
#include <algorithm>
#include <array>
#include <bit>

#include "format/platform-format.h"
#include "graph/nodes/sources/texture-node.h"
#include "graph/programs/program-node.h"
#include "graph/programs/texture-sampler.h"
#include "opengl/gl-context.h"
#include "opengl/gl-formats.h"
#include "render/textures/sampler-binding.h"

namespace VL {

// Drivers may generate other code for sides that are powers of two.
static ISize size_like(const LXRect& region) {
  const IRect rect = IRectFromLXRect(region);
  // A region of 256 by 100 becomes 1 by 3: 1 is a power of two and 3 isn't, so each side keeps its
  // kind at the least cost.
  const auto side = [](uint64_t length) -> uint64_t { return std::has_single_bit(length) ? 1 : 3; };
  return {side(rect.width), side(rect.height)};
}

GLContext::StandIn GLContext::stand_in(const parentROI& pass, const TextureSampler& sampler,
                                       KernelArgumentType type) const {
  const auto& program = static_cast<const ProgramNode&>(*pass.node);
  const SamplerSlot slot = slot_of_sampler(program, sampler, 0, type, Drawn::IntoPixels);
  const LXRect region = program.region_of_child(pass, sampler.index);
  const Node* node = sampler.node.get();
  GLFormatInfo format;
  ISize size = size_like(region);
  bool asStored = false;
  // Tested before the kind of node, since a program reads a blank texture for an empty region,
  // whatever the input is.
  if (LXRectIsEmpty(region)) {  // one transparent pixel
    format = sampled_in_full(gl_format_info_for_format({kVLFormatBGRA8}));
    size = {1, 1};
  } else if (const auto* clients = object_cast<TextureNode>(node)) {
    const Texture& texture = clients->source().id;
    asStored = clients->source().asStored;
    format = device_->format_of(texture);
    // Textures of other targets are read through a copy by rectTexture(), which picks its format
    // in the same way.
    if (texture.target != GL_TEXTURE_RECTANGLE) format = sampled_in_full(format);
  } else if (is_image_type(node->type())) {
    const TextureDescriptor& source = static_cast<const LeafNode*>(node)->texture();
    // A chroma argument reads another plane of the image than the other arguments do, and so may
    // need another format.
    format = sampled_in_full(gl_format_info_for_format(texture_of_plane(source, type == kArgument_image_chroma)),
                             slot.sample);
  } else {
    format = target_of(static_cast<const ProgramNode&>(*node), false).formats[0];
  }
  return {format, size, device_->sampler(slot.sample, slot.edge, asStored)};
}

// Chooses the formats and options by destination. The root takes them from the context's current
// destination, any other node from its own descriptor.
GLContext::Target GLContext::target_of(const ProgramNode& node, bool isRoot) const {
  const DestinationDescriptor& to = isRoot ? destination_.descriptor : node.descriptor;
  const auto encodes = static_cast<uint8_t>(to.srgb & kSRGBTexture);
  const GLFormatInfo format = gl_format_info_for_format({to.format ? to.format : workingFormat, encodes});
  const auto* texture = std::get_if<Texture>(&destination_.where);
  const auto* surface = std::get_if<Ref<Plexa>>(&destination_.where);
  // Intermediates never blend; their only option is whether to encode.
  if (!isRoot) return {{node.descriptor.writtenByProcessor ? sampled_in_full(format) : format}, {encodes != 0}};
  // The application's texture dictates its own format, and drawing encodes only if the texture is
  // to hold light.
  if (texture) return {{device_->format_of(*texture)}, {destination_.holdsLight, defaultBlendingEnabled()}};
  if (!surface || PlexaGetPlaneCount(*surface) != 2)
    return {{format}, {encodes != 0, surface && defaultBlendingEnabled()}};
  const PixelFormat chroma = format_of_plane_old(format_from_Plexa(*surface), 1);
  // Two planes need three textures: luma and full-size chroma are drawn together, then the chroma
  // is reduced into the third.
  return {{format, gl_format_info_for_format({chroma_of_each_pixel(chroma)}), gl_format_info_for_format({chroma})}};
}

// Collects the formats, sizes and samplers now and returns the drawing as a function for later. An
// empty function means that there is nothing to draw ahead.
std::function<void()> GLContext::first_run(const ProgramNode& node, bool isRoot) {
  auto* program = object_cast<GLMainProgram>(node.mainProgram().program);
  if (!program) return {};
  const parentROI pass{.node = const_cast<ProgramNode*>(&node), .roiIndex = 0, .tileIndex = 0, .regionIndex = 0};
  std::vector<std::pair<size_t, StandIn>> inputs;  // with argument indices
  for (size_t i = 0; i < node.arguments().size(); ++i)
    if (const auto* sampler = object_cast<TextureSampler>(node.arguments()[i].get()))
      if (const KernelArgumentType type = program->argument_type(static_cast<int32_t>(i)); is_texture(type))
        inputs.emplace_back(i, stand_in(pass, *sampler, type));

  // Copies everything it needs and holds references to the context and the program, so it doesn't
  // depend on the node or on a destination that changes before it runs.
  return [=, self = Ref<GLContext>(this), program = Ref<GLMainProgram>(program), target = target_of(node, isRoot),
          size = size_like(node.roi(0))] {
    const GLMainProgram::Linked* linked = program->linked(nullptr, 0);
    if (!linked || !linked->name()) return;
    GLQuad quad(*linked);
    for (const auto& [argument, input] : inputs) {
      // The unit is the number of inputs bound so far, so skipped arguments leave no gap. If the
      // second of three has no location, the first and third get units 0 and 1.
      const GLint location = linked->arguments[argument], unit = static_cast<GLint>(quad.inputs.size());
      const GLTextureRef texture = location < 0 ? nullptr : self->device_->new_texture(input.format, input.size);
      if (!texture) continue;
      quad.set(location, {&unit, 1});
      quad.inputs.push_back({texture->name, input.sampler, texture});
    }
    std::vector<GLTextureRef> to;
    for (const GLFormatInfo& format : target.formats)
      if (!to.emplace_back(self->device_->new_texture(format, size))) return;
    // An empty rectangle leaves no pixels to write, yet the draw still makes the driver prepare
    // the program for these formats.
    constexpr IRect kNowhere{};
    if (to.size() == 1) {
      self->draw(quad, std::array{to[0]->texture()}, kNowhere, {}, target.options);
    } else {
      self->draw(quad, std::array{to[0]->texture(), to[1]->texture()}, kNowhere, {}, target.options);
      // Reducing chroma uses a program of its own, which needs its first draw too.
      self->reduce_chroma(*to[1], *to[2], kNowhere, {});
    }
  };
}

}  // namespace VL
