// A graph of kernels becomes one program: each node is computed once for each position at which it is needed, in plain
// steps with one call each.
#include <algorithm>
#include <map>
#include <unordered_set>

#include "Quill/Graph.h"
#include "Quill/Print.h"

namespace quill {
namespace {

using Kind = GraphNode::Kind;

// How a kernel writes the destination itself: the parameters that its functions get for that, the arguments by which
// they pass these on and those from the main function, and what the standard library's write functions become.
struct Writing {
  // mainArguments are names that exist only in the main function, while arguments are the names of
  // the parameters themselves, for calls from one writing function to another.
  const char *parameters, *arguments, *mainArguments;
  // The text follows the name in a `#define`, so it begins with the macro's own parameters.
  struct Way {
    std::string_view name;
    const char* text;
  } ways[8];
};

// The macros name `_outputTexture` and the other parameters directly, so they work only inside
// functions that have these. That is why every function that leads to a write must be in writers_.
// The main arguments are names that openCLMain() declares, and both must change together. The
// macros take `_dc` because calls pass the position last.
constexpr Writing kOpenCLWriting = {
    "write_only image2d_t _outputTexture, write_only image2d_t _outputTexturePlane, int2 _writeLoc",
    "_outputTexture, _outputTexturePlane, _writeLoc",
    "out, out1, _writeLoc",
    {{"writeImage", "(c, p, _dc) _write(_outputTexture, p, c)"},
     {"writeImageWidth", "(_dc) get_image_width(_outputTexture)"},
     {"writeImageHeight", "(_dc) get_image_height(_outputTexture)"},
     {"writeImagePlane", "(c, p, _dc) _write(_outputTexturePlane, p, c)"},
     {"writePixel", "(r, g, b, a, p, _dc) _write(_outputTexture, p, (float4)(r, g, b, a) / 255.0f)"},
     {"writeCoord", "(_dc) convert_float2(_writeLoc)"}}};
// A fragment can only write its own pixel. The second plane gets a value for each pixel, and the backend averages
// these.
constexpr Writing kOpenGLWriting = {"",
                                    "",
                                    "",
                                    {{"writeImage", "(c, p) gl_FragData[0] = c"},
                                     {"writeImageWidth", "() _outputSize.x"},
                                     {"writeImageHeight", "() _outputSize.y"},
                                     {"writeImagePlane", "(c, p) gl_FragData[1] = c"},
                                     {"_vl_writeImagePlaneMean", "(c, p, rows) gl_FragData[1] = c"},
                                     {"writePixel", "(r, g, b, a, p) gl_FragData[0] = vec4(r, g, b, a) / 255.0"},
                                     {"writeCoord", "() floor(gl_FragCoord.xy)"}}};
// Here the main arguments refer to the parameters of quarnMain() and to the `_wc` that it
// computes.
constexpr Writing kQuarnWriting = {
    "texture2d<float, access::write> _outputTexture, texture2d<float, access::write> _outputTexturePlane, uint2 _wc",
    "_outputTexture, _outputTexturePlane, _wc",
    "outputTexture, outputTexture1, _wc",
    {{"writeImage", "(c, p, _dc) _outputTexture.write(c, uint2(p))"},
     {"writeImageWidth", "(_dc) int(_outputTexture.get_width())"},
     {"writeImageHeight", "(_dc) int(_outputTexture.get_height())"},
     {"writeImagePlane", "(c, p, _dc) _outputTexturePlane.write(c, uint2(p))"},
     {"writePixel", "(r, g, b, a, p, _dc) _outputTexture.write(float4(r, g, b, a) / 255.0, uint2(p))"},
     {"writeCoord", "(_dc) float2(_wc)"},
     {"_vl_writeImagePlaneMean", "(c, p, rows, _dc) _outputTexturePlane.write_mean(c, uint2(p), rows)"}}};

// Every target other than OpenCL and GLSL gets Quarn's way.
const Writing* writingOf(Target target) {
  return target == Target::OpenCL ? &kOpenCLWriting : target == Target::GLSL ? &kOpenGLWriting : &kQuarnWriting;
}

// run() evaluates the root, and evaluate() and call() go down to its inputs. A call appends its
// own step after those of its arguments, so steps_ is always in an order in which it can run.
// Definitions are collected on the way in separate strings, which run() joins at the end. The
// counters and texts are never reset, so an object is good for one run.
class Synthesis {
 public:
  Synthesis(Graph& graph, Target target, bool inlineFunctions)
      : graph_(graph), target_(target), writing_(graph.writesDestination ? writingOf(target) : nullptr) {
    style_.target = target;
    style_.inlineFunctions = inlineFunctions && target != Target::GLSL;
    style_.names = &names_;
    style_.helpers = &helpers_;
    // Without parameters to hand on, style_.writers stays null and the printer adds nothing to any
    // function.
    if (writing_ && *writing_->parameters) {
      style_.writers = &writers_;
      style_.writerParameters = writing_->parameters;
      style_.writerArguments = writing_->arguments;
    }
  }
  std::string run();

