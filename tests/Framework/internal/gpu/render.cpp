// Compares the device with the software renderer.
#include "gpu/kernel-set.h"
#include "gpu/quarn-context.h"
#include "gpu/quarn-program.h"
#include "graph/nodes/node-kernels.vlkl.h"
#include "image/geometric-images.h"
#include "image/kernel-images.h"
#include "image/pixel-images.h"
#include "software/sw-context.h"
#include "support/in-parallel.h"
#include "support/program-forms.h"
#include "support/renderings.h"
#include "test-gpu/kernels.vlkl.h"
#include "values/vector.h"

namespace VL {
namespace {

constexpr int kWidth = 150, kHeight = 90;
constexpr LXRect kAll{0, 0, kWidth, kHeight};

// Colour management is off for both renderers unless a test passes other options, so differences
// come from the kernels.
ContextOptions plain() {
  ContextOptions o;
  o.colorManaged = false;
  return o;
}
Ref<QuarnContext> gpu(const ContextOptions& o = plain()) {
  return make<QuarnContext>(VLQuarnCommandQueueCreate("test", VLQuarnCopyDefaultDevice()), "test", o);
}
Ref<Context> software(const ContextOptions& o = plain()) { return make<SWContext>(o); }

// In each fifth row alpha runs through 0, 0.25, 0.5, 0.75 and 1 with x; elsewhere it is 1. The
// colour is multiplied by it too, so at (2, 5) all four components are halved.
vec4 colorAt(int x, int y) {
  const float a = y % 5 ? 1 : 0.25f * float(x % 5);
  return vec4{float(x) / 256, float(y) / 128, float((x * 7 + y * 3) % 64) / 64, 1} * a;
}
// Outside the source a context is expected to give clear pixels.
vec4 orClear(int x, int y) { return x < 0 || y < 0 || x >= kWidth || y >= kHeight ? vec4{} : colorAt(x, y); }
Ref<Image> source(PixelFormat f = kVLFormatRGBAf) { return imageOf(surfaceOf(kWidth, kHeight, f, colorAt), f); }

// The software result is the expectation, so this finds differences between the two renderers, not
// mistakes that both make. Both get the same image and options.
void expectSame(const Ref<Image>& image, const LXRect& rect, float tolerance, const std::string& what,
                const ContextOptions& o = plain()) {
  const Rendering want = renderImage(software(o), image, rect);
  expectRendering(renderImage(gpu(o), image, rect), rect, [&](int x, int y) { return want.at(x, y); }, tolerance, what);
}

TEST(QuarnContext, ReadsAndWritesAnyRectangle) {
  const auto context = gpu();
  // The rectangles cover the whole source, reach over its top left corner, go past its far edges
  // (100 + 90 is more than 150) and hold a single pixel. Pixels of the result count from the
  // rectangle's corner, so its origin is added to find the source pixel. A plain copy allows no
  // tolerance.
  for (const LXRect rect : {kAll, LXRect{-10, -20, 77, 51}, LXRect{100, 50, 90, 101}, LXRect{70, 40, 1, 1}})
    expectRendering(
        renderImage(context, source(), rect), rect,
        [&](int x, int y) { return orClear(x + int(rect.x), y + int(rect.y)); }, 0);
}

TEST(QuarnContext, EveryBuiltinKernelGivesWhatTheSoftwareRendererDoes) {
  // Without this, an empty or shortened list would let the test pass while it compares little or
  // nothing.
  ASSERT_GT(builtin_kernels().size(), 80u);
  // The same picture as it is, with x and y exchanged, moved by (5, 3) and mirrored. A kernel with
  // several images gets different ones, so exchanged inputs show up.
  const Ref<Image> images[] = {source(), make<AffineImage>(source(), Affine(0, 1, 1, 0, 0, 0)),
                               make<AffineImage>(source(), Affine(1, 0, 0, 1, 5, 3)),
                               make<AffineImage>(source(), Affine(-1, 0, 0, 1, kWidth, 0))};
  const auto check = [&](const Kernel* k, const ProgramForm& form) {
    const std::string name = k->name();
    if (name.starts_with("_test")) return;
    // Comes before the early returns, so kernels that aren't rendered below are still checked for
    // their presence in the set.
    EXPECT_TRUE(KernelSet::stitchable().contains(name)) << name;
    if (k->returnType() == KernelReturnType::None) return;                     // destinations in other formats use them
    if (name == "_vl_srgb_to_linear" || name == "_vl_linear_to_srgb") return;  // steps of programs, not of recipes
    ObjectArray arguments;
    size_t image = 0;
    for (int32_t i = 0; i < k->num_apply_arguments(); i++) {
      if (is_texture(k->argument_type(i))) {
        const Ref<Image>& next = images[image++ % std::size(images)];
        arguments.push_back(k->argument_type(i) == kArgument_sampler2D ? source() : next);
      } else {
        // The values depend on the argument's position, so that exchanged arguments give another
        // result: argument 1 gets 0.4, 0.7, 0.6, 0.9.
        const float v = 0.3f + 0.1f * float(i);
        arguments.push_back(make<Vector>(v, 0.7f, 0.2f + v, 0.9f));
      }
    }
    // Some read around their position, some at twice its coordinates.
    const RoiCallback around = [](int32_t, const LXRect& r) { return LXRectInset(r, -kWidth, -kWidth); };
    // The kind of kernel decides the kind of image. What is neither a colour nor a general kernel
    // is applied as a warp of the source, and may read all of it.
    Ref<Image> result;
    if (const auto* color = object_cast<ColorKernel>(k))
      result = make<ColorKernelImage>(*color, arguments, kAll, around);
    else if (k->type() == Type::GeneralKernel)
      result = make<GeneralKernelImage>(*k, arguments, kAll, around);
    else
      result = make<WarpKernelImage>(source(), *k, arguments, kAll, [](int32_t, const LXRect&) { return kAll; });
    expectSame(result, kAll, 1.f / 1024, name + ", " + form.name);
  };
  // The form is set outside the parallel loop, so all kernels that run at the same time use the
  // same one.
  for (const ProgramForm& form : kProgramForms) {
    const auto inUse = form.use();
    forEachInParallel(builtin_kernels(), [&](const Kernel* k) { check(k, form); });
  }
}

TEST(QuarnContext, ProgramsOfManyNodes) {
  // The matrix turns the picture by an angle, so pixels are read between their centres. The crop
  // is smaller than the rendered rectangle, so the clear surroundings are compared as well.
  const Ref<Image> turned = make<AffineImage>(source(), Affine(0.9, 0.3, -0.3, 0.9, 20, -10));
  const Ref<Image> chain = make<GammaImage>(make<CropImage>(turned, LXRect{10, 10, 100, 60}), 0.6);
  expectSame(chain, kAll, 1e-3f, "turned, cropped, curve");
}

TEST(QuarnContext, KernelsWithoutAFunctionRunFromGeneratedSource) {
  const RoiCallback around = [](int32_t, const LXRect& r) { return LXRectInset(r, -4, -4); };
  const Ref<Image> half = make<ColorKernelImage>(_test_half, ObjectArray{source()}, kAll, around);
  expectSame(half, kAll, 1e-3f, "colour kernel");
  // The colour kernel has passed on its own above. Here it feeds a general kernel, whose result
  // goes through a built-in curve, so generated and built-in code have to work together.
  const Ref<Image> cross = make<GeneralKernelImage>(_test_cross, ObjectArray{half, make<Vector>(3)}, kAll, around);
  expectSame(make<GammaImage>(cross, 2.0), kAll, 1e-3f, "general kernel over a colour kernel");
}

}  // namespace
}  // namespace VL
