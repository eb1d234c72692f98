/*
 * Emits the vector instructions that turn a row of packed texels into separate planes of red,
 * green, blue and alpha, and back. The constructor lists the formats, each with a run-time test
 * and the functions for it; the caller branches on the tests and calls the matching function.
 * Decoders load all texels at once and split them by masks or shuffles. Integer encoders work on
 * half of the lanes at a time, since these fill one register, and join the halves at the end.
 */
#include "Quarn/Compiler/RowTexels.h"

#include "llvm/ADT/SmallVectorExtras.h"
#include "llvm/Analysis/VectorUtils.h"
#include "llvm/IR/IntrinsicsX86.h"

using namespace llvm;

namespace quarn {

// `is` uses `b` and `format`, so `blueFirst` must stay declared after both.
RowTexels::RowTexels(IRBuilder<>& b, unsigned count, Value* format)
    : b(b), count(count), format(format), blueFirst(is(QRN_BGRA8)) {
  // Both byte orders share one entry, and `blueFirst` selects between them with data instead of
  // another branch.
  formats.push_back({b.CreateOr(is(QRN_RGBA8), blueFirst), 4, &RowTexels::decodeBytes, &RowTexels::encodeBytes});
  if (!widest) return;  // with narrow vectors, each further format would make compiling a program 20 % slower
  formats.push_back({is(QRN_RGBA_HALF), 8, &RowTexels::decodeHalves<4>, &RowTexels::encodeHalves});
  formats.push_back({is(QRN_RGBA16), 8, &RowTexels::decodeShorts, &RowTexels::encodeShorts});
}

void RowTexels::readMapsToo() {
  formats.push_back({is(QRN_R_HALF), 2, &RowTexels::decodeHalves<1>, nullptr});
  formats.push_back({is(QRN_RG_HALF), 4, &RowTexels::decodeHalves<2>, nullptr});
}

// The conversion is signed, so the numbers must be below 2^31.
Value* RowTexels::scaled(Value* numbers, Value* factor) {
  return b.CreateFMul(b.CreateSIToFP(numbers, lanesOf(b.getFloatTy())), b.CreateVectorSplat(count, factor));
}

// Bytes are masked, but not shifted. The factor makes up for that: a power of two in it changes no bit of the result.
RowTexels::Color RowTexels::decodeBytes(Value* texels) {
  Value* words = b.CreateAlignedLoad(lanesOf(b.getInt32Ty()), texels, Align(1));
  // For example, a green byte of 128 is 32768 after masking, and 32768 / 255 / 256 is 128 / 255.
  const auto factor = [&](int byte) { return ConstantFP::get(b.getFloatTy(), 1 / 255.f / (1 << 8 * byte)); };
  Color color;
  for (int k = 0; k < 3; k++) {
    Value* bits = b.CreateSelect(blueFirst, b.getInt32(255 << 8 * (2 - k)), b.getInt32(255 << 8 * k));
    color.push_back(scaled(b.CreateAnd(words, b.CreateVectorSplat(count, bits)),
                           b.CreateSelect(blueFirst, factor(2 - k), factor(k))));
  }
  // Alpha is in the top byte for both orders. It must be shifted, because left in place it could
  // set the sign bit.
  color.push_back(scaled(b.CreateLShr(words, 24), factor(0)));
  return color;
}

RowTexels::Color RowTexels::decodeShorts(Value* texels) {
  Value* all = b.CreateAlignedLoad(FixedVectorType::get(b.getInt32Ty(), 2 * count), texels, Align(1));
  Color color;
  // Each texel is two words: the even ones hold red and green, the odd ones blue and alpha, with
  // the first of each pair in the low half.
  for (unsigned k = 0; k < 2; k++) {
    Value* pairs = b.CreateShuffleVector(all, createStrideMask(k, 2, count));
    for (Value* numbers : {b.CreateAnd(pairs, 65535), b.CreateLShr(pairs, 16)})
      color.push_back(scaled(numbers, ConstantFP::get(b.getFloatTy(), 1 / 65535.f)));
  }
  return color;
}

template <unsigned Channels>
RowTexels::Color RowTexels::decodeHalves(Value* texels) {
  Value* all = b.CreateAlignedLoad(FixedVectorType::get(b.getInt16Ty(), Channels * count), texels, Align(1));
  Color color;
  for (unsigned k = 0; k < Channels; k++) {
    Value* plane = b.CreateShuffleVector(all, createStrideMask(k, Channels, count));
    color.push_back(b.CreateFPExt(b.CreateBitCast(plane, lanesOf(b.getHalfTy())), lanesOf(b.getFloatTy())));
  }
  // Channels that the format lacks read as 0, but alpha as 1.
  for (unsigned k = Channels; k < 4; k++) color.push_back(ConstantFP::get(lanesOf(b.getFloatTy()), k == 3));
  return color;
}

// Rounds colours to integers up to `most` and packs them, for each of the two vector registers. Negative numbers and
// NaN become negative integers, which the pack instructions saturate to 0.
Value* RowTexels::inEachVector(ArrayRef<Value*> color, float most, function_ref<Value*(ArrayRef<Value*>)> pack) {
  const unsigned width = count / 2;
  const auto step = [&](Value* v) -> Value* {
    Value *top = ConstantFP::get(v->getType(), most), *half = ConstantFP::get(v->getType(), 0.5);
    // Adding a half before truncation rounds to the nearest integer: 0.5 * 255 + 0.5 is 128.
    v = b.CreateIntrinsic(Intrinsic::fma, {v->getType()}, {v, top, half});
    // Without this limit, huge numbers would overflow in the conversion to the most negative
    // integer and be packed as 0. The comparison is false for NaN, which therefore passes through
    // and does end as 0.
    v = b.CreateSelect(b.CreateFCmpOGT(v, top), top, v);
    // The x86 instructions define the result for NaN and for numbers out of range, whereas LLVM's
    // own conversion would give poison.
    if (!widest) return b.CreateIntrinsic(Intrinsic::x86_avx_cvtt_ps2dq_256, {}, {v});
    Value *none = PoisonValue::get(FixedVectorType::get(b.getInt32Ty(), width)), *usualRounding = b.getInt32(4);
    return b.CreateIntrinsic(Intrinsic::x86_avx512_mask_cvttps2dq_512, {},
                             {v, none, b.getInt16(0xffff), usualRounding});
  };
  SmallVector<Value*, 2> packed;
  for (const unsigned first : {0u, width})
    packed.push_back(pack(map_to_vector(color, [&](Value* plane) {
      return step(b.CreateShuffleVector(plane, createSequentialMask(first, width, 0)));
    })));
  return concatenateVectors(b, packed);
}

// Packing leaves groups of four texels, with their reds side by side, then their greens, and so on.
Value* RowTexels::encodeBytes(ArrayRef<Value*> color) {
  const auto order = [&](int red) {
    SmallVector<uint8_t, 64> places;
    // The shuffle works within 16 bytes, as packing does, so texels needn't cross between such
    // groups. Place i takes the byte at 4 * channel + texel. For i = 6, that is 4 * 2 + 1 = 9, the
    // blue of texel 1; with `red` = 2, channels 0 and 2 swap and it is 1, its red.
    for (unsigned i = 0; i < 2 * count; i++) places.push_back(4 * (i % 2 ? i % 4 : i % 4 ^ red) + i / 4 % 4);
    return ConstantDataVector::get(b.getContext(), places);
  };
  Value* places = b.CreateSelect(blueFirst, order(2), order(0));
  return inEachVector(color, 255, [&](ArrayRef<Value*> steps) {
    const auto of = [&](Intrinsic::ID wide, Intrinsic::ID narrow, ArrayRef<Value*> two) -> Value* {
      return b.CreateIntrinsic(widest ? wide : narrow, {}, two);
    };
    using namespace Intrinsic;
    // The first step saturates to signed 16 bits, which keeps negative numbers negative, so that
    // the second can turn them into 0.
    Value* bytes = of(x86_avx512_packuswb_512, x86_avx2_packuswb,
                      {of(x86_avx512_packssdw_512, x86_avx2_packssdw, steps.take_front(2)),
                       of(x86_avx512_packssdw_512, x86_avx2_packssdw, steps.take_back(2))});
    return of(x86_avx512_pshuf_b_512, x86_avx2_pshuf_b, {bytes, places});
  });
}

Value* RowTexels::encodeShorts(ArrayRef<Value*> color) {
  SmallVector<int, 64> places;
  // Packing leaves four reds, then four greens in each group of eight, and likewise blues and
  // alphas in the second vector. With 32 lanes, the blue of texel 5 is at 32 + 8 + 0 + 1 = 41.
  for (unsigned texel = 0; texel < count / 2; texel++)
    for (unsigned k = 0; k < 4; k++) places.push_back(k / 2 * count + texel / 4 * 8 + k % 2 * 4 + texel % 4);
  return inEachVector(color, 65535, [&](ArrayRef<Value*> steps) {
    const auto pair = [&](ArrayRef<Value*> two) {
      // No narrow variant is needed, since this format is listed only for the widest vectors.
      return b.CreateIntrinsic(Intrinsic::x86_avx512_packusdw_512, {}, two);
    };
    Value* redAndGreen = pair(steps.take_front(2));
    return b.CreateShuffleVector(redAndGreen, pair(steps.take_back(2)), places);
  });
}

Value* RowTexels::encodeHalves(ArrayRef<Value*> color) {
  // Clamps finite numbers to the range of half floats.
  constexpr uint32_t kMost = 0x477fe000, kInfinity = 0x7f800000;
  const auto planes = map_to_vector(color, [&](Value* plane) {
    Value *bits = b.CreateBitCast(plane, lanesOf(b.getInt32Ty())), *sign = b.CreateAnd(bits, 0x80000000);
    // One unsigned comparison tests both ends of the range: magnitudes up to `kMost` wrap around
    // to large numbers, while infinity and NaN stay at or above the limit. So 70000 becomes 65504
    // and -70000 becomes -65504, but infinities are kept.
    Value* over = b.CreateSub(b.CreateXor(bits, sign), ConstantInt::get(bits->getType(), kMost + 1));
    Value* beyond = b.CreateICmpULT(over, ConstantInt::get(bits->getType(), kInfinity - (kMost + 1)));
    bits = b.CreateSelect(beyond, b.CreateOr(sign, kMost), bits);
    Value* within = b.CreateBitCast(bits, lanesOf(b.getFloatTy()));
    return b.CreateBitCast(b.CreateFPTrunc(within, lanesOf(b.getHalfTy())), lanesOf(b.getInt16Ty()));
  });
  // Interleaves the four planes, so that the channels of each texel are side by side.
  return b.CreateShuffleVector(concatenateVectors(b, planes), createInterleaveMask(count, 4));
}

}  // namespace quarn
