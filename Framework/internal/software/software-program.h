// A program of the software renderer.
#pragma once
#include <optional>

#include "device/main-program.h"
#include "software/dag-descriptor.h"

namespace VL {

class SoftwareDAG final : public MainProgram {
 public:
  static constexpr Type kType = Type::SWMainProgram;
  SoftwareDAG(std::string name, std::vector<KernelArgumentType>, SoftwareDAGDescriptor);

  Type type() const override { return kType; }
  const char* get_type_name() const override { return "SWDAG"; }
  void print_program(FILE* f) const override { dag_.print(f); }
  void compile(NodeIndex) override {}  // there is nothing to compile
  bool has_compiled_kernels() const { return dag_.has_compiled_kernels(); }

  using Arguments = std::vector<SWRendererFunctionArgument>;
  // Converts the arguments to the form that the functions read; any number of bands can use them. Textures must
  // be BitmapSamplers and other arguments Vectors or Buffers, and all must outlive the bands. No value if one
  // is anything else.
  std::optional<Arguments> bind(const ObjectArray&) const;
  // Computes the pixels of a band and returns when they are written.
  void execute(const Arguments& arguments, const IRect& band, const PixelSampler& destination) const {
    dag_.execute(arguments.data(), band, destination);
  }

 private:
  const SoftwareDAGDescriptor dag_;
};

// Creates the program of a program node, and appends its arguments to `arguments`, which begin with the vertex
// transform. Nil if a kernel has no CPU function.
Ref<MainProgram> create_sw_dag(const ProgramRequest&, Context&, ObjectArray& arguments);
// Appends only the arguments, for a program that exists already.
void create_sw_args(const ProgramRequest&, Context&, ObjectArray& arguments);

}  // namespace VL
