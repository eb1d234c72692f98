// Functions that are linked by name: a list of them, and for each a record of where its arguments come from.
#include "Basework/Error.h"
#include "core/log.h"
#include "core/print.h"
#include "gpu/dag-descriptor.h"

namespace VL {
namespace {

// Each row of kTypes covers a run of consecutive enum values that starts at `first`, and the
// distance from there picks the suffix. QRNDataTypeFloat + 4 has distance 4, which is below 13,
// and gives "float2x2"; the run of int has 4 values and ends at "int4". A type below `first` wraps
// to a huge unsigned number and fails the same test. The enum must keep the order of kShapes.
std::string get_data_type_name(QRNDataType type) {
  static constexpr const char* kShapes[] = {"",    "2",   "3",   "4",   "2x2", "2x3", "2x4",
                                            "3x2", "3x3", "3x4", "4x2", "4x3", "4x4"};
  static constexpr struct {
    QRNDataType first;
    uint32_t shapes;
    const char* name;
  } kTypes[] = {
      {QRNDataTypeNone, 1, "void"},       {QRNDataTypeStruct, 1, "Struct"},  {QRNDataTypeArray, 1, "Array"},
      {QRNDataTypeFloat, 13, "float"},    {QRNDataTypeHalf, 13, "half"},     {QRNDataTypeInt, 4, "int"},
      {QRNDataTypeUInt, 4, "uint"},       {QRNDataTypeBool, 4, "bool"},      {QRNDataTypeTexture, 1, "Texture"},
      {QRNDataTypeSampler, 1, "Sampler"}, {QRNDataTypePointer, 1, "Pointer"}};
  for (const auto& t : kTypes)
    if (const auto shape = static_cast<uint32_t>(type - t.first); shape < t.shapes)
      return std::string(t.name) + kShapes[shape];
  return bwFormat("type%lu", static_cast<uint64_t>(type));
}

std::string text(const DAGArgument& a) {
  switch (a.kind) {
    case DAGArgument::Texture2D: return bwFormat("Texture2D[%zu]", a.index);
    case DAGArgument::Texture2DWrite: return bwFormat("Texture2DWrite[%zu]", a.index);
    case DAGArgument::Sampler: return bwFormat("Sampler[%zu]", a.index);
    case DAGArgument::Buffer: return bwFormat("Buffer[%zu]+%zu", a.index, a.offset);
    case DAGArgument::FunctionOutput: return bwFormat("#%zu", a.index);
    default: return "ThreadPositionInGrid";
  }
}

// Keeps the calls as they come, in two lists of equal length: entry i of functions_ is called with
// entry i of arguments_, and i is the call's number. Whether the calls fit together only shows
// when library() hands both lists to the device.
class LegacyDAGDescriptor final : public ConcatenatedDAGDescriptor {
 public:
  void add_early_out(Ref<QRNFunction> f, DAGArguments arguments) override {
    add_call(std::move(f), std::move(arguments));
  }
  uint64_t add_call(Ref<QRNFunction> f, DAGArguments arguments) override {
    functions_.push_back(std::move(f));
    arguments_.push_back(std::move(arguments));
    return functions_.size() - 1;
  }
  // No call packs the structure in this form. The builder is dropped and the members stay separate
  // arguments: three members remain three entries, and no call number is used up.
  DAGArguments structure(Ref<QRNFunction>, DAGArguments members) override { return members; }

  Ref<QRNLibrary> library(const Ref<QRNDevice>& device, const std::string&, const QRNBinaryArchives&) const override {
    std::vector<QRNImageFilterFunctionInfo> infos;
    // The flag is true for the first call alone, as infos is still empty when its entry is built.
    // Entries point into arguments_, so `a` has to be a reference: a copy would be gone before the
    // device reads the list.
    for (const DAGArguments& a : arguments_) infos.push_back({infos.empty(), a.size(), a.data()});
    Ref<BWError> error;
    Ref<QRNLibrary> made = device->newLibraryWithImageFilterFunctionsSPI(functions_, infos, &error);
    if (!made)
      vl_logger_compile().log(BWLog::Error, "Quarn library creation failed: %{public}@\n",
                              error->localizedDescription());
    return made;
  }
  const char* get_type_name(bool fromArchive) const override {
    return fromArchive ? "quarnlibV1-from_archive" : "quarnlibV1";
  }

 private:
  void print_calls(FILE* f) const override {
    fprintf(f, "// DAG Functions\n");
    for (size_t i = 0; i < functions_.size(); ++i) {
      const std::vector<QRNArgument>& declared = functions_[i]->arguments();
      std::string list;
      for (size_t k = 0; k < arguments_[i].size(); ++k) {
        if (k) list += ", ";
        // Arguments beyond those that the function declares are printed without a type. A line can
        // read "#1: float4 tint (float4 #0, Texture2D[0])".
        if (k < declared.size()) list += get_data_type_name(declared[k].dataType) + " ";
        list += text(arguments_[i][k]);
      }
      fprintf(f, "#%zu: %s %s (%s)\n", i, get_data_type_name(functions_[i]->returnType()), functions_[i]->name(), list);
    }
  }

  std::vector<DAGArguments> arguments_;  // one list for each function
};

}  // namespace

std::unique_ptr<ConcatenatedDAGDescriptor> ConcatenatedDAGDescriptor::legacy() {
  return std::make_unique<LegacyDAGDescriptor>();
}

}  // namespace VL
