// A program of the software renderer, as program nodes and caches hold it.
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

  // The arguments as the functions read them, for any number of bands. Textures are BitmapSamplers and everything else
  // is a Vector, and both must outlive the bands; nothing when an argument is something else.
  using Arguments = std::vector<SWRendererFunctionArgument>;
  std::optional<Arguments> bind(const ObjectArray&) const;
  // Computes the pixels of a band and returns when they are written.
  void execute(const Arguments& arguments, const IRect& band, const PixelSampler& destination) const {
    dag_.execute(arguments.data(), band, destination);
  }

 private:
  const SoftwareDAGDescriptor dag_;
};

// Makes the program of a program node and adds what it reads to the node's arguments, which begin with the vertex
// transform. None when a kernel has no CPU function.
Ref<MainProgram> create_sw_dag(const ProgramRequest&, Context&, ObjectArray& arguments);
// Adds the same arguments for a program that exists.
void create_sw_args(const ProgramRequest&, Context&, ObjectArray& arguments);

}  // namespace VL
