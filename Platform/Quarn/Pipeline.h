// Functions as native code, and files that keep such code.
#pragma once
#include <mutex>
#include <unordered_map>

#include "Quarn/Library.h"

namespace quarn {
struct Program;
}

struct QRNComputePipelineDescriptor {
  Ref<QRNFunction> computeFunction;
  std::vector<Ref<QRNBinaryArchive>> binaryArchives;
  std::string label;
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
  const std::string& label() const { return label_; }
  const std::shared_ptr<const quarn::Program>& program() const { return program_; }

 private:
  std::shared_ptr<const quarn::Program> program_;
  std::string label_;
};

struct QRNBinaryArchiveDescriptor {
  Ref<BWURL> url;  // a file to start with; an archive without one starts empty
};

// Native code by what it was made from. Code for other processors and from other builds counts as missing.
class QRNBinaryArchive : public BWObject {
  BW_CLASS(QRNBinaryArchive)
  QRNBinaryArchive() = default;

  bool addLibraryWithDescriptor(const QRNStitchedLibraryDescriptor&, Ref<BWError>* = nullptr);
  bool addComputePipelineFunctionsWithDescriptor(const QRNComputePipelineDescriptor&, Ref<BWError>* = nullptr);
  bool addFunctionWithDescriptor(const QRNFunctionDescriptor&, const Ref<QRNLibrary>&, Ref<BWError>* = nullptr);
  bool serializeToURL(const Ref<BWURL>&, Ref<BWError>* = nullptr) const;
  uint64_t count() const;

  using Key = std::array<uint64_t, 2>;
  std::shared_ptr<const std::string> find(const Key&) const;  // null when missing
  void add(const Key&, std::shared_ptr<const std::string> code);
  bool read(const std::string& path, Ref<BWError>*);

 private:
  struct Hash {
    size_t operator()(const Key& k) const { return k[0]; }
  };
  mutable std::mutex mutex_;
  std::unordered_map<Key, std::shared_ptr<const std::string>, Hash> code_;
};
