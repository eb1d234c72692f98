/*
 * Builds the C++ source of one kernel's constant object, together with the functions and tables
 * that it points to. The constructor does the analysis: it picks the class, checks the attributes
 * and walks the parameters once, filling several comma-separated lists in step. The other methods
 * only join these lists and flags into text. Faults are gathered as diagnostics and the walk goes
 * on, so that one run shows them all; the text is fit for use only if there are none, which the
 * generator's main checks before it writes files.
 */
#include "kernel-object.h"

#include <algorithm>
#include <iterator>
#include <sstream>

#include "Quill/Print.h"
#include "cpp-printer.h"
#include "taps.h"

using namespace quill;

namespace {

// What `__attribute__((…))` can say of a kernel, besides general, outputFormat(name), blend(words) and guides(names).
constexpr struct {
  // A row here does two things: the constructor accepts the keyword, and flags() writes its flag.
  std::string_view keyword;
  const char* flag;
} kAttributes[] = {{"preservesAlpha", "kKernelPreservesAlpha"},
                   {"preservesRange", "kKernelPreservesRange"},
                   {"preservesColorSpace", "kKernelPreservesColorSpace"},
                   {"canReduceOutputChannels", "kKernelCanReduceOutputChannels"},
                   {"writesImagePlane", "kKernelWritesImagePlane"}};

// The words of `blend(…)`: where the result has pixels, then what it is when an input has none.
constexpr struct {
  std::string_view word;
  const char* value;
  // True for words that set the extent, where a later one replaces an earlier one; false for those
  // that are joined with a bitwise or.
  bool extent;
} kBlendWords[] = {{"union", "ColorKernel::kExtentUnion", true},
                   {"intersection", "ColorKernel::kExtentIntersection", true},
                   {"foreground", "ColorKernel::kExtentForeground", true},
                   {"background", "ColorKernel::kExtentBackground", true},
                   {"backgroundIfForegroundEmpty", "ColorKernel::kBackgroundIfForegroundEmpty", false},
                   {"foregroundIfBackgroundEmpty", "ColorKernel::kForegroundIfBackgroundEmpty", false},
                   {"emptyIfForegroundEmpty", "ColorKernel::kEmptyIfForegroundEmpty", false},
                   {"emptyIfBackgroundEmpty", "ColorKernel::kEmptyIfBackgroundEmpty", false},
                   // Of a foreground, a background and a mask, without which nothing of the foreground shows.
                   {"backgroundIfMaskEmpty", "ColorKernel::kBackgroundIfForegroundEmpty", false}};

// An argument's type in kernel objects, its letters in adapter names, and its code in adapters.
struct Kind {
  // An empty type means that a kernel can't take such an argument.
  std::string type, letters, code;
};
// The order matters. Samples and colours are told by their role before their base type is looked
// at, and samplers come before the wider test for images. A half3 gives half3, f3 and F3:
// precision shows in the type only, so half and float kernels share adapters. Integers, booleans
// and matrices fall through to the empty Kind.
Kind kindOfParameter(const Type& type) {
  const std::string size = type.size > 1 ? std::to_string(type.size) : "";
  if (type.role == Role::Sample) return {"sample", "s", "S"};
  if (type.role == Role::Color) return {"color", "clr", "CLR"};
  if (type.isSampler()) return {"sampler", "sr", "SR"};
  if (type.isImage()) return {"sampler2D", "sr2d", "SR2D"};
  if (type.isFloating() && !type.matrix)
    return {(type.base == Base::Half ? "half" : "float") + size, "f" + size, "F" + size};
  return {};
}

bool writesDestination(const Program& program, const Function& kernel) {
  const auto functions = withHelpers(program, kernel);
  // A write may sit in a helper, so the kernel's own body is not enough. The library test keeps a
  // function of the text that happens to be called writeImage from counting.
  return std::any_of(functions.begin(), functions.end(), [](const Function* f) {
    return f->library && (f->name == "writeImage" || f->name == "writePixel" || f->name == "writeImagePlane");
  });
}

// The words between the commas.
std::vector<std::string> wordsIn(const std::string& text) {
  std::vector<std::string> words;
  std::istringstream list(text);
  // Blanks before a word are skipped by std::ws, and those behind it are cut off here. An empty
  // list gives no words, but two commas in a row give an empty one, which the callers then refuse
  // as unknown.
  for (std::string word; std::getline(list >> std::ws, word, ',');)
    words.push_back(word.substr(0, word.find_last_not_of(" \n") + 1));
  return words;
}

void append(std::string& list, const std::string& item) { list += (list.empty() ? "" : ", ") + item; }

}  // namespace

