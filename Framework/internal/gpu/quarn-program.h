// Programs of the device: compiled on first need, once, whoever asks. A compile that failed is not tried again, unless
// it lacked memory.
#pragma once
#include <mutex>

#include "device/main-program.h"
#include "gpu/argument-layout.h"
#include "gpu/dag-descriptor.h"
#include "gpu/harvest.h"

namespace VL {

class KernelArchive;
class QuarnContext;

class QuarnProgram : public MainProgram {
 public:
  // The offset of argument i in the argument buffer, or -1.
  int32_t argument_offset(int32_t i) const { return layout_.offsets[static_cast<size_t>(i)]; }
  uint64_t argument_buffer_size() const { return layout_.size; }

  void compile(NodeIndex) override;
  void compileAsync(NodeIndex) override;
  // Nil when it can't be compiled.
  const Ref<QRNComputePipelineState>& pipeline(NodeIndex node) {
    compile(node);
    return pipeline_;
  }

 protected:
  QuarnProgram(const QuarnContext&, std::string name, std::string source, KernelArguments, ArgumentLayout);
  // The whole program; nil, and logged, when it can't be made.
  virtual Ref<QRNFunction> make_function(const QRNBinaryArchives&) = 0;
  virtual ProgramDigest harvest_digest() const { return digest; }  // 0 for a program that is not to be harvested
  std::string entry_name() const;
  Ref<QRNFunction> entry(const Ref<QRNLibrary>& ofProgram, std::string_view entryName) const;
  bool from_archive() const { return fromArchive_; }

  const Ref<QRNDevice> device_;

 private:
  const char* const label_;
  const std::shared_ptr<const KernelArchive> archive_;
  std::atomic<bool> fromArchive_{false};
  const ArgumentLayout layout_;
  std::once_flag compiled_;
  Ref<QRNComputePipelineState> pipeline_;
};

// From generated source.
class QuarnMainProgram final : public QuarnProgram, InstanceCounted<Type::QuarnMainProgram> {
 public:
  static constexpr Type kType = Type::QuarnMainProgram;
  QuarnMainProgram(const QuarnContext&, std::string name, std::string source, KernelArguments);
  Type type() const override { return kType; }
  const char* get_type_name() const override { return from_archive() ? "vlkl-from_archive" : "vlkl"; }

 private:
  Ref<QRNFunction> make_function(const QRNBinaryArchives&) override;
};

// From functions that are compiled already.
class QuarnDAG final : public QuarnProgram, InstanceCounted<Type::QuarnDAG> {
 public:
  static constexpr Type kType = Type::QuarnDAG;
  QuarnDAG(const QuarnContext&, std::string name, std::unique_ptr<const ConcatenatedDAGDescriptor>, KernelOrigins,
           KernelArguments, ArgumentLayout);
  Type type() const override { return kType; }
  void print_program(FILE* f) const override { dag_->print(f); }
  const char* get_type_name() const override { return dag_->get_type_name(from_archive()); }

 private:
  Ref<QRNFunction> make_function(const QRNBinaryArchives&) override;
  ProgramDigest harvest_digest() const override { return is_harvested(origins_) ? digest : 0; }
  const std::unique_ptr<const ConcatenatedDAGDescriptor> dag_;
  const KernelOrigins origins_;
};

// Makes the program of a program node without source, and adds what it reads to the node's arguments, which begin with
// the vertex transform. None, and nothing added, when a kernel has no function for the device.
Ref<MainProgram> create_quarn_dag(const ProgramRequest&, QuarnContext&, ObjectArray& arguments);
// Adds the same arguments for a program that exists.
void create_quarn_args(const ProgramRequest&, QuarnContext&, ObjectArray& arguments);

}  // namespace VL
