// How threads that run side by side read and write textures: through the device's functions or, for whole rows
// of the most common formats, by a few instructions of the program's own, which give the same bits.
#include "Quarn/Compiler/Lanes.h"
#include "llvm/ADT/SmallVectorExtras.h"
#include "llvm/Analysis/VectorUtils.h"
#include "llvm/IR/MDBuilder.h"

using namespace llvm;

namespace quarn {
namespace {

// The device's texture functions for many threads. They take the first arguments as those for one thread do, if all
// threads agree in them; then the mask, a qrn_lanes with the other arguments and room for the result, and a qrn_guess.
constexpr struct TextureFunction {
  StringLiteral one, many;
  unsigned common;
  enum { Samples, Reads, Writes, Other } kind;
} kTextureFunctions[] = {{"qrn_sample", "qrn_sample_lanes", 3, TextureFunction::Samples},
                         {"qrn_read", "qrn_read_lanes", 2, TextureFunction::Reads},
                         {"qrn_write", "qrn_write_lanes", 2, TextureFunction::Writes},
                         {"qrn_write_mean", "qrn_write_mean_lanes", 2, TextureFunction::Other}};

constexpr unsigned kMostReadsInLine = 4;  // each makes the program dearer to compile

}  // namespace

struct Lanes::TextureCall {
  const TextureFunction& function;
  unsigned results;
  Value *mask, *guess;
  SmallVector<Value*, 3> common;  // the texture first
  SmallVector<Value*, 6> planes;  // x, y and the colour to write
};

bool Lanes::texture(Instruction& i, Value* mask, Parts& result) {
  auto* one = dyn_cast<CallInst>(&i);
  if (!one) return false;
  const auto* f = find_if(kTextureFunctions, [&](auto& f) { return one->getCalledOperand()->getName() == f.one; });
  if (f == std::end(kTextureFunctions)) return false;
  const auto common = make_range(one->arg_begin(), one->arg_begin() + f->common);
  if (!all_of(common, [&](Value* a) { return isUniform(a); })) return false;

  static_assert(sizeof(qrn_guess) == 8);
  auto* guess = cast<Instruction>(variable(emit.i64));
  IRBuilder<>(guess->getParent()->getTerminator()).CreateStore(b.getInt64(~0ull), guess);
  TextureCall call{*f, elementsOf(i.getType()), mask, guess, {}, {}};
  for (Value* a : common) call.common.push_back(asItIs(a));
  for (Value* a : drop_begin(one->args(), f->common))
    for (unsigned k = 0; k < elementsOf(a->getType()); k++) call.planes.push_back(wide(a, k));

  // Guesses are for calls that come once for each thread.
  const auto* slice = dyn_cast<ConstantInt>(call.common.back());
  if (f->kind == TextureFunction::Other || !slice || !slice->isZero() || loops.getLoopFor(i.getParent()) ||
      (call.results && ++readsInLine > kMostReadsInLine)) {
    result = callDevice(call);
    return true;
  }
  BasicBlock *bytes = emit.block(b), *halves = emit.block(b), *otherwise = emit.block(b), *done = emit.block(b);
  Value* format = textureField(call, emit.i32, offsetof(qrn_texture, format));
  const auto is = [&](unsigned number) { return b.CreateICmpEQ(format, b.getInt32(number)); };
  Value* blueFirst = is(QRN_BGRA8);
  // With narrow vectors, sorting the halves would make the program a fifth dearer to compile.
  Value* hasHalves = count == QRN_LANES ? is(QRN_RGBA_HALF) : b.getFalse();
  const auto [row, x] = guessedPlace(call, b.CreateOr({is(QRN_RGBA8), blueFirst, hasHalves}), otherwise);
  b.CreateCondBr(hasHalves, halves, bytes);

  for (unsigned k = 0; k < call.results; k++) result.push_back(IRBuilder<>(done).CreatePHI(wideType(emit.f32), 3));
  const auto finish = [&](const Parts& color) {
    for (const auto [all, one] : zip(result, color)) cast<PHINode>(all)->addIncoming(one, b.GetInsertBlock());
    b.CreateBr(done);
  };
  const auto color = ArrayRef(call.planes).drop_front(2);
  b.SetInsertPoint(bytes);
  Value* texels = fetchAhead(b.CreateGEP(emit.i32, row, x), 4);
  if (!call.results) store(encodeBytes(color, blueFirst), texels);
  finish(call.results ? decodeBytes(texels, blueFirst) : Parts());
  b.SetInsertPoint(halves);
  texels = fetchAhead(b.CreateGEP(emit.i64, row, x), 8);
  if (!call.results) store(encodeHalves(color), texels);
  finish(call.results ? decodeHalves(texels) : Parts());
  b.SetInsertPoint(otherwise);
  finish(callDevice(call));
  b.SetInsertPoint(done);
  return true;
}

Value* Lanes::textureField(const TextureCall& call, Type* type, size_t offset) {
  auto* value = cast<Instruction>(emit.load(b, type, call.common[0], offset));
  value->setMetadata(LLVMContext::MD_noalias, texelScope());
  return value;
}

Lanes::Parts Lanes::callDevice(const TextureCall& call) {
  if (!handed) handed = variable(ArrayType::get(emit.i8, sizeof(qrn_lanes)));
  constexpr size_t kPlane = sizeof(qrn_lanes::x);
  for (const auto [k, plane] : enumerate(call.planes))
    b.CreateAlignedStore(plane, emit.at(b, handed, k * kPlane), Align(64));
  SmallVector<Value*, 6> arguments{ArrayRef(call.common)};
  arguments.append({bitsOf(call.mask), handed, call.guess});
  const auto types = map_to_vector(arguments, [](Value* a) { return a->getType(); });
  auto* many = b.CreateCall(
      emit.module.getOrInsertFunction(call.function.many, FunctionType::get(emit.nothing, types, false)), arguments);
  // Buffers stay as they are, so that what is read from them can be read once for the whole run.
  many->setOnlyAccessesInaccessibleMemOrArgMem();
  many->addParamAttr(0, Attribute::ReadOnly);
  for (unsigned k = call.function.common + 1; k < arguments.size(); k++) many->addParamAttr(k, Attribute::NoCapture);
  many->addFnAttr(Attribute::WillReturn);
  many->setDoesNotThrow();
  Parts result;
  for (unsigned k = 0; k < call.results; k++)
    result.push_back(b.CreateAlignedLoad(wideType(emit.f32),
                                         emit.at(b, handed, offsetof(qrn_lanes, color) + k * kPlane), Align(64)));
  return result;
}

// The guessed row and column, where the threads stand on just those texels. As they don't come from their positions,
// the processor fetches the texels while it is still working those out.
std::pair<Value*, Value*> Lanes::guessedPlace(const TextureCall& call, Value* suits, BasicBlock* otherwise) {
  const auto require = [&](ArrayRef<Value*> all) {
    BasicBlock* next = emit.block(b);
    b.CreateCondBr(b.CreateAnd(all), next, otherwise, MDBuilder(emit.context).createBranchWeights(8, 1));
    b.SetInsertPoint(next);
  };
  const auto field = [&](Type* type, size_t offset) { return textureField(call, type, offset); };
  const auto large = [&](Value* v) { return b.CreateZExt(v, emit.i64); };
  Value *base = field(emit.pointer, offsetof(qrn_texture, base)), *row = field(emit.i64, offsetof(qrn_texture, row));
  Value *x = emit.load(b, emit.i32, call.guess, offsetof(qrn_guess, x)),
        *y = emit.load(b, emit.i32, call.guess, offsetof(qrn_guess, y));
  Value* end = b.CreateAdd(large(x), b.getInt64(count));
  const bool samples = call.function.kind == TextureFunction::Samples;
  if (samples) suits = b.CreateAnd(suits, b.CreateIsNotNull(b.CreateAnd(call.common[1], QRN_PIXELS)));
  require({suits, b.CreateICmpULT(y, field(emit.i32, offsetof(qrn_texture, height))),
           b.CreateICmpULE(end, large(field(emit.i32, offsetof(qrn_texture, width))))});

  const auto isAt = [&](Value* positions, Value* first, Value* steps) {
    Value* firsts = b.CreateVectorSplat(count, first);
    if (!samples) return b.CreateICmpEQ(positions, b.CreateAdd(firsts, steps));
    Type* floats = positions->getType();
    Value* middles = b.CreateFAdd(b.CreateSIToFP(steps, floats), ConstantFP::get(floats, 0.5));
    return b.CreateFCmpOEQ(positions, b.CreateFAdd(b.CreateSIToFP(firsts, floats), middles));
  };
  Value* right = b.CreateAnd(isAt(call.planes[0], x, b.CreateStepVector(wideType(emit.i32))),
                             isAt(call.planes[1], y, Constant::getNullValue(wideType(emit.i32))));
  right = b.CreateFreeze(right);  // idle lanes hold anything
  require(b.CreateNot(any(b.CreateNot(call.results ? right : b.CreateAnd(right, call.mask)))));

  b.CreateStore(b.CreateTrunc(end, emit.i32), emit.at(b, call.guess, offsetof(qrn_guess, x)));
  return {b.CreateGEP(emit.i8, base, b.CreateMul(large(y), row)), large(x)};
}

Value* Lanes::fetchAhead(Value* texels, unsigned bytesOfOne) {
  for (unsigned line = 0; line < bytesOfOne * count; line += 64) {
    auto* ahead = b.CreateIntrinsic(Intrinsic::prefetch, {emit.pointer},
                                    {b.CreateConstGEP1_64(emit.i8, texels, QRN_FETCH_AHEAD + line), b.getInt32(0),
                                     b.getInt32(3), b.getInt32(1)});  // data, to be read soon
    ahead->setMetadata(LLVMContext::MD_alias_scope, texelScope());
  }
  return texels;
}

// Colours are made of their bytes where they stand: a power of two in the factor changes no bit of the result.
Lanes::Parts Lanes::decodeBytes(Value* texels, Value* blueFirst) {
  Value* words = b.CreateAlignedLoad(wideType(emit.i32), texels, Align(1));
  const auto scaled = [&](Value* numbers, Value* factor) {
    return b.CreateFMul(b.CreateSIToFP(numbers, wideType(emit.f32)), b.CreateVectorSplat(count, factor));
  };
  const auto factor = [&](int byte) { return ConstantFP::get(emit.f32, 1 / 255.f / (1 << 8 * byte)); };
  Parts color;
  for (int k = 0; k < 3; k++) {
    Value* bits = b.CreateSelect(blueFirst, b.getInt32(255 << 8 * (2 - k)), b.getInt32(255 << 8 * k));
    color.push_back(scaled(b.CreateAnd(words, b.CreateVectorSplat(count, bits)),
                           b.CreateSelect(blueFirst, factor(2 - k), factor(k))));
  }
  color.push_back(scaled(b.CreateLShr(words, 24), factor(0)));
  return color;
}

Value* Lanes::encodeBytes(ArrayRef<Value*> color, Value* blueFirst) {
  const auto number = [&](float v) { return ConstantFP::get(wideType(emit.f32), v); };
  Value* words = Constant::getNullValue(wideType(emit.i32));
  for (int k = 0; k < 4; k++) {
    Value* saturated = b.CreateMinNum(b.CreateMaxNum(color[k], number(0)), number(1));
    Value* step = b.CreateFPToSI(b.CreateFAdd(b.CreateFMul(saturated, number(255)), number(0.5f)), words->getType());
    Value* place = b.getInt32(8 * k);
    if (k % 2 == 0) place = b.CreateSelect(blueFirst, b.getInt32(8 * (2 - k)), place);
    words = b.CreateOr(b.CreateShl(step, b.CreateVectorSplat(count, place)), words);
  }
  return words;
}

Lanes::Parts Lanes::decodeHalves(Value* texels) {
  Value* all = b.CreateAlignedLoad(FixedVectorType::get(b.getInt16Ty(), 4 * count), texels, Align(1));
  Parts color;
  for (unsigned k = 0; k < 4; k++) {
    Value* plane = b.CreateShuffleVector(all, createStrideMask(k, 4, count));
    color.push_back(b.CreateFPExt(b.CreateBitCast(plane, wideType(b.getHalfTy())), wideType(emit.f32)));
  }
  return color;
}

Value* Lanes::encodeHalves(ArrayRef<Value*> color) {
  const auto planes = map_to_vector(color, [&](Value* plane) {
    return b.CreateBitCast(b.CreateFPTrunc(plane, wideType(b.getHalfTy())), wideType(b.getInt16Ty()));
  });
  return b.CreateShuffleVector(concatenateVectors(b, planes), createInterleaveMask(count, 4));
}

void Lanes::store(Value* words, Value* texels) {
  b.CreateAlignedStore(words, texels, Align(1))->setMetadata(LLVMContext::MD_alias_scope, texelScope());
}

// Tells the optimiser that writing texels changes no buffer.
MDNode* Lanes::texelScope() {
  MDBuilder names(emit.context);
  return MDNode::get(emit.context, names.createAliasScope("texels", names.createAliasScopeDomain("device")));
}

}  // namespace quarn