// Keeps references to the program and the kernel, which must outlive the object.
KernelObject::KernelObject(const Program& program, const Function& kernel)
    : program_(program), kernel_(kernel), writes_(writesDestination(program, kernel)) {
  // Only a float vec2 makes a warp; a half2 is refused like any other result that isn't a vector
  // of 4.
  const bool warp = kernel.result == vectorOf(Base::Float, 2);
  if (!warp && !(kernel.result.isFloating() && kernel.result.size == 4)) refuse("a kernel returns a vec4 or a vec2");

  const auto isSampler = [](const auto& p) { return p->type.isSampler(); };
  const bool samplers = std::any_of(kernel.parameters.begin(), kernel.parameters.end(), isSampler);
  // The result decides first, so a warp stays one even with samplers or the general attribute.
  // That attribute is for kernels that have no sampler and still should not be colour kernels.
  class_ = warp                          ? "WarpKernel"
           : kernel.attribute("general") ? "GeneralKernel"
           : samplers                    ? "GeneralKernel"
                                         : "ColorKernel";
  for (const Attribute& a : kernel.attributes) {
    // outputFormat needs its arguments, because definition() puts them directly behind kVLFormat
    // to form a name.
    const bool known = a.keyword == "general" || a.keyword == "blend" || a.keyword == "guides" ||
                       (a.keyword == "outputFormat" && a.hasArguments) ||
                       std::any_of(std::begin(kAttributes), std::end(kAttributes),
                                   [&](const auto& row) { return row.keyword == a.keyword; });
    if (!known) refuse("an attribute that says nothing about kernels");
  }

  if (const Attribute* blend = kernel.attribute("blend")) setBlend(blend->arguments);
  if (const Attribute* guides = kernel.attribute("guides"))
    guides_ = imagesNamed(wordsIn(guides->arguments), "guides(...) takes the names of image arguments");

  const std::optional<std::vector<int>> taps = tapsOf(kernel);
  // Begins the adapter's name with the result, and each parameter adds its letters. A vec4 kernel
  // of a sampler, a float and a vec2 ends with f4_sr_f_f2.
  letters_ = warp ? "f2" : writes_ ? "none" : "f4";
  for (size_t i = 0; i < kernel.parameters.size(); i++) {
    const Variable& p = *kernel.parameters[i];
    const Kind kind = kindOfParameter(p.type);
    if (kind.type.empty()) {
      diagnostics_.push_back({Severity::Error, p.at, "a kernel can't take an argument of this type"});
      // Leaves the parameter out of all lists at once. The argument numbers then have a gap, which
      // does no harm as the diagnostic keeps the text from being written.
      continue;
    }
    letters_ += "_" + kind.letters;
    const std::string code = "adapter::" + kind.code;
    // tapsOf gives one number for each parameter, in the same order; a zero leaves the code as it
    // is. A sampler with 5 becomes Tapped<adapter::SR, 5>.
    append(codes_, taps && (*taps)[i] ? "Tapped<" + code + ", " + std::to_string((*taps)[i]) + ">" : code);
    append(types_, "kArgument_" + kind.type);
    append(names_, "\"" + p.name + "\"");
    const char* image = p.type.isSampler() ? "const SamplerObj*" : "const VL::PixelSampler*";
    append(parameters_, (p.type.isImage() ? image : cppType(p.type)) + " a" + std::to_string(i));
    append(arguments_, "a" + std::to_string(i));
  }
  // The coordinate is a hidden last argument, so the list of types is one longer than the kernel's
  // parameters.
  append(types_, writes_ ? "kArgument_dest_coord_priv_struct" : "kArgument_dest_coord");
  for (const Function* f : withHelpers(program, kernel))
    for (const Diagnostic& d : unsupportedIn(*f)) diagnostics_.push_back(d);
}

// Bit i stands for parameter i: if guide is the third parameter, its name gives 1 << 2, which is
// 4. Parameters past the 32nd are refused, since a shift that far has no defined result.
uint32_t KernelObject::imagesNamed(const std::vector<std::string>& names, const char* otherwise) {
  uint32_t bits = 0;
  for (const std::string& name : names) {
    const auto& all = kernel_.parameters;
    const auto p = std::find_if(all.begin(), all.end(), [&](const auto& v) { return v->name == name; });
    if (p == all.end() || !((*p)->type.isImage() || (*p)->type.role == Role::Sample) || p - all.begin() > 31)
      refuse(otherwise);
    else
      bits |= 1U << (p - all.begin());
  }
  return bits;
}

void KernelObject::setBlend(const std::string& words) {
  std::string extent = "ColorKernel::kExtentUnion", behavior;
  for (const std::string& word : wordsIn(words)) {
    const auto* row = std::find_if(std::begin(kBlendWords), std::end(kBlendWords),
                                   [&](const auto& known) { return known.word == word; });
    if (row == std::end(kBlendWords))
      refuse("blend(...) takes an extent and what happens to empty inputs");
    else if (row->extent)
      extent = row->value;
    else
      behavior += (behavior.empty() ? "" : " | ") + std::string(row->value);
  }
  // Starts with a comma because it follows the object's braced argument. Without a blend attribute
  // blend_ stays empty, and the constructor call ends after that argument.
  blend_ = ", " + extent + ", " + (behavior.empty() ? "0" : behavior);
}

