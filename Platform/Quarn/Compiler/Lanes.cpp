/*
 * Turns the instructions of one thread into code that does the same for `count` threads at once.
 * add() takes them one at a time: uniform ones are cloned, others become vector operations, and
 * what has no vector form falls back to laneByLane(). The results are kept in `values`, where
 * asItIs() and wide() look up the operands of later instructions, so definitions must be added
 * before their uses. Masks keep inactive lanes from writing memory, dividing by 0 or running in
 * the fallback loop.
 */
#include "Quarn/Compiler/Lanes.h"

#include "llvm/Analysis/VectorUtils.h"
#include "llvm/IR/IntrinsicInst.h"
#include "llvm/IR/IntrinsicsX86.h"
#include "llvm/IR/PatternMatch.h"

using namespace llvm;

namespace quarn {
namespace {

bool hasVectors(const Instruction& i) {
  return i.getType()->isVectorTy() || any_of(i.operands(), [](const Use& o) { return o->getType()->isVectorTy(); });
}

}  // namespace

// A scalar counts as one element and void as none, so an instruction without a result gets no
// parts.
unsigned Lanes::elementsOf(const Type* t) {
  const auto* vector = dyn_cast<FixedVectorType>(t);
  return vector ? vector->getNumElements() : !t->isVoidTy();
}

SmallVector<Type*, 4> Lanes::typesOf(const Value* v) const {
  if (isUniform(v)) return {v->getType()};
  return SmallVector<Type*, 4>(elementsOf(v->getType()), wideType(v->getType()));
}

// Constants and globals have no entry in `values`; they are used directly.
Value* Lanes::asItIs(Value* v) { return isa<Instruction, Argument>(v) ? values[v][0] : v; }

Value* Lanes::wide(Value* v, unsigned element) {
  if (!isUniform(v)) return values[v][element];
  Value* one = asItIs(v);
  return b.CreateVectorSplat(count, one->getType()->isVectorTy() ? b.CreateExtractElement(one, element) : one);
}

Value* Lanes::variable(Type* type) {
  BasicBlock& entry = b.GetInsertBlock()->getParent()->getEntryBlock();
  auto* v = IRBuilder<>(&entry, entry.begin()).CreateAlloca(type);
  v->setAlignment(Align(64));
  return v;
}

// The helpers signal that they can't handle an instruction by returning false or null, which leads
// to laneByLane(). That may end the current block, so the builder can stand in a different one
// afterwards.
void Lanes::add(Instruction& i, Value* mask) {
  if (auto* hint = dyn_cast<IntrinsicInst>(&i); hint && hint->isAssumeLikeIntrinsic() && i.use_empty()) return;
  Parts result;
  if (isUniform(&i)) {
    // No mask is needed: Divergence counts all instructions that may write to memory as divergent,
    // so none of them gets here.
    result = {copy(i, [&](Value* o) { return asItIs(o); })};
  } else if (hasVectors(i)) {
    if (!elements(i, result) && !texture(i, mask, result)) result = laneByLane(i, mask);
  } else {
    Value* v = isa<AllocaInst, GetElementPtrInst, LoadInst, StoreInst>(i) ? memory(i, mask) : arithmetic(i, mask);
    result = v ? Parts{v} : laneByLane(i, mask);
  }
  // Stored only now, because looking up operands can add entries to the map, which may move the
  // others.
  values[&i] = std::move(result);
}

// The clone is inserted last, so that whatever operand() generates comes before it. Metadata is
// dropped because it was stated for the original instruction. Loads are then marked as not
// aliasing accesses in the texel scope, which lets LLVM reorder the two.
Value* Lanes::copy(Instruction& i, Operands operand) {
  Instruction* made = i.clone();
  made->dropUnknownNonDebugMetadata();
  if (isa<LoadInst>(made)) made->setMetadata(LLVMContext::MD_noalias, texelScope());
  for (Use& o : made->operands()) o.set(operand(o));
  return b.Insert(made);
}

Value* Lanes::arithmetic(Instruction& i, Value* mask) {
  if (i.isIntDivRem() && !isa<Constant>(i.getOperand(1))) {  // inactive lanes must not divide by 0
    // Dividing by 0 in one lane is undefined for the whole vector. If only the first of two lanes
    // is active, divisors 4 and 0 become 4 and 1.
    Value* divisor = b.CreateSelect(mask, wide(i.getOperand(1)), ConstantInt::get(wideType(i.getType()), 1));
    return b.CreateBinOp(cast<BinaryOperator>(i).getOpcode(), wide(i.getOperand(0)), divisor);
  }
  auto* call = dyn_cast<CallInst>(&i);
  // Ordinary calls have no intrinsic ID, so they fail this test too and run lane by lane.
  if (call ? !isTriviallyVectorizable(call->getIntrinsicID())
           : !isa<UnaryOperator, BinaryOperator, CastInst, CmpInst, SelectInst, FreezeInst>(i))
    return nullptr;
  // Half floats are computed as floats, because LLVM would convert them lane by lane.
  const bool asFloats = !isa<SelectInst, FreezeInst, BitCastInst, FPExtInst, FPTruncInst>(i);
  const auto typeOf = [&](Value* v) {
    return wideType(asFloats && v->getType()->isHalfTy() ? emit.f32 : v->getType());
  };
  // The extension does nothing unless the operand is a half that is to be computed as a float.
  const auto operand = [&](Value* o) { return b.CreateFPExt(wide(o), typeOf(o)); };
  Value* made = call ? intrinsic(*call, typeOf(&i), operand) : copy(i, operand);
  if (!made) return nullptr;
  // A clone keeps the scalar type of its original even though its operands are vectors now, so its
  // type has to be corrected.
  made->mutateType(typeOf(&i));
  return b.CreateFPTrunc(made, wideType(i.getType()));
}

Value* Lanes::intrinsic(CallInst& call, Type* result, Operands operand) {
  const Intrinsic::ID id = call.getIntrinsicID();
  SmallVector<Value*, 4> arguments;
  SmallVector<Type*, 2> overloads;
  if (isVectorIntrinsicWithOverloadTypeAtArg(id, -1)) overloads.push_back(result);
  for (unsigned k = 0; k < call.arg_size(); k++) {
    Value* a = call.getArgOperand(k);
    const bool single = isVectorIntrinsicWithScalarOpAtArg(id, k);
    // Some intrinsics, such as powi with its exponent, take one scalar for all lanes. If it
    // differs between threads, there is no vector form.
    if (single && !isUniform(a)) return nullptr;
    arguments.push_back(single ? asItIs(a) : operand(a));
    if (isVectorIntrinsicWithOverloadTypeAtArg(id, k)) overloads.push_back(arguments.back()->getType());
  }
  return b.CreateIntrinsic(id, overloads, arguments);
}

Value* Lanes::memory(Instruction& i, Value* mask) {
  if (auto* own = dyn_cast<AllocaInst>(&i)) {
    // Each lane gets its own copy of the variable, rounded up so that all copies stay aligned.
    // With 12 bytes aligned to 8, a copy takes 16, and lane 3 begins at byte 48. The size must be
    // a constant.
    Type* room = ArrayType::get(emit.i8, alignTo(*own->getAllocationSize(i.getDataLayout()), own->getAlign()));
    return b.CreateGEP(room, variable(ArrayType::get(room, count)), b.CreateStepVector(wideType(emit.i32)));
  }
  if (auto* address = dyn_cast<GetElementPtrInst>(&i)) {
    SmallVector<Value*, 4> indices;
    for (Value* index : address->indices()) indices.push_back(asItIs(index));
    Value* made = b.CreateGEP(address->getSourceElementType(), asItIs(address->getPointerOperand()), indices);
    // One vector among the operands makes the address a vector. Otherwise it is spread, since
    // divergent values must have a lane for each thread.
    return made->getType()->isVectorTy() ? made : b.CreateVectorSplat(count, made);
  }
  // These accesses must each happen on their own, which the loop over the lanes does.
  if (i.isAtomic() || i.isVolatile()) return nullptr;
  if (Value* found = lookUp(i)) return found;
  Value* addresses = wide(getLoadStorePointerOperand(&i));
  if (auto* store = dyn_cast<StoreInst>(&i))
    return b.CreateMaskedScatter(wide(store->getValueOperand()), addresses, store->getAlign(), mask);
  // Inactive lanes read nothing and get an arbitrary value.
  return b.CreateMaskedGather(wideType(i.getType()), addresses, getLoadStoreAlignment(&i), mask);
}

// Loads from a constant table of 16 floats become permutations of registers that hold the table.
Value* Lanes::lookUp(Instruction& i) {
  using namespace PatternMatch;
  constexpr unsigned kEntries = 16;
  auto* address = isa<LoadInst>(i) ? dyn_cast<GetElementPtrInst>(i.getOperand(0)) : nullptr;
  auto* table = address ? dyn_cast<GlobalVariable>(address->getPointerOperand()) : nullptr;
  Type* floats = ArrayType::get(emit.f32, kEntries);
  if (!table || !table->isConstant() || table->getValueType() != floats || i.getType() != emit.f32 ||
      address->getResultElementType() != emit.f32 ||
      (address->getNumIndices() > 1 && !match(address->getOperand(1), m_Zero())))
    return nullptr;
  // The last operand is the index into the table. Extensions and masks that don't change its
  // lowest four bits are stripped, which saves instructions.
  Value* index = wide(address->getOperand(address->getNumIndices()));
  match(index, m_ZExt(m_Value(index)));
  if (Value * whole; match(index, m_And(m_Value(whole), m_SpecificInt(kEntries - 1))))
    index = whole;  // permutations only use the lowest bits of an index
  index = b.CreateZExtOrTrunc(index, wideType(emit.i32));
  const unsigned width = count / 2;  // number of lanes of a vector register
  const auto pick = [&](Value* part, unsigned first) {
    Value* entries = b.CreateAlignedLoad(FixedVectorType::get(emit.f32, width), emit.at(b, table, 4 * first), Align(4));
    return b.CreateIntrinsic(width == kEntries ? Intrinsic::x86_avx512_permvar_sf_512 : Intrinsic::x86_avx2_permps, {},
                             {entries, part});
  };
  SmallVector<Value*, 2> halves;
  for (const unsigned first : {0u, width}) {
    Value* part = b.CreateShuffleVector(index, createSequentialMask(first, width, 0));
    Value* found = pick(part, 0);
    // A register of 8 lanes holds half the table, so both halves are looked up and bit 3 chooses.
    // Index 11 picks entry 3 of the second half, which is entry 11 of the table.
    if (width < kEntries) found = b.CreateSelect(b.CreateIsNull(b.CreateAnd(part, width)), found, pick(part, width));
    halves.push_back(found);
  }
  return concatenateVectors(b, halves);
}

// Instructions that insert, extract or shuffle elements. They are only left beside calls that take or return vectors.
bool Lanes::elements(Instruction& i, Parts& result) {
  const unsigned given = elementsOf(i.getOperand(0)->getType());
  if (auto* shuffle = dyn_cast<ShuffleVectorInst>(&i)) {
    // The mask numbers the elements of both operands in sequence: with 4 elements each, 6 means
    // element 2 of the second. No code is needed, as the parts are only rearranged.
    for (const int k : shuffle->getShuffleMask())
      result.push_back(k < 0 ? PoisonValue::get(wideType(i.getType())) : wide(i.getOperand(k / given), k % given));
    return true;
  }
  const auto* index = dyn_cast<ConstantInt>(i.getOperand(i.getNumOperands() - 1));
  // An index that is variable or out of range is left to the caller's other ways; `result` is
  // still empty then.
  if (!isa<ExtractElementInst, InsertElementInst>(i) || !index || index->uge(given)) return false;
  const auto at = static_cast<unsigned>(index->getZExtValue());
  if (isa<ExtractElementInst>(i))
    result = {wide(i.getOperand(0), at)};
  else
    for (unsigned k = 0; k < given; k++) result.push_back(k == at ? wide(i.getOperand(1)) : wide(i.getOperand(0), k));
  return true;
}

// Instructions without a vector form run in a loop over the active threads.
Lanes::Parts Lanes::laneByLane(Instruction& i, Value* mask) {
  Type* type = i.getType()->getScalarType();
  // Vectors of i1 are packed into bits in memory, where a lane has no address of its own. Whole
  // bytes let the loop store each lane separately.
  Type* stored = type->isIntegerTy() ? b.getIntNTy(i.getDataLayout().getTypeAllocSizeInBits(type)) : type;
  Parts result;
  for (unsigned k = 0; k < elementsOf(i.getType()); k++) result.push_back(variable(wideType(stored)));

  Value* all = bitsOf(mask);
  BasicBlock *before = b.GetInsertBlock(), *body = emit.block(b), *done = emit.block(b);
  // Skipping the loop for an empty mask also ensures that cttz, which is undefined for 0 here,
  // always finds a bit.
  b.CreateCondBr(b.CreateIsNotNull(all), body, done);
  b.SetInsertPoint(body);
  PHINode* left = b.CreatePHI(emit.i32, 2);
  Value* lane = b.CreateBinaryIntrinsic(Intrinsic::cttz, left, b.getTrue());
  Value* one = copy(i, [&](Value* o) {
    if (isUniform(o)) return asItIs(o);
    if (!o->getType()->isVectorTy()) return b.CreateExtractElement(wide(o), lane);
    Value* vector = PoisonValue::get(o->getType());
    for (unsigned k = 0; k < elementsOf(o->getType()); k++)
      vector = b.CreateInsertElement(vector, b.CreateExtractElement(wide(o, k), lane), k);
    return vector;
  });
  for (auto [k, lanes] : enumerate(result)) {
    Value* element = i.getType()->isVectorTy() ? b.CreateExtractElement(one, k) : one;
    b.CreateStore(b.CreateZExt(element, stored), b.CreateGEP(stored, lanes, lane));
  }
  // Clears the lowest bit that is set, so lanes run in ascending order. Mask 1010 runs lane 1,
  // leaves 1000, runs lane 3 and ends at 0.
  Value* rest = b.CreateAnd(left, b.CreateSub(left, b.getInt32(1)));
  left->addIncoming(all, before);
  left->addIncoming(rest, body);
  b.CreateCondBr(b.CreateIsNotNull(rest), body, done);

  b.SetInsertPoint(done);
  // Lanes that didn't run were never stored, so their values are arbitrary. The alignment matches
  // the one that variable() sets.
  for (Value*& lanes : result)
    lanes = b.CreateTrunc(b.CreateAlignedLoad(wideType(stored), lanes, Align(64)), wideType(type));
  return result;
}

}  // namespace quarn
