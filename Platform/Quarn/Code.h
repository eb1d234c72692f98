// Functions as bitcode, and graphs of their calls. The device, the compiler's modules and library files share these
// types, so they don't use Basework.
#pragma once
#include <memory>
#include <string>
#include <vector>

#include "Quarn/Reflection.h"

namespace quarn {

// The value of a function constant.
struct ConstantValue {
  std::string name;
  QRNDataType type = QRNDataTypeNone;
  std::string bytes;
};

// Where an argument comes from.
enum class Place : uint8_t {
  Value,   // a parameter of a stitchable function: the graph that calls it decides
  Output,  // the result of an earlier call
  Buffer,
  Texture,
  Sampler,
  ThreadgroupMemory,
  PositionInGrid,
  PositionInGroup,
  GroupPosition,
  ThreadsPerGroup,
  GroupsPerGrid,
  ThreadsPerGrid,
  IndexInGroup,
  LaneIndex,  // index among the 32 threads that can exchange values
  LaneGroupIndex,
  LaneCount,
};

struct Member {
  QRNDataType type = QRNDataTypeNone;
  uint32_t offset = 0, size = 0;
};
struct Parameter {
  Place place = Place::Value;
  bool address = false;  // whether it is a pointer, which gets the address of the data
  uint32_t index = 0, size = 0;
  QRNDataType type = QRNDataTypeNone;
  std::vector<Member> members;  // members of a structure
};

struct ConstantUse {
  QRNFunctionConstant constant;
  std::string symbol;  // name of the constant's symbol in the bitcode
};

struct Graph;
struct FunctionCode {
  std::string name;
  QRNFunctionType type = QRNFunctionTypeVisible;
  QRNDataType returnType = QRNDataTypeNone;
  uint32_t returnSize = 0;
  bool together = false;  // whether threads of a group wait for one another, or share memory
  std::vector<QRNArgument> arguments;
  std::vector<Parameter> parameters;
  std::vector<ConstantUse> constants;
  std::string bitcode;                 // one function, "t", which takes the addresses of its result and arguments
  std::shared_ptr<const Graph> graph;  // graph of a stitched function, which has no bitcode
};

struct Input {
  Place place = Place::Value;
  uint32_t index = 0;  // index of the binding, or of the call whose output it is
  uint64_t offset = 0;
};
// A call with the inputs of each argument: a structure takes one input of its type, or one for each member.
struct Call {
  uint32_t function = 0;
  std::vector<std::vector<Input>> arguments;
};
struct Part {
  std::shared_ptr<const FunctionCode> code;
  std::vector<ConstantValue> constants;
};
struct Graph {
  std::vector<Part> functions;
  std::vector<Call> calls;
  int32_t earlyOut = -1;  // index of the call that ends a thread if its result is true
};

struct LibraryCode {
  std::vector<std::shared_ptr<const FunctionCode>> functions;
};

// Interface of the module "quarn-compiler.so". Most applications need it for their first render, so it contains only
// the necessary parts of LLVM, and opens fast.
struct Compiler {
  static constexpr const char *kFile = "quarn-compiler.so", *kSymbol = "quarn_compiler";
  // Compiles a graph to an object file for a processor level, 3 or 4.
  bool (*build)(const Graph&, int level, std::string& object, std::string& messages);
};
// A precompiled header: the shading language, followed by a text that many sources begin with, or by none. `file` is
// stored beside the frontend's module. If it is missing, the first source waits until the header is compiled.
struct Header {
  std::string_view text;
  const char* file = "quarn-language.pch";
};
// Interface of the module "quarn-frontend.so", which contains Clang.
struct Frontend {
  static constexpr const char *kFile = "quarn-frontend.so", *kSymbol = "quarn_frontend";
  // Compiles source to a library, serialised as in its file. The messages are Clang's.
  bool (*compile)(const Header&, std::string_view source, std::string_view arguments, std::string& library,
                  std::string& messages);
  // Makes the contents of the header's file.
  bool (*precompile)(const Header&, std::string& file, std::string& messages);
};

}  // namespace quarn