std::string KernelObject::adapterName() const { return letters_; }

// The text depends on the signature alone, not on the kernel's name. Kernels with equal letters
// therefore give equal text, and the generator's map keeps one copy. A kernel that writes its
// destination still has vec4 here, as only its letters say none.
std::string KernelObject::adapter() const {
  std::string codes = letters_.substr(0, 2) == "f2" ? "vec2" : "vec4";
  for (const auto& p : kernel_.parameters) codes += ", adapter::" + kindOfParameter(p->type).code;
  return "inline constexpr SWAdapter " + letters_ + " = adapt<" + codes + ">;\n";
}

std::string KernelObject::declaration() const {
  return "extern const " + std::string(class_) + " " + kernel_.name + ";\n";
}

std::string KernelObject::flags() const {
  std::string text;
  const auto add = [&](const char* flag) { text += (text.empty() ? "" : " | ") + std::string(flag); };
  for (const auto& row : kAttributes)
    if (kernel_.attribute(row.keyword)) add(row.flag);
  // A kernel that neither asks for the output coordinate nor writes the image plane gives the same
  // result wherever its inputs are moved.
  if (!kernel_.usesDestCoord && !kernel_.attribute("writesImagePlane")) add("kKernelPositionInvariant");
  const auto isHalfImage = [](const auto& p) {
    const Type& t = p->type;
    return (t.role == Role::Sample && t.base == Base::Half) || t.base == Base::HalfSampler ||
           t.base == Base::HalfSampler2D;
  };
  if (std::any_of(kernel_.parameters.begin(), kernel_.parameters.end(), isHalfImage)) add("kKernelHalfColorInputs");
  return text.empty() ? "0" : text;
}

std::string KernelObject::definition() const {
  const std::string& name = kernel_.name;
  const std::string result = cppType(kernel_.result);
  const std::string comma = arguments_.empty() ? "" : ", ";
  std::string out;

  // The text, the function for one pixel, and the one for a row.
  out += "namespace {\nstruct " + name + "_body {\n  VL_INLINE static " + result + " at(";
  // Each parameter can end with a comma, since destCoord always follows, even for a kernel without
  // parameters.
  for (size_t i = 0; i < kernel_.parameters.size(); i++) {
    const Type& type = kernel_.parameters[i]->type;
    out += (type.isImage() ? "const auto&" : cppType(type)) + " a" + std::to_string(i) + ", ";
  }
  out += "vec2 destCoord) { return " + cppName(kernel_) + "(" + arguments_;
  // Every body takes the coordinate, whether its kernel uses it or not, so that all have the same
  // form; it is passed on only to a function that was printed with that extra parameter.
  if (kernel_.usesDestCoord) out += comma + "destCoord";
  out += "); }\n};\n}\n";
  out += "namespace vlkernel {\n" + result + " " + name + "(" + parameters_ + ") { return " + name + "_body::at(" +
         arguments_ + comma + "*VL::getDC()); }\n}\n";

  // One tapped argument is enough to choose tap_form for the whole kernel.
  const bool tapped = codes_.find("Tapped") != std::string::npos;
  const Attribute* format = kernel_.attribute("outputFormat");
  out += "namespace VL {\n";
  out += "constexpr KernelArgumentType " + name + "_types[] = {" + types_ + "};\n";
  // The closing nullptr stands at the index of the coordinate in the list of types, so both arrays
  // have the same length.
  out += "constexpr const char* " + name + "_names[] = {" + names_ + (names_.empty() ? "" : ", ") + "nullptr};\n";
  // The kernel's text goes into a raw string, where its quotes, brackets and line breaks need no
  // escapes. For the return type writes_ is asked first, because a kernel that writes its
  // destination still has a vec4 result in its text.
  out += std::string("VL_BUILTIN_KERNEL const ") + class_ + " " + name + "({\"" + name + "\", R\"~~~~(" +
         printKernel(program_, kernel_) + ")~~~~\",\n  {reinterpret_cast<void*>(&vlkernel::" + name + "), " + letters_ +
         ", \"" + name + "\", " + (tapped ? "tap_form<" : "row_form<") + name + "_body" +
         (codes_.empty() ? "" : ", " + codes_) + ">},\n  KernelReturnType::" +
         (writes_            ? "None"
          : result == "vec2" ? "Float2"
                             : "Float4") +
         ", " + name + "_types, " + name + "_names, " + flags() + ", kVLFormat" + (format ? format->arguments : "Nil") +
         (guides_ ? ", " + std::to_string(guides_) : "") + "}" + blend_ + ");\nVL_LIST_KERNEL(" + name + ")\n}\n\n";
  return out;
}
