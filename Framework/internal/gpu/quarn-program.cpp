#include "gpu/quarn-program.h"

#include "Basework/Error.h"
#include "Work/Pool.h"
#include "core/clock.h"
#include "core/timer.h"
#include "gpu/harvest.h"
#include "gpu/kernel-archive.h"
#include "gpu/quarn-context.h"

namespace VL {

QuarnProgram::QuarnProgram(const QuarnContext& context, std::string name, std::string source, KernelArguments arguments,
                           ArgumentLayout layout)
    : MainProgram(std::move(name), std::move(source), std::move(arguments)),
      device_(context.device()),
      label_(context.label()),
      archive_(context.archive()),
      layout_(std::move(layout)) {
  contextIndex = context.index();
}

void QuarnProgram::compile(NodeIndex node) {
  std::call_once(compiled_, [&] {
    const VerboseSignpostTimer timer(vl_signpost_log_compile(), contextIndex, node, "compile_quarn", 26);
    const double start = now();
    auto [function, archives] = archive_->find(digest, name());
    fromArchive_ = static_cast<bool>(function);
    if (!function) {
      function = make_function();
      archives = archive_->loose();
      harvest_pipeline(function, digest, name());
    }
    pipeline_ = CreateComputePipelineState(device_, function, archives);
    compileTime = now() - start;
  });
}

void QuarnProgram::compileAsync(NodeIndex node) {
  work::async([self = Ref<QuarnProgram>(this), node] { self->compile(node); });
}

static ArgumentLayout layout_of(const KernelArguments& arguments) {
  ArgumentLayout layout;
  for (const KernelArgumentType type : arguments.types) layout.add(type);
  return layout;
}

QuarnMainProgram::QuarnMainProgram(const QuarnContext& context, std::string name, std::string source,
                                   KernelArguments arguments)
    : QuarnProgram(context, std::move(name), std::move(source), arguments, layout_of(arguments)) {}

Ref<QRNFunction> QuarnMainProgram::make_function() {
  Ref<BWError> error;
  const Ref<QRNLibrary> library = device_->newLibraryWithSource("using namespace quarn;\n" + source(),
                                                                {.additionalCompilerArguments = "-w"}, &error);
  if (!library) {
    vl_logger_compile().log(BWLog::Error, "Quarn library creation failed: %{public}@\n", error->localizedDescription());
    return nullptr;
  }
  ArchiveLibrary(library, digest, name());
  Ref<QRNFunction> function = library->newFunctionWithName(name());
  if (!function) {
    vl_logger_compile().log(BWLog::Error, "Could not get function '%{public}s' from source:\n%{public}s\n", name(),
                            source());
    return nullptr;
  }
  if (VL_ENABLE_QUARN_LABEL()) function->setLabel(label_);
  return function;
}

QuarnDAG::QuarnDAG(const QuarnContext& context, std::string name, DAGDescriptor dag, KernelArguments arguments,
                   ArgumentLayout layout)
    : QuarnProgram(context, std::move(name), "", std::move(arguments), std::move(layout)), dag_(std::move(dag)) {}

Ref<QRNFunction> QuarnDAG::make_function() {
  const Ref<QRNLibrary> library = dag_.library(device_);
  if (!library) return nullptr;
  ArchiveLibrary(library, digest, name());
  Ref<QRNFunction> function = library->newFunctionWithName("vlKernelMain");
  if (function && VL_ENABLE_QUARN_LABEL()) function->setLabel(label_);
  return function;
}

}  // namespace VL
