// Corrects the syntax tree where the shading language gives a text another meaning than C++.
#include "Quarn/Frontend/Declarations.h"
#include "clang/AST/ASTConsumer.h"
#include "clang/AST/ASTContext.h"
#include "clang/AST/Attr.h"
#include "clang/AST/RecursiveASTVisitor.h"

using namespace clang;

namespace quarn {
namespace {

struct Adjuster : ASTConsumer, RecursiveASTVisitor<Adjuster> {
  explicit Adjuster(Declarations& d) : all(d) {}
  void Initialize(ASTContext& c) override { context = &c; }

  bool HandleTopLevelDecl(DeclGroupRef group) override {
    for (Decl* d : group)
      if (!d->isFromASTFile()) TraverseDecl(d);
    return true;
  }

  // An initialiser that every thread runs would wipe what earlier threads stored; the group's memory starts as zeroes.
  bool VisitVarDecl(VarDecl* v) {
    for (auto* a : v->specific_attrs<AnnotateAttr>())
      if (a->getAnnotation() == "qrn_threadgroup") v->setInit(nullptr);
    return true;
  }

  bool VisitFunctionDecl(FunctionDecl* f) {
    if (f->isExternC() && f->isThisDeclarationADefinition() && !f->isInlined() && f->isExternallyVisible() &&
        !f->getName().ends_with("$t") && !f->isTemplated() && !known(f))
      all.functions.push_back({f, QRNFunctionTypeExtern});
    return true;
  }

  // "(int4)v" converts the elements; C++ would keep the bits.
  bool VisitCastExpr(CastExpr* cast) {
    if (cast->getCastKind() != CK_BitCast || !isa<ExplicitCastExpr>(cast)) return true;
    Expr* from = cast->getSubExpr();
    auto* a = from->getType()->getAs<ExtVectorType>();
    auto* b = cast->getType()->getAs<ExtVectorType>();
    if (!a || !b || a->getNumElements() != b->getNumElements()) return true;
    cast->setSubExpr(new (*context)
                         ConvertVectorExpr(from, context->getTrivialTypeSourceInfo(cast->getType()), cast->getType(),
                                           VK_PRValue, OK_Ordinary, from->getBeginLoc(), from->getEndLoc()));
    cast->setCastKind(CK_NoOp);
    return true;
  }

 private:
  bool known(const FunctionDecl* f) const {
    for (auto& [function, type] : all.functions)
      if (function->getCanonicalDecl() == f->getCanonicalDecl()) return true;
    return false;
  }
  Declarations& all;
  ASTContext* context = nullptr;
};

}  // namespace

std::unique_ptr<ASTConsumer> makeAdjuster(Declarations& d) { return std::make_unique<Adjuster>(d); }

}  // namespace quarn
