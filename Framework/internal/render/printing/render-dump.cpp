/*
 * Writes the pixels of a finished render, or of an intermediate result on the way, to files whose
 * names tell process, node and region. Both dump functions check the settings and the context
 * before they do any work. What was written is logged by `tell`. For texture files, the result of
 * name_for_dumps is handed to dump_intermediate.
 */
#include "render/printing/render-dump.h"

#include <unistd.h>

#include "Lattix/ColorSpace.h"
#include "core/log.h"
#include "core/settings.h"
#include "device/main-program.h"
#include "format/platform-format.h"
#include "render/printing/graph-print.h"
#include "surface/surface-dump.h"

namespace VL {

// "<folder>/<process>_<what>_<number>_<x>_<y>_<width>_<height>"
static std::string path_of(const char* what, NodeIndex number, const LXRect& r) {
  // Cuts off fractions towards zero: 10.7 becomes 10, and -0.5 becomes 0.
  const auto whole = [](double v) { return static_cast<int64_t>(v); };
  return bwFormat("%s/%d_%s_%d_%d_%d_%d_%d", VL_TEMP_DIR(), getpid(), what, number, whole(r.x), whole(r.y),
                  whole(r.width), whole(r.height));
}

// Logs only files that were written; a failure passes silently.
static void tell(bool written, const char* what, const std::string& path) {
  if (written) vl_logger_render().log(BWLog::Default, "Dumped %{public}s to: %{public}s\n", what, path);
}

void dump_output(const Context& context, RenderTask& task, const std::function<Ref<LXImage>()>& show) {
  // The wait comes last because it blocks: the cheaper checks spare renders that aren't dumped. If
  // it returns true, nothing is written.
  if (!VL_PRINT_TREE_dump_outputs() || !task.error().empty() || !print_tree_asks_for(context) ||
      task.waitUntilCompleted())
    return;
  const std::string path = path_of("output", task.node->index(), task.rect) + ".png";
  tell(WriteLXImageToFile(show(), path), "output", path);
}

std::string name_for_dumps(const ProgramNode& node) {
  constexpr size_t kLongest = 160;  // cuts the program's name, which contains the names of all its kernels
  // Empty if no texture files are wanted, since only their names use it.
  if (!VL_PRINT_TREE_dump_bqrn_intermediates()) return {};
  const MainProgram* program = node.mainProgram().program;
  return program && !program->name().empty() ? program->name().substr(0, kLongest) : "intermediate";
}

void dump_intermediate(const Context& context, const intermediate_t& made, NodeIndex number,
                       const std::string& programName) {
  const bool picture = VL_PRINT_TREE_dump_intermediates(), raw = VL_PRINT_TREE_dump_raw_intermediates(),
             texture = VL_PRINT_TREE_dump_bqrn_intermediates();
  if (!(picture || raw || texture) || !made.surface || !print_tree_asks_for(context)) return;
  const Ref<Plexa>& surface = made.surface.surface();
  if (!PlexaGetBaseAddress(surface)) return;  // the pixels are in a texture
  const std::string path = path_of("intermediate", number, made.roi);
  const double width = made.roi.width, height = made.roi.height;
  if (picture) {
    // Deep formats are written as linear sRGB, the others as sRGB with its transfer curve.
    const bool deep = format_is_deep(format_from_Plexa(surface));
    const auto space = LXColorSpaceCreateWithName(deep ? kLXColorSpaceLinearSRGB : kLXColorSpaceSRGB);
    tell(SurfaceCroppedWriteToFile(surface, space, path + ".png", width, height), "intermediate", path + ".png");
  }
  if (raw)
    tell(SurfaceCroppedWriteRawToFile(surface, (path + ".raw").c_str(), width, height), "raw intermediate",
         path + ".raw");
  if (texture) {
    // The program's name takes the place of "intermediate" in this path.
    const std::string file = path_of(programName.c_str(), number, made.roi) + ".bqrn";
    tell(SurfaceCroppedWriteBqrnToFile(surface, file.c_str(), width, height), "bqrn intermediate", file);
  }
}

}  // namespace VL
