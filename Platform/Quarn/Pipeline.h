// Functions as native code, and files that keep such code.
#pragma once
#include "Quarn/Library.h"

namespace quarn {
class CodeTable;
struct Program;
}  // namespace quarn

struct QRNComputePipelineDescriptor {
  Ref<QRNFunction> computeFunction;
  std::vector<Ref<QRNBinaryArchive>> binaryArchives;
  std::string label;
  bool forEveryProcessor = false;  // for archives: compile for all processor levels
};

class QRNComputePipelineReflection : public BWObject {
  BW_CLASS(QRNComputePipelineReflection)
  QRNComputePipelineReflection() = default;
  explicit QRNComputePipelineReflection(std::vector<QRNArgument> a) : arguments_(std::move(a)) {}
  // The arguments that must be bound, in order of declaration.
  const std::vector<QRNArgument>& arguments() const { return arguments_; }

 private:
  std::vector<QRNArgument> arguments_;
};

class QRNComputePipelineState : public BWObject {
  BW_CLASS(QRNComputePipelineState)
  QRNComputePipelineState() = default;
  QRNComputePipelineState(std::shared_ptr<const quarn::Program> p, std::string label)
      : program_(std::move(p)), label_(std::move(label)) {}
  uint64_t threadExecutionWidth() const { return isNil() ? 0 : 32; }
  uint64_t maxTotalThreadsPerThreadgroup() const { return isNil() ? 0 : 1024; }
  uint64_t uniqueIdentifier() const { return identifier_; }  // unique in the process
  const std::string& label() const { return label_; }
  const std::shared_ptr<const quarn::Program>& program() const { return program_; }

 private:
  static uint64_t nextIdentifier();
  const uint64_t identifier_ = nextIdentifier();
  std::shared_ptr<const quarn::Program> program_;
  std::string label_;
};

// `url` is the file to start with; without one, the archive starts empty. It also starts empty if the file is damaged,
// which is reported as an error, and replaces the file when it is written.
struct QRNBinaryArchiveDescriptor {
  Ref<BWURL> url;
  bool readsLate = false;  // read code when it is needed; damaged code then counts as missing
};

// Native code of programs, found by a digest of what it was compiled from. Code for other processor levels and from
// other builds counts as missing.
class QRNBinaryArchive : public BWObject {
  BW_CLASS(QRNBinaryArchive)
  QRNBinaryArchive();

  bool addComputePipelineFunctionsWithDescriptor(const QRNComputePipelineDescriptor&, Ref<BWError>* = nullptr);
  bool serializeToURL(const Ref<BWURL>&, Ref<BWError>* = nullptr) const;

  const std::shared_ptr<quarn::CodeTable>& code() const { return code_; }

 private:
  std::shared_ptr<quarn::CodeTable> code_;
};
