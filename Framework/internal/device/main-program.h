// A compiled program; each backend derives its own class. Contexts cache programs by digest, and several renders may
// use one at the same time.
#pragma once
#include <atomic>
#include <string>

#include "core/object.h"
#include "device/render-types.h"
#include "kernel/kernel.h"

namespace VL {

class Context;
class ProgramNode;

// What a context needs to make a program, or the arguments for one that exists.
struct ProgramRequest {
  ProgramNode& program;
  Node& top;            // the root, or its child if the root is an affine transform
  std::string name;     // name of the function
  bool affine;          // the destination is transformed, by the first argument
  uint32_t attributes;  // 1: position invariant; 2: preserves alpha; 4: writes an image plane
};

class MainProgram : public Object {
 public:
  Type type() const override { return Type::ProgramBase; }
  void print(FILE*, int) const override {}

  const std::string& name() const { return name_; }
  const std::string& source() const { return source_; }
  int32_t num_arguments() const { return static_cast<int32_t>(arguments_.types.size()); }
  virtual KernelArgumentType argument_type(int32_t i) const {  // nil when there is none
    return i >= 0 && i < num_arguments() ? arguments_.types[static_cast<size_t>(i)] : kArgument_nil;
  }
  virtual const char* argument_name(int32_t i) const {  // null when there is none
    return i >= 0 && static_cast<size_t>(i) < arguments_.names.size() ? arguments_.names[static_cast<size_t>(i)].c_str()
                                                                      : nullptr;
  }
  size_t vector_arguments_size(const Context*) const;  // bytes of the arguments that are no textures
  void print_argument_types(FILE* f) const { arguments_.print_types(f); }
  void print_argument_names(FILE* f) const { arguments_.print_names(f); }
  virtual void print_program(FILE*) const;
  virtual const char* get_type_name() const { return "vlkl"; }

  virtual void compile(NodeIndex) = 0;
  virtual void compileAsync(NodeIndex) {}

  // Seconds spent on creating and compiling the program. Only the first call returns them, so that one render reports
  // them; later calls return 0.
  double untold_cost() { return told_.exchange(true) ? 0 : creationTime + compileTime; }

  // Set by the code that creates and compiles the program.
  ProgramDigest digest = 0;
  double creationTime = 0;              // seconds
  std::atomic<double> compileTime = 0;  // a graph may be printed while another thread compiles
  uint32_t contextIndex = 0;
  uint64_t groupWidth = 1, groupHeight = 1;  // pixels that one GPU thread writes

 protected:
  MainProgram(std::string name, std::string source, KernelArguments arguments)
      : name_(std::move(name)), source_(std::move(source)), arguments_(std::move(arguments)) {}

 private:
  const std::string name_, source_;
  const KernelArguments arguments_;
  std::atomic<bool> told_ = false;
};

}  // namespace VL
