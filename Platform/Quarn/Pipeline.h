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
  bool forEveryProcessor = false;  // in an archive, not only for this one
};

class QRNComputePipelineReflection : public BWObject {
  BW_CLASS(QRNComputePipelineReflection)
  QRNComputePipelineReflection() = default;
  explicit QRNComputePipelineReflection(std::vector<QRNArgument> a) : arguments_(std::move(a)) {}
  const std::vector<QRNArgument>& arguments() const { return arguments_; }  // what is bound, in order of declaration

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
  uint64_t uniqueIdentifier() const { return identifier_; }  // another for each pipeline of the process
  const std::string& label() const { return label_; }
  const std::shared_ptr<const quarn::Program>& program() const { return program_; }

 private:
  static uint64_t nextIdentifier();
  const uint64_t identifier_ = nextIdentifier();
  std::shared_ptr<const quarn::Program> program_;
  std::string label_;
};

// A file to start with; an archive without one starts empty. So does one whose file is damaged, which the error tells;
// it then replaces the file when it is written.
struct QRNBinaryArchiveDescriptor {
  Ref<BWURL> url;
  bool readsLate = false;  // what is damaged counts as missing when it is needed, and nothing is read before
};

// Native code by what it was made from. Code for other processors and from other builds counts as missing.
class QRNBinaryArchive : public BWObject {
  BW_CLASS(QRNBinaryArchive)
  QRNBinaryArchive();

  bool addComputePipelineFunctionsWithDescriptor(const QRNComputePipelineDescriptor&, Ref<BWError>* = nullptr);
  bool serializeToURL(const Ref<BWURL>&, Ref<BWError>* = nullptr) const;

  const std::shared_ptr<quarn::CodeTable>& code() const { return code_; }

 private:
  std::shared_ptr<quarn::CodeTable> code_;
};
