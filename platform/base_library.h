#pragma once

// The run-time library on which the coverage library stands. What it calls in special cases stands
// in a table, where its user can put functions of his own.

#include <cstdint>

using tullan_call = void (*)();

struct tullan_calls;

constexpr int32_t TULLAN_ABNORMAL_EXIT = 65;  // called when the library cannot go on

// Not 0 when the coverage library is to be started, or ended, with it.
int32_t tullan_start();
int32_t tullan_end();

tullan_calls& tullan_call_table();
tullan_call tullan_get_call(const tullan_calls& table, int32_t entry);  // null for other entries
void tullan_set_call(tullan_calls& table, int32_t entry, tullan_call call);

// The value of an environment variable, or null.
const char* DOVREL_getenv(const char* name);
