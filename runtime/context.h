#pragma once

// All that the engine keeps for one host. The host holds it as an untyped pointer. Each group of
// fields belongs to the part of the engine that its comment names; counters are reset by the
// operations that use them, settings stay until they are set again.

#include <atomic>

#include "glenvor/callbacks.h"
#include "glenvor/engine.h"
#include "runtime/buffer_counts.h"
#include "runtime/coord_conversion.h"
#include "runtime/ptr_list.h"

struct KN_ChannelCache;
struct KN_MemoryCache;
struct KN_RelationCollector;
struct OvGlobe;

// Callback k in its plain and its _Ex form.
struct KN_HostCallbacks {
#define KN_CALLBACK_SLOTS(name, ...) \
  KN_CB_##name name = nullptr;       \
  KN_CB_##name##_Ex name##_Ex = nullptr;
  KN_HOST_CALLBACKS(KN_CALLBACK_SLOTS)
#undef KN_CALLBACK_SLOTS
};

// Progress as the host sees it.
struct KN_ContextProgress {
  int32_t steps_total = 0, steps_done = 0;
  int32_t sequence = 0, sequences_total = 0;
  KN_Graph* graph = nullptr;
  bool suppressed = false;  // runs made for the context report no steps

  // The operation has changed features that the host had before. So it does not ask whether to go
  // on until all that belong together are stored (KN_Interrupt_Allow).
  bool changes_host = false;

  // Added to the steps of a class, and to their total, where several classes make one series.
  int32_t step_offset = 0, step_total_offset = 0;
};

struct KN_ContextCounts {
  int32_t features_loaded = 0;
  int32_t features_updated = 0, features_added = 0, features_deleted = 0;
  int32_t processed = 0;         // segments made by the processor
  int32_t segment_estimate = 0;  // segments of the loaded input
  bool no_report = false;        // no feature counts after an operation
};

struct KN_ContextSettings {
  KN_OPTION precision = KN_OPTION_PRECISION_DOUBLE;
  KN_OPTION point_preference = KN_OPTION_POINT_PREFERENCE_1;
  KN_ContextParams params{};
  bool fast_start = false;  // tables start with 100 nodes, not 1000
  int32_t z_method = KN_ADJUST_DEFAULT, m_method = KN_ADJUST_DEFAULT,
          point_id_method = KN_ADJUST_DEFAULT;
  bool force_region_update = false;
  int32_t parallel_factor = -1;
};

// A shape or parentage block that the engine allocated for the host; freed by KN_Shape_Free or with
// the context.
struct KN_ShapeCell {
  int32_t* words = nullptr;

  ~KN_ShapeCell() { std::free(words); }
};

struct KN_ContextMemory {
  double allocation_limit = 0;      // millions of bytes, 0 until derived
  KN_MemoryCache* cache = nullptr;  // of the running operation
  bool parallel_tiling = false;     // halves the limit
};

// Record channels. The operations make and destroy the caches.
struct KN_ContextChannels {
  KN_ChannelCache* slots[5] = {};
  KN_ChannelCache* current = nullptr;
};

// What result writers know of the output class.
struct KN_ContextOutput {
  bool has_z = false, has_m = false;
  int32_t upper_segments = 0, lower_segments = 0;  // replace the writers' split limits when set
  int32_t parallel_features = 0;
  bool queue_parallel_adds = false;
};

// What the runs and steps of a buffer share.
struct KN_ContextBuffer {
  FILE* log = nullptr;
  double tolerance_override = -1;  // of a dissolve in tiles; below 0 it takes the graph's

  // While a geodesic buffer runs: its ellipsoid, else null, the extent of its input, and that of
  // the input and all buffers so far.
  const OvGlobe* globe = nullptr;
  KN_Mbr data_extent = KN_EMPTY_MBR, ground = KN_EMPTY_MBR;

  KN_BufferCounts counts;
  KN_BufferRunStats stats;
  int32_t circle_counter = 0;  // under KN_CounterLock
};

struct KN_ContextValidation {
  int32_t error_limit = -1, errors = 0;
  bool rule_switch = false;
};

struct KN_Context {
  KN_PtrList<KN_Graph> graphs;
  KN_PtrList<KN_Graph> closed_graphs;  // until their last class is closed
  KN_PtrList<KN_Class> classes;
  KN_PtrList<KN_PtrList<KN_ClassName>> class_arrays;  // of open graph copies
  KN_PtrList<KN_ShapeCell> shapes;
  KN_PtrList<KN_ShapeCell> parentage_blocks;

  KN_HostCallbacks callbacks;
  void* user = nullptr;  // first argument of every _Ex callback

  std::atomic<bool> busy = false;                  // an operation runs (KN_BusyContext)
  mutable std::atomic<int32_t> calls_of_host = 0;  // callbacks that have not come back
  KN_ContextProgress progress;
  KN_ContextCounts counts;
  KN_ProcessStats stats{};
  KN_ContextSettings settings;
  KN_ContextMemory memory;
  KN_ContextChannels channels;
  KN_ContextOutput output;
  KN_RelationCollector* relation_collector = nullptr;  // takes relations in place of the host
  KN_ContextBuffer buffer;
  KN_ContextValidation validation;
  int32_t feature_size_model = 0;  // 0 not read yet

  // The mapping of the last processor run; its scale is -1 before the first.
  OvCoordConversion model;

  // What a processor run leaves for the next; null until one does. Freed with free_run_settings.
  void* run_settings = nullptr;
  void (*free_run_settings)(void*) = nullptr;

  KN_Context();   // throws std::bad_alloc
  ~KN_Context();  // frees graphs, classes, shapes and lists
  KN_Context(const KN_Context&) = delete;
  KN_Context& operator=(const KN_Context&) = delete;
};

// Appends an empty graph to the context's open graphs, which own it. Throws
// KN_STATUS_BOOKKEEPING_MEMORY or std::bad_alloc.
KN_Graph* KN_Context_Add_Graph(KN_Context& context);

// Drops the mapping and the settings that the last processor run has left.
void KN_Context_Forget_Grid(KN_Context& context);

inline int32_t KN_Context_Nodes_Per_Block(const KN_Context* context) {
  return context && context->settings.fast_start ? 100 : 1000;
}
