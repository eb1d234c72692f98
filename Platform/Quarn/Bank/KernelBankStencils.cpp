// Stencils: stages that read pixels at any offsets. All stages move down a tile together, each just as far ahead as the
// later ones need.
#include <cstdlib>
#include <deque>

#include "Quarn/Bank/BankRows.h"

using namespace quarn;
using Tap = QKBImageStencils::Tap;

BW_CLASS_IMPLEMENT(QKBImageStencils, QKBUnaryImageKernel)

namespace {

struct Stage {
  std::vector<Tap> taps;
  std::vector<float> weights;
  int64_t across = 0, down = 0;  // how many pixels of the stage are needed on each side of a tile
  int64_t height = 1;            // how many rows of the stage are needed at a time
};

// Groups the taps by stage, and computes what each stage needs. stages[0] is the source.
std::vector<Stage> stagesOf(const std::vector<Tap>& taps) {
  std::vector<Stage> stages(taps.back().stage + 1);
  for (auto t = taps.rbegin(); t != taps.rend(); ++t) {
    Stage &to = stages[t->stage], &from = stages[t->from];
    from.across = std::max(from.across, to.across + std::abs(int64_t{t->dx}));
    from.down = std::max(from.down, to.down + std::abs(int64_t{t->dy}));
  }
  for (const Tap& t : taps) {
    Stage &to = stages[t.stage], &from = stages[t.from];
    to.taps.push_back(t), to.weights.push_back(t.weight);
    from.height = std::max(from.height, from.down - (to.down + t.dy) + 1);
  }
  return stages;
}

void fillTile(QuarnBankJoin how, const std::vector<Stage>& stages, const QKBUnaryImageKernel::Job& j,
              const Tile& tile) {
  const auto widthOf = [&](const Stage& s) { return static_cast<uint32_t>(tile.width + 2 * s.across); };
  // The rows of all stages, as one ring buffer for each stage that begins with the newest row.
  uint32_t count = 0;
  for (const Stage& s : stages) count += static_cast<uint32_t>(s.height);
  const Rows memory(widthOf(stages[0]), count);
  std::vector<std::deque<float*>> rings;
  for (const Stage& s : stages)
    for (auto& ring = rings.emplace_back(); std::ssize(ring) < s.height;) ring.push_back(memory[--count]);
  const Reader<> source(j.source, tile.x - stages[0].across, widthOf(stages[0]));
  std::vector<const float*> read;

  for (int64_t y = tile.y - 2 * stages[0].down; y < tile.bottom(); y++)
    for (size_t i = 0; i < stages.size(); i++) {
      const Stage& s = stages[i];
      if (y < tile.y - 2 * s.down) continue;
      float* const row = rings[i].back();
      rings[i].pop_back(), rings[i].push_front(row);
      if (i == 0) {
        source.ahead(y + s.down, row);
        if (how == QuarnBankJoin::Minimum) straightenBelowZero(row, widthOf(s));
        continue;
      }
      read.clear();
      for (const Tap& t : s.taps) {
        const Stage& from = stages[t.from];
        read.push_back(rings[t.from][static_cast<size_t>(from.down - s.down - t.dy)] +
                       4 * (from.across - s.across + t.dx));
      }
      bankFunctions().joinMany(how, read.data(), s.weights.data(), static_cast<uint32_t>(read.size()), widthOf(s), row);
      if (i + 1 < stages.size()) continue;
      if (how == QuarnBankJoin::Minimum) multiplyBelowZero(row, tile.width);
      j.destination.write(tile.x, y, tile.width, row);
    }
}

// For a single stage that reaches so far that the rows in between would fill the caches. Reads the source anew for each
// tap.
void fillFromAfar(QuarnBankJoin how, const Stage& stage, const QKBUnaryImageKernel::Job& j, const Tile& tile) {
  const size_t count = stage.taps.size();
  const Rows memory(tile.width, static_cast<uint32_t>(count + 1));
  std::vector<Reader<>> sources;
  for (const Tap& t : stage.taps) sources.emplace_back(j.source, tile.x + t.dx, tile.width);
  std::vector<const float*> read;
  std::vector<float> weights;
  float* const joined = memory[count];

  for (int64_t y = tile.y; y < tile.bottom(); y++) {
    read.clear(), weights.clear();
    for (size_t i = 0; i < count; i++) {
      const int64_t from = y + stage.taps[i].dy;
      if (how == QuarnBankJoin::Sum && !sources[i].shows(from)) continue;
      sources[i].ahead(from, memory[i]);
      if (how == QuarnBankJoin::Minimum) straightenBelowZero(memory[i], tile.width);
      read.push_back(memory[i]), weights.push_back(stage.weights[i]);
    }
    bankFunctions().joinMany(how, read.data(), weights.data(), static_cast<uint32_t>(read.size()), tile.width, joined);
    if (how == QuarnBankJoin::Minimum) multiplyBelowZero(joined, tile.width);
    j.destination.write(tile.x, y, tile.width, joined);
  }
}

}  // namespace

Ref<QKBImageStencils> QKBImageStencils::withDevice(const Ref<QRNDevice>& device, Join join, std::vector<Tap> taps) {
  if (!device || taps.empty()) return nullptr;
  uint32_t stage = 0;
  for (const Tap& t : taps) {
    stage += t.stage == stage + 1;
    if (t.stage != stage || t.from >= stage) return nullptr;
  }
  constexpr int64_t kFarthest = 1 << 16;  // twice the largest side of a texture
  const Stage source = stagesOf(taps)[0];
  if (std::max(source.across, source.down) > (stage > 1 ? kMostReach : kFarthest)) return nullptr;
  auto k = make<QKBImageStencils>();
  k->join_ = join, k->taps_ = std::move(taps);
  return k;
}

QKBUnaryImageKernel::Work QKBImageStencils::work() const {
  static_assert(QuarnBankJoin{Minimum} == QuarnBankJoin::Minimum && QuarnBankJoin{Maximum} == QuarnBankJoin::Maximum);
  return [how = static_cast<QuarnBankJoin>(join_), stages = stagesOf(taps_)](const Job& j) {
    if (std::max(stages[0].across, stages[0].down) > kMostReach)
      return eachTile(j.destination, kTileWidth, 2 * kTileHeight,
                      [&](const Tile& tile) { fillFromAfar(how, stages[1], j, tile); });
    // The tiles are large, because neighbouring tiles both compute the margin between them.
    const auto width = static_cast<uint32_t>(std::max<int64_t>(kTileWidth / 2, 4 * stages[0].across & ~31)),
               height = static_cast<uint32_t>(std::max<int64_t>(2 * kTileHeight, 16 * stages[0].down));
    eachTile(j.destination, width, height, [&](const Tile& tile) { fillTile(how, stages, j, tile); });
  };
}
