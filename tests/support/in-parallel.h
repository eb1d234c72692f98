// Checks the rows of a long table on all cores. It is for rows that each compile a program, which uses only one core.
#pragma once
#include <atomic>
#include <thread>
#include <vector>

template <class Rows, class Check>
void forEachInParallel(const Rows& rows, const Check& check) {
  std::atomic<size_t> next{0};
  std::vector<std::thread> threads(std::max(1u, std::thread::hardware_concurrency()));
  for (std::thread& t : threads)
    t = std::thread([&] {
      for (size_t i; (i = next++) < std::size(rows);) check(rows[i]);
    });
  for (std::thread& t : threads) t.join();
}
