// What the frontend learns of functions while it parses them.
#pragma once
#include <map>
#include <string>
#include <vector>

#include "Quarn/Code.h"

namespace clang {
class ASTConsumer;
class Decl;
class FunctionDecl;
class VarDecl;
}  // namespace clang

namespace quarn {

// The functions, attributes and constants of one source. Each source is compiled on a single thread, which finds them
// in `current`.
struct Declarations {
  struct Attribute {
    std::string name;
    int argument = -1;
  };
  std::vector<std::pair<const clang::FunctionDecl*, QRNFunctionType>> functions;
  std::map<const clang::Decl*, std::vector<Attribute>> attributes;
  std::vector<const clang::VarDecl*> constants;

  static thread_local Declarations* current;
};

// Adds functions with C linkage to the list, and corrects the syntax tree where the shading language differs from C++.
std::unique_ptr<clang::ASTConsumer> makeAdjuster(Declarations&);

FunctionCode describe(const clang::FunctionDecl*, QRNFunctionType, const Declarations&);
ConstantUse describeConstant(const clang::VarDecl*, const Declarations&);

}  // namespace quarn
