// Stitching combines functions of several libraries into one program. Its description has a current and an older form.
#include <cmath>

#include "Basework/Data.h"
#include "Basework/URL.h"
#include "device.h"

namespace {

// The library that most tests here stitch from. `sampler_` bundles texture, sampler, matrix and
// position, so a kernel taking it can sample wherever it likes, while one taking a float4 gets a
// colour already read. `cross` takes its horizontal neighbours from `s.dc` and its vertical ones
// from `d.c`; both must arrive intact for the average to be right.
constexpr const char* kStandard = R"(
namespace test {
struct sampler_ { texture2d<float> t; sampler s; constant float4x4& m; float2 dc;
  float4 at(float2 p) const { return t.sample(s, p + m[3].xy); } };
struct destination { float2 c; };
constant float gain [[function_constant(3)]];
constant bool2 swap [[function_constant(4)]];
}
extern "C" {
[[stitchable]] bool early(uint2 gid, constant float4& size) { return gid.x >= size.z || gid.y >= size.w; }
[[stitchable]] float2 place(uint2 gid) { return float2(gid) + 0.5; }
[[stitchable]] float4 read(texture2d<float> t, sampler s, float2 p) { return t.sample(s, p); }
[[stitchable]] void write(texture2d<float, access::write> t, float4 c, uint2 gid) { t.write(c, gid); }
[[stitchable]] test::sampler_ build(texture2d<float> t, sampler s, constant float4x4& m, float2 dc) { return {t, s, m, dc}; }
[[stitchable]] float4 cross(test::sampler_ s, test::destination d) {
  return (s.at(s.dc + float2(-1, 0)) + s.at(s.dc + float2(1, 0)) + s.at(d.c + float2(0, -1)) + s.at(d.c + float2(0, 1))) / 4.0;
}
[[stitchable]] float4 disc(test::sampler_ s, constant float& r) {
  float4 m = 0; for (float x = -r; x <= r; x++) m = max(m, s.at(s.dc + float2(x, 0))); return m;
}
[[stitchable]] float4 follow(test::sampler_ s) { float4 c = s.at(s.dc); if (c.r > 0.5) c = s.at(s.dc + c.gb * 4.0); return c; }
[[stitchable]] float4 gained(float4 c) { return (test::swap.x ? c.grba : c) * test::gain; }
[[stitchable]] float4 branch(float4 c, constant float& k) { if (c.r > c.g) return float4(k); if (c.b > 0.5) c = 1.0 - c; return c; }
})";
constexpr uint32_t kWidth = 300, kHeight = 21;

// Gives sixteenths from 0 to 1, which floats hold exactly. Texel (0, 0) is {0, 5, 10, 15} / 16 and
// texel (1, 0) is {7, 12, 0, 5} / 16, so a swapped channel or a shift by one texel shows.
float pattern(uint32_t x, uint32_t y, int k) { return static_cast<float>((x * 7 + y * 13 + k * 5) % 17) / 16; }
using Texel = std::array<float, 4>;
Texel at(int x, int y) {  // clamped to the edge
  // The clamping has to come before `pattern`, whose parameters are unsigned: -1 would wrap to a
  // huge column instead of giving the edge texel.
  x = std::clamp<int>(x, 0, kWidth - 1), y = std::clamp<int>(y, 0, kHeight - 1);
  return {pattern(x, y, 0), pattern(x, y, 1), pattern(x, y, 2), pattern(x, y, 3)};
}
// The values go in row by row with four channels per texel, the layout that `expectPicture`
// indexes as (y * kWidth + x) * 4 + k.
Ref<QRNTexture> picture() {
  std::vector<float> v;
  for (uint32_t y = 0; y < kHeight; y++)
    for (uint32_t x = 0; x < kWidth; x++)
      for (int k = 0; k < 4; k++) v.push_back(pattern(x, y, k));
  auto t = texture(QRNPixelFormatRGBA32Float, kWidth, kHeight);
  fill(t, v);
  return t;
}

