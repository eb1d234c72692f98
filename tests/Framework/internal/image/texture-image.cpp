// Images of applications' textures, read by contexts of every kind.
#include "image/texture-image.h"

#include <gtest/gtest.h>

#include <cstring>

#include "Basework/String.h"
#include "support/graphs.h"
#include "support/log-capture.h"
#include "surface/surface.h"

namespace VL {
namespace {

// Gives the same preset answer for each texture, whatever the texture holds, so a row of the test
// can pair a texture with an access that a real context of that kind might not report.
struct TextureContext final : GraphContext {
  TextureAccess access = TextureAccess::None;
  TextureAccess texture_access(const ClientTexture&) const override { return access; }
};

TEST(TextureImage, IsReadInTheWayThatTheContextSupports) {
  using Access = Context::TextureAccess;
  const Ref<Plexa> surface = CreateSurface(8, 4, 0, 'BGRA', true);
  const Ref<BWObject> object = BWString::box("a texture");
  // The id 0xDEADBEEF counts as no texture: even with Direct access, the graph of `none` is a
  // clear fill.
  const ClientTexture gl{.id = {7, 3553}}, none{.id = {0xDEADBEEF, 3553}};
  const ClientTexture quarn{.id = {1, 0}, .object = object, .format = kVLFormatRGBA8};
  // Differs from `quarn` only by its surface. That is enough to keep it readable where the texture
  // itself belongs to another device.
  ClientTexture backed = quarn;
  backed.surface = surface;
  const SourceModes clear{.alpha = AlphaMode::Unpremultiplied}, opaque{.alpha = AlphaMode::Opaque};
  const struct {
    const char* what;
    // The rows hold references, so the textures must be named variables that outlive the array.
    const ClientTexture& texture;
    SourceModes modes;
    Access access;
    const char* graph;  // the beginning of the printed graph
    const char* log;
  } rows[] = {
      {"OpenGL", gl, {}, Access::Direct, "crop [0 0 8 4](GLTexture 7(2D) 8x4 edge_clamp)", ""},
      {"unpremultiplied", gl, clear, Access::Direct,
       "crop [0 0 8 4](premul(GLTexture 7(2D) 8x4 alpha_unpremul edge_clamp))", ""},
      {"opaque, asked for what is beside it", quarn, opaque, Access::Direct, "crop [0 0 8 4](QRNTexture", ""},
      {"no texture", none, {}, Access::Direct, "fill clear", ""},
      {"another device's", quarn, {}, Access::OtherDevice, "fill clear", "does not match the current context device"},
      {"another device's with a surface", backed, {}, Access::OtherDevice, "Plexa ", ""},
      {"of another kind", gl, {}, Access::None, "fill clear", "(with an input GL texture) using a graph context"},
  };
  for (const auto& row : rows) {
    LogCapture log;
    const auto context = make<TextureContext>();
    context->access = row.access;
    const Ref<Image> image = make<TextureImage>(row.texture, 0, ISize{8, 4}, nullptr, row.modes);
    // The rectangle asked for is larger than the 8 x 4 image, so the crop to [0 0 8 4] in the
    // expected graphs can only come from the image's own size.
    const std::string graph = in_words(render_graph(image, {-5, -5, 50, 50}, *context).get());
    EXPECT_EQ(graph.substr(0, std::strlen(row.graph)), row.graph) << row.what;
    EXPECT_TRUE(log.has(row.log)) << row.what;
    EXPECT_FALSE(image->cpu_renderable());
  }
}

TEST(TextureImage, IsAlwaysBoundWhole) {
  const auto node = make<TextureNode>(1, ClientTexture{.id = {7, 3553}}, 0, ISize{100, 50}, SourceModes());
  // Asks for 5 x 5 pixels, yet the region becomes the full 100 x 50.
  node->add_roi(0, 4096, {10, 10, 5, 5}, {});
  EXPECT_EQ(node->roi(0), LXRect(0, 0, 100, 50));
  const auto digest = [&](uint64_t frame) {
    XXHashHelper hash;
    node->add_args_to_hash(hash, frame);
    return hash.digest();
  };
  EXPECT_NE(digest(1), digest(2));  // a texture's content may change with each frame
  // Once 5 is given along with the new texture, the digest no longer varies with the frame, so
  // frames 1 and 2 agree.
  node->set_texture({.id = {8, 3553}}, 5);
  EXPECT_EQ(digest(1), digest(2));
  EXPECT_EQ(node->client_texture().id, 8u);
}

}  // namespace
}  // namespace VL
