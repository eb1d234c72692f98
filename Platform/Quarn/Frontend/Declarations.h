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

// The attributes of one source's declarations. A compile stays on its thread, and this is that thread's.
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

// Adds functions of plain linkage to the list, and repairs what C++ understands otherwise than the shading language.
std::unique_ptr<clang::ASTConsumer> makeAdjuster(Declarations&);

FunctionCode describe(const clang::FunctionDecl*, QRNFunctionType, const Declarations&);
ConstantUse describeConstant(const clang::VarDecl*, const Declarations&);

}  // namespace quarn