// Bound as one block at buffer 0. The graphs address the members by byte offset: `size` at 0, `k`
// at 16 and `matrix` at 32, so reordering or resizing a member breaks those offsets.
struct Arguments {
  float size[4] = {0, 0, kWidth - 3, kHeight};  // the last columns aren't written
  // Functions that take a `float&` at offset 16 see the first value, 2: the radius of `disc` and
  // the fill value of `branch`.
  float k[4] = {2, 0, 0, 0};
  // Stays zero, so the `m[3].xy` that `sampler_::at` adds moves nothing.
  float matrix[16] = {};
};
// The binding numbers are those that the nodes in `stitched` and the older argument records use:
// texture 0 is written, texture 1 is read, and sampler 0 and buffer 0 are shared by the whole
// program.
std::vector<float> render(const Ref<QRNFunction>& f) {
  auto out = texture(QRNPixelFormatRGBA32Float, kWidth, kHeight);
  QRNSamplerDescriptor s;
  // `place` yields pixel centres, where linear filtering returns the texel itself. The filter
  // matters where `follow` lands between texels.
  s.minFilter = s.magFilter = QRNSamplerFilterLinear;
  s.normalizedCoordinates = false;
  run([&](QRNComputeCommandEncoder& e) {
    const Arguments arguments;
    e.setComputePipelineState(pipeline(f));
    e.setTexture(out, 0);
    e.setTexture(picture(), 1);
    e.setSamplerState(device()->newSamplerStateWithDescriptor(s), 0);
    e.setBytes(&arguments, sizeof arguments, 0);
    // 10 groups of 32 make 320 columns and 32 rows for a picture of 300 by 21. The surplus threads
    // must be stopped by `early`, which compares with 297 and 21.
    e.dispatchThreadgroups({10, 1, 1}, {32, 32, 1});  // more threads than pixels
  });
  return texels<float>(out, 4);
}

using Node = QRNFunctionStitchingNode;
// Builds the graph early, place, source, kernel, write around the function `name`. With `sampler`
// the kernel's first argument is a `sampler_` from `build`, otherwise a colour from `read`; the
// nodes in `more` follow it. `constants` apply to the kernel function alone.
QRNStitchedLibraryDescriptor stitched(const Ref<QRNLibrary>& from, const char* name, bool sampler,
                                      const QRNFunctionStitchingNode::Nodes& more,
                                      const Ref<QRNFunctionConstantValues>& constants = nullptr) {
  auto gid = Node::threadPositionInGrid();
  auto early = Node::function("early", {gid, Node::bufferAddress(0, 0, true)});
  // `place`, the kernel and `write` each list `early` as a further node beside their arguments,
  // although none of them takes its value.
  auto place = Node::function("place", {gid}, {early});
  auto source =
      sampler ? Node::function("build", {Node::texture(1), Node::sampler(0), Node::bufferAddress(0, 32, false), place})
              : Node::function("read", {Node::texture(1), Node::sampler(0), place});
  QRNFunctionStitchingNode::Nodes arguments = {source};
  arguments.insert(arguments.end(), more.begin(), more.end());
  // The second parameter of `cross` is a `destination`, a structure with a single float2. The
  // graph hands it the float2 of `place`.
  if (std::string_view(name) == "cross") arguments.push_back(place);
  auto kernel = Node::function(name, arguments, {early});
  auto write = Node::function("write", {Node::texture(0), kernel, gid}, {early});
  QRNStitchedLibraryDescriptor d;
  // `earlyReturn` takes the bool of `early` and ends the program for threads outside the size, so
  // it stands before the nodes that read and write.
  d.functionGraphs.push_back({"program", {early, Node::earlyReturn(early), place, source, kernel, write}});
  // Both `read` and `build` are supplied, although a graph uses just one of them.
  for (auto* f : {"early", "place", "read", "write", "build"}) d.functions.push_back(from->newFunctionWithName(f));
  // The kernel function has to stay last: a test removes it with `pop_back` to get a library that
  // lacks it.
  d.functions.push_back(from->newFunctionWithName(name, constants));
  return d;
}
Ref<QRNFunction> stitch(const QRNStitchedLibraryDescriptor& d) {
  Ref<BWError> error;
  auto made = device()->newLibraryWithDescriptor(d, &error);
  EXPECT_TRUE(made) << error->localizedDescription();
  return made->newFunctionWithName("program");
}

