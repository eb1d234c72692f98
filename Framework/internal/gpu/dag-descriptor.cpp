#include "gpu/dag-descriptor.h"

#include "Basework/Error.h"
#include "core/log.h"
#include "core/print.h"

namespace VL {

void DAGDescriptor::add_call(Ref<QRNFunction> function, std::vector<DAGArgument> arguments) {
  calls_.push_back({std::move(function), std::move(arguments)});
}

Ref<QRNLibrary> DAGDescriptor::library(const Ref<QRNDevice>& device) const {
  std::vector<Ref<QRNFunction>> functions;
  std::vector<QRNImageFilterFunctionInfo> infos;
  for (const Call& call : calls_) {
    functions.push_back(call.function);
    infos.push_back({0, call.arguments.size(), call.arguments.data()});
  }
  Ref<BWError> error;
  Ref<QRNLibrary> library = device->newLibraryWithImageFilterFunctionsSPI(functions, infos, &error);
  if (!library)
    vl_logger_compile().log(BWLog::Error, "Quarn library creation failed: %{public}@\n", error->localizedDescription());
  return library;
}

static std::string text(const DAGArgument& a) {
  switch (a.kind) {
    case DAGArgument::Texture2D:
    case DAGArgument::Texture2DWrite: return bwFormat("Texture%zu", a.index);
    case DAGArgument::Sampler: return bwFormat("Sampler%zu", a.index);
    case DAGArgument::Buffer: return bwFormat("Buffer%zu+%zu", a.index, a.offset);
    case DAGArgument::ThreadPositionInGrid: return "ThreadPositionInGrid";
    case DAGArgument::FunctionOutput: return bwFormat("#%zu", a.index);
    default: return "<Unknown>";
  }
}

void DAGDescriptor::print(FILE* f) const {
  fprintf(f, stitched_ ? "// Stitched DAG Functions\n" : "// DAG Functions\n");
  for (size_t i = 0; i < calls_.size(); ++i) {
    std::string list;
    for (const DAGArgument& a : calls_[i].arguments) list += (list.empty() ? "" : ", ") + text(a);
    fprintf(f, "#%zu = %s( %s )\n", i, calls_[i].function->name(), list);
  }
  fprintf(f, "\n");
}

}  // namespace VL
