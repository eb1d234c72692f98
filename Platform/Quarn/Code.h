// Functions between source and native code, as the device, the compiler and the library files hold them. The compiler's
// module reads this too, so it needs nothing of the object layer.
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
  Value,   // the caller's business: a stitched graph says it
  Output,  // of an earlier call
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
  LaneIndex,  // among the 32 threads that can exchange values
  LaneGroupIndex,
  LaneCount,
};

struct Member {
  QRNDataType type = QRNDataTypeNone;
  uint32_t offset = 0, size = 0;
};
struct Parameter {
  Place place = Place::Value;
  bool address = false;  // a pointer: gets the address of the data, others get the data
  uint32_t index = 0, size = 0;
  QRNDataType type = QRNDataTypeNone;
  std::vector<Member> members;  // of a structure
};

struct ConstantUse {
  QRNFunctionConstant constant;
  std::string symbol;  // in the bitcode
};

struct Graph;
struct FunctionCode {
  std::string name;
  QRNFunctionType type = QRNFunctionTypeVisible;
  QRNDataType returnType = QRNDataTypeNone;
  uint32_t returnSize = 0;
  bool together = false;  // threads wait for one another, or share memory
  std::vector<QRNArgument> arguments;
  std::vector<Parameter> parameters;
  std::vector<ConstantUse> constants;
  std::string bitcode;                 // one function, "t", with the address of its result and of its arguments
  std::shared_ptr<const Graph> graph;  // instead of bitcode
};

struct Input {
  Place place = Place::Value;
  uint32_t index = 0;  // of the binding, or of the call whose output it is
  uint64_t offset = 0;
};
// A structure takes one input of its type, or one for each member.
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
  int32_t earlyOut = -1;  // the call whose true result ends a thread
};

struct LibraryCode {
  std::vector<std::shared_ptr<const FunctionCode>> functions;
};

// What the device finds in the module "quarn-compiler.so". Every render needs it, so it holds the least of LLVM that it
// can, and opens fast.
struct Compiler {
  static constexpr const char *kFile = "quarn-compiler.so", *kSymbol = "quarn_compiler";
  // A graph to an object file for a processor level, 3 or 4.
  bool (*build)(const Graph&, int level, std::string& object, std::string& messages);
};
// What stands between the language and a source: nothing, or a text that many sources have in common. The file beside
// the frontend holds both in Clang's own form. Without it the first source waits until that is made.
struct Header {
  std::string_view text;
  const char* file = "quarn-language.pch";
};
// And in "quarn-frontend.so", which holds Clang.
struct Frontend {
  static constexpr const char *kFile = "quarn-frontend.so", *kSymbol = "quarn_frontend";
  // Source to a library in the form of its file's contents. The messages are Clang's.
  bool (*compile)(const Header&, std::string_view source, std::string_view arguments, std::string& library,
                  std::string& messages);
  // The contents of the header's file.
  bool (*precompile)(const Header&, std::string& file, std::string& messages);
};

}  // namespace quarn
