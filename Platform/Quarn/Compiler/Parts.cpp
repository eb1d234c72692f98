/*
 * Turns each function of a graph into a linked, inlinable function of one module. Each one's
 * bitcode is parsed, its constants are filled in while it is still a module of its own, and only
 * then is it linked under a name made from its index. So the returned list has the order of
 * `g.functions`. The first failure writes a message and returns an empty list, though parts linked
 * before it remain in the module.
 */
#include "Quarn/Compiler/Program.h"
#include "llvm/Bitcode/BitcodeReader.h"
#include "llvm/Linker/Linker.h"

using namespace llvm;

namespace quarn {
namespace {

// Converts a constant from the packed form that callers give to the memory layout of the language: vectors of three
// elements take the room of four, also as columns of matrices, and booleans in vectors are 32-bit integers.
std::string inMemory(const ConstantValue& c) {
  const std::string& from = c.bytes;
  // A bool3 of 1, 0, 1 becomes four bytes of ones, four zeros, four of ones, and four zeros that
  // pad it to 16.
  if (c.type >= QRNDataTypeBool2 && c.type <= QRNDataTypeBool4) {
    std::string to;
    for (char b : from) to.append(4, b ? '\xff' : '\0');
    to.resize(16);
    return to;
  }
  const bool half = c.type >= QRNDataTypeHalf2x2 && c.type <= QRNDataTypeHalf4x4;
  if (!half && (c.type < QRNDataTypeFloat2x2 || c.type > QRNDataTypeFloat4x4)) {
    std::string to = from;
    to.resize(16);
    return to;
  }
  // This relies on consecutive enumerators, with rows counting fastest. Float3x3 has shape 4, so 3
  // columns and 3 rows: 12 packed bytes go into each 16-byte column, 48 in all.
  const int shape = c.type - (half ? QRNDataTypeHalf2x2 : QRNDataTypeFloat2x2), columns = shape / 3 + 2,
            rows = shape % 3 + 2;
  const size_t element = half ? 2 : 4, row = rows * element, column = (rows == 3 ? 4 : rows) * element;
  std::string to(columns * column, '\0');
  for (int i = 0; i < columns; i++) to.replace(i * column, row, from, i * row, row);
  return to;
}

bool setConstants(Module& m, const Part& part, std::string& messages) {
  for (auto& use : part.code->constants) {
    auto* symbol = m.getNamedGlobal(use.symbol);
    // A constant whose symbol isn't in the module needs no value.
    if (!symbol) continue;
    const ConstantValue* value = nullptr;
    // If several values match, the last one wins.
    for (auto& c : part.constants)
      if (c.name == use.constant.name && c.type == use.constant.type) value = &c;
    if (!value) {
      messages = "Function '" + part.code->name + "' needs a value for constant '" + use.constant.name + "'.";
      return false;
    }
    auto* bytes = ConstantDataArray::getString(m.getContext(), inMemory(*value), false);
    auto* set = new GlobalVariable(m, bytes->getType(), true, GlobalValue::InternalLinkage, bytes);
    set->setAlignment(Align(16));
    symbol->replaceAllUsesWith(set);
    symbol->eraseFromParent();
  }
  return true;
}

}  // namespace

std::vector<Function*> linkParts(Module& m, const Graph& g, std::string& messages) {
  std::vector<Function*> functions;
  for (size_t i = 0; i < g.functions.size(); i++) {
    const Part& part = g.functions[i];
    auto code = parseBitcodeFile(MemoryBufferRef(part.code->bitcode, part.code->name), m.getContext());
    if (!code) {
      messages = "The code of function '" + part.code->name + "' is damaged: " + toString(code.takeError());
      return {};
    }
    auto* thunk = (*code)->getFunction("t");
    if (!thunk || !setConstants(**code, part, messages)) {
      if (messages.empty()) messages = "Function '" + part.code->name + "' has no code.";
      return {};
    }
    // Every part calls its entry point "t", so the index keeps them apart.
    const std::string name = "t" + std::to_string(i);
    thunk->setName(name);
    (*code)->setTargetTriple(m.getTargetTriple());
    (*code)->setDataLayout(m.getDataLayout());
    // Linking consumes the part's module, so the function must be looked up by name afterwards.
    if (Linker::linkModules(m, std::move(*code))) {
      messages = "The code of function '" + part.code->name + "' does not fit the others.";
      return {};
    }
    functions.push_back(m.getFunction(name));
    functions.back()->setLinkage(GlobalValue::InternalLinkage);
    functions.back()->addFnAttr(Attribute::AlwaysInline);
  }
  // This list would keep its symbols alive even when nothing uses them any more.
  if (auto* used = m.getNamedGlobal("llvm.compiler.used")) used->eraseFromParent();
  return functions;
}

}  // namespace quarn
