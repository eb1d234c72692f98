/*
 * Compiles programs into compute pipelines. The base class looks for a finished function in the
 * archive, and if there is none asks the subclass to make one, either from generated source or
 * from a graph of precompiled functions. New functions are offered for harvesting, so that a later
 * lookup may find them, and the pipeline is then created from the function. One once_flag for each
 * program guards the whole sequence, so threads that need the same program wait for the first one.
 */
#include "gpu/quarn-program.h"

#include "Basework/Error.h"
#include "Work/OutOfMemory.h"
#include "Work/Pool.h"
#include "core/clock.h"
#include "core/print.h"
#include "core/timer.h"
#include "gpu/kernel-archive.h"
#include "gpu/kernel-set.h"
#include "gpu/quarn-context.h"

namespace VL {

// Takes what it needs from the context and keeps no reference to the context itself. The label is
// a bare pointer, so its text must outlive the program.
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
  // An exception leaves the flag unset, so the next caller starts over. A normal return sets it
  // even if the pipeline is nil, and that result is final.
  std::call_once(compiled_, [&] {
    const VerboseSignpostTimer timer(vl_signpost_log_compile(), contextIndex, node,
                                     type() == Type::QuarnDAG ? "compile_quarn_dag" : "compile_quarn", 26);
    const double start = now();
    auto [function, archives] = archive_->find(digest, name());
    fromArchive_ = static_cast<bool>(function);
    // Code that is installed already isn't harvested again, so search those archives as well.
    const QRNBinaryArchives loose = archive_->loose();
    // These go behind the archives that the lookup returned. Both the making of the function and
    // that of the pipeline below get the joined list.
    archives.insert(archives.end(), loose.begin(), loose.end());
    if (!function) {
      function = make_function(archives);
      harvest_pipeline(function, archives, harvest_digest(), name());
    }
    pipeline_ = CreateComputePipelineState(device_, function, archives);
    // A graph is constructed with empty source, so its description is logged in place of the text.
    if (!pipeline_ && type() == Type::QuarnDAG)
      vl_logger_compile().log(BWLog::Error, "%{public}@",
                              stream_to_string([this](FILE* f) { print_program(f); })->description());
    // Set last. The renderer takes 0 to mean that compiling is still ahead and gives the device
    // its waiting work first.
    compileTime = now() - start;
  });
}

void QuarnProgram::compileAsync(NodeIndex node) {
  // The job holds a reference, so the program survives until it has run, even if its other owners
  // let go.
  work::async([self = Ref<QuarnProgram>(this), node] {
    work::tryAllocating([&] { self->compile(node); });  // if memory is short, the render tries again
  });
}

// The name under which both kinds of program request their function when they build a library.
std::string QuarnProgram::entry_name() const { return harvests_libraries() ? "vlKernelMain" : name(); }

Ref<QRNFunction> QuarnProgram::entry(const Ref<QRNLibrary>& library, std::string_view entryName) const {
  // The library is archived before the lookup, so this happens even if the function turns out to
  // be missing.
  ArchiveLibrary(library, harvest_digest(), name());
  Ref<QRNFunction> function = library->newFunctionWithName(entryName);
  if (function && VL_ENABLE_QUARN_LABEL()) {
    library->setLabel(label_);
    function->setLabel(label_);
  }
  return function;
}

// Adds the arguments in their order, because argument_offset looks up offsets by the argument's
// index.
static ArgumentLayout layout_of(const KernelArguments& arguments) {
  ArgumentLayout layout;
  for (const KernelArgumentType type : arguments.types) layout.add(type);
  return layout;
}

// The arguments are copied, not moved: parameters are evaluated in no fixed order, and a move
// could empty them before layout_of reads them.
QuarnMainProgram::QuarnMainProgram(const QuarnContext& context, std::string name, std::string source,
                                   KernelArguments arguments)
    : QuarnProgram(context, std::move(name), std::move(source), arguments, layout_of(arguments)) {}

Ref<QRNFunction> QuarnMainProgram::make_function(const QRNBinaryArchives&) {
  Ref<BWError> error;
  const Ref<QRNLibrary> library = device_->newLibraryWithSource("using namespace quarn;\n" + source(),
                                                                {.additionalCompilerArguments = "-w"}, &error);
  if (!library) {
    vl_logger_compile().log(BWLog::Error, "Quarn library creation failed: %{public}@\n", error->localizedDescription());
    return nullptr;
  }
  const Ref<QRNFunction> function = entry(library, entry_name());
  // For debugging: a handwritten function replaces the program of the same name.
  if (const Ref<BWURL> url = VL_ENABLE_QUARN_DEBUG() ? internalLibraryURL("default") : nullptr)
    if (Ref<QRNFunction> other = device_->newLibraryWithURL(url)->newFunctionWithName(name())) {
      // This point is reached only if the generated source compiled, so an override can't stand in
      // for source that doesn't.
      vl_logger_compile().log(
          BWLog::Error, "Overriding function '%{public}s' with precompiled one in default quarnlib (from %{public}@).",
          name(), url->path());
      return other;
    }
  if (!function)
    vl_logger_compile().log(BWLog::Error, "Could not get function '%{public}s' from source:\n%{public}s\n", name(),
                            source());
  return function;
}

// The layout comes from the caller here, while QuarnMainProgram derives it from its arguments.
QuarnDAG::QuarnDAG(const QuarnContext& context, std::string name, std::unique_ptr<const ConcatenatedDAGDescriptor> dag,
                   KernelOrigins origins, KernelArguments arguments, ArgumentLayout layout)
    : QuarnProgram(context, std::move(name), "", std::move(arguments), std::move(layout)),
      dag_(std::move(dag)),
      origins_(origins) {}

Ref<QRNFunction> QuarnDAG::make_function(const QRNBinaryArchives& archives) {
  const Ref<QRNLibrary> library = dag_->library(device_, entry_name(), archives);
  // Takes the library's first function, so a library that is returned must contain at least one.
  return library ? entry(library, library->functionNames().front()) : nullptr;
}

}  // namespace VL
