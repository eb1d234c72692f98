// Describes functions to callers, from Clang's declarations.
#include "Quarn/Frontend/Declarations.h"
#include "clang/AST/ASTContext.h"
#include "clang/AST/DeclTemplate.h"
#include "clang/AST/Mangle.h"
#include "clang/AST/RecordLayout.h"

using namespace clang;

namespace quarn {
namespace {

// The number of a scalar or vector type; those of 2 to 4 elements follow the scalar's.
QRNDataType vectorType(QualType type) {
  // Vectors of booleans are vectors of integers; only the name of their typedef tells them apart.
  for (QualType t = type; auto* alias = t->getAs<TypedefType>(); t = alias->desugar()) {
    // One alias is peeled off in each round, so a typedef of bool3 is still found by the inner
    // name.
    const StringRef name = alias->getDecl()->getName();
    // The last character gives the count: for bool3, '3' - '1' is 2, which lands two past the
    // scalar. Plain bool has four characters and goes on to the switch.
    if (name.size() == 5 && name.starts_with("bool")) return static_cast<QRNDataType>(QRNDataTypeBool + name[4] - '1');
  }
  int count = 1;
  QualType element = type.getCanonicalType();
  if (auto* vector = element->getAs<ExtVectorType>()) {
    count = static_cast<int>(vector->getNumElements());
    element = vector->getElementType();
  }
  auto* builtin = element->getAs<BuiltinType>();
  // The limit of 4 matters because of() only adds to the scalar's number: float3 gives
  // QRNDataTypeFloat + 2, and a larger count would run past the vectors of that type.
  if (!builtin || count > 4) return QRNDataTypeUnknown;
  const auto of = [&](QRNDataType scalar) { return static_cast<QRNDataType>(scalar + count - 1); };
  switch (builtin->getKind()) {
    case BuiltinType::Float: return of(QRNDataTypeFloat);
    case BuiltinType::Float16: return of(QRNDataTypeHalf);
    case BuiltinType::Int: return of(QRNDataTypeInt);
    case BuiltinType::UInt: return of(QRNDataTypeUInt);
    case BuiltinType::Short: return of(QRNDataTypeShort);
    case BuiltinType::UShort: return of(QRNDataTypeUShort);
    case BuiltinType::Char_S:
    case BuiltinType::SChar: return of(QRNDataTypeChar);
    case BuiltinType::UChar: return of(QRNDataTypeUChar);
    case BuiltinType::Bool: return of(QRNDataTypeBool);
    default: return QRNDataTypeUnknown;
  }
}

// References aren't looked through, so a caller has to strip them first or gets
// QRNDataTypeUnknown. The language's own classes are told apart by qualified name, and other
// classes count as structures. access may be null and is written for textures only.
QRNDataType dataType(QualType type, QRNArgumentAccess* access = nullptr) {
  if (type->isPointerType()) return QRNDataTypePointer;
  if (type->isVoidType()) return QRNDataTypeNone;
  if (type->isArrayType()) return QRNDataTypeArray;
  auto* record = type->getAsCXXRecordDecl();
  if (!record) return vectorType(type);
  const std::string name = record->getQualifiedNameAsString();
  if (name == "quarn::sampler") return QRNDataTypeSampler;
  auto* instance = dyn_cast<ClassTemplateSpecializationDecl>(record);
  if (!instance) return QRNDataTypeStruct;
  const auto& arguments = instance->getTemplateArgs();
  if (name == "quarn::texture2d" || name == "quarn::texture2d_array") {
    const int64_t mode = arguments[1].getAsIntegral().getExtValue();  // 0 sample, 1 read, 2 write, 3 read_write
    if (access)
      *access = mode == 2   ? QRNArgumentAccessWriteOnly
                : mode == 3 ? QRNArgumentAccessReadWrite
                            : QRNArgumentAccessReadOnly;
    return QRNDataTypeTexture;
  }
  if (name == "quarn::matrix") {
    const int columns = static_cast<int>(arguments[1].getAsIntegral().getExtValue());
    const int rows = static_cast<int>(arguments[2].getAsIntegral().getExtValue());
    const bool half = arguments[0].getAsType()->isFloat16Type();
    // The enumeration has to list the shapes as 2x2, 2x3, 2x4, 3x2 and so on. With 4 columns and 3
    // rows, the step from the 2x2 entry is (4 - 2) * 3 + 3 - 2 = 7.
    return static_cast<QRNDataType>((half ? QRNDataTypeHalf2x2 : QRNDataTypeFloat2x2) + (columns - 2) * 3 + rows - 2);
  }
  return QRNDataTypeStruct;
}

uint32_t sizeOf(const ASTContext& c, QualType t) {
  return t->isVoidType() ? 0 : static_cast<uint32_t>(c.getTypeSizeInChars(t).getQuantity());
}

struct PlaceName {
  const char* attribute;
  Place place;
  QRNArgumentType type = QRNArgumentTypeValue;
};
// bind() searches this table by the spelling that an attribute has after respell(), hence
// "threadgrp__". Entries without a third value keep the type of a plain value.
constexpr PlaceName kPlaces[] = {
    {"buffer", Place::Buffer, QRNArgumentTypeBuffer},
    {"texture", Place::Texture, QRNArgumentTypeTexture},
    {"sampler", Place::Sampler, QRNArgumentTypeSampler},
    {"threadgrp__", Place::ThreadgroupMemory, QRNArgumentTypeThreadgroupMemory},
    {"thread_position_in_grid", Place::PositionInGrid},
    {"thread_position_in_threadgroup", Place::PositionInGroup},
    {"threadgroup_position_in_grid", Place::GroupPosition},
    {"threads_per_threadgroup", Place::ThreadsPerGroup},
    {"dispatch_threads_per_threadgroup", Place::ThreadsPerGroup},
    {"threadgroups_per_grid", Place::GroupsPerGrid},
    {"threads_per_grid", Place::ThreadsPerGrid},
    {"thread_index_in_threadgroup", Place::IndexInGroup},
    {"thread_index_in_simdgroup", Place::LaneIndex},
    {"simdgroup_index_in_threadgroup", Place::LaneGroupIndex},
    {"threads_per_simdgroup", Place::LaneCount},
    {"thread_execution_width", Place::LaneCount},
};

// Describes the members of a structure, which callers may pass one by one, in this order.
void describeMembers(const ASTContext& c, QualType type, QRNArgument& argument, Parameter& parameter) {
  auto* record = type->getAsCXXRecordDecl();
  argument.structName = record->getQualifiedNameAsString();
  // A structure that is only declared has no layout to ask for, so just its name is reported.
  if (!record->isCompleteDefinition()) return;
  const ASTRecordLayout& layout = c.getASTRecordLayout(record);
  for (auto* field : record->fields()) {
    QualType t = field->getType();
    // A reference member is stored as an address. As a pointer it gets a known data type;
    // dataType() has none for references.
    if (t->isReferenceType()) t = c.getPointerType(t.getNonReferenceType());
    argument.members.push_back({field->getNameAsString(), dataType(t)});
    // Clang gives offsets in bits: in a structure of a char and an int, the int is at bit 32,
    // which becomes byte 4.
    parameter.members.push_back(
        {dataType(t), static_cast<uint32_t>(layout.getFieldOffset(field->getFieldIndex()) / 8), sizeOf(c, t)});
  }
}

// Bindings without a number take the lowest free one of their kind.
void bindRest(FunctionCode& f) {
  for (Place place : {Place::Buffer, Place::Texture, Place::Sampler, Place::ThreadgroupMemory}) {
    // At most one entry per parameter is ever taken, so with 32 more the search below always meets
    // a free one. Explicit numbers beyond the table can be ignored, because the search never gets
    // that far.
    std::vector<bool> taken(f.parameters.size() + 32);
    for (auto& p : f.parameters)
      if (p.place == place && p.index < taken.size()) taken[p.index] = true;
    for (size_t i = 0; i < f.parameters.size(); i++) {
      Parameter& p = f.parameters[i];
      // ~0u means that bind() found no number. Buffers given as 0, none, 2, none end up as 0, 1,
      // 2, 3.
      if (p.place != place || p.index != ~0u) continue;
      p.index = 0;
      while (taken[p.index]) p.index++;
      taken[p.index] = true;
    }
  }
  for (size_t i = 0; i < f.parameters.size(); i++) f.arguments[i].index = f.parameters[i].index;
}

// Binds a parameter of a kernel as its attributes say.
void bind(QRNArgument& a, Parameter& p, const ParmVarDecl* decl, const Declarations& all) {
  p.place = a.type == QRNArgumentTypeTexture   ? Place::Texture
            : a.type == QRNArgumentTypeSampler ? Place::Sampler
                                               : Place::Buffer;
  p.index = ~0u;
  if (p.place == Place::Buffer) a.type = QRNArgumentTypeBuffer;
  const auto found = all.attributes.find(decl);
  if (found == all.attributes.end()) return;
  for (auto& attribute : found->second)
    for (auto& known : kPlaces)
      if (attribute.name == known.attribute) {
        p.place = known.place, a.type = known.type;
        // [[buffer(3)]] gives 3, while [[buffer]] without a number has the argument -1 and stays
        // ~0u for bindRest(). Places after ThreadgroupMemory aren't numbered and get 0, which
        // relies on the order of the values of Place.
        p.index = attribute.argument >= 0 ? attribute.argument : known.place > Place::ThreadgroupMemory ? 0 : ~0u;
      }
}

// Functions that are linked by name take the members of structures one by one.
std::vector<QRNArgument> withMembersApart(const std::vector<QRNArgument>& arguments) {
  std::vector<QRNArgument> flat;
  for (auto& a : arguments) {
    if (a.dataType != QRNDataTypeStruct) {
      flat.push_back(a);
      continue;
    }
    // Only one level is opened: a member that is itself a structure stays one argument. For an
    // argument v, the names are v.coerce0, v.coerce1 and so on.
    for (size_t i = 0; i < a.members.size(); i++) {
      flat.emplace_back().name = a.name + ".coerce" + std::to_string(i);
      flat.back().dataType = a.members[i].dataType;
    }
  }
  return flat;
}

}  // namespace

// Fills arguments and parameters side by side, one entry each per parameter, which bindRest()
// relies on. Only for functions with C linkage is the argument list flattened at the end, and the
// two may then differ in length.
FunctionCode describe(const FunctionDecl* decl, QRNFunctionType type, const Declarations& all) {
  const ASTContext& c = decl->getASTContext();
  FunctionCode f;
  f.name = decl->getNameAsString();
  f.type = type;
  f.returnType = dataType(decl->getReturnType());
  f.returnSize = sizeOf(c, decl->getReturnType());
  for (auto* p : decl->parameters()) {
    QRNArgument a;
    Parameter q;
    a.name = p->getNameAsString();
    const QualType t = p->getType().getNonReferenceType();
    a.dataType = q.type = dataType(t, &a.access);
    q.address = t->isPointerType();
    q.size = sizeOf(c, t);
    a.type = a.dataType == QRNDataTypeTexture   ? QRNArgumentTypeTexture
             : a.dataType == QRNDataTypeSampler ? QRNArgumentTypeSampler
             : q.address                        ? QRNArgumentTypePointer
                                                : QRNArgumentTypeValue;
    // Data that is passed by reference lies in a buffer.
    const bool inBuffer =
        type != QRNFunctionTypeKernel && p->getType()->isReferenceType() && a.type == QRNArgumentTypeValue;
    // Only the argument becomes a pointer; the parameter keeps the type and size of the data
    // itself. For a structure, this also skips describeMembers().
    if (inBuffer) a.type = QRNArgumentTypePointer, a.dataType = QRNDataTypePointer;
    if (a.dataType == QRNDataTypeStruct) describeMembers(c, t, a, q);
    if (type == QRNFunctionTypeKernel) bind(a, q, p, all);
    f.arguments.push_back(std::move(a));
    f.parameters.push_back(std::move(q));
  }
  // This waits for the last parameter, because a later one may claim a number explicitly.
  if (type == QRNFunctionTypeKernel) bindRest(f);
  if (type == QRNFunctionTypeExtern) f.arguments = withMembersApart(f.arguments);
  return f;
}

ConstantUse describeConstant(const VarDecl* v, const Declarations& all) {
  ConstantUse use;
  use.constant.name = v->getQualifiedNameAsString();
  use.constant.type = dataType(v->getType());
  // The attribute handler records an attribute for every variable that it adds to the constants,
  // so at() finds an entry.
  for (auto& a : all.attributes.at(v))
    if (a.name == "function_constant") use.constant.index = static_cast<uint32_t>(a.argument);
  std::unique_ptr<MangleContext> mangle(v->getASTContext().createMangleContext());
  // The symbol is the name that the variable has in the compiled module. A constant "on" in
  // namespace ns becomes _ZN2ns2onE, while one at global scope keeps its plain name.
  if (mangle->shouldMangleDeclName(v)) {
    llvm::raw_string_ostream out(use.symbol);
    mangle->mangleName(GlobalDecl(v), out);
  } else {
    use.symbol = v->getNameAsString();
  }
  return use;
}

}  // namespace quarn
