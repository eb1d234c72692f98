// Registers the attributes of the shading language with Clang.
#include "Quarn/Frontend/Declarations.h"
#include "clang/AST/ASTContext.h"
#include "clang/AST/Attr.h"
#include "clang/Sema/ParsedAttr.h"
#include "clang/Sema/Sema.h"

using namespace clang;

namespace quarn {

thread_local Declarations* Declarations::current = nullptr;

namespace {
struct LanguageAttribute : ParsedAttrInfo {
  // Two of the names are macros of the language; the frontend respells them.
  static constexpr Spelling kSpellings[] = {
#define QRN_ATTRIBUTE(name) {ParsedAttr::AS_CXX11, name}
      QRN_ATTRIBUTE("stitchable"),
      QRN_ATTRIBUTE("kernl_"),
      QRN_ATTRIBUTE("buffer"),
      QRN_ATTRIBUTE("texture"),
      QRN_ATTRIBUTE("sampler"),
      QRN_ATTRIBUTE("threadgrp__"),
      QRN_ATTRIBUTE("function_constant"),
      QRN_ATTRIBUTE("thread_position_in_grid"),
      QRN_ATTRIBUTE("thread_position_in_threadgroup"),
      QRN_ATTRIBUTE("threadgroup_position_in_grid"),
      QRN_ATTRIBUTE("threads_per_threadgroup"),
      QRN_ATTRIBUTE("dispatch_threads_per_threadgroup"),
      QRN_ATTRIBUTE("threadgroups_per_grid"),
      QRN_ATTRIBUTE("threads_per_grid"),
      QRN_ATTRIBUTE("thread_index_in_threadgroup"),
      QRN_ATTRIBUTE("thread_index_in_simdgroup"),
      QRN_ATTRIBUTE("simdgroup_index_in_threadgroup"),
      QRN_ATTRIBUTE("threads_per_simdgroup"),
      QRN_ATTRIBUTE("thread_execution_width"),
#undef QRN_ATTRIBUTE
      {ParsedAttr::AS_GNU, "qrn_threadgroup"},
      {ParsedAttr::AS_GNU, "qrn_kernel"},
  };
  LanguageAttribute() {
    OptArgs = 1;
    Spellings = kSpellings;
  }
  AttrHandling handleDeclAttribute(Sema& sema, Decl* decl, const ParsedAttr& attribute) const override {
    Declarations* all = Declarations::current;
    if (!all) return AttributeApplied;  // nothing is recorded for the language's own header
    const StringRef name = attribute.getAttrName()->getName();
    if (auto* function = dyn_cast<FunctionDecl>(decl)) {
      all->functions.push_back({function, name == "stitchable" ? QRNFunctionTypeVisible : QRNFunctionTypeKernel});
      return AttributeApplied;
    }
    if (name == "qrn_threadgroup") {
      // Marks a variable of the group, which the compiler moves to the group's memory. For parameters and pointers, the
      // attribute only says where they point.
      auto* variable = dyn_cast<VarDecl>(decl);
      if (variable && !isa<ParmVarDecl>(decl) && !variable->getType()->isPointerType() &&
          !variable->getType()->isReferenceType())
        decl->addAttr(AnnotateAttr::Create(sema.Context, name, nullptr, 0, attribute.getRange()));
      return AttributeApplied;
    }
    Declarations::Attribute a{name.str()};
    if (attribute.getNumArgs() && attribute.isArgExpr(0))
      if (auto value = attribute.getArgAsExpr(0)->getIntegerConstantExpr(sema.Context))
        a.argument = static_cast<int>(value->getExtValue());
    if (auto* variable = dyn_cast<VarDecl>(decl); variable && name == "function_constant") {
      variable->setStorageClass(SC_Extern);  // function constants get their value when a pipeline is created
      all->constants.push_back(variable);
    }
    all->attributes[decl].push_back(std::move(a));
    return AttributeApplied;
  }
};
const ParsedAttrInfoRegistry::Add<LanguageAttribute> kRegistration("quarn", "attributes of the shading language");
}  // namespace
}  // namespace quarn