// Compares the picture with `want(x, y)`. The ASSERT returns from this function at the first wrong
// value, so a bad picture gives one message and the calling test goes on with the next kernel.
template <class Want>
void expectPicture(const std::vector<float>& got, Want want, const char* what) {
  for (uint32_t y = 0; y < kHeight; y++)
    for (uint32_t x = 0; x < kWidth; x++) {
      // Columns 297 to 299 lie inside the texture but beyond `size`, so they must still be zero.
      const Texel t = x < kWidth - 3 ? want(static_cast<int>(x), static_cast<int>(y)) : Texel{};
      for (int k = 0; k < 4; k++)
        ASSERT_NEAR(got[(y * kWidth + x) * 4 + k], t[k], 1e-5) << what << " at " << x << ", " << y;
    }
}

}  // namespace

TEST(Stitching, RunsKernelsOfEveryKind) {
  const auto functions = library(kStandard);
  const auto k = Node::bufferAddress(0, 16, true);
  expectPicture(
      render(stitch(stitched(functions, "branch", false, {k}))),
      [](int x, int y) -> Texel {
        // The first three texels take the three paths: (0, 0) has blue 10/16 and is inverted, (1,
        // 0) stays as it is, and (2, 0) has red 14/16 above green 2/16 and becomes 2.
        Texel c = at(x, y);
        // The return in the middle of `branch` must leave that function and not the program, or
        // `write` would not store these values.
        if (c[0] > c[1]) return {2, 2, 2, 2};
        if (c[2] > 0.5)
          for (auto& v : c) v = 1 - v;
        return c;
      },
      "branches");
  expectPicture(
      render(stitch(stitched(functions, "cross", true, {}))),
      [](int x, int y) {
        Texel r{};
        // At the border `at` repeats the edge texel, as the sampler has to. Column 296 also needs
        // column 297, which can be read though it isn't written.
        for (auto [dx, dy] : {std::pair{-1, 0}, {1, 0}, {0, -1}, {0, 1}})
          for (int i = 0; i < 4; i++) r[i] += at(x + dx, y + dy)[i] / 4;
        return r;
      },
      "several reads");
  expectPicture(
      render(stitch(stitched(functions, "disc", true, {k}))),
      [](int x, int y) {
        Texel r{};
        // The radius of 2 from `Arguments::k` gives five reads per pixel.
        for (int d = -2; d <= 2; d++)
          for (int i = 0; i < 4; i++) r[i] = std::max(r[i], at(x + d, y)[i]);
        return r;
      },
      "reads in a loop");
  expectPicture(
      render(stitch(stitched(functions, "follow", true, {}))),
      [](int x, int y) {
        Texel c = at(x, y);
        if (c[0] <= 0.5) return c;
        // The half pixel that `place` adds cancels against the texel centres, so `px` counts from
        // the centre of column 0. Texel (2, 0) has green 2/16 and blue 7/16, so px = 2.5 and py =
        // 1.75: it blends columns 2 and 3 by halves and takes rows 1 and 2 at 0.25 and 0.75.
        const float px = static_cast<float>(x) + c[1] * 4, py = static_cast<float>(y) + c[2] * 4;
        const int x0 = static_cast<int>(std::floor(px)), y0 = static_cast<int>(std::floor(py));
        const float wx = px - static_cast<float>(x0), wy = py - static_cast<float>(y0);
        Texel r;
        for (int i = 0; i < 4; i++)
          r[i] = (at(x0, y0)[i] * (1 - wx) + at(x0 + 1, y0)[i] * wx) * (1 - wy) +
                 (at(x0, y0 + 1)[i] * (1 - wx) + at(x0 + 1, y0 + 1)[i] * wx) * wy;
        return r;
      },
      "reads that depend on reads");
}

