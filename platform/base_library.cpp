/*
 * Keeps one table of calls for the whole process. Its single entry aborts the process until a user
 * of the library sets another; other entries are ignored when set and null when asked for.
 */
#include "platform/base_library.h"

#include <cstdlib>

struct tullan_calls {
  tullan_call abnormal_exit = [] { std::abort(); };
};

int32_t tullan_start() {
  return 1;
}

int32_t tullan_end() {
  return 1;
}

tullan_calls& tullan_call_table() {
  static tullan_calls table;
  return table;
}

tullan_call tullan_get_call(const tullan_calls& table, int32_t entry) {
  return entry == TULLAN_ABNORMAL_EXIT ? table.abnormal_exit : nullptr;
}

void tullan_set_call(tullan_calls& table, int32_t entry, tullan_call call) {
  if (entry == TULLAN_ABNORMAL_EXIT) table.abnormal_exit = call;
}

const char* DOVREL_getenv(const char* name) {
  return std::getenv(name);
}
