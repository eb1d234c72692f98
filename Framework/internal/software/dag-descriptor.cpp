/*
 * Holds the functions of a program as a list in which a node reads only outputs of earlier ones,
 * and runs them over a rectangle. After the functions are added, create_pipeline() works out which
 * results can share memory; execute() then sets up a Band and computes by pixels or by rows. Node
 * 0 is the destination coordinate, which the band computes itself, and the last node writes the
 * colour. In row mode, a function whose row form is absent or declines is run through its adapter
 * for each pixel.
 */
#include "software/dag-descriptor.h"

#include <algorithm>
#include <memory>

#include "core/print.h"
#include "software/kernel-runtime.h"

namespace VL {

using Input = SWRendererFunctionInputNode;

// Outputs give an empty text because print() numbers them itself.
std::string SWRendererFunctionInputNode::description() const {
  switch (kind) {
    case kTexture: return bwFormat("Texture[%zu]", index);
    case kSampler: return bwFormat("Sampler#%zu", index);
    case kBuffer: return bwFormat("Buffer[%zu]", index);
    case kThreadPosition: return "ThreadPosition";
    case kOutput:
    case kBuilderOutput: return "";
  }
  return "Unknown";
}

// The returned index is what later nodes use to refer to this output. The owner is held with the
// node, so that the object behind a compiled function lives as long as the list.
uint64_t SoftwareDAGDescriptor::add_function(const SWFunction& function, Inputs inputs, Ref<const Object> owner) {
  functions_.push_back({std::move(inputs), function, std::move(owner)});
  return functions_.size() - 1;
}

uint64_t SoftwareDAGDescriptor::add_sampler_builder(uint64_t textureSlot, uint64_t transformSlot) {
  samplerBuilders_.push_back({textureSlot, transformSlot});
  return samplerBuilders_.size() - 1;
}

bool SoftwareDAGDescriptor::has_compiled_kernels() const {
  return std::ranges::any_of(functions_, [](const SWRendererFunctionNode& f) { return static_cast<bool>(f.owner); });
}

void SoftwareDAGDescriptor::create_pipeline() {
  // For execution by pixels: store the destination coordinate only before calls where it changes.
  uint64_t stored = UINT64_MAX;
  for (size_t i = 1; i + 1 < functions_.size(); i++) {
    SWRendererFunctionNode& node = functions_[i];
    if (node.inputs.empty()) continue;
    // The last input of a node that needs a coordinate is that coordinate. If four nodes in a row
    // have the last inputs 0, 0, 3 and 0, the first, third and fourth are marked.
    node.setsDestCoord = node.inputs.back().index != stored;
    if (node.setsDestCoord) stored = node.inputs.back().index;
  }

  std::vector<size_t> lastUse(functions_.size());
  for (size_t i = 0; i < functions_.size(); i++) {
    // A result that nobody reads counts as used by its own node, so its place is free again right
    // after it.
    lastUse[i] = i;
    for (const Input& in : functions_[i].inputs)
      if (in.kind == Input::kOutput) lastUse[in.index] = i;
  }
  std::vector<uint32_t> free;
  places_.assign(functions_.size(), 0);
  placeCount_ = 0;
  for (size_t i = 0; i < functions_.size(); i++) {
    // A node takes its place before those of its inputs are freed, so it can't overwrite what it
    // is reading. In a chain of three nodes that each read just the one before, the places are 0,
    // 1 and 0, and two are enough.
    if (free.empty()) free.push_back(placeCount_++);
    places_[i] = free.back();
    free.pop_back();
    for (size_t k = 0; k <= i; k++)
      if (lastUse[k] == i) free.push_back(places_[k]);
  }
}

// The working memory of one band.
class SoftwareDAGDescriptor::Band {
 public:
  Band(const SoftwareDAGDescriptor& dag, const SWRendererFunctionArgument* arguments, const PixelSampler& destination)
      : functions_(dag.functions_),
        arguments_(arguments),
        destination_(destination),
        vertexTransform_(arguments[functions_[0].inputs[0].index].transform),
        outputs_(functions_.size()) {
    for (const SamplerBuilder& s : dag.samplerBuilders_)
      samplers_.push_back({arguments[s.texture].as<const PixelSampler*>(), arguments[s.transform].transform,
                           arguments[s.transform].extent});
  }

