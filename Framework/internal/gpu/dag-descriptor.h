// A program that needs no source: calls of the device's functions, each on arguments and on the results of earlier
// ones.
#pragma once
#include <cstdio>
#include <vector>

#include "gpu/quarn-utilities.h"

namespace VL {

// Where a call gets an argument. A function whose parameter is a structure takes one for each member.
using DAGArgument = QRNImageFilterArgumentInfo;

class DAGDescriptor {
 public:
  // `stitched`: of functions to stitch, not of such that are linked by name.
  explicit DAGDescriptor(bool stitched) : stitched_(stitched) {}
  bool stitched() const { return stitched_; }

  void add_call(Ref<QRNFunction>, std::vector<DAGArgument>);
  // The whole program as one function, "vlKernelMain"; nil, and logged, when the calls don't fit together.
  Ref<QRNLibrary> library(const Ref<QRNDevice>&) const;
  void print(FILE*) const;

 private:
  struct Call {
    Ref<QRNFunction> function;
    std::vector<DAGArgument> arguments;
  };
  const bool stitched_;
  std::vector<Call> calls_;
};

}  // namespace VL
