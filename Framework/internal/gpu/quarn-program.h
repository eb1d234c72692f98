// Programs of the device. Each is compiled once, when any thread first needs it. After a failure it is compiled again
// only if memory was short.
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
  // Returns the whole program. Nil, with a log message, if that fails.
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

// A program that is compiled from generated source.
class QuarnMainProgram final : public QuarnProgram, InstanceCounted<Type::QuarnMainProgram> {
 public:
  static constexpr Type kType = Type::QuarnMainProgram;
  QuarnMainProgram(const QuarnContext&, std::string name, std::string source, KernelArguments);
  Type type() const override { return kType; }
  const char* get_type_name() const override { return from_archive() ? "vlkl-from_archive" : "vlkl"; }

 private:
  Ref<QRNFunction> make_function(const QRNBinaryArchives&) override;
};

// A program that is assembled from precompiled functions.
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

// Creates a program without source, and appends its arguments to `arguments`, which begin with the vertex transform. If
// a kernel has no function for the device, it returns nil and appends nothing.
Ref<MainProgram> create_quarn_dag(const ProgramRequest&, QuarnContext&, ObjectArray& arguments);
// Appends only the arguments, for a program that exists already.
void create_quarn_args(const ProgramRequest&, QuarnContext&, ObjectArray& arguments);

}  // namespace VL
