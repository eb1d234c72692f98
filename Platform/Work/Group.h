#pragma once
#include <atomic>
#include <cstdint>
#include <memory>

namespace work {

// Counts work that is under way, so that somebody can wait for the end of all of it. Copies are the same group.
class Group {
 public:
  void enter() const { count_->fetch_add(1, std::memory_order_relaxed); }
  void leave() const;
  void wait() const;  // returns at once when nothing is under way

 private:
  std::shared_ptr<std::atomic<uint32_t>> count_ = std::make_shared<std::atomic<uint32_t>>(0);
};

// One piece of work in a group, for as long as the object lives.
class GroupMember {
 public:
  explicit GroupMember(Group g) : group_(std::move(g)) { group_.enter(); }
  GroupMember(const GroupMember&) = delete;
  GroupMember& operator=(const GroupMember&) = delete;
  ~GroupMember() { group_.leave(); }

 private:
  const Group group_;
};

}  // namespace work
