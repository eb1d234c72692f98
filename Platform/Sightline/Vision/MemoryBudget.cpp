/*
 * Charges each new matrix to the innermost budget of the thread that allocates it. The first
 * budget installs an allocator for the whole process, which forwards each call to OpenCV's own. A
 * thread-local pointer names the budget that pays; a thread without one isn't limited.
 */
#include "Sightline/Vision/MemoryBudget.h"

#include <opencv2/core.hpp>
#include <stdexcept>

namespace vision {
namespace {

thread_local MemoryBudget* current = nullptr;

// Counts allocations, and passes them on to OpenCV's own allocator.
class Allocator final : public cv::MatAllocator {
 public:
  cv::UMatData* allocate(int rank, const int* sizes, int type, void* data, size_t* steps, cv::AccessFlag access,
                         cv::UMatUsageFlags usage) const override {
    if (current && !data) {
      // A double can't wrap around like an integer product would. The cap of 2^62 keeps the
      // conversion to size_t in range.
      double bytes = CV_ELEM_SIZE(type);
      for (int i = 0; i < rank; i++) bytes *= sizes[i];
      current->take(static_cast<size_t>(std::min(bytes, 0x1p62)));
    }
    return own_->allocate(rank, sizes, type, data, steps, access, usage);
  }
  bool allocate(cv::UMatData* data, cv::AccessFlag access, cv::UMatUsageFlags usage) const override {
    return own_->allocate(data, access, usage);
  }
  void deallocate(cv::UMatData* data) const override { own_->deallocate(data); }

 private:
  // Read while the object is constructed, before setDefaultAllocator() replaces it. Read later, it
  // would be this object itself, and allocate() would recurse.
  const cv::MatAllocator* const own_ = cv::Mat::getDefaultAllocator();
};

}  // namespace

MemoryBudget::MemoryBudget(size_t bytes) : left_(bytes), outer_(current) {
  static const bool isWatched = (cv::Mat::setDefaultAllocator(new Allocator), true);
  current = isWatched ? this : nullptr;
}

MemoryBudget::~MemoryBudget() { current = outer_; }

void MemoryBudget::take(size_t bytes) {
  // Compared before subtracting, because an unsigned difference would wrap around. Freed matrices
  // give nothing back.
  if (bytes > left_)
    throw std::runtime_error("The model needs more memory than its size and that of its inputs allow.");
  left_ -= bytes;
}

}  // namespace vision
