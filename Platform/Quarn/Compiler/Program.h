// The steps from a graph of calls to native code.
#pragma once
#include "Quarn/Code.h"
#include "Quarn/Language/abi.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/Module.h"

namespace llvm {
class TargetMachine;
}

namespace quarn {

// Types and small steps that every part of the builder uses.
struct Emitter {
  llvm::Module& module;
  llvm::LLVMContext& context = module.getContext();
  llvm::Type *pointer = llvm::PointerType::get(context, 0), *i8 = llvm::Type::getInt8Ty(context),
             *i32 = llvm::Type::getInt32Ty(context), *i64 = llvm::Type::getInt64Ty(context),
             *f32 = llvm::Type::getFloatTy(context), *nothing = llvm::Type::getVoidTy(context);

  llvm::Function* function(llvm::Type* result, llvm::ArrayRef<llvm::Type*> parameters, const llvm::Twine& name,
                           bool exported = false);
  llvm::BasicBlock* block(llvm::IRBuilder<>& b) {  // creates a block in the function that the builder is in
    return llvm::BasicBlock::Create(context, "", b.GetInsertBlock()->getParent());
  }
  llvm::Value* at(llvm::IRBuilder<>& b, llvm::Value* base, uint64_t offset) {
    return offset ? b.CreateConstInBoundsGEP1_64(i8, base, offset) : base;
  }
  llvm::Value* load(llvm::IRBuilder<>& b, llvm::Type* type, llvm::Value* base, uint64_t offset) {
    return b.CreateLoad(type, at(b, base, offset));
  }
};

// Links the functions of a graph into one module, where they will be inlined. Returns an empty list after an error.
std::vector<llvm::Function*> linkParts(llvm::Module&, const Graph&, std::string& messages);

// Emits calls into a function that has the dispatch, the position of the run's first thread and the thread's number in
// the run as arguments.
class CallEmitter {
 public:
  CallEmitter(Emitter& e, const Graph& g, const std::vector<llvm::Function*>& parts)
      : emit(e), graph(g), parts(parts) {}
  struct Thread {
    llvm::Function* function;
    llvm::Value *dispatch, *position, *offset;  // offset from the position; may be null
    std::vector<llvm::Value*> results;          // where each call's result is, once it has run
  };
  // The result goes to the given address, or to a variable.
  void call(llvm::IRBuilder<>&, Thread&, uint32_t index, llvm::Value* result = nullptr);
  // One coordinate of the thread's position, or of the sizes around it.
  llvm::Value* number(llvm::IRBuilder<>&, Thread&, Place, int axis);

 private:
  llvm::Value* argument(llvm::IRBuilder<>&, Thread&, const Parameter&, const std::vector<Input>&);
  llvm::Value* source(llvm::IRBuilder<>&, Thread&, const Input&, QRNDataType, bool address);
  llvm::Value* variable(Thread&, llvm::Type*, uint64_t size);
  Emitter& emit;
  const Graph& graph;
  const std::vector<llvm::Function*>& parts;
};

// A function that runs a row of independent threads: `lanes` of them at a time if they can be vectorised, else one by
// one.
struct Run {
  llvm::Function* function = nullptr;
  bool wide = false;
};
Run buildRun(Emitter&, const Graph&, const std::vector<llvm::Function*>& parts, unsigned lanes);

// A function that starts a single thread, for programs with barriers. The device resumes it after each barrier.
struct Together {
  llvm::Function* thread = nullptr;
  uint32_t memory = 0;  // size of the group's variables in bytes
};
bool buildThread(Emitter&, const Graph&, const std::vector<llvm::Function*>& parts, Together&, std::string& messages);

// Inlines all calls and simplifies the functions for the next step.
void tidy(llvm::Module&);

std::unique_ptr<llvm::TargetMachine> makeTarget(int level);
void optimise(llvm::Module&, llvm::TargetMachine&, bool wide);
std::string emitObject(llvm::Module&, llvm::TargetMachine&);

}  // namespace quarn
