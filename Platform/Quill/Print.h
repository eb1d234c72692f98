// Prints syntax trees as text in any of the target languages.
#pragma once
#include <set>
#include <string>
#include <string_view>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "Quill/Builtins.h"
#include "Quill/Tree.h"

namespace quill {

struct PrintStyle {
  Target target = Target::Kernel;
  // The type of the last parameter of functions to be stitched.
  std::string_view destination = "velorin::destination";
  bool inlineFunctions = false;
  bool kernelsAsWritten = false;  // names of kernels get no suffix
  // Functions that write the destination themselves, and what they are handed for that.
  const std::unordered_set<const Function*>* writers = nullptr;
  const char* writerParameters = "";
  const char* writerArguments = "";
  // Functions and constants that are printed with another name.
  const std::unordered_map<const void*, std::string>* names = nullptr;
  // Receives the helpers (Prelude.h) that the text calls.
  std::set<std::string_view>* helpers = nullptr;
};

// The type as the target writes it. Samplers have no single type there.
std::string typeText(const Type& type, Target target);
// The name of a function in the target. Each language reserves words and has macros, so functions of applications get a
// suffix.
std::string functionName(const Function& function, const PrintStyle& style);
// The name, with a prefix if the target reserves it.
std::string allowedName(const std::string& name, Target target);

// Whether the runtime of the GPU language defines this function of the standard library, so that it needn't be printed.
bool isInRuntime(const Function& function);

std::string printFunction(const Function& function, const PrintStyle& style);
std::string printConstant(const Variable& constant, const PrintStyle& style);

// The kernel in the kernel language with the constants and client functions that it uses, each function's header on one
// line and the destination coordinate as `_dc`. Without the word "kernel".
std::string printKernel(const Program& program, const Function& kernel);

// Functions for stitching: the kernels, marked so, after the constants and functions that they share. Writers are
// kernels that write their pixels themselves, and get a destination for that.
std::string printLibrary(const Program& program, const std::vector<const Function*>& kernels,
                         const std::vector<const Function*>& writers = {}, bool kernelsAsWritten = false);

// An image parameter becomes several parameters in targets that don't pass images as one object: the type of each, and
// the suffix of its name.
struct ImagePart {
  const char* type;
  const char* suffix;
};
std::vector<ImagePart> imageParts(const Type& type, Target target);

}  // namespace quill