  void computePixel(IPoint p) {
    outputs_[0].value = {};
    // Half is added to get the pixel's centre: pixel (3, 7) is mapped from (3.5, 7.5).
    const vec2 at = mapped(vertexTransform_, {static_cast<float>(p.x) + 0.5f, static_cast<float>(p.y) + 0.5f});
    std::memcpy(&outputs_[0], &at, sizeof at);
    for (size_t i = 1; i < functions_.size(); i++) call(i, p);
  }

  // Must run once before the first computeRow(). It sets all pointers of the rows, and
  // computeRow() then changes only count and position.
  void prepareRows(const SoftwareDAGDescriptor& dag);
  void computeRow(IPoint, int count);

 private:
  struct alignas(64) Place {
    float component[4][kRowLength];
  };

  void call(size_t node, IPoint p) {
    functions_[node].function.adapter(functions_[node], arguments_, outputs_.data(), samplers_.data(),
                                      const_cast<PixelSampler*>(&destination_), p, node);
  }
  void computeRowByPixels(size_t node, const SWRow&);

  // Declared ahead of vertexTransform_ and outputs_, whose initialisers read it.
  const std::vector<SWRendererFunctionNode>& functions_;
  const SWRendererFunctionArgument* arguments_;
  const PixelSampler& destination_;
  const mat3 vertexTransform_;
  std::vector<SWRendererFunctionOutput> outputs_;
  std::vector<SamplerObj> samplers_;
  std::unique_ptr<Place[]> places_;
  std::vector<SWRow::Input> inputs_;
  std::vector<SWRow> rows_;  // one for each node
};

void SoftwareDAGDescriptor::Band::prepareRows(const SoftwareDAGDescriptor& dag) {
  places_ = std::make_unique_for_overwrite<Place[]>(dag.placeCount_);
  const auto planesOf = [&](uint64_t node) -> RowPlanes {
    auto& c = places_[dag.places_[node]].component;
    return {{c[0], c[1], c[2], c[3]}};
  };
  size_t count = 0;
  for (const SWRendererFunctionNode& node : functions_) count += node.inputs.size();
  // Rows keep pointers into inputs_, so the vector must not move while it is filled. The full
  // count is reserved for that reason.
  inputs_.reserve(count);
  for (size_t i = 0; i < functions_.size(); i++) {
    const size_t first = inputs_.size();
    // Ends up as the planes of the last input that is an output, normally the coordinate. Nodes
    // without such an input get the destination coordinate.
    RowPlanes place = planesOf(0);
    for (const Input& in : functions_[i].inputs) {
      SWRow::Input row;
      if (in.kind == Input::kOutput)
        place = row.planes = planesOf(in.index);
      else if (in.kind == Input::kSampler || in.kind == Input::kBuilderOutput)
        row.sampler = &samplers_[in.index];
      else if (in.kind != Input::kThreadPosition)
        row.slot = &arguments_[in.index];
      inputs_.push_back(row);
    }
    rows_.push_back({inputs_.data() + first,
                     planesOf(i),
                     place.component[0],
                     place.component[1],
                     0,
                     &destination_,
                     {},
                     functions_[i].function.function});
  }
}

// For functions that have no row form, or whose row form doesn't accept these inputs.
void SoftwareDAGDescriptor::Band::computeRowByPixels(size_t node, const SWRow& row) {
  const SWRendererFunctionNode& function = functions_[node];
  for (int i = 0; i < row.count; i++) {
    for (size_t k = 0; k < function.inputs.size(); k++) {
      if (function.inputs[k].kind != Input::kOutput) continue;
      const auto& c = row.inputs[k].planes.component;
      // Gathers one pixel from the planes into outputs_, where the adapter looks for it.
      outputs_[function.inputs[k].index].value = {c[0][i], c[1][i], c[2][i], c[3][i]};
    }
    // The row's coordinate is set for every pixel here, whatever setsDestCoord says, since the
    // pixels of a row follow each other within one node.
    setDC(vec2{row.x[i], row.y[i]});
    call(node, {row.position.x + i, row.position.y});
    storeInRow(row.output, i, outputs_[node].value);
  }
}

namespace {
VL_INLINE void placesOfRow(const mat3& m, IPoint p, const RowPlanes& to, int count) {
  float *x = to.component[0], *y = to.component[1];
  const float py = static_cast<float>(p.y) + 0.5f;
  VL_ROW_LOOP
  for (int i = 0; i < count; i++) {
    const vec2 at = mapped(m, {static_cast<float>(p.x + i) + 0.5f, py});
    x[i] = at.x, y[i] = at.y;
  }
}
}  // namespace

void SoftwareDAGDescriptor::Band::computeRow(IPoint p, int count) {
  // Node 0 has no function to call; its planes are filled here and have to be ready before the
  // other nodes run.
  in_best_form<placesOfRow>(vertexTransform_, p, rows_[0].output, count);
  for (size_t i = 1; i < functions_.size(); i++) {
    SWRow& row = rows_[i];
    row.count = count;
    row.position = p;
    const SWRowFunction function = functions_[i].function.row;
    if (!function || !function(row)) computeRowByPixels(i, row);
  }
}

void SoftwareDAGDescriptor::execute(const SWRendererFunctionArgument* arguments, const IRect& r,
                                    const PixelSampler& destination, bool byRows) const {
  // Both ends are exclusive, so an empty rectangle computes nothing.
  const int32_t right = r.x + static_cast<int32_t>(r.width), bottom = r.y + static_cast<int32_t>(r.height);
  Band band(*this, arguments, destination);
  if (!byRows) {
    for (IPoint p = {0, r.y}; p.y < bottom; p.y++)
      for (p.x = r.x; p.x < right; p.x++) band.computePixel(p);
    return;
  }
  // One preparation serves all strips. A width of 300 gives strips of 128, 128 and 44 pixels.
  band.prepareRows(*this);
  // Finish a strip before the next one, since neighbouring rows read the same source pixels.
  for (IPoint p = {r.x, 0}; p.x < right; p.x += kRowLength)
    for (p.y = r.y; p.y < bottom; p.y++) band.computeRow(p, std::min(kRowLength, right - p.x));
}

void SoftwareDAGDescriptor::print(FILE* stream) const {
  const size_t builders = samplerBuilders_.size();
  // Sampler builders are printed between the coordinate and the other functions, which shifts the
  // numbers. With two builders, they are #1 and #2, and function 3 is #5; the coordinate stays #0.
  const auto line = [&](size_t number, const char* name, const Inputs& inputs) {
    std::string text = bwFormat("#%zu = %s", number, name);
    for (const Input& in : inputs) {
      text += &in == inputs.data() ? "( " : ", ";
      if (in.kind == Input::kOutput)
        text += bwFormat("#%zu", in.index == 0 ? 0 : builders + in.index);
      else if (in.kind == Input::kBuilderOutput)
        text += bwFormat("#%zu", in.index + 1);
      else
        text += in.description();
    }
    fprintf(stream, "%s\n", text + (inputs.empty() ? "()" : ")"));
  };
  fprintf(stream, "// Software DAG Functions\n");
  if (functions_.empty()) return;
  fprintf(stream, "#0 = %s(%s)\n", functions_[0].function.name, functions_[0].inputs[0].description());
  for (size_t k = 0; k < builders; k++)
    line(k + 1, builtin::sampler_builder().name,
         {{samplerBuilders_[k].texture, Input::kTexture}, {samplerBuilders_[k].transform, Input::kBuffer}});
  for (size_t i = 1; i < functions_.size(); i++) line(builders + i, functions_[i].function.name, functions_[i].inputs);
  fprintf(stream, "\n");
}

}  // namespace VL