 private:
  // The name of the node's result at the position, after the steps that compute it.
  std::string evaluate(GraphNode& node, const std::string& position);
  // Appends the step that calls the node's function, and returns resultName, the variable that the
  // step declares. A node that doesn't fit its function sets failed_ and gives an empty name.
  std::string call(GraphNode& node, const std::string& position, const char* resultName);
  void bindGiven(const GraphNode& node, const Type& wanted, std::string& arguments) const;
  std::string typeOf(const Type& type) const { return typeText(type, target_); }

  void addFunctions(const Function& f);
  const Writing::Way* wayToWrite(const Function& f) const;
  template <class Item, class Print, class Key>
  void addOnce(const Item& item, const Print& print, const Key& key, std::string& out);

  // The main functions declare the inputs with the types that call() has stored in the nodes, so
  // they can only be printed after the root is evaluated.
  std::string openCLMain(const std::string& result) const;
  std::string openGLMain(const std::string& result) const;
  std::string quarnMain(const std::string& result) const;

  Graph& graph_;
  const Target target_;
  const Writing* const writing_;  // null unless the root's kernel writes the destination
  PrintStyle style_;
  std::unordered_map<const void*, std::string> names_;
  std::set<std::string_view> helpers_;
  std::unordered_set<const void*> added_;     // functions and constants that are printed already
  std::map<std::string, std::string> texts_;  // printed definitions by signature
  std::unordered_set<const Function*> writers_;
  std::string constants_, library_, functions_, steps_;

