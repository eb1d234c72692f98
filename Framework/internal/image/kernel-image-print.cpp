// Prints kernel images for the log and for drawn graphs.
#include "core/print.h"
#include "image/image-to-node-map.h"
#include "image/kernel-images.h"

namespace VL {

void print_kernel_arguments(FILE* f, const Kernel& kernel, const ObjectArray& arguments) {
  for (size_t i = 0; i < arguments.size(); ++i) {
    const char* name = kernel.argument_name(static_cast<int32_t>(i));
    fprintf(f, "%s%s", i ? "," : "(", name ? name : "");
    if (!arguments[i] || is_any_TypeImage(arguments[i]->type())) continue;
    fprintf(f, "=");
    arguments[i]->print(f, 0);
  }
  if (!arguments.empty()) fprintf(f, ")");
}

void KernelImage::print_for_graph_core(FILE* f) const {
  fprintf(f, "%s %s", type() == Type::ColorKernelImage ? "colorkernel" : "kernel", kernel_->name());
  print_kernel_arguments(f, *kernel_, arguments_);
  if (format_ != kVLFormatNil) fprintf(f, " outputFormat=%s", name_for_format(format_));
}

// An image's only input needs no name.
static void print_kernel_details(FILE* f, const Image& image, const Kernel& kernel, const ObjectArray& arguments,
                                 const NodeText& how) {
  const char gap = how.compact ? ' ' : '\n';
  for (size_t i = 0; i < arguments.size(); ++i) {
    const Object* argument = arguments[i].get();
    const bool input = argument && is_any_TypeImage(argument->type());
    if (input && image.child_count() == 1) continue;
    const char* name = kernel.argument_name(static_cast<int32_t>(i));
    fprintf(f, "%c%s", gap, name ? name : "");
    if (input) {
      const auto* child = static_cast<const Image*>(argument);
      if (how.numbers && how.numbers->contains(child)) fprintf(f, "=(%d)", how.numbers->at(child));
    } else if (argument) {
      fprintf(f, "=");
      argument->print(f, 0);
    }
  }
  print_kernel_constants(f, kernel, gap);
  if (image.output_format() != kVLFormatNil)
    fprintf(f, "%coutputFormat=%s", gap, name_for_format(image.output_format()));
}

void KernelImage::print_for_graphviz(FILE* f, const NodeText& how) const {
  fprintf(f, "%s %s", type() == Type::ColorKernelImage ? "colorkernel" : "kernel", kernel_->name());
  print_kernel_details(f, *this, *kernel_, arguments_, how);
}

void GeneralKernelImage::print_for_graphviz(FILE* f, const NodeText& how) const {
  KernelImage::print_for_graphviz(f, how);
  groups_.print(f, how.compact ? ' ' : '\n');
}

void WarpKernelImage::print_for_graph_core(FILE* f) const {
  fprintf(f, "warpkernel %s", kernel_->name());
  print_kernel_arguments(f, *kernel_, arguments_);
  if (output_format() != kVLFormatNil) fprintf(f, " outputFormat=%s", name_for_format(output_format()));
}

void WarpKernelImage::print_for_graphviz(FILE* f, const NodeText& how) const {
  fprintf(f, "warpkernel %s", kernel_->name());
  print_kernel_details(f, *this, *kernel_, arguments_, how);
}

}  // namespace VL
