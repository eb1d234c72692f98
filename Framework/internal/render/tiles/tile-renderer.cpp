#include "render/tiles/tile-renderer.h"

#include <algorithm>

#include "core/stack.h"
#include "core/timer.h"
#include "device/context.h"
#include "graph/nodes/processors/processor-node.h"
#include "render/direct-output.h"
#include "render/printing/render-dump.h"
#include "render/textures/shared-results.h"
#include "render/tiles/memory-load.h"

namespace VL {

namespace {

// An input of one pass: a region of another program or of a source, and the link that requested it.
struct PassInput {
  roiKey key;
  parentROI link;
};

// A region of a program while it is rendered, pass by pass.
struct Region {
  ProgramNode& program;
  const roiKey key;
  const bool isRoot;  // whether the result goes to the destination
  const TextureManager::Request request;
  Intermediate result;  // none for the root, nor for others before a pass needs it
  const bool isThere;   // the pixels are those of an earlier render
};

class TileRenderer {
 public:
  TileRenderer(Context&, TileTask&, SharedResults&);

  // False after an error. Programs that read the region are not rendered then.
  bool render(const roiKey&, bool isRoot);
  void abandon();
  void clear_up();

 private:
  bool goes_on();  // false if the application has aborted the render
  std::vector<PassInput> inputs_of_pass(ProgramNode&, const parentROI& self);
  bool render_inputs(const std::vector<PassInput>&);
  bool render_pass(Region&, const parentROI& self);
  Intermediate make_intermediate(const Region&);
  void issue(const Region&, const parentROI& self, const std::vector<PassInput>&);
  void withdraw(const roiKey&, const parentROI& link);
  void make_room(uint64_t bytes);