TEST(Stitching, ConstantsBelongToTheirFunction) {
  const auto functions = library(kStandard);
  // Makes new constant values with the given gain. `swap` is {true, false}, and `gained` looks at
  // its first half alone, which exchanges red and green.
  const auto with = [&](float gain) {
    auto c = make<QRNFunctionConstantValues>();
    const bool swap[2] = {true, false};
    c->setConstantValue(&gain, QRNDataTypeFloat, "test::gain");
    c->setConstantValue(swap, QRNDataTypeBool2, "test::swap");
    return c;
  };
  const auto f = functions->newFunctionWithName("gained", with(3));
  ASSERT_EQ(f->functionConstants().size(), 2u);
  // The index is the number in `function_constant(3)`, not the position in the list.
  EXPECT_EQ(f->functionConstants()[0].index, 3u);
  // The hash follows the constant's value, yet compiling the same source again with the same value
  // gives the same hash.
  EXPECT_NE(f->bitCodeHash(), functions->newFunctionWithName("gained", with(4))->bitCodeHash());
  EXPECT_EQ(f->bitCodeHash(), library(kStandard)->newFunctionWithName("gained", with(3))->bitCodeHash());
  expectPicture(
      render(stitch(stitched(functions, "gained", false, {}, with(3)))),
      [](int x, int y) -> Texel {
        const Texel c = at(x, y);
        // Texel (0, 0), {0, 5, 10, 15} / 16, becomes {15, 0, 30, 45} / 16. The float texture keeps
        // the values above 1.
        return {c[1] * 3, c[0] * 3, c[2] * 3, c[3] * 3};
      },
      "constants");

  Ref<BWError> error;
  // Stitching succeeds without the constants; the error comes when the pipeline is made.
  EXPECT_FALSE(device()->newComputePipelineStateWithFunction(stitch(stitched(functions, "gained", false, {})), &error));
  EXPECT_EQ(error->localizedDescription(), "Function 'gained' needs a value for constant 'test::gain'.");
  // The texture node joins the colour from `read`, which makes two arguments for a function of
  // one. This is already refused when the library is made.
  EXPECT_FALSE(device()->newLibraryWithDescriptor(stitched(functions, "gained", false, {Node::texture(0)}), &error));
  EXPECT_EQ(error->localizedDescription(), "Function 'gained' takes 1 arguments, the graph gives 2.");
  auto missing = stitched(functions, "gained", false, {});
  missing.functions.pop_back();
  EXPECT_FALSE(device()->newLibraryWithDescriptor(missing, &error));
  EXPECT_EQ(error->localizedDescription(), "Function 'gained' does not exist in the library.");
}

TEST(Stitching, TheOlderFormPassesStructuresByTheirMembers) {
  // Two libraries have a function of the same name.
  const auto functions = library(kStandard), other = library("extern \"C\" float4 read(float4 c) { return c * 2.0; }");
  // This `read` doubles a colour, while the one in `kStandard` samples a texture. The program must
  // use the function it was given, not one found by name.
  EXPECT_EQ(other->externFunctionNames(), std::vector<std::string>{"read"});
  using A = QRNImageFilterArgumentInfo;
  // One row per function, in the order passed below. `FunctionOutput` n means the result of row n:
  // 1 is `place`, 2 `cross` and 3 the doubling `read`. The two structures of `cross` are spelled
  // out as texture, sampler, matrix at offset 32, position, and then the position in
  // `destination`.
  const std::vector<std::vector<A>> arguments = {
      {{A::ThreadPositionInGrid}, {A::Buffer, 0, 0}},
      {{A::ThreadPositionInGrid}},
      {{A::Texture2D, 1}, {A::Sampler, 0}, {A::Buffer, 0, 32}, {A::FunctionOutput, 1}, {A::FunctionOutput, 1}},
      {{A::FunctionOutput, 2}},
      {{A::Texture2DWrite, 0}, {A::FunctionOutput, 3}, {A::ThreadPositionInGrid}}};
  std::vector<QRNImageFilterFunctionInfo> infos;
  // The records point into `arguments`, which must outlive the call below. `infos.empty()` is true
  // for the first record, `early`, whose result ends the thread.
  for (auto& a : arguments) infos.push_back({infos.empty(), a.size(), a.data()});
  Ref<BWError> error;
  auto made = device()->newLibraryWithImageFilterFunctionsSPI(
      {functions->newFunctionWithName("early"), functions->newFunctionWithName("place"),
       functions->newFunctionWithName("cross"), other->newFunctionWithName("read"),
       functions->newFunctionWithName("write")},
      infos, &error);
  ASSERT_TRUE(made) << error->localizedDescription();
  expectPicture(
      render(made->newFunctionWithName("vlKernelMain")),
      [](int x, int y) {
        Texel r{};
        // Half of each neighbour instead of a quarter: the average from `cross` is doubled by the
        // second `read`.
        for (auto [dx, dy] : {std::pair{-1, 0}, {1, 0}, {0, -1}, {0, 1}})
          for (int i = 0; i < 4; i++) r[i] += at(x + dx, y + dy)[i] / 2;
        return r;
      },
      "older records");
}

