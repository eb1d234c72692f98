// How vectors of threads read and write textures: by the device's functions or, for whole rows of the most common
// formats, by inline instructions.
#include "Quarn/Compiler/Lanes.h"
#include "Quarn/Compiler/RowTexels.h"
#include "Quarn/Compiler/Strides.h"
#include "llvm/ADT/SmallVectorExtras.h"
#include "llvm/IR/MDBuilder.h"

using namespace llvm;

namespace quarn {
namespace {

// The device's texture functions for vectors of threads. Their first `common` arguments are those of the function for a
// single thread, and must be uniform. Then follow the mask, a qrn_lanes with the other arguments and room for the
// result, and a qrn_guess.
constexpr struct TextureFunction {
  StringLiteral one, many;
  unsigned common;
  enum { Samples, Reads, Writes, Other } kind;
} kTextureFunctions[] = {{"qrn_sample", "qrn_sample_lanes", 3, TextureFunction::Samples},
                         {"qrn_read", "qrn_read_lanes", 2, TextureFunction::Reads},
                         {"qrn_write", "qrn_write_lanes", 2, TextureFunction::Writes},
                         {"qrn_write_mean", "qrn_write_mean_lanes", 2, TextureFunction::Other}};

constexpr unsigned kMostReadsInLine = 4;  // each inline read makes the program slower to compile
constexpr unsigned kGuessedRounds = 128;  // iterations of a loop with their own guess; later ones share the last guess
constexpr unsigned kMostCallsWithRounds = 16;  // since each call has guesses for all iterations on the stack

}  // namespace

struct Lanes::TextureCall {
  const TextureFunction& function;
  unsigned results;
  Value *mask, *guess;
  SmallVector<Value*, 3> common;  // arguments that are equal for all threads, the texture first
  SmallVector<Value*, 6> planes;  // vectors of x, y and the colour to write
  Value* alongRow = nullptr;      // whether the threads go along a row of texels, if that is known for the whole run
};

bool Lanes::texture(Instruction& i, Value* mask, Parts& result) {
  auto* one = dyn_cast<CallInst>(&i);
  if (!one) return false;
  const auto* f = find_if(kTextureFunctions, [&](auto& f) { return one->getCalledOperand()->getName() == f.one; });
  if (f == std::end(kTextureFunctions)) return false;
  const auto common = make_range(one->arg_begin(), one->arg_begin() + f->common);
  if (!all_of(common, [&](Value* a) { return isUniform(a); })) return false;

  const Loop* loop = loops.getLoopFor(i.getParent());
  const bool inLoop = loop;
  Value* guess = inLoop && ++callsInLoops <= kMostCallsWithRounds ? guessOfThisRound() : guesses(1);
  TextureCall call{*f, elementsOf(i.getType()), mask, guess, {}, {}};
  for (Value* a : common) call.common.push_back(asItIs(a));
  for (Value* a : drop_begin(one->args(), f->common))
    for (unsigned k = 0; k < elementsOf(a->getType()); k++) call.planes.push_back(wide(a, k));

  Value *x = one->getArgOperand(f->common), *y = one->getArgOperand(f->common + 1);
  const bool scattered = loop && !(moveTogether(x, *loop) && moveTogether(y, *loop));
  const auto* slice = dyn_cast<ConstantInt>(call.common.back());
  if (scattered || f->kind == TextureFunction::Other || !slice || !slice->isZero() ||
      (call.results ? ++readsInLine[inLoop] > kMostReadsInLine : inLoop)) {
    result = callDevice(call);
    return true;
  }
  Strides strides(*this, b);
  if (mask == everyone && !inLoop) call.alongRow = strides.goAlongRow(x, y);

  BasicBlock *otherwise = emit.block(b), *done = emit.block(b);
  for (unsigned k = 0; k < call.results; k++) result.push_back(IRBuilder<>(done).CreatePHI(wideType(emit.f32), 4));
  const auto finish = [&](const Parts& color) {
    for (const auto [all, one] : zip(result, color)) cast<PHINode>(all)->addIncoming(one, b.GetInsertBlock());
    b.CreateBr(done);
  };
  RowTexels own(b, count, textureField(call, emit.i32, offsetof(qrn_texture, format)));
  if (call.results && !loops.empty()) own.readMapsToo();
  const auto [row, column] =
      guessedPlace(call, b.CreateOr(map_to_vector(own.formats, [](auto& format) { return format.isIt; })), otherwise);
  for (const RowTexels::Format& format : own.formats) {
    BasicBlock* next = &format == &own.formats.back() ? otherwise : emit.block(b);
    if (next != otherwise) goOnIf(format.isIt, next);
    Value* texels = b.CreateGEP(b.getIntNTy(8 * format.bytes), row, column);
    fetchAhead(call, row, column, format.bytes);
    if (!call.results) store((own.*format.encode)(ArrayRef(call.planes).drop_front(2)), texels);
    finish(call.results ? (own.*format.decode)(texels) : Parts());
    b.SetInsertPoint(next);
  }
  if (call.alongRow) call.planes[0] = strides.lanesHere(x), call.planes[1] = strides.lanesHere(y);
  finish(callDevice(call));
  b.SetInsertPoint(done);
  return true;
}

// Whether each iteration of the loop moves the positions of all threads by the same offset. If it doesn't, as with the
// samples of a lens blur, the threads are hardly ever on a row of texels.
bool Lanes::moveTogether(const Value* v, const Loop& loop) const {
  const auto* i = dyn_cast<Instruction>(v);
  if (!i || isUniform(i) || loop.isLoopInvariant(i)) return true;
  switch (i->getOpcode()) {
    case Instruction::Add:
    case Instruction::Sub:
    case Instruction::FAdd:
    case Instruction::FSub:
    case Instruction::FMul:
    case Instruction::SIToFP:
    case Instruction::UIToFP: return all_of(i->operands(), [&](const Value* o) { return moveTogether(o, loop); });
    default: return false;
  }
}

// Allocates guesses of the texels that the next threads use. They are invalid when a run begins.
Value* Lanes::guesses(unsigned number) {
  const uint64_t bytes = number * sizeof(qrn_guess);
  auto* all = cast<AllocaInst>(variable(ArrayType::get(emit.i8, bytes)));
  IRBuilder<>(all->getParent()->getTerminator())
      .CreateMemSetInline(all, all->getAlign(), b.getInt8(255), b.getInt64(bytes));
  return all;
}

// Each iteration of a loop has its own guess, because the next threads will probably read next to these in the same
// iteration.
Value* Lanes::guessOfThisRound() {
  Value* rounds = variable(emit.i32);
  IRBuilder<>(start, start->getFirstInsertionPt()).CreateStore(b.getInt32(0), rounds);
  Value* round = b.CreateLoad(emit.i32, rounds);
  b.CreateStore(
      b.CreateBinaryIntrinsic(Intrinsic::umin, b.CreateAdd(round, b.getInt32(1)), b.getInt32(kGuessedRounds - 1)),
      rounds);
  return b.CreateGEP(ArrayType::get(emit.i8, sizeof(qrn_guess)), guesses(kGuessedRounds), round);
}

void Lanes::goOnIf(Value* likely, BasicBlock* otherwise) {
  BasicBlock* next = emit.block(b);
  b.CreateCondBr(likely, next, otherwise, MDBuilder(emit.context).createBranchWeights(8, 1));
  b.SetInsertPoint(next);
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
  // Tells LLVM that the call changes no buffers, so that loads from these can be moved out of the loop over the run's
  // threads.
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

// Returns the guessed row and column if the threads are exactly on these texels, and branches to `otherwise` if not.
// The address doesn't depend on the positions, so the CPU can load the texels speculatively while it computes those.
std::pair<Value*, Value*> Lanes::guessedPlace(const TextureCall& call, Value* suits, BasicBlock* otherwise) {
  const auto field = [&](Type* type, size_t offset) { return textureField(call, type, offset); };
  const auto large = [&](Value* v) { return b.CreateZExt(v, emit.i64); };
  Value *base = field(emit.pointer, offsetof(qrn_texture, base)), *row = field(emit.i64, offsetof(qrn_texture, row));
  Value *x = emit.load(b, emit.i32, call.guess, offsetof(qrn_guess, x)),
        *y = emit.load(b, emit.i32, call.guess, offsetof(qrn_guess, y));
  Value* end = b.CreateAdd(large(x), b.getInt64(count));
  const bool samples = call.function.kind == TextureFunction::Samples;
  if (samples) suits = b.CreateAnd(suits, b.CreateIsNotNull(b.CreateAnd(call.common[1], QRN_PIXELS)));
  if (call.alongRow) suits = b.CreateAnd(suits, call.alongRow);
  goOnIf(b.CreateAnd({suits, b.CreateICmpULT(y, field(emit.i32, offsetof(qrn_texture, height))),
                      b.CreateICmpULE(end, large(field(emit.i32, offsetof(qrn_texture, width))))}),
         otherwise);

  const auto isAt = [&](Value* positions, Value* first, Value* steps) {
    Value* firsts = b.CreateVectorSplat(count, first);
    if (!samples) return b.CreateICmpEQ(positions, b.CreateAdd(firsts, steps));
    Type* floats = positions->getType();
    Value* middles = b.CreateFAdd(b.CreateSIToFP(steps, floats), ConstantFP::get(floats, 0.5));
    return b.CreateFCmpOEQ(positions, b.CreateFAdd(b.CreateSIToFP(firsts, floats), middles));
  };
  SmallVector<Value*, 3> right;
  if (!call.alongRow)  // threads that go along a row stay on its texels, once the device has found them there
    right = {isAt(call.planes[0], x, b.CreateStepVector(wideType(emit.i32))),
             isAt(call.planes[1], y, Constant::getNullValue(wideType(emit.i32)))};
  for (Value*& lanes : right) lanes = b.CreateFreeze(lanes);  // inactive lanes may hold undefined values
  if (!call.results) right.push_back(call.mask);
  if (!right.empty()) goOnIf(b.CreateNot(any(b.CreateNot(b.CreateAnd(right)))), otherwise);

  b.CreateStore(b.CreateTrunc(end, emit.i32), emit.at(b, call.guess, offsetof(qrn_guess, x)));
  return {b.CreateGEP(emit.i8, base, b.CreateMul(large(y), row)), large(x)};
}

// Prefetches texels for later threads. At the end of a row these are in the next row, which needn't follow it in
// memory.
void Lanes::fetchAhead(const TextureCall& call, Value* row, Value* column, unsigned bytesOfOne) {
  const auto bytes = [&](Value* texels) { return b.CreateMul(b.CreateZExt(texels, emit.i64), b.getInt64(bytesOfOne)); };
  Value *ahead = b.CreateAdd(bytes(column), b.getInt64(QRN_FETCH_AHEAD)),
        *end = bytes(textureField(call, emit.i32, offsetof(qrn_texture, width))),
        *gap = b.CreateSub(textureField(call, emit.i64, offsetof(qrn_texture, row)), end);
  ahead = b.CreateAdd(ahead, b.CreateSelect(b.CreateICmpULT(ahead, end), b.getInt64(0), gap));
  for (unsigned line = 0; line < bytesOfOne * count; line += 64) {
    Value* place = b.CreateConstGEP1_64(emit.i8, b.CreateGEP(emit.i8, row, ahead), line);
    auto* fetch = b.CreateIntrinsic(Intrinsic::prefetch, {emit.pointer},
                                    {place, b.getInt32(0), b.getInt32(3), b.getInt32(1)});  // data, for reading soon
    fetch->setMetadata(LLVMContext::MD_alias_scope, texelScope());
  }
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
