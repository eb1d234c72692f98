// Prints kernel images for the log and for drawn graphs.
#include "core/print.h"
#include "image/kernel-images.h"

namespace VL {

// In a drawing, an image's only input needs no name.
static void print_kernel_image(FILE* f, const char* word, const Image& image, const Kernel& kernel,
                               const ObjectArray& arguments, const NodeText& how) {
  fprintf(f, "%s %s", word, kernel.name());
  print_kernel_arguments(f, kernel, arguments, how, how.compact || image.child_count() != 1);
  if (image.output_format() != kVLFormatNil)
    fprintf(f, "%coutputFormat=%s", how.compact ? ' ' : '\n', name_for_format(image.output_format()));
}

void KernelImage::print_for_graph_core(FILE* f, const NodeText& how) const {
  print_kernel_image(f, type() == Type::ColorKernelImage ? "colorkernel" : "kernel", *this, *kernel_, arguments_, how);
}

void GeneralKernelImage::print_for_graph_core(FILE* f, const NodeText& how) const {
  KernelImage::print_for_graph_core(f, how);
  if (!how.compact) groups_.print(f);
}

void WarpKernelImage::print_for_graph_core(FILE* f, const NodeText& how) const {
  print_kernel_image(f, "warpkernel", *this, *kernel_, arguments_, how);
}

}  // namespace VL
