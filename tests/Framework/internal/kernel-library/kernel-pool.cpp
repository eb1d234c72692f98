/*
 * Compiles short kernel texts and checks what a pool makes of them: messages, the number of usable
 * kernels, and one translated source for the whole text. A pool does its work in the constructor,
 * so results and captured output can be read right after it. Kernels are then taken from a pool
 * through reflection and must outlive it. The last test covers a table, keyed by a hash of the
 * text, that replaces known kernel texts.
 */
#include "kernel-library/kernel-pool.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "Basework/Basework.h"
#include "core/settings.h"
#include "kernel-library/compatibility.h"
#include "kernel-library/kernel-reflection.h"

using namespace VL;

TEST(KernelPool, ReportsMessagesWithTheirLines) {
  CompileMessages log;
  testing::internal::CaptureStderr();
  const KernelPool pool(BWString::box("kernel vec4 good(__sample s) { return s; }\r"
                                      "kernel vec4 half_good(__sample s) { if (s.a > 0.5) return s; }\r\n"
                                      "kernel vec4 bad(__sample s) { return t; }"),
                        true, &log);
  EXPECT_EQ(testing::internal::GetCapturedStderr(),
            "[VLKernelPool] 2:13: WARNING: not every path of 'half_good' returns a value\n"
            "kernel vec4 half_good(__sample s) { if (s.a > 0.5) return s; }\n"
            "            ^\n"
            "[VLKernelPool] 3:38: ERROR: unknown name 't'\n"
            "kernel vec4 bad(__sample s) { return t; }\n"
            "                                     ^\n"
            "1 error generated.\n");
  EXPECT_TRUE(pool.hasErrors());
  // The warning leaves half_good usable; only bad is dropped, for its error.
  EXPECT_EQ(pool.count(), 2);
  ASSERT_EQ(log.size(), 2u);
  EXPECT_EQ(log[0].kind, CompileMessage::Warning);
  // Offsets count from the start of the text, line ends included: 42 + 1 for the first line, 62 +
  // 2 for the second, then 37 characters before t, which is 144. The printed column 38 is the same
  // place counted from 1.
  EXPECT_EQ(log[1].offset, 144u);
}

TEST(KernelPool, TakesTextsUpToANullByte) {
  constexpr char buffer[64] = "kernel vec4 f(__sample s) { return s; }";
  // The explicit size puts all 64 bytes into the string, 39 of text and 25 nulls. Without it, the
  // view would end at the first null and the test would show nothing.
  EXPECT_FALSE(KernelPool(BWString::box(std::string_view(buffer, sizeof buffer)), false).hasErrors());
}

TEST(KernelPool, TakesFilesWithAByteOrderMark) {
  CompileMessages log;
  // The k after \xBF is no hexadecimal digit, so the escape ends there. The error in g, which no
  // kernel calls, doesn't cost f its place in the pool.
  const KernelPool pool(BWString::box("\xEF\xBB\xBFkernel vec4 f(__sample s) { return s; } vec4 g() { return t; }"),
                        false, &log);
  EXPECT_EQ(pool.count(), 1);
  ASSERT_EQ(log.size(), 1u);
  EXPECT_EQ(log[0].line, 1u);
}

TEST(KernelPool, TranslatesSharedHelpersOnce) {
  const KernelPool pool(BWString::box("const float k = 2.0; float twice(float x) { return x * k; }"
                                      "kernel vec4 a(__sample s) { return s * twice(s.a); }"
                                      "kernel vec4 b(__sample s) { return s.bgra * twice(k); }"),
                        false);
  const std::string source = pool.quarnSource();
  EXPECT_TRUE(source.starts_with(quarn_prelude()));
  const auto count = [&](std::string_view part) {
    int n = 0;
    for (size_t i = 0; (i = source.find(part, i)) != source.npos; ++i) ++n;
    return n;
  };
  EXPECT_EQ(count("constant float k_v = 2.0;"), 1);
  // Translated functions take the destination as an extra last argument, and callers pass it on,
  // as in twice_f(k_v, _dst).
  EXPECT_EQ(count("float twice_f(float x_v, velorin::destination _dst) {"), 1);
  EXPECT_EQ(count("[[stitchable]] float4 "), 2);
  EXPECT_EQ(count("twice_f(k_v, _dst)"), 1);
  // Without a kernel there is no translation at all, not even the prelude.
  EXPECT_EQ(KernelPool(BWString::box("float f() { return 1.0; }"), false).quarnSource(), "");
}

// A translation has all kernels of a text. Thousands of copies would take gigabytes.
TEST(KernelPool, KernelsShareTheirTranslation) {
  Ref<const Kernel> kernels[2];
  {
    // The pool is gone at the end of this block, so the texts read below must be kept alive by the
    // kernels.
    const KernelPool pool(
        BWString::box("kernel vec4 a(__sample s) { return s; } kernel vec2 b() { return destCoord(); }"), false);
    for (int i = 0; i < 2; ++i) {
      KernelReflection r;
      ASSERT_TRUE(r.reflect(pool, i));
      r.take_function(pool);
      kernels[i] = r.makeKernel();
    }
  }
  // Compares addresses, not characters: both kernels must point to one buffer.
  EXPECT_EQ(static_cast<const void*>(kernels[0]->quarnSource()), kernels[1]->quarnSource());
  EXPECT_NE(std::string_view(kernels[1]->quarnSource()).find("destCoord"), std::string_view::npos);
  EXPECT_NE(std::string_view(kernels[0]->source()).find("vec4 a("), std::string_view::npos);
}

TEST(Compatibility, RewritesKnownTextsOnly) {
  const Ref<BWString> whole = BWString::box("float x; float x;"), pieces = BWString::box("texture + filter + texture");
  // Table keys are the hash of the whole text, written as 0x and capital hexadecimal digits.
  const auto key = [](const Ref<BWString>& s) { return bwFormat("0x%llX", kernel_text_hash(*s)); };
  const Ref<BWDictionary> table = {
      {key(whole), "float x;"},
      {key(pieces), BWDictionary::of({{"texture", "tex"}, {"filter", "flt"}})},
  };
  // A string in the table replaces the whole text. A dictionary replaces words within it, at each
  // place where they occur, so both uses of texture change below.
  EXPECT_EQ(modifiedKernelStringForQuill(whole, *table)->str(), "float x;");
  EXPECT_EQ(modifiedKernelStringForQuill(pieces, *table)->str(), "tex + flt + tex");
  // One more space at the end gives another hash, so the text stays as it is.
  EXPECT_EQ(modifiedKernelStringForQuill(BWString::box("float x; float x; "), *table)->str(), "float x; float x; ");
  EXPECT_FALSE(modifiedKernelStringForQuill(nullptr, *table));
  EXPECT_EQ(modifiedKernelStringForQuill(whole), whole) << "the library's own table reads";
  const SettingOverride off("VL_ENABLE_CRUFT_OVERRIDE", "0");
  EXPECT_EQ(modifiedKernelStringForQuill(whole, *table), whole);
}
