#pragma once
#include "Quarn/Compiler/Divergence.h"
#include "Quarn/Compiler/Program.h"

namespace quarn {

// Vectorises the instructions of one thread for several threads. Uniform values stay as they are and are computed once;
// divergent ones become vectors with a lane for each thread. A mask has a bit for each active lane. Inactive lanes may
// hold any value, and have no effect.
class Lanes {
 public:
  // Several if the original value is a vector: one for each of its elements.
  using Parts = llvm::SmallVector<llvm::Value*, 4>;

  Lanes(Emitter& e, llvm::IRBuilder<>& b, const Divergence& d, const llvm::LoopInfo& l, unsigned count)
      : emit(e), b(b), divergence(d), loops(l), count(count) {}
  static bool canHold(const llvm::Type* t) { return t->isVoidTy() || t->isSingleValueType(); }

  // Adds the vector form of an instruction. Not for phis and terminators.
  void add(llvm::Instruction&, llvm::Value* mask);

  bool isUniform(const llvm::Value* v) const { return !divergence.contains(v); }
  llvm::SmallVector<llvm::Type*, 4> typesOf(const llvm::Value*) const;  // types of the value's parts
  Parts& partsOf(const llvm::Value* v) { return values[v]; }
  llvm::Value* asItIs(llvm::Value*);                      // a vector if the value is divergent, otherwise a scalar
  llvm::Value* wide(llvm::Value*, unsigned element = 0);  // always a vector, even if the value is uniform

  llvm::Value* any(llvm::Value* mask) { return b.CreateIsNotNull(bitsOf(mask)); }
  llvm::Value* variable(llvm::Type*);  // creates a variable on the stack of the function that is being built

  llvm::Value* everyone = nullptr;  // the mask of the blocks that all threads reach

 private:
  using Operands = llvm::function_ref<llvm::Value*(llvm::Value*)>;  // returns the new operand for an old one
  static unsigned elementsOf(const llvm::Type*);
  llvm::Type* wideType(llvm::Type* t) const { return llvm::FixedVectorType::get(t->getScalarType(), count); }
  llvm::Value* bitsOf(llvm::Value* mask) { return b.CreateZExt(b.CreateBitCast(mask, b.getIntNTy(count)), emit.i32); }
  llvm::Value* copy(llvm::Instruction&, Operands);
  llvm::Value* arithmetic(llvm::Instruction&, llvm::Value* mask);
  llvm::Value* intrinsic(llvm::CallInst&, llvm::Type* result, Operands);
  llvm::Value* memory(llvm::Instruction&, llvm::Value* mask);
  llvm::Value* lookUp(llvm::Instruction&);
  bool elements(llvm::Instruction&, Parts& result);
  Parts laneByLane(llvm::Instruction&, llvm::Value* mask);

  // Defined in LanesTextures.cpp.
  struct TextureCall;
  bool texture(llvm::Instruction&, llvm::Value* mask, Parts& result);
  bool moveTogether(const llvm::Value*, const llvm::Loop&) const;
  llvm::Value* guesses(unsigned number);
  llvm::Value* guessOfThisRound();
  Parts callDevice(const TextureCall&);
  void goOnIf(llvm::Value* likely, llvm::BasicBlock* otherwise);
  llvm::Value* textureField(const TextureCall&, llvm::Type*, size_t offset);
  std::pair<llvm::Value*, llvm::Value*> guessedPlace(const TextureCall&, llvm::Value* suits,
                                                     llvm::BasicBlock* otherwise);
  void fetchAhead(const TextureCall&, llvm::Value* row, llvm::Value* column, unsigned bytesOfOne);
  void store(llvm::Value* words, llvm::Value* texels);
  llvm::MDNode* texelScope();

  Emitter& emit;
  llvm::IRBuilder<>& b;
  const Divergence& divergence;
  const llvm::LoopInfo& loops;
  const unsigned count;
  llvm::BasicBlock* const start = b.GetInsertBlock();  // where the code for these threads begins
  llvm::DenseMap<const llvm::Value*, Parts> values;
  llvm::Value* handed = nullptr;  // a qrn_lanes that is passed to the device's functions
  unsigned readsInLine[2] = {};   // number of texture reads outside of loops, and in them
  unsigned callsInLoops = 0;
};

}  // namespace quarn
