// A program that needs no source: calls of the device's functions, each on arguments and on the results of earlier
// ones. It has two forms, because functions are compiled either to be stitched or to be linked by name.
#pragma once
#include <cstdio>
#include <memory>
#include <vector>

#include "gpu/quarn-utilities.h"

namespace VL {

// Where a call gets an argument.
using DAGArgument = QRNImageFilterArgumentInfo;
using DAGArguments = std::vector<DAGArgument>;
inline DAGArgument result_of(uint64_t call) { return {DAGArgument::FunctionOutput, call, 0}; }

class ConcatenatedDAGDescriptor {
 public:
  static std::unique_ptr<ConcatenatedDAGDescriptor> legacy();
  static std::unique_ptr<ConcatenatedDAGDescriptor> stitchable();
  virtual ~ConcatenatedDAGDescriptor() = default;

  // The first call: a thread ends when its result is true.
  virtual void add_early_out(Ref<QRNFunction>, DAGArguments) = 0;
  // Returns the number by which later calls name its result.
  virtual uint64_t add_call(Ref<QRNFunction>, DAGArguments) = 0;
  // Arguments that pass a structure with these members: the result of a call of `builder`, or the members themselves.
  virtual DAGArguments structure(Ref<QRNFunction> builder, DAGArguments members) = 0;

  // A library whose only function is the whole program; nil, and logged, when the calls don't fit together.
  virtual Ref<QRNLibrary> library(const Ref<QRNDevice>&, const std::string& name, const QRNBinaryArchives&) const = 0;
  virtual const char* get_type_name(bool fromArchive) const = 0;
  void print(FILE*) const;

 protected:
  virtual void print_calls(FILE*) const = 0;
  std::vector<Ref<QRNFunction>> functions_;
};

}  // namespace VL
