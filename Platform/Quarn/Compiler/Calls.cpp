/*
 * Generates the LLVM code with which one thread calls the functions of a graph. call() builds an
 * array with the address of each argument's data; argument() gets these from source(), which finds
 * results, resources and positions, the last through number(). Thread carries the state they
 * share: the pointers to dispatch and position, and in `results` the address of each call's
 * result. A call must therefore be generated after the calls whose results it reads.
 */
#include "Quarn/Compiler/Program.h"

using namespace llvm;

namespace quarn {

// Only exported functions are visible outside the module. Every pointer parameter is marked as not
// aliasing, so a caller must not pass two pointers to the same memory if the function writes to it
// through either.
Function* Emitter::function(Type* result, ArrayRef<Type*> parameters, const Twine& name, bool exported) {
  auto* f = Function::Create(FunctionType::get(result, parameters, false),
                             exported ? GlobalValue::ExternalLinkage : GlobalValue::InternalLinkage, name, module);
  f->addFnAttr(Attribute::NoUnwind);
  for (unsigned i = 0; i < parameters.size(); i++)
    if (parameters[i]->isPointerTy()) f->addParamAttr(i, Attribute::NoAlias);
  return f;
}

// The variable goes to the start of the entry block, wherever `b` is building, so code in a loop
// reuses its space instead of growing the stack in each round. A size of 0 still gets one element.
Value* CallEmitter::variable(Thread& t, Type* type, uint64_t size) {
  IRBuilder<> entry(&t.function->getEntryBlock(), t.function->getEntryBlock().begin());
  auto* v = entry.CreateAlloca(ArrayType::get(type, std::max<uint64_t>(size, 1)));
  v->setAlignment(Align(16));
  return v;
}

Value* CallEmitter::number(IRBuilder<>& b, Thread& t, Place place, int axis) {
  const auto position = [&](size_t field) -> Value* {
    Value* v = emit.load(b, emit.i32, t.position, field + 4 * axis);
    // `offset` moves a thread along x only. The group's own position is left out, since it counts
    // groups and not threads.
    return axis == 0 && t.offset && field != offsetof(qrn_position, group) ? b.CreateAdd(v, t.offset) : v;
  };
  const auto size = [&](size_t field, int a) { return emit.load(b, emit.i32, t.dispatch, field + 4 * a); };
  const auto index = [&] {
    Value* x = number(b, t, Place::PositionInGroup, 0);
    Value* y = number(b, t, Place::PositionInGroup, 1);
    Value* z = number(b, t, Place::PositionInGroup, 2);
    Value* w = size(offsetof(qrn_dispatch, threads_per_group), 0);
    Value* h = size(offsetof(qrn_dispatch, threads_per_group), 1);
    // In groups of 8 x 4 threads per layer, position (3, 2, 1) gives 3 + 8 * (2 + 4 * 1) = 51.
    // With 32 threads in a lane group, that is lane 19 of lane group 1.
    return b.CreateAdd(x, b.CreateMul(w, b.CreateAdd(y, b.CreateMul(h, z))));
  };
  switch (place) {
    case Place::PositionInGrid: return position(offsetof(qrn_position, in_grid));
    case Place::PositionInGroup: return position(offsetof(qrn_position, in_group));
    case Place::GroupPosition: return position(offsetof(qrn_position, group));
    case Place::ThreadsPerGroup: return size(offsetof(qrn_dispatch, threads_per_group), axis);
    case Place::GroupsPerGrid: return size(offsetof(qrn_dispatch, groups_per_grid), axis);
    case Place::ThreadsPerGrid: return size(offsetof(qrn_dispatch, threads_per_grid), axis);
    case Place::IndexInGroup: return index();
    case Place::LaneIndex: return b.CreateAnd(index(), 31);
    case Place::LaneGroupIndex: return b.CreateLShr(index(), 5);
    default: return b.getInt32(32);
  }
}

// Returns the address of an input's data or, if the parameter is a pointer, the address of a pointer to the data.
Value* CallEmitter::source(IRBuilder<>& b, Thread& t, const Input& in, QRNDataType type, bool address) {
  // Functions take the address of each argument's value. If that value is itself a pointer, it
  // needs a slot in memory that holds it.
  const auto pointed = [&](Value* v) {
    if (!address) return v;
    Value* slot = variable(t, emit.pointer, 1);
    b.CreateStore(v, slot);
    return slot;
  };
  switch (in.place) {
    case Place::Output: return t.results[in.index];
    case Place::Texture:
      return emit.at(b, emit.load(b, emit.pointer, t.dispatch, offsetof(qrn_dispatch, textures)), 8 * in.index);
    case Place::Sampler:
      return emit.at(b, emit.load(b, emit.pointer, t.dispatch, offsetof(qrn_dispatch, samplers)), 4 * in.index);
    case Place::Buffer: {
      Value* buffers = emit.load(b, emit.pointer, t.dispatch, offsetof(qrn_dispatch, buffers));
      return pointed(emit.at(b, emit.load(b, emit.pointer, buffers, 8 * in.index), in.offset));
    }
    case Place::ThreadgroupMemory: {
      Value* memory = emit.load(b, emit.pointer, t.dispatch, offsetof(qrn_dispatch, threadgroup_arguments));
      return pointed(emit.load(b, emit.pointer, memory, 8 * in.index));
    }
    default: break;
  }
  // A position, as a scalar or vector of the parameter's integer type.
  const bool narrow = type >= QRNDataTypeShort && type <= QRNDataTypeUShort4;
  const int first = narrow ? (type >= QRNDataTypeUShort ? QRNDataTypeUShort : QRNDataTypeShort)
                           : (type >= QRNDataTypeUInt ? QRNDataTypeUInt : QRNDataTypeInt);
  // Relies on the vector types following their scalar type in the enumeration: a type two after
  // `first` has 3 components. Positions have three axes, so a type with four is filled as one with
  // three.
  const int count = std::clamp(static_cast<int>(type) - first + 1, 1, 3);
  Type* element = narrow ? b.getInt16Ty() : emit.i32;
  // Four 32-bit integers are enough for the largest vector that is stored here.
  Value* slot = variable(t, emit.i32, 4);
  if (count == 1) {
    b.CreateStore(b.CreateTrunc(number(b, t, in.place, 0), element), slot);
    return slot;
  }
  Value* v = Constant::getNullValue(FixedVectorType::get(element, count));
  for (int i = 0; i < count; i++) v = b.CreateInsertElement(v, b.CreateTrunc(number(b, t, in.place, i), element), i);
  b.CreateStore(v, slot);
  return slot;
}

Value* CallEmitter::argument(IRBuilder<>& b, Thread& t, const Parameter& p, const std::vector<Input>& inputs) {
  // A single input is passed on directly without a copy, even if the parameter is a structure.
  if (inputs.size() == 1) return source(b, t, inputs[0], p.type, p.address);
  // Builds a structure from its members.
  Value* whole = variable(t, emit.i8, p.size);
  for (size_t i = 0; i < inputs.size(); i++) {
    const Member& m = p.members[i];
    Value* from = source(b, t, inputs[i], m.type, m.type == QRNDataTypePointer);
    // The empty alignments make no promise about the addresses, because a member may lie at any
    // offset. For a pointer member, source() returns a slot, so the pointer is copied and not the
    // data behind it.
    b.CreateMemCpy(emit.at(b, whole, m.offset), MaybeAlign(), from, MaybeAlign(), m.size);
  }
  return whole;
}

void CallEmitter::call(IRBuilder<>& b, Thread& t, uint32_t index, Value* result) {
  const Call& c = graph.calls[index];
  const FunctionCode& f = *graph.functions[c.function].code;
  Value* arguments = variable(t, emit.pointer, c.arguments.size());
  for (size_t i = 0; i < c.arguments.size(); i++)
    b.CreateStore(argument(b, t, f.parameters[i], c.arguments[i]), emit.at(b, arguments, 8 * i));
  // Without a given place, the result gets a variable of its own. The address is recorded for
  // later calls that take this result as input.
  t.results[index] = result ? result : variable(t, emit.i8, f.returnSize);
  b.CreateCall(parts[c.function], {t.results[index], arguments});
}

}  // namespace quarn
