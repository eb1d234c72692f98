/*
 * Emits a test of whether x grows by 1 and y stays the same from lane to lane. goAlongRow asks
 * strideOf for both strides, which recurses through strideOfResult down to uniform values and the
 * argument. On the way, conditions for exact results gather in `exact`, and goAlongRow joins them
 * all, so a single false one makes the answer false. lanesHere works separately and rebuilds the
 * lanes themselves.
 */
#include "Quarn/Compiler/Strides.h"

using namespace llvm;

namespace quarn {

Value* Strides::goAlongRow(Value* x, Value* y) {
  Value *across = strideOf(x), *down = across ? strideOf(y) : nullptr;
  if (!down) return nullptr;
  const auto is = [&](Value* v, int number) {
    return v->getType()->isFloatTy() ? b.CreateFCmpOEQ(v, ConstantFP::get(v->getType(), number))
                                     : b.CreateICmpEQ(v, b.getInt32(number));
  };
  exact.append({is(across, 1), is(down, 0)});
  return b.CreateFreeze(b.CreateAnd(exact));
}

Value* Strides::strideOf(Value* v) {
  Type* type = v->getType();
  if (!type->isFloatTy() && !type->isIntegerTy(32)) return nullptr;
  if (const auto known = strides.find(v); known != strides.end()) return known->second;
  Value* stride = Constant::getNullValue(type);
  if (!lanes.isUniform(v)) {
    stride = isa<Argument>(v) ? b.getInt32(1) : strideOfResult(*cast<Instruction>(v));
  } else if (type->isFloatTy()) {  // sums of a few small multiples of 0.5 are exact
    // Passes multiples of 0.5 up to 2^19 in size: 1.5 gives 3 and floor 3, but 2.25 gives 4.5 and
    // floor 4. NaN fails the ordered comparison.
    Value *size = magnitude(lanes.asItIs(v)), *twice = b.CreateFAdd(size, size);
    Value* whole = b.CreateUnaryIntrinsic(Intrinsic::floor, b.CreateMinNum(twice, ConstantFP::get(type, 1 << 20)));
    exact.push_back(b.CreateFCmpOEQ(twice, whole));
  }
  return strides[v] = stride;
}

Value* Strides::strideOfResult(Instruction& i) {
  switch (i.getOpcode()) {
    case Instruction::Add:
    case Instruction::Sub:
    case Instruction::FAdd:
    case Instruction::FSub: {
      Value *first = strideOf(i.getOperand(0)), *second = first ? strideOf(i.getOperand(1)) : nullptr;
      return second ? b.CreateBinOp(cast<BinaryOperator>(i).getOpcode(), first, second) : nullptr;
    }
    case Instruction::FMul: {  // products with -1, 0 and 1 are exact
      // Index of the uniform operand: 1 if that one is uniform, or else 0, which the next line
      // still has to test.
      const unsigned uniform = lanes.isUniform(i.getOperand(1));
      Value* stride = lanes.isUniform(i.getOperand(uniform)) ? strideOf(i.getOperand(!uniform)) : nullptr;
      if (!stride) return nullptr;
      Value* factor = lanes.asItIs(i.getOperand(uniform));
      exact.push_back(b.CreateOr(b.CreateFCmpOEQ(magnitude(factor), ConstantFP::get(i.getType(), 1)),
                                 b.CreateFCmpOEQ(factor, ConstantFP::get(i.getType(), 0))));
      return b.CreateFMul(stride, factor);
    }
    case Instruction::SIToFP:
    case Instruction::UIToFP: {
      Value* stride = strideOf(i.getOperand(0));
      // Signed even for unsigned values, because a falling value has a stride such as -1.
      return stride ? b.CreateSIToFP(stride, i.getType()) : nullptr;
    }
    default: return nullptr;
  }
}

Value* Strides::lanesHere(Value* v) {
  if (lanes.isUniform(v) || isa<Argument>(v)) return lanes.wide(v);
  if (Value* known = made.lookup(v)) return known;
  Instruction* step = cast<Instruction>(v)->clone();
  // The clone still has scalar operands and a scalar type; both are replaced before it is
  // inserted.
  for (Use& o : step->operands()) o.set(lanesHere(o));
  step->mutateType(lanes.typesOf(v)[0]);
  return made[v] = b.Insert(step);
}

}  // namespace quarn
