// Colour conversions in recipes: the properties of their images, and the nodes that they become.
#include <gtest/gtest.h>
#include <lcms2.h>

#include "Lattix/Color/ColorSpaceDefinition.h"
#include "color/color-tags.h"
#include "graph/nodes/sources/surface-node.h"
#include "image/color-match-image.h"
#include "support/graphs.h"
#include "support/log-capture.h"

namespace VL {
namespace {

constexpr LXRect kExtent{0, 0, 100, 50};
// About 4.93. A PQ space is expected to have it below, too.
constexpr float kHLGHeadroom = 1000.0f / 203;

Ref<Image> source(SourceTraits traits = {}) { return make<TestSource>("source", kExtent, traits); }
Ref<LXColorSpace> named(const char* name) { return LXColorSpaceCreateWithName(name); }

// The names of the nodes above the source, in the order in which they apply, where the working space is extended linear
// sRGB.
std::string nodes(const Ref<Image>& image) {
  ContextOptions options;
  options.workingColorSpace = named(kLXColorSpaceExtendedLinearSRGB);
  const auto context = make<GraphContext>(options);
  const Ref<Node> top = render_graph(image, kExtent, *context);
  std::string names;
  // Goes down from the top through the first children and puts each name in front, so the step
  // nearest the source comes first. The source has no children and isn't named, and neither are
  // lookup tables, which are second children. An image that needs no conversion gives an empty
  // string.
  for (const Node* n = top.get(); n && n->child_count(); n = n->child(0))
    names = n->short_name() + (names.empty() ? "" : " ") + names;
  return names;
}
std::string from(const char* space) { return nodes(ColorMatchImage::fromSpace(source(), named(space))); }
std::string to(const char* space) { return nodes(ColorMatchImage::toSpace(source(), named(space))); }

TEST(ColorMatch, BecomesAsFewNodesAsItCan) {
  EXPECT_EQ(from(kLXColorSpaceExtendedLinearSRGB), "");
  // A curve isn't linear and needs straight colour, hence the unpremul and premul around it. A
  // matrix gives the same result on premultiplied colour and can stay outside, as in the P3 cases.
  // sRGB needs no matrix, because it shares its primaries with the working space.
  EXPECT_EQ(from(kLXColorSpaceSRGB), "unpremul srgb_to_linear premul");
  EXPECT_EQ(to(kLXColorSpaceSRGB), "unpremul linear_to_srgb premul");
  EXPECT_EQ(from(kLXColorSpaceDisplayP3), "unpremul srgb_to_linear premul colormatrix");
  EXPECT_EQ(to(kLXColorSpaceDisplayP3), "colormatrix unpremul linear_to_srgb premul");
  EXPECT_EQ(from(kLXColorSpaceAdobeRGB1998), "unpremul gamma premul colormatrix");
  EXPECT_EQ(from(kLXColorSpaceGenericGrayGamma2_2), "unpremul srgb_to_linear premul colormatrix");
  EXPECT_EQ(to(kLXColorSpaceGenericGrayGamma2_2), "colormatrix unpremul linear_to_srgb premul");
  EXPECT_EQ(from(kLXColorSpaceITUR_2100_PQ), "unpremul _pq_eotf premul colormatrix");
  EXPECT_EQ(to(kLXColorSpaceITUR_2100_PQ), "colormatrix unpremul _pq_inv_eotf clamp_to_zero_one premul");
  EXPECT_EQ(from(kLXColorSpaceITUR_2100_HLG), "unpremul _hlg_inv_oetf _hlg_lumscale premul colormatrix");
  // Opaque pixels are the same with and without premultiplication, so both steps fall away.
  EXPECT_EQ(nodes(ColorMatchImage::fromSpace(source({.opaque = true}), named(kLXColorSpaceSRGB))), "srgb_to_linear");
  // A conversion and its inverse cancel out.
  EXPECT_EQ(nodes(ColorMatchImage::toSpace(ColorMatchImage::fromSpace(source(), named(kLXColorSpaceSRGB)),
                                           named(kLXColorSpaceSRGB))),
            "");
}

TEST(ColorMatch, ToneMapsBrightLightOnRequest) {
  const auto pq = named(kLXColorSpaceITUR_2100_PQ), srgb = named(kLXColorSpaceSRGB);
  const auto toSDR = ColorMatchImage::fromSpace(source(), pq, true);
  EXPECT_EQ(nodes(toSDR), "unpremul _pq_eotf _pq_tonemapping premul colormatrix unpremul clamp_to_zero_one premul");
  EXPECT_EQ(toSDR->headroom(), 1);
  // Compares addresses, so it relies on a named space being one shared object.
  EXPECT_EQ(toSDR->colorspace(), named(kLXColorSpaceDisplayP3).get());
  EXPECT_EQ(ColorMatchImage::fromSpaceToHeadroom(source(), pq, 2)->headroom(), 2);
  // The source is no brighter than standard white and fits into a headroom of 2, so nothing is
  // compressed. The target is still remembered, but the image's own headroom stays 1.
  const auto standard = ColorMatchImage::fromSpaceToHeadroom(source({.headroom = 1}), srgb, 2);
  EXPECT_FALSE(standard->toneMap);
  EXPECT_EQ(standard->targetHeadroom, 2);
  EXPECT_EQ(standard->headroom(), 1);
}

// Returns sRGB as a profile that only has lookup tables to and from L*a*b*.
Ref<LXColorSpace> spaceOfTables() {
  const cmsHPROFILE srgb = cmsCreate_sRGBProfile(), lab = cmsCreateLab4Profile(nullptr);
  const cmsHPROFILE tables = cmsCreateProfilePlaceholder(nullptr);
  cmsSetProfileVersion(tables, 4.3);
  cmsSetDeviceClass(tables, cmsSigColorSpaceClass);
  cmsSetColorSpace(tables, cmsSigRgbData);
  cmsSetPCS(tables, cmsSigLabData);
  cmsWriteTag(tables, cmsSigMediaWhitePointTag, cmsD50_XYZ());
  // Stores a transform under a tag, and deletes the transform. A device link holds its whole
  // conversion in its AToB0 tag, whichever direction it has, so that tag is read for both.
  const auto write = [&](cmsTagSignature tag, cmsHTRANSFORM t) {
    const cmsHPROFILE link = cmsTransform2DeviceLink(t, 4.3, 0);
    // The tag that was read belongs to the link, so it has to be written before the link is
    // closed.
    cmsWriteTag(tables, tag, cmsReadTag(link, cmsSigAToB0Tag));
    cmsCloseProfile(link);
    cmsDeleteTransform(t);
  };
  write(cmsSigAToB0Tag, cmsCreateTransform(srgb, TYPE_RGB_16, lab, TYPE_Lab_16, INTENT_RELATIVE_COLORIMETRIC, 0));
  write(cmsSigBToA0Tag, cmsCreateTransform(lab, TYPE_Lab_16, srgb, TYPE_RGB_16, INTENT_RELATIVE_COLORIMETRIC, 0));
  cmsUInt32Number size = 0;
  // Without a buffer the call only reports the size; the second call fills the memory.
  cmsSaveProfileToMem(tables, nullptr, &size);
  uint8_t* bytes;
  const auto data = BWData::withLength(size, &bytes);
  cmsSaveProfileToMem(tables, bytes, &size);
  for (const cmsHPROFILE profile : {srgb, lab, tables}) cmsCloseProfile(profile);
  return LXColorSpaceCreateWithICCData(data);
}

// Lookup tables are used for profiles without formulas, and for tone mapping.
TEST(ColorMatch, ReadsTablesFromSharedSurfaces) {
  const auto space = spaceOfTables();
  const auto image = ColorMatchImage::fromSpace(source(), space);
  // The table leads to L*a*b*, so a matrix, a curve and another matrix have to follow to reach the
  // linear working space. The opposite direction has these steps in reverse, with its table last.
  EXPECT_EQ(nodes(image), "unpremul _cmtetrahedra premul colormatrix unpremul curve premul colormatrix");
  EXPECT_EQ(nodes(ColorMatchImage::toSpace(source(), space)),
            "colormatrix unpremul curve premul colormatrix unpremul _cmcubeopaque premul");
  EXPECT_EQ(nodes(ColorMatchImage::fromSpaceToHeadroom(source(), named(kLXColorSpaceITUR_2100_PQ), 2)),
            "unpremul _pq_eotf _flexLumaScaling premul colormatrix");

  ContextOptions options;
  options.workingColorSpace = named(kLXColorSpaceExtendedLinearSRGB);
  // Builds the graph in a new context each time and returns the table of the first node from the
  // top that has a second child. The Ref keeps the node after its context is gone.
  const auto table = [&] {
    const auto context = make<GraphContext>(options);
    Ref<Node> node = render_graph(image, kExtent, *context);
    while (node && node->child_count() < 2) node = node->child(0);
    Node* const child = node ? node->child(1) : nullptr;
    if (child) child->release_resources();
    return Ref<SurfaceNode>(object_cast<SurfaceNode>(child));
  };
  const auto first = table(), second = table();
  ASSERT_TRUE(first && second);
  // Two contexts get the same surface, so the table is computed once and shared.
  EXPECT_EQ(first->surface(), second->surface());
  // The cube of 33 entries a side is stored as 33 square slices, one below the other, so it is 33
  // wide and 1089 high.
  EXPECT_EQ(first->extent_unclamped(), (LXRect{0, 0, 33, 33 * 33}));
  // The last entry is white, in L*a*b*.
  const auto* last = static_cast<const float*>(PlexaGetBaseAddress(first->surface())) +
                     PlexaGetBytesPerRow(first->surface()) / 4 * (33 * 33 - 1) + 32 * 4;
  // Lightness is 1 at white. The other two are 0 there, which is stored as 128 / 255, or 0.50196.
  const float white[] = {1, 0.50196f, 0.50196f, 1};
  for (int i = 0; i < 4; i++) EXPECT_NEAR(last[i], white[i], 1e-4);
}

TEST(ColorMatch, KnowsItsHeadroom) {
  const auto pq = named(kLXColorSpaceITUR_709_PQ), srgb = named(kLXColorSpaceSRGB);
  // A source with headroom 1 says nothing about bright light, so the space decides. A source that
  // states 2.5 keeps its own value.
  EXPECT_EQ(ColorMatchImage::fromSpace(source({.headroom = 1}), pq)->headroom(), kHLGHeadroom);
  EXPECT_EQ(ColorMatchImage::fromSpace(source({.headroom = 2.5f}), pq)->headroom(), 2.5f);
  EXPECT_EQ(ColorMatchImage::toSpace(source({.headroom = 1}), pq)->headroom(), kHLGHeadroom);
  EXPECT_EQ(ColorMatchImage::toSpace(source({.headroom = 1}), srgb)->headroom(), 1);
  EXPECT_EQ(make<TagColorSpaceImage>(source({.headroom = 1}), pq)->headroom(), kHLGHeadroom);
}

TEST(ColorMatch, HasADescriptionAndADigestForEachConversion) {
  const auto pq = named(kLXColorSpaceITUR_2100_PQ), p3 = named(kLXColorSpaceDisplayP3);
  const std::pair<Ref<Image>, std::string> cases[] = {
      {ColorMatchImage::toSpace(source(), p3), "colormatch workingspace_to_DisplayP3"},
      {ColorMatchImage::fromSpace(source(), p3), "colormatch DisplayP3_to_workingspace"},
      {ColorMatchImage::fromSpace(source(), pq, true), "colormatch ITUR_2100_PQ_tonemapped_to_sdr"},
      {ColorMatchImage::fromSpaceToHeadroom(source(), pq, 2), "colormatch ITUR_2100_PQ_tonemapped_to2.00"},
      {ColorMatchImage::fromSpaceToHeadroom(source(), pq, 0.5f), "colormatch ITUR_2100_PQ_tonemapped"},
      {make<TagColorSpaceImage>(source(), p3), "tagcolorspace DisplayP3"},
  };
  std::set<ImageDigest> digests;
  for (auto& [image, text] : cases) {
    EXPECT_EQ(printed([&](FILE* f) { image->print_for_graph_core(f); }), text);
    digests.insert(image->digest());
  }
  // Conversions that differ in direction, space or target must have different digests. An equal
  // conversion that is built anew must have the same one.
  EXPECT_EQ(digests.size(), std::size(cases));
  EXPECT_EQ(ColorMatchImage::toSpace(source(), p3)->digest(), cases[0].first->digest());
}

TEST(ColorMatch, FreesTheCachedStepsOfOldSpaces) {
  std::vector<Ref<LXColorTRC>> curves;
  // Gammas from 1.50 to 2.49 make a hundred different spaces, and each conversion may leave its
  // steps in the cache.
  for (int i = 0; i < 100; i++) {
    const auto space = CreateColorSpaceFromInfo(BWString::box(kDQImageBufferColorPrimaries_P22),
                                                BWString::box(kDQImageBufferTransferFunction_UseGamma), nullptr,
                                                BWNumber::box(1.5 + i / 100.0));
    nodes(ColorMatchImage::fromSpace(source(), space));
    curves.push_back(space->definition().decode[0]);
  }
  // The space is gone after its turn of the loop, so a count above 1 means that something besides
  // this list still holds the curve. Some must be held, or nothing would be cached, but fewer than
  // half, or old ones would pile up.
  const auto kept = std::ranges::count_if(curves, [](auto& c) { return bwRetainCount(c.get()) > 1; });
  EXPECT_GT(kept, 0);
  EXPECT_LT(kept, 50);
}

TEST(ColorMatch, LeavesAloneWhatItCantConvert) {
  LogCapture log;
  EXPECT_EQ(nodes(ColorMatchImage::fromSpace(source(), LXColorSpaceCreateDeviceCMYK())), "");
  EXPECT_TRUE(log.has("Could not support source colorspace: devicergb"));
  EXPECT_EQ(nodes(ColorMatchImage::toSpace(source(), nullptr)), "");
  // A tag changes how the colours are described and not their values, so it needs no node.
  EXPECT_EQ(nodes(make<TagColorSpaceImage>(source(), named(kLXColorSpaceSRGB))), "");
}

}  // namespace
}  // namespace VL
