// Every pixel format, read and written, gives the same on the GPU as in software.
#include "support/formats.h"
#include "support/program-forms.h"
#include "support/software-context.h"

namespace {

using namespace formats;

// Returns a context that renders everything in software, even large images.
Ref<VLContext> software(const Ref<BWDictionary>& options = {{kVLContextName, "test"}}) {
  // The default applies only when no options are passed. A caller's own options replace it whole,
  // including the context's name.
  return softwareContext(options);
}

TEST(BothRenderers, ReadEveryFormat) {
  for (const ProgramForm& form : kProgramForms) {
    SCOPED_TRACE(form.name);
    // Held until the end of the round, and taken before the contexts are made, so that both are
    // created and used under this form.
    const auto inUse = form.use();
    const auto gpu = VLContext::context(), cpu = software();
    const int count = forEachFormat([&](Kind kind, VL::PixelFormat format) {
      // Both sizes are odd, so formats whose pixels share chroma in pairs have an incomplete pair
      // at the edge.
      const Memory source(kind, format, 37, 19);
      const auto image = source.image();
      if (!image) return false;
      // The whole image, an enlarged one that is sampled between pixels, and a corner of a clamped one.
      for (const auto& shown : {image, image->imageByApplyingTransform({1.25, 0, 0, 1.5, 2.25, 1.5}),
                                image->imageByClampingToExtent()->imageByApplyingTransform({1, 0, 0, 1, -27, -13})}) {
        // Large enough for the enlarged image, which ends at 37 * 1.25 + 2.25 = 48.5 and 19 * 1.5
        // + 1.5 = 30. Of the clamped one, a corner of 10 by 6 pixels is seen, and beyond it only
        // repeated edge pixels.
        Memory got(Kind::Bitmap, VL::kVLFormatRGBAf, 52, 32), want(Kind::Bitmap, VL::kVLFormatRGBAf, 52, 32);
        for (auto [context, memory] : {std::pair{gpu, &got}, {cpu, &want}}) {
          const auto to = memory->destination();
          to->setColorSpace(nullptr);
          EXPECT_EQ(render(context, shown, to), "");
        }
        Samples{VL::kVLFormatRGBAf}.expectSame(got.planes, want.planes, 0x1p14 / 255);
      }
      return true;
    });
    // Formats without an image are skipped, so without this check the test could pass after
    // comparing hardly anything.
    EXPECT_GT(count, 150);
  }
}

// Also in formats that store black as another value than 0, and in those with luma and chroma.
TEST(BothRenderers, StoreNaNAsBlack) {
  // Alpha is 1 in both images, so they differ only in their colours.
  const auto plain = [](float v) {
    return floatPixels(8, 8, [=](size_t, size_t) { return RGBA{v, v, v, 1}; }).image();
  };
  const auto none = plain(NAN), black = plain(0);
  for (const auto& context : {VLContext::context(), software()}) {
    const int count = forEachFormat([&](Kind kind, VL::PixelFormat format) {
      Memory got(kind, format, 8, 8), want(kind, format, 8, 8);
      // Float formats can hold a NaN themselves, so they are left out, as are formats that have no
      // destination.
      if (kind == Kind::PixelBuffer || VL::format_is_float(format) || !got.destination()) return false;
      const LogCapture refusals;
      // Black is rendered first, to find out whether this renderer writes the format at all. Once
      // it does, NaN has to succeed too, and a failure is no longer skipped.
      if (!render(context, black, want.destination()).empty()) return false;
      EXPECT_EQ(render(context, none, got.destination()), "");
      // No tolerance: NaN has to give exactly what black gave, whatever value the format uses for
      // it.
      Samples{format}.expectSame(got.planes, want.planes, 0);
      return true;
    });
    EXPECT_GT(count, 80);
  }
}

TEST(BothRenderers, SayWhenTheyCantWriteAFormat) {
  const LogCapture refusals;
  Memory memory(Kind::Surface, VL::kVLFormatARGB10WideLinear, 8, 8);
  // render returns the reason for a failure as text; elsewhere an empty string stands for success.
  EXPECT_EQ(render(software(), colors(8, 8), memory.destination()), "Can't render to ARGB10-WideLinear");
}

// Some formats keep several pixels in a word, or give them one chroma.
TEST(BothRenderers, ReadPartsOfEveryFormatAsTheWhole) {
  for (const auto& context : {VLContext::context(), software()})
    forEachFormat([&](Kind kind, VL::PixelFormat format) {
      // Only packed formats and those with luma and chroma tie neighbouring pixels together, so
      // the others have nothing to show here.
      if (kind == Kind::PixelBuffer || !(VL::format_is_packed(format) || VL::format_is_ycc(format))) return false;
      const Memory source(kind, format, 67, 41);
      const auto image = source.image();
      if (!image) return false;
      // Moved by half a pixel, the rectangles that are read begin anywhere.
      for (const auto& shown : {image, image->imageByApplyingTransform({1, 0, 0, 1, 0.5, 0.5})}) {
        Pixels whole(67, 41, kVLFormatRGBAf), part(9, 7, kVLFormatRGBAf);
        whole.render(context, shown);
        // Odd and even starts, so that a part begins both inside and at the edge of a pair. The
        // largest ends at 17 + 9 = 26 and 17 + 7 = 24, well within 67 by 41.
        for (const size_t from : {5, 8, 13, 17}) {
          part.render(context, shown, {double(from), double(from)});
          // The origin is at the bottom, but rows are stored from the top. A part from 5 up to 12
          // therefore begins at row 41 - 7 - 5 = 29.
          const auto* same = reinterpret_cast<const uint8_t*>(whole.at<float>(from, 41 - 7 - from));
          std::vector<uint8_t> want(part.bytes.size());
          // Copied row by row because the two bitmaps differ in rowBytes. A row of the part has 9
          // pixels of 16 bytes.
          for (size_t y = 0; y < 7; ++y) std::memcpy(&want[y * part.rowBytes], same + y * whole.rowBytes, 9 * 16);
          Samples{VL::kVLFormatRGBAf}.expectSame({{part.bytes.data(), 9 * 16, 7, part.rowBytes}},
                                                 {{want.data(), 9 * 16, 7, part.rowBytes}}, 0x1p14 / 255);
        }
      }
      return true;
    });
}

// Renders that blend read their destination, in place or through a provider.
TEST(BothRenderers, ReadTheColorsThatTheyWrote) {
  // The alpha is below 1, so a mistake in multiplying or dividing by it while reading back would
  // change the colours.
  const auto color = VLImage::withColorR(0.9, 0.5, 0.25, 2.0 / 3)->imageByCroppingToRect({0, 0, 8, 8});
  for (const auto& context : {VLContext::context(), software()})
    forEachFormat([&](Kind kind, VL::PixelFormat format) {
      if (kind == Kind::PixelBuffer || !(VL::format_is_rgb(format) || VL::format_is_ycc_or_ycca(format))) return false;
      Memory memory(kind, format, 8, 8);
      const auto to = memory.destination();
      if (!to) return false;
      EXPECT_EQ(render(context, color, to), "");
      Pixels want(1, 1, kVLFormatRGBAf), got = want;
      // The expected pixel is rendered by the same context without going through the format, and
      // made opaque where the format has no alpha.
      want.render(context,
                  VL::format_has_alpha(format) ? color : color->imageBySettingAlphaOneInExtent(color->extent()));
      for (const char* wraps : {"1", "0"}) {
        // Replaced for one round only, so that the destination is read in both ways.
        const VL::SettingOverride setting("VL_PLEXA_WRAPPING", wraps);
        EXPECT_TRUE(to->imageRepresentation());
        // Reads one pixel from the middle of the evenly coloured square, away from its edges.
        got.render(context, to->imageRepresentation(), {4, 4});
        if (!VL::format_has_alpha(format)) continue;  // here, the colour is blended with black
        // The tolerance leaves room for rounding to the steps of the format; with 8 bits, that is
        // at most 1/510.
        for (size_t i = 0; i < 4; ++i) EXPECT_NEAR(got.at<float>(0, 0)[i], want.at<float>(0, 0)[i], 0.02) << wraps;
      }
      return true;
    });
}

TEST(BothRenderers, ReadDeepVideoWithItsOwnMatrix) {
  for (const auto& context : {VLContext::context(), software()})
    for (const VL::PixelFormat format : {VL::kVLFormatYCC444v16, VL::kVLFormatYCC444v12}) {
      const Memory white(Kind::Surface, format, 2, 2);
      // Two rows of rowBytes bytes are rowBytes words of 16 bits, hence the count. Luma becomes
      // 235 * 256 = 60160, white in video range, and chroma becomes 32768, which is neutral. In
      // the upper 12 bits, the same luma is 3760.
      for (size_t plane = 0; plane < 2; ++plane)
        std::fill_n(reinterpret_cast<uint16_t*>(white.planes[plane].base), white.planes[plane].rowBytes,
                    (plane ? 128 : 235) << 8);
      Pixels got(1, 1, kVLFormatRGBAf);
      // The extended space doesn't clip above 1, so a white that comes out too bright is noticed
      // as well.
      got.render(context, white.image(), {}, LXColorSpaceCreateWithName(kLXColorSpaceExtendedSRGB));
      // Narrow enough to tell the matrices apart: with the one for 8 bits, 60160 / 65535 would
      // come out as about 0.996 and not 1.
      for (size_t i = 0; i < 3; ++i) EXPECT_NEAR(got.at<float>(0, 0)[i], 1, 6e-4) << VL::name_for_format(format);
    }
}

TEST(BothRenderers, WriteEveryFormatInEveryWay) {
  const auto gpu = VLContext::context(), cpu = software();
  const int count = forEachFormat([&](Kind kind, VL::PixelFormat format) {
    // The first way that can't be compared ends the work on this format, which then isn't counted.
    for (const Way& way : kWays)
      if (!expectSameWritten(gpu, cpu, kind, format, 37, 19, way)) return false;
    // An even size has no incomplete pairs at the edges. One way is enough for it, as the odd size
    // went through them all.
    return expectSameWritten(gpu, cpu, kind, format, 36, 18, kWays[0]);
  });
  EXPECT_GT(count, 150);
}

TEST(BothRenderers, WriteEveryFormatFromEveryFormOfProgram) {
  // Leaves out the first form and tries only the rest.
  for (const ProgramForm& form : std::span(kProgramForms).subspan(1)) {
    SCOPED_TRACE(form.name);
    const auto inUse = form.use();
    const auto gpu = VLContext::context(), cpu = software();
    forEachFormat([&](Kind kind, VL::PixelFormat format) {
      // The even size is tried only after the odd one could be compared.
      return kind != Kind::PixelBuffer && expectSameWritten(gpu, cpu, kind, format, 37, 19, kWays[0]) &&
             expectSameWritten(gpu, cpu, kind, format, 36, 18, kWays[0]);
    });
  }
}

// The result equals the same image composited onto a full frame. The image has a black border, because chroma would
// otherwise differ from that of transparent pixels.
TEST(BothRenderers, WriteImagesBetweenPixelsAtTheirPosition) {
  // With its border the image covers 37 by 19, then moves to 3.6 and 1.4. In a frame of 30 by 14
  // its left and lower edges lie between pixels, while the right and upper ones are cut off.
  const auto moved = colors(37, 19)
                         ->imageByCroppingToRect({4, 4, 33, 15})
                         ->imageByCompositingOverImage(VLImage::blackImage()->imageByCroppingToRect({0, 0, 37, 19}))
                         ->imageByApplyingTransform({1, 0, 0, 1, 3.6, 1.4});
  for (const auto& context : {VLContext::context(), software()})
    forEachFormat([&](Kind kind, VL::PixelFormat format) {
      Memory alone(kind, format, 30, 14), full(kind, format, 30, 14);
      if (kind == Kind::PixelBuffer || !alone.destination()) return false;
      // The order matters: the first memory is cleared before the image is drawn onto it, so the
      // pixels around the image hold the same as in the full frame.
      for (const auto& [memory, image] : {std::pair{&alone, VLImage::clearImage()},
                                          {&alone, moved},
                                          {&full, moved->imageByCompositingOverImage(VLImage::clearImage())}})
        EXPECT_EQ(render(context, image, memory->destination()), "");
      Samples{format}.expectSame(alone.planes, full.planes);
      return true;
    });
}

// Pixels that share their chroma may lie in two runs of a row, two bands of rows, or two tiles.
TEST(BothRenderers, ShareChromaInLargeImages) {
  const auto cpu = software();
  // Besides two large sizes there are images one pixel wide, where no pixel has a neighbour in its
  // row to share chroma with.
  for (const VL::PixelFormat format : {VL::kVLFormatYCC420v, VL::kVLFormatYCC422f, VL::kVLFormatYCC420f10})
    for (const auto& [width, height] : {std::pair<size_t, size_t>{702, 500}, {1153, 651}, {1, 1}, {1, 300}})
      for (const auto& [name, text] :
           {std::pair{"VL_RENDER_MB_LIMIT", "1"}, {"VL_ENABLE_WRITE_420", "0"}, {"VL_ENABLE_WRITE_420", "1"}}) {
        SCOPED_TRACE(bwFormat("%s, %s = %s", VL::name_for_format(format), name, text));
        const VL::SettingOverride setting(name, text);
        const LogCapture log;
        Memory alone(Kind::Surface, format, width, height);
        // The GPU has to render alone first. The comparison below also renders in software, which
        // logs to the same capture, so the check that nothing was logged must come before it.
        render(VLContext::context(), colors(width, height), alone.destination());
        EXPECT_FALSE(log.has("intermediate YCC444")) << "the GPU writes the planes itself";
        expectSameWritten(VLContext::context(), cpu, Kind::Surface, format, width, height, kWays[0]);
        EXPECT_TRUE(log.has("intermediate YCC444")) << "the software renderer doesn't";
      }
}

// Tests the values that both renderers agree on: chroma is the average of the drawn pixels, and others keep their luma.
TEST(BothRenderers, KeepColorsToTheEdgeOfOddRectangles) {
  for (const auto& context : {VLContext::context(), software()}) {
    // The second memory is never drawn to. It shows what the pixels outside the rectangle held at
    // the start.
    Memory memory(Kind::Surface, VL::kVLFormatYCC420f, 8, 8), before(Kind::Surface, VL::kVLFormatYCC420f, 8, 8);
    const auto to = memory.destination();
    // Makes the rectangle's y count memory rows, so it covers rows 2 to 4. The other way up, it
    // would lie in rows 3 to 5 of the 8.
    to->setFlipped(false);
    ASSERT_EQ(render(context, VLImage::redImage()->imageByCroppingToRect({2, 2, 3, 3}), to), "");
    // x counts bytes, not pixels. In the chroma plane Cb and Cr alternate, so byte 5 is the Cr of
    // chroma pixel 2.
    const auto at = [](const Memory& m, size_t plane, size_t x, size_t y) {
      return int(m.planes[plane].base[y * m.planes[plane].rowBytes + x]);
    };
    // That chroma pixel belongs to columns and rows 4 and 5, of which only pixel (4, 4) is drawn.
    // An average that took in the other three would fall below 255.
    EXPECT_EQ(at(memory, 1, 5, 2), 255) << "Cr of the corner, which has one pixel";
    EXPECT_EQ(at(memory, 0, 4, 4), at(memory, 0, 2, 2));
    // The pixels right of and below the corner share its chroma, yet they weren't drawn, so their
    // luma must be as before.
    EXPECT_EQ(at(memory, 0, 5, 4), at(before, 0, 5, 4));
    EXPECT_EQ(at(memory, 0, 4, 5), at(before, 0, 4, 5));
  }
}

// Intermediates may have 8 bits with the sRGB curve, which textures decode as they are sampled.
TEST(BothRenderers, AgreeOnIntermediatesOfEveryWorkingFormat) {
  // The shift by 0.5 and 0.25 makes the renderers sample the intermediate between its pixels.
  // There it matters that values are decoded from the curve before they are mixed and not after.
  const auto image = colors(64, 40)
                         ->imageByApplyingFilter("VLExposureAdjust", {{"inputEV", -0.5}})
                         ->imageByInsertingIntermediate()
                         ->imageByApplyingTransform({1, 0, 0, 1, 0.5, 0.25})
                         ->imageByApplyingFilter("VLConvolution3X3", nullptr);
  for (const VL::PixelFormat working : {VL::kVLFormatRGBA8, VL::kVLFormatBGRA8, VL::kVLFormatRGBAh, VL::kVLFormatRGBAf})
    for (const ProgramForm& form : kProgramForms) {
      SCOPED_TRACE(bwFormat("%s, %s", VL::name_for_format(working), form.name));
      const auto inUse = form.use();
      Memory got(Kind::Bitmap, VL::kVLFormatRGBA8, 64, 40), want(Kind::Bitmap, VL::kVLFormatRGBA8, 64, 40);
      // Both contexts use the same working format, so a difference comes from how the intermediate
      // is stored and sampled and not from its precision.
      EXPECT_EQ(render(VLContext::contextWithOptions({{kVLContextWorkingFormat, working}}), image, got.destination()),
                "");
      EXPECT_EQ(render(software({{kVLContextWorkingFormat, working}}), image, want.destination()), "");
      Samples{VL::kVLFormatRGBA8}.expectSame(got.planes, want.planes);
    }
}

}  // namespace
