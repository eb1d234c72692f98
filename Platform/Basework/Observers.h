// A list of callbacks. add() returns a handle, and the block is called until that is destroyed.
#pragma once
#include <algorithm>
#include <functional>
#include <memory>
#include <mutex>
#include <vector>

template <class... A>
class BWObservers {
 public:
  using Block = std::function<void(A...)>;
  [[nodiscard]] std::shared_ptr<void> add(Block block) {
    auto kept = std::make_shared<Block>(std::move(block));
    std::lock_guard guard(lock_);
    std::erase_if(blocks_, [](auto& b) { return b.expired(); });
    blocks_.push_back(kept);
    return kept;
  }
  // Blocks may add and remove observers.
  void notify(const A&... a) const {
    std::vector<std::weak_ptr<Block>> blocks;
    {
      std::lock_guard guard(lock_);
      blocks = blocks_;
    }
    for (auto& b : blocks)
      if (const auto block = b.lock()) (*block)(a...);
  }

 private:
  mutable std::mutex lock_;
  std::vector<std::weak_ptr<Block>> blocks_;
};