  Context& context_;
  TileTask& task_;
  TextureManager& textures_;
  SharedResults& shared_;
  // Set while the inputs of a shared result are rendered, which later tiles don't need.
  bool belowShared_ = false;
  std::vector<std::weak_ptr<intermediate_t>> made_;
  std::set<const Node*> awaited_;  // processors that start when their inputs are complete, and all below them
};

TileRenderer::TileRenderer(Context& c, TileTask& t, SharedResults& shared)
    : context_(c), task_(t), textures_(c.texture_manager()), shared_(shared) {
  GraphObject::traverse_unique(static_cast<Node*>(t.program.get()), [&](Node* node, int32_t) {
    const auto* program = object_cast<ProgramNode>(node);
    const ProcessorNode* processor = program ? ProcessorNode::from(program->root()) : nullptr;
    if (processor && processor->processor().synchronizeInputs)
      GraphObject::traverse_unique(node, [&](Node* below, int32_t) { awaited_.insert(below); });
  });
}

bool is_read_by_processor(const Node& node) {
  for (const auto& entry : node.rois())
    for (const parentROI& link : entry.parents)
      if (auto* reader = object_cast<ProgramNode>(link.node); reader && ProcessorNode::from(reader->root()))
        return true;
  return false;
}

// The number of passes for a tile. A processor that reads several regions of an input runs once for each.
int32_t passes_of_tile(ProgramNode& program, int32_t region, int32_t tile) {
  int32_t last = 0;
  const auto visit = [&](const parentROI& link, int32_t) { last = std::max(last, link.regionIndex); };
  for (int32_t c = 0; c < program.child_count(); ++c) {
    const parentROI asked{.node = &program, .roiIndex = region, .tileIndex = tile, .childIndex = c};
    program.child(c)->rois().findParentROI(asked, visit);
    program.child(c)->rois().findRetiredParentROI(asked, visit);
  }
  return last + 1;
}

// The regions of the program's inputs that this tile's pass requested, those nearest to the root first.
std::vector<PassInput> TileRenderer::inputs_of_pass(ProgramNode& program, const parentROI& self) {
  std::multimap<uint32_t, PassInput> byDistance;
  for (int32_t c = 0; c < program.child_count(); ++c) {
    Node* input = program.child(c);
    parentROI wanted = self;
    wanted.childIndex = c;
    for (int32_t r = 0; r < input->rois_count(); ++r) {
      input->rois().restore(r, wanted);
      for (const parentROI& link : input->rois()[r].parents)
        if (link == wanted) byDistance.emplace(input->rois().maxParentDistance(), PassInput{{input, r}, link});
    }
  }
  std::vector<PassInput> inputs;
  for (auto& [distance, input] : byDistance) inputs.push_back(input);
  return inputs;
}

bool TileRenderer::render_inputs(const std::vector<PassInput>& inputs) {
  for (const PassInput& input : inputs) {
    Node& node = *input.key.node;
    if (LXRectIsEmpty(node.roi(input.key.roi)) || is_image_type(node.type())) continue;
    if (textures_.get_intermediate_for_node(input.key)) continue;
    bool rendered = false;
    with_stack_room([&] { rendered = render(input.key, false); });
    if (!rendered) return false;
  }
  return true;
}

// Makes room for the next intermediate: waits for work whose memory can then be reused, and frees what can be computed
// again.
void TileRenderer::make_room(uint64_t bytes) {
  const bool limited = context_.intermediateMemoryTargetMB || context_.memoryLimitMB || VL_RENDER_MB_LIMIT();
  const uint64_t limit = limited ? context_.bytesLimit() : context_.max_device_memory() / 2;
  const uint64_t own = GetSurfaceCacheNonVolatileSizeForContext(context_.index());
  const uint64_t used = context_.memoryLimitMB ? own : GetSurfaceCacheNonVolatileSize();
  if (used + textures_.wiredBytes() + bytes <= limit) {
    // If the device is far behind, wait: memory that it still reads can't be reused.
    constexpr uint64_t kBudgetsAhead = 2;
    if (own + bytes > kBudgetsAhead * context_.bytesLimit()) context_.waitForCompletion();
    return;
  }
  const SignpostTimer timer(vl_signpost_log_render(), context_.index(), 0, "wait_for_cache", 19);
  context_.waitForCompletion();
  textures_.purge_intermediates(0);
  const auto exceeds = [&] { return GetSurfaceCacheNonVolatileSizeForContext(context_.index()) + bytes > limit; };
  // Computing shared results again only pays if the application has set a memory limit.
  if (context_.memoryLimitMB && exceeds()) shared_.give_up();
  while (exceeds() && textures_.releaseDeepIntermediate()) {
  }
}

Intermediate TileRenderer::make_intermediate(const Region& region) {
  const TextureManager::Request& request = region.request;
  make_room(area(request.region) * static_cast<uint64_t>(format_bytes_per_pixel(request.descriptor.format)));
  const SignpostTimer timer(vl_signpost_log_render(), context_.index(), region.program.index(), "create_intermediate",
                            9);
  Intermediate made = LXRectIsInfinite(request.region) ? nullptr : textures_.create_intermediate(request);
  if (!made) {
    task_.setTaskError("Render failed because of failure to allocate intermediate.");
    return nullptr;
  }
  made_.push_back(made);
  textures_.add_intermediate_for_node(region.key, made);
  return made;
}

// The inputs stay until the backend is done with them, since the closure holds them.
void TileRenderer::issue(const Region& region, const parentROI& self, const std::vector<PassInput>& inputs) {
  if (LXRectIsEmpty(self.roi())) {
    vl_logger_render().log(BWLog::Info, "Skipping render due to error in computation of destination ROI");
    return;
  }
  std::vector<Intermediate> read;
  for (const PassInput& input : inputs) read.push_back(textures_.get_intermediate_for_node(input.key));
  task_.completed.enter();
  const Intermediate& result = region.result;
  const Context::Closure completed = [read = std::move(read), result, task = Ref<TileTask>(&task_),
                                      context = Ref<Context>(&context_), node = region.program.index(),
                                      name = name_for_dumps(region.program)] {
    if (result && task->commandBufferError()) ForgetSurfaceContent(result->surface.surface());
    if (result) dump_intermediate(*context, *result, node, name);
    task->completed.leave();
  };
  if (!region.isRoot) {
    context_.render_intermediate_node(task_, self, *result, awaited_.contains(&region.program), completed);
    // The errors of a processor are known at once. Its result is forgotten now, because the next render may begin
    // before the device is done.
    if (task_.commandBufferError()) ForgetSurfaceContent(result->surface.surface());
    return;
  }
  task_.scheduled.enter();
  context_.render_root_node(task_, self, [group = task_.scheduled] { group.leave(); }, completed);
}

// Removes one reader of a region. After the last one the intermediate is released. If there is none, because no pass
// needed it, the region's own inputs lose a reader too.
void TileRenderer::withdraw(const roiKey& key, const parentROI& link) {
  SerialRectArray& rois = key.node->rois();
  rois.removeTile(key.roi, link);
  if (is_image_type(key.node->type()) || !rois[key.roi].parents.empty()) return;
  if (const Intermediate last = textures_.release_intermediate_for_node(key)) {
    if (!shared_.holds(last)) textures_.retire(last);
    return;
  }
  std::vector<PassInput> below;
  for (int32_t c = 0; c < key.node->child_count(); ++c)
    for (int32_t tile = 0; tile < rois[key.roi].tiles; ++tile)
      key.node->child(c)->rois().findParentROI({key.node, key.roi, tile, c}, [&](const parentROI& l, int32_t entry) {
        below.push_back({{key.node->child(c), entry}, l});
      });
  for (const PassInput& input : below) with_stack_room([&] { withdraw(input.key, input.link); });
}

bool TileRenderer::goes_on() {
  const bool isAborted = context_.abortflag();  // may change at any time
  if (isAborted) task_.setTaskError(kRenderAborted);
  return !isAborted;
}

// Renders one tile of a region, or for a processor that runs several times, one of its runs. False after an error.
bool TileRenderer::render_pass(Region& region, const parentROI& self) {
  const VerboseSignpostTimer timer(vl_signpost_log_render(), context_.index(), region.program.index(), "render_quad",
                                   6);
  if (!goes_on()) return false;
  const std::vector<PassInput> inputs = inputs_of_pass(region.program, self);
  for (const PassInput& input : inputs) textures_.add_to_pending(input.key);
  const bool ready = region.isThere || (render_inputs(inputs) && goes_on());
  if (ready && !region.isRoot && !region.result) region.result = make_intermediate(region);
  if (ready && (region.isRoot || (region.result && region.result->needsRendering))) issue(region, self, inputs);
  for (const PassInput& input : inputs) textures_.remove_from_pending(input.key);
  if (!ready || !task_.taskError().empty()) return false;
  const VerboseSignpostTimer withdrawing(vl_signpost_log_render(), context_.index(), region.program.index(),
                                         "remove_parentROI", 0);
  for (const PassInput& input : inputs) withdraw(input.key, input.link);
  return true;
}

bool TileRenderer::render(const roiKey& key, bool isRoot) {
  auto* program = object_cast<ProgramNode>(key.node);
  if (!program) return true;
  const LXRect rect = program->roi(key.roi);
  IntermediateDescriptor descriptor = program->descriptor;
  if (!descriptor.format) descriptor.format = context_.workingFormat;
  const uint64_t step = ProcessorNode::from(program->root()) || is_read_by_processor(*program) ? 1 : 64;
  const TextureManager::Request request{descriptor, program->digest(), rect, step};

  Intermediate known = isRoot ? nullptr : shared_.take(*program, rect);
  if (!isRoot && !known) known = textures_.find_intermediate(request);
  textures_.add_intermediate_for_node(key, known);
  const bool isThere = known && !known->needsRendering;
  Region region{*program, key, isRoot, request, std::move(known), isThere};
  const bool keeps = !isRoot && !belowShared_ && shared_.is_awaited(*program, rect);
  belowShared_ |= keeps;

  const auto tiles = static_cast<int32_t>(program->rois().tiles(key.roi).size());
  for (int32_t i = 0; i < tiles; ++i) {
    const int32_t passes = passes_of_tile(*program, key.roi, i);
    for (int32_t j = 0; j < passes; ++j) {
      const parentROI self{.node = program, .roiIndex = key.roi, .tileIndex = i, .childIndex = -1, .regionIndex = j};
      if (!render_pass(region, self)) return false;
    }
  }
  if (keeps) belowShared_ = false;
  if (keeps && region.result && !task_.commandBufferError()) {
    region.result->needsRendering = false;
    shared_.keep(*program, region.result);
  }
  return true;
}

// After an error, no later render may take the tile's intermediates for valid.
void TileRenderer::abandon() {
  context_.waitForCompletion();
  for (const auto& made : made_)
    if (const Intermediate intermediate = made.lock()) ForgetSurfaceContent(intermediate->surface.surface());
  textures_.release_all_intermediates();
}

// Releases what is left. Intermediates are found by their node's address, which a node of a later tile may get.
void TileRenderer::clear_up() {
  GraphObject::traverse_unique(static_cast<Node*>(task_.program.get()), [&](Node* node, int32_t) {
    for (int32_t r = 0; r < node->rois_count(); ++r)
      if (const Intermediate left = textures_.release_intermediate_for_node({node, r}); left && !shared_.holds(left))
        textures_.retire(left);
  });
}

}  // namespace

Ref<TileTask> render_tile(Context& context, const Ref<ProgramNode>& program, const LXRect& tile,
                          SharedResults& shared) {
  auto task = make<TileTask>(context, program, tile);
  if (context.renderMode == Context::RenderMode::PrepareOnly || !context.pre_render()) return task;
  TileRenderer renderer(context, *task, shared);
  const DirectOutput direct = direct_output(context, *program);
  if (direct.program) task->directProcessor = direct.program->root(), task->directWriting = direct.writing;
  try {
    if (renderer.render({direct.program ? direct.program : program.get(), 0}, true))
      renderer.clear_up();
    else
      renderer.abandon();
  } catch (...) {
    context.after_render();  // drops work that was begun and never submitted
    renderer.abandon();
    throw;
  }
  return task;
}

}  // namespace VL