TEST(Archives, KeepCodeAndSayWhenTheyAreDamaged) {
  // The process number keeps test runs at the same time from sharing files.
  const std::string folder = testing::TempDir() + "quarn-" + std::to_string(getpid());
  const auto archiveURL = BWURL::fileURLWithPath(folder + ".bin"),
             libraryURL = BWURL::fileURLWithPath(folder + ".quarnlib");
  const auto functions = library(kStandard);
  ASSERT_TRUE(functions->serializeToURL(libraryURL));
  Ref<BWError> error;
  const auto again = device()->newLibraryWithURL(libraryURL, &error);
  ASSERT_TRUE(again) << error->localizedDescription();
  EXPECT_EQ(again->functionNames(), functions->functionNames());
  EXPECT_EQ(again->newFunctionWithName("cross")->bitCodeHash(), functions->newFunctionWithName("cross")->bitCodeHash());

  // Stitched from the reloaded library, so functions that went through a file must still work.
  const auto d = stitched(again, "cross", true, {});
  const QRNComputePipelineDescriptor program{stitch(d), {}, {}};
  auto archive = device()->newBinaryArchiveWithDescriptor({});
  EXPECT_TRUE(archive->addComputePipelineFunctionsWithDescriptor(program, &error));
  ASSERT_TRUE(archive->serializeToURL(archiveURL));

  // Tells whether `in` holds code for `what`. The option turns a miss into a failure instead of a
  // compilation, and the reason is left in the shared `error`.
  const auto find = [&](const Ref<QRNBinaryArchive>& in, const QRNComputePipelineDescriptor& what) {
    QRNComputePipelineDescriptor with = what;
    with.binaryArchives = {in};
    return static_cast<bool>(
        device()->newComputePipelineStateWithDescriptor(with, QRNOptionFailOnBinaryArchiveMiss, nullptr, &error));
  };
  // Cleared so that the check after the next call speaks of that call alone.
  error = nullptr;
  archive = device()->newBinaryArchiveWithDescriptor({archiveURL}, &error);
  EXPECT_FALSE(error);
  EXPECT_TRUE(find(archive, program));
  // This function is called 'program' too, so a match by name would wrongly find it.
  EXPECT_FALSE(find(archive, {stitch(stitched(again, "follow", true, {})), {}, {}}));
  EXPECT_EQ(error->localizedDescription(), "No compiled code for 'program' in the given binary archives.");

  // Change one byte of each file.
  for (auto& url : {archiveURL, libraryURL}) {
    auto file = BWData::withContentsOfFile(url->path());
    std::string bytes(file->text());
    // Flips the lowest bit of the middle byte; the length stays the same, so only the content can
    // give the damage away.
    bytes[bytes.size() / 2] ^= 1;
    BWData::withBytes(bytes.data(), bytes.size())->writeToFile(url->path());
  }
  EXPECT_FALSE(device()->newLibraryWithURL(libraryURL, &error));
  EXPECT_EQ(error->localizedDescription(), "The library file is damaged.");
  archive = device()->newBinaryArchiveWithDescriptor({archiveURL}, &error);
  // Has to be checked before `find`, which writes its own message into `error`.
  EXPECT_EQ(error->localizedDescription(), "The binary archive is damaged.");
  EXPECT_FALSE(find(archive, program));
  // A damaged archive comes back empty but usable: it can be filled again and written over the bad
  // file.
  ASSERT_TRUE(archive->addComputePipelineFunctionsWithDescriptor(program) && archive->serializeToURL(archiveURL));
  EXPECT_TRUE(find(device()->newBinaryArchiveWithDescriptor({archiveURL}), program));
  std::remove(archiveURL->path().c_str());
  std::remove(libraryURL->path().c_str());
}
