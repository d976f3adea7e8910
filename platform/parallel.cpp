#include "platform/parallel.h"

#include <exception>
#include <thread>
#include <vector>

void parallel_invoke(int32_t count, const std::function<void(int32_t)>& task) {
  if (count < 1) return;
  std::vector<std::exception_ptr> failures(count);
  const auto run = [&](int32_t number) {
    try {
      task(number);
    } catch (...) {
      failures[number] = std::current_exception();
    }
  };

  std::vector<std::jthread> threads;
  threads.reserve(count - 1);
  int32_t started = 1;
  try {
    for (; started < count; ++started) threads.emplace_back(run, started);
  } catch (const std::exception&) {
    // No thread, or no memory for one: the rest runs here.
  }
  run(0);
  for (int32_t number = started; number < count; ++number) run(number);
  threads.clear();  // waits for them

  for (const std::exception_ptr& failure : failures) {
    if (failure) std::rethrow_exception(failure);
  }
}