  // Positions are told apart by the names of their variables, not by their values: a node needed
  // at `p0` and at `p1` has two entries and two steps.
  std::map<std::pair<const GraphNode*, std::string>, std::string> values_;
  std::map<std::string, std::string> types_;  // types of the computed values, by name
  int results_ = 0, positions_ = 0;
  // An error only sets this and the work goes on; run() then throws away the whole text.
  bool failed_ = false;
};

// Kernels may come from different texts: equal definitions are printed once, others of the same name get a number.
template <class Item, class Print, class Key>
void Synthesis::addOnce(const Item& item, const Print& print, const Key& key, std::string& out) {
  // The address settles the common case, the same definition needed again, without printing it.
  if (!added_.insert(&item).second) return;
  // Say two texts define different functions `blur` with the same parameters. The second finds the
  // first one's text under its key, is renamed to `blur_2` and printed anew, since both its text
  // and its key contain the name. A third that equals the second goes the same way, finds its own
  // text under `blur_2` and adds nothing, but keeps that name for its calls.
  for (int n = 2;; ++n) {
    const std::string text = print(item, style_);
    // emplace leaves an existing entry as it is, so known is the earlier text if there was one and
    // the new text otherwise.
    const auto [known, isNew] = texts_.emplace(key(), text);
    if (isNew) out += text;
    if (known->second == text) return;
    names_[&item] = allowedName(item.name, target_) + "_" + std::to_string(n);
  }
}

void Synthesis::addFunctions(const Function& f) {
  const Program& program = graph_.compiler().program();
  if (added_.count(&f)) return;
  const std::vector<const Function*> needed = withHelpers(program, f);
  // Constants come before functions because they may be renamed here, and a function's text
  // contains the names of the constants it uses.
  for (const Variable* v : constantsOf(program, needed)) {
    const auto key = [&] { return names_.count(v) ? names_[v] : v->name; };
    addOnce(*v, printConstant, key, constants_);
  }
  const auto add = [&](const Function& function, std::string& out) {
    // The key has the name and the types of the parameters, so overloads don't count as a clash.
    // The result type isn't part of it: functions that differ only there are different texts under
    // one key, and the later one gets a number.
    const auto key = [&] {
      std::string types = functionName(function, style_) + "(";
      for (const auto& p : function.parameters) {
        // The types of image parameters are the same in half and in full precision.
        const std::vector<ImagePart> parts = imageParts(p->type, target_);
        for (const ImagePart& part : parts) types += std::string(part.type) + ",";
        if (parts.empty()) types += typeOf(p->type) + ",";
      }
      return types;
    };
    addOnce(function, printFunction, key, out);
  };
  // Needs callees before their callers: the test for writers below looks only at functions that
  // earlier rounds have marked.
  for (const Function* h : needed) {
    // A macro replaces the function, whose own body is never printed.
    if (const Writing::Way* way = wayToWrite(*h)) {
      if (added_.insert(h).second) library_ += "#define " + std::string(way->name) + way->text + "\n";
      continue;
    }
    // Whoever calls a writer becomes one, so the mark climbs from the macros to the node's
    // function. It must be set before add(), because the printer reads it for the additional
    // parameters.
    for (const Function* c : h->calls)
      if (wayToWrite(*c) || writers_.count(c)) writers_.insert(h);
    add(*h, h->library ? library_ : functions_);
  }
}

// Null in a graph that doesn't write the destination itself, so there functions of these names are
// printed like any others.
const Writing::Way* Synthesis::wayToWrite(const Function& f) const {
  if (writing_)
    for (const Writing::Way& way : writing_->ways)
      if (way.name == f.name) return &way;
  return nullptr;
}

// Appends an input of the program, in the form in which its functions take it.
void Synthesis::bindGiven(const GraphNode& node, const Type& wanted, std::string& arguments) const {
  // The names are made of the node's index, and the main functions build the same ones for their
  // declarations.
  const std::string index = std::to_string(node.index);
  const bool quarn = target_ == Target::Quarn;
  if (!wanted.isImage()) {
    if (graph_.imagesInArrays && node.kind == Kind::Matrix)
      arguments += "_transforms[" + index + "]";
    else
      arguments += (quarn ? "params." : "") + std::string(node.kind == Kind::Uniform ? "_u" : "_t") + index;
    // The parameter itself is a float16. openCLMain() makes a matrix of it under this longer name.
    if (target_ == Target::OpenCL && wanted.matrix) arguments += "_matrix";
    return;
  }
  static constexpr const char* kArrays[] = {"_samplers[", "_transforms[", "_extents["};
  const std::string name = (node.kind == Kind::Image ? "_i" : "_s") + index;
  const std::vector<ImagePart> parts = imageParts(wanted, target_);
  for (size_t i = 0; i < parts.size(); ++i) {
    if (i) arguments += ", ";
    // In GLSL the parts of input 2 are `_samplers[2]`, `_transforms[2]` and `_extents[2]`, so
    // imageParts() must give them in the order of kArrays. In Quarn, the texture and its sampler
    // are parameters of the main function, but the third part is a field of Params.
    if (target_ == Target::GLSL && (node.kind == Kind::Sampler || graph_.imagesInArrays))
      arguments += kArrays[i] + index + "]";
    else
      arguments += (quarn && i == 2 ? "params." : "") + name + parts[i].suffix;
  }
}

std::string Synthesis::call(GraphNode& node, const std::string& position, const char* resultName) {
  const Function* f = node.function;
  if (!f || f->parameters.size() != node.children.size()) {
    failed_ = true;
    return "";
  }
  // Must come before the step's text: it decides the function's final name and whether it is a
  // writer.
  addFunctions(*f);

  std::string arguments;
  for (size_t i = 0; i < node.children.size(); ++i) {
    GraphNode& child = *node.children[i];
    const Type wanted = f->parameters[i]->type.plain();
    const bool isImage = child.kind == Kind::Sampler || child.kind == Kind::Image;
    // An image where the function wants a value, or the reverse, makes the whole program fail.
    if (wanted.isImage() != isImage) failed_ = true;
    if (i) arguments += ", ";
    if (isImage || child.kind == Kind::Uniform || child.kind == Kind::Matrix) {
      // This is also the type with which the main function declares the input.
      child.type = wanted;  // the function knows best in which form it takes its argument
      bindGiven(child, wanted, arguments);
    } else {
      // Kernels may take some colours in full and some in half precision.
      const std::string value = evaluate(child, position), type = typeOf(wanted);
      // A result of another type is wrapped in a conversion, such as `float4(r2)`. `p0` has no
      // entry in types_, so it is passed on as it is.
      arguments += types_.contains(value) && types_[value] != type ? type + "(" + value + ")" : value;
    }
  }
  // GLSL functions read the position from the global `_dc` instead of a parameter. It has to be
  // set here, after the steps of the arguments, because those may have set it to other positions.
  if (target_ != Target::GLSL)
    arguments += (arguments.empty() ? "" : ", ") + position;
  else if (f->usesDestCoord)
    steps_ += "  _dc = " + position + ";\n";
  // These come last, as Printer::function() puts the parameters in its headings.
  if (style_.writers && writers_.count(f)) arguments += ", " + std::string(writing_->mainArguments);
  const std::string text = functionName(*f, style_) + "(" + arguments + ");\n";
  if (f->result.base != Base::Void) {
    // The type is stored along with the declaration, so that later calls can tell whether they
    // must convert this result.
    steps_ += "  " + (types_[resultName] = typeOf(f->result)) + " " + resultName + " = " + text;
  } else {
    // A function without a result still needs a variable of the expected name, as other steps may
    // refer to it. It gets zeroes, which OpenCL writes as a cast, `(float4)(0)`, and the others as
    // `float4(0)`.
    const std::string type = typeOf(vectorOf(Base::Float, 4));
    steps_ += "  " + text + "  " + type + " " + resultName + " = " +
              (target_ == Target::OpenCL ? "(" + type + ")" : type) + "(0);\n";
  }
  return resultName;
}

std::string Synthesis::evaluate(GraphNode& node, const std::string& position) {
  // A position needs no step: it is the variable that the caller named.
  if (node.kind == Kind::Position) return position;
  const auto key = std::make_pair(static_cast<const GraphNode*>(&node), position);
  if (const auto found = values_.find(key); found != values_.end()) return found->second;
  std::string value;
  // The first child computes a new position from the old one, and the second is then evaluated
  // there. At `p0`, a step declares `p1` and everything below the second child uses `p1`. The
  // update's own result is the second child's.
  if (node.kind == Kind::PositionUpdate && node.children.size() == 2 && node.children[0] && node.children[1]) {
    const std::string name = "p" + std::to_string(++positions_);
    value = evaluate(*node.children[1], call(*node.children[0], position, name.c_str()));
  } else if (node.kind <= Kind::SampleTransform) {
    // Relies on the order of Kind: all kinds up to SampleTransform are computed by a call. The
    // number is taken before the arguments are evaluated, so a root of this kind is `r0` although
    // its step comes last.
    const std::string name = "r" + std::to_string(results_++);
    value = call(node, position, name.c_str());
  } else {
    failed_ = true;
  }
  return values_[key] = value;
}

std::string Synthesis::run() {
  if (!graph_.root) return "";
  // Fills all the strings and sets that are joined below, so it has to come first. The main
  // function must declare `p0`.
  const std::string result = evaluate(*graph_.root, "p0");
  if (failed_) return "";
  // OpenCL's macros call `_write` in their fixed text, which never goes through Printer::helper(),
  // so it has to be requested by hand.
  if (writing_) helpers_.insert("_write");
  std::string out = target_ == Target::Quarn  ? "#include <quarn_stdlib>\nusing namespace quarn;\n"
                    : target_ == Target::GLSL ? "varying highp vec2 p0;\nhighp vec2 _dc;\n"
                                              : "";
  if (writing_ && target_ == Target::GLSL) out += "uniform ivec2 _outputSize;\n";
  // Each part may use only what stands before it: constants use helpers, the library uses
  // constants, and the kernels' functions use all of these.
  out += helperTexts(target_, helpers_, graph_.sampled) + constants_ + library_ + functions_;
  return out + (target_ == Target::OpenCL ? openCLMain(result)
                : target_ == Target::GLSL ? openGLMain(result)
                                          : quarnMain(result));
}

// OpenCL sets arguments by number, so the host must follow this order exactly: the fixed
// parameters, then those of each node in the order of nodes().
std::string Synthesis::openCLMain(const std::string& result) const {
  std::string header = "kernel void " + graph_.entryPoint + "(write_only image2d_t out, " +
                       (writing_ ? "write_only image2d_t out1, " : "") +
                       "float4 outputRect, float4 vertexTransform0, float4 vertexTransform1";
  std::string matrices;
  for (const auto& node : graph_.nodes()) {
    const std::string index = std::to_string(node->index);
    // Images arrive as a pointer with four integers beside it, and samplers also have two rows of
    // a transform and an extent.
    if (node->kind == Kind::Image) header += ", global const uchar* _i" + index + ", int4 _i" + index + "_sampler";
    if (node->kind == Kind::Sampler) {
      const std::string name = "_s" + index;
      header += ", global const uchar* " + name + ", int4 " + name + "_sampler, float4 " + name +
                "_transform0, float4 " + name + "_transform1, float4 " + name + "_extent";
    }
    if (node->kind != Kind::Uniform && node->kind != Kind::Matrix) continue;
    const std::string name = (node->kind == Kind::Uniform ? "_u" : "_t") + index;
    header += node->type.matrix ? ", float16 " + name : ", " + typeOf(node->type) + " " + name;
    if (!node->type.matrix) continue;
    // Matrices arrive in sixteen floats; those with three columns have four floats for each.
    static constexpr const char* kColumns[][4] = {
        {"s01", "s23"}, {"s012", "s456", "s89a"}, {"s0123", "s4567", "s89ab", "scdef"}};
    // Works for sizes 2 to 4. A matrix of size 3 takes `s012`, `s456` and `s89a`, and so skips
    // `s3` and `s7`, the unused fourth floats of its first columns.
    matrices += "  const " + typeOf(node->type) + " " + name + "_matrix = {{";
    for (int c = 0; c < node->type.size; ++c)
      matrices += (c ? ", " : "") + name + "." + kColumns[node->type.size - 2][c];
    matrices += "}};\n";
  }
  // Clamps to the greatest half float, because the driver would convert larger numbers to infinity.
  const std::string write =
      "  float4 _c = " + result +
      ";\n  if (get_image_channel_data_type(out) == CLK_HALF_FLOAT)\n"
      "    _c = select(_c, copysign((float4)(65504.0f), _c), isgreater(fabs(_c), (float4)(65504.0f)) & isfinite(_c));\n"
      "  write_imagef(out, _writeLoc, _c);\n";
  // Work items beyond the width and height in outputRect leave at once. The position is taken at
  // the pixel's centre: pixel 0 with an offset of 10 gives 10.5, and two dot products with the
  // rows of the transform make `p0` of it. The matrices stand before the steps because these use
  // them. A kernel that writes the destination itself has no final write.
  return header +
         ") {\n  const int2 _writeLoc = (int2)(get_global_id(0), get_global_id(1));\n"
         "  if (_writeLoc.x >= outputRect.z || _writeLoc.y >= outputRect.w) return;\n"
         "  const float3 d = (float3)(convert_float2(_writeLoc) + 0.5f + outputRect.xy, 1.0f);\n"
         "  const float2 p0 = (float2)(dot(d, vertexTransform0.xyz), dot(d, vertexTransform1.xyz));\n" +
         matrices + steps_ + (writing_ ? "" : write) + "}\n";
}

std::string Synthesis::openGLMain(const std::string& result) const {
  std::string uniforms;
  int samplers = 0;
  for (const auto& node : graph_.nodes()) {
    const std::string index = std::to_string(node->index);
    const bool inArray = node->kind == Kind::Sampler || (graph_.imagesInArrays && node->kind == Kind::Image);
    // The arrays are indexed by the node's index, so their length follows from the highest one:
    // with samplers 0 and 3 it is 4, and the elements between stay unused.
    if (inArray) samplers = std::max(samplers, node->index + 1);
    // What lives in an array must not get a uniform of its own as well.
    if (inArray || (graph_.imagesInArrays && node->kind == Kind::Matrix)) continue;
    if (node->kind == Kind::Image) uniforms += "uniform lowp sampler2D _i" + index + ";\n";
    if (node->kind == Kind::Uniform || node->kind == Kind::Matrix)
      uniforms += "uniform highp " + typeOf(node->type) + (node->kind == Kind::Uniform ? " _u" : " _t") + index + ";\n";
  }
  if (samplers) {
    const std::string length = " [" + std::to_string(samplers) + "];\n";
    uniforms += "uniform highp sampler2D _samplers" + length + "uniform highp mat3 _transforms" + length +
                "uniform highp vec4 _extents" + length;
  }
  // GLSL doesn't allow a shader to assign both gl_FragColor and gl_FragData, so a kernel that
  // writes for itself gets no final assignment. Its first output is cleared beforehand, because it
  // may leave some pixels unwritten.
  return uniforms + "void main() {\n" + (writing_ ? "  gl_FragData[0] = vec4(0);\n" : "") + steps_ +
         (writing_ ? "" : "  gl_FragColor = " + result + ";\n") + "}\n";
}

// The fields of Params follow the order of nodes(), and the caller's buffer must have the same
// layout. With a negative height only the place of writing is mirrored, not `p0`: for a height of
// -4 and no offset, row 0 is written to 0 + 4 - 1 - 0 = 3, and row 3 to 3 + 3 - 6 = 0.
std::string Synthesis::quarnMain(const std::string& result) const {
  std::string fields = "struct Params {\n  float4 outputRect;\n  float3x3 vertexTransform;\n", textures;
  // Counts samplers and images together, apart from the nodes' indices, so that the numbers have
  // no gaps. The first input gets texture 1 and sampler 0, the next one texture 2 and sampler 1.
  int images = 0;
  for (const auto& node : graph_.nodes()) {
    const std::string index = std::to_string(node->index);
    if (node->kind == Kind::Uniform || node->kind == Kind::Matrix)
      fields += "  " + typeOf(node->type) + (node->kind == Kind::Uniform ? " _u" : " _t") + index + ";\n";
    if (node->kind != Kind::Sampler && node->kind != Kind::Image) continue;
    const std::string name = (node->kind == Kind::Sampler ? "_s" : "_i") + index;
    if (node->kind == Kind::Sampler) fields += "  float4x4 " + name + "_transform;\n";
    textures += " texture2d<float> " + name + " [[texture(" + std::to_string(images + 1) + ")]], sampler " + name +
                "_sampler [[sampler(" + std::to_string(images) + ")]],";
    ++images;
  }
  // Outputs have no explicit texture indices, and get those that the inputs leave free.
  return fields + "};\nkernel void " + graph_.entryPoint + "(texture2d<float, access::write> outputTexture," +
         (writing_ ? " texture2d<float, access::write> outputTexture1," : "") + textures +
         " constant Params& params [[buffer(0)]], uint2 gid [[thread_position_in_grid]]) {\n"
         "  if (gid.x >= abs(params.outputRect.z) || gid.y >= abs(params.outputRect.w)) return;\n"
         "  float2 p0 = (float3(float2(gid) + 0.5 + params.outputRect.xy, 1.0) * params.vertexTransform).xy;\n"
         // A negative height turns the output upside down.
         "  int2 location = int2(gid) + int2(params.outputRect.xy);\n"
         "  if (params.outputRect.w < 0) location.y += int(-params.outputRect.w) - 1 - 2 * int(gid.y);\n"
         "  uint2 _wc = uint2(location);\n" +
         steps_ + (writing_ ? "" : "  outputTexture.write(float4(" + result + "), _wc);\n") + "}\n";
}

}  // namespace

// Gives an empty string if there is no root or a node doesn't fit its function. Each call starts
// afresh, but it stores types in the graph's input nodes, so the graph isn't left untouched.
std::string Graph::print(Target target, bool inlineFunctions) {
  return Synthesis(*this, target, inlineFunctions).run();
}

}  // namespace quill
