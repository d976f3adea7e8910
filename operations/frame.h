#pragma once

// The frame of every operation. Its steps stand here; an operation puts them in a row:
//
//   KN_Run_Operation([&] {
//     KN_Log_Operation_Banner(name);        // after counting, if the operation counts itself
//     check classes and options
//     KN_OperationSlot                      the channel cache in which everything below lies
//     KN_New_Image, KN_Load_Class           for each input class
//     KN_New_Request, KN_Request_Setup, KN_Run_Request, loaders
//     KN_New_Writer, writers
//   }, closed);
//
// What a step makes belongs to its owner on the stack, which releases it in reverse order on every
// way out. Failures are thrown.

#include <cstdlib>
#include <functional>
#include <memory>
#include <optional>

#include "host/add_feature.h"
#include "host/feature_loop.h"
#include "request/result_writer.h"
#include "request/setups.h"
#include "runtime/block_cache.h"
#include "runtime/open_records.h"
#include "runtime/status.h"
#include "runtime/thread_role.h"

// Classes that a failed operation takes from the host. Any may be null, and several may be one.
struct KN_ClosedClasses {
  KN_Class* classes[4] = {};
  KN_Graph* all_of = nullptr;  // every class of this graph's context
};

// Throws KN_STATUS_NOT_IN_LIST when one of them is closed already.
void KN_Require_Open(const KN_ClosedClasses& closed);

// Closes the classes, unless another operation is running on their context and may be using them,
// writes the status to the logs and answers it.
KN_Status KN_Operation_Failed(KN_Status status, const KN_ClosedClasses& closed) noexcept;

template <class Body>
KN_Status KN_Run_Operation(Body&& body, const KN_ClosedClasses& closed = {}) noexcept {
  try {
    KN_Require_Open(closed);
    body();
    return KN_OK;
  } catch (...) {
    return KN_Operation_Failed(KN_Exception_Status(), closed);
  }
}

// Counts an operation, so that counting operations inside it write no logs.
class KN_CountedOperation {
 public:
  KN_CountedOperation();
  ~KN_CountedOperation();
  KN_CountedOperation(const KN_CountedOperation&) = delete;
  KN_CountedOperation& operator=(const KN_CountedOperation&) = delete;
};

// Marks a context as taken by the calling thread's operation. Operations inside that one pass; any
// other, from a callback or from another thread, gets KN_STATUS_BUSY. An operation that lets go of
// slot 1 in between, as the tiled ones do, holds this for its whole call. It starts without the
// grid of any earlier run; its progress steps, with their place in a series, and the limits that it
// sets for the size of results end with it.
class KN_BusyContext {
 public:
  explicit KN_BusyContext(KN_Context& context);
  ~KN_BusyContext();
  KN_BusyContext(const KN_BusyContext&) = delete;
  KN_BusyContext& operator=(const KN_BusyContext&) = delete;

 private:
  KN_Context* marked_;  // null for an inner operation
  KN_RoleChange<const KN_Context*> role_;
  int32_t upper_segments_, lower_segments_;
  int64_t last_poll_;  // of an operation further out, on another context
};

// ---- Arguments: first KN_Required (runtime/open_records.h), for each class and graph

// Throws KN_STATUS_NOT_AREAS, KN_STATUS_NOT_LINES or KN_STATUS_NOT_POINTS for a class that is not
// of areas, of lines or of points.
void KN_Require_Kind(KN_Class& cls, KN_FTYPE kind);
void KN_Require_Kind(KN_Class& cls, KN_FTYPE kind, KN_STATUS refusal);  // throws that instead

// ---- Input

// A new channel cache in a slot of the context, which is current while it lives; then the one that
// was is current again. An operation takes slot 1 first, without a number, and its cycle of
// progress steps ends with that. KN_STATUS_BUSY when the slot is taken.
class KN_OperationSlot {
 public:
  explicit KN_OperationSlot(KN_Context& context);  // slot 1; marks the context busy too
  KN_OperationSlot(KN_Context& context, int32_t slot);
  ~KN_OperationSlot();
  KN_OperationSlot(const KN_OperationSlot&) = delete;
  KN_OperationSlot& operator=(const KN_OperationSlot&) = delete;

  int32_t number() const { return slot_; }

 private:
  void open();

  std::optional<KN_BusyContext> busy_;
  KN_Context& context_;
  int32_t slot_, former_ = 0;
};

// Gives the context a memory cache for as long as it lives, or none where memory is short.
// KN_STATUS_NO_MEMORY_CACHE when not even its record can be had.
class KN_OperationMemory {
 public:
  explicit KN_OperationMemory(KN_Context& context);
  ~KN_OperationMemory();
  KN_OperationMemory(const KN_OperationMemory&) = delete;
  KN_OperationMemory& operator=(const KN_OperationMemory&) = delete;

 private:
  KN_MemoryCache*& cache_;
  KN_MemoryCache* const former_;  // of an operation further out
};

// Ranks a class anew in a graph's list for as long as it lives. KN_STATUS_CLASS_NOT_IN_GRAPH when
// it is not there.
class KN_LentRank {
 public:
  KN_LentRank(KN_Class& cls, uint32_t rank) : KN_LentRank(*cls.graph, cls, rank) {}
  KN_LentRank(KN_Graph& graph, KN_Class& cls, uint32_t rank);
  ~KN_LentRank();
  KN_LentRank(const KN_LentRank&) = delete;
  KN_LentRank& operator=(const KN_LentRank&) = delete;

 private:
  KN_Graph& graph_;
  KN_Class& cls_;
  uint32_t old_ = 0;
};

// Where features are looked for.
struct KN_FreeShape {
  void operator()(int32_t* shape) const { std::free(shape); }
};
using KN_SearchArea = std::unique_ptr<int32_t, KN_FreeShape>;

KN_SearchArea KN_Search_In(const KN_Mbr& area);
KN_SearchArea KN_Search_In(const KN_Mbr* area, const KN_Graph& graph);  // null: the graph's extent

// Gives the features of a class that lie in the area, or all of them without one, to use(feature).
// Answers how many there were.
template <class Use>
int32_t KN_Read_Class(KN_Class& cls, const KN_SearchArea& area, Use&& use,
                      KN_RETRIEVAL_TYPE retrieval = KN_RETRIEVAL_ENVELOPE) {
  int32_t features = 0;
  KN_Read_Class_While(cls, area.get(), retrieval, [&](const KN_Feature& feature) {
    use(feature);
    ++features;
    return true;
  });
  return features;
}

// Adds them to an image, whose tables of the class's kind are opened.
int32_t KN_Load_Class(KN_ClassImage& image, KN_Class& cls, const KN_FeatureClass& description,
                      const KN_SearchArea& area,
                      const KN_AddOptions& options = {.mode = KN_WRITE_IF_CHANGED});

// The same for the label points of polygons. A run numbers points, not features, so a label that
// has not exactly one point throws KN_STATUS_NO_SUCH_FEATURE.
void KN_Load_Labels(KN_ClassImage& image, KN_Class& cls, const KN_FeatureClass& description,
                    const KN_SearchArea& area);

// The finished image of an operation's only class, as class 1, with the boxes of its features.
// Starts the operation's cycle of steps and reports the first.
KN_BlockPtr<KN_ClassImage> KN_Load_Only_Input(KN_Class& cls, const KN_Mbr* area, int32_t steps);

enum class KN_GraphParts { all, without_points, lines_and_outlines };

// Whether a feature is to be loaded. It gets a copy of the host's record, and may set its mark.
using KN_Admission = std::function<bool(int32_t class_number, KN_Feature& feature)>;

// Loads the classes of a graph, except those of errors, under their places in its list, and
// finishes the tables. Answers whether any has lines to be split. KN_STATUS_NO_CLASSES without
// classes.
bool KN_Load_Graph(KN_ClassImage& image, KN_Graph& graph, const KN_SearchArea& area,
                   KN_GraphParts parts = KN_GraphParts::all, const KN_Admission& admits = {});

// ---- A run and its results

// Makes a large record; the status says which memory is missing.
template <class Record, class... Arguments>
KN_BlockPtr<Record> KN_New_Record(KN_STATUS missing, Arguments&&... arguments) {
  KN_BlockPtr<Record> record;
  try {
    record = KN_Block_Make<Record>(static_cast<Arguments&&>(arguments)...);
  } catch (const std::bad_alloc&) {
  }
  if (!record) throw missing;
  return record;
}

inline KN_BlockPtr<KN_ClassImage> KN_New_Image(KN_Context& context) {
  return KN_New_Record<KN_ClassImage>(KN_STATUS_NO_IMAGE_MEMORY, context);
}

inline KN_BlockPtr<KN_OverlayRequest> KN_New_Request(KN_Context& context) {
  return KN_New_Record<KN_OverlayRequest>(KN_STATUS_NO_REQUEST_MEMORY, &context);
}

inline KN_BlockPtr<KN_ResultWriter> KN_New_Writer(KN_OverlayRequest& request, KN_ClassImage& image1,
                                                  KN_ClassImage* image2 = nullptr,
                                                  KN_ClassImage* image3 = nullptr) {
  return KN_New_Record<KN_ResultWriter>(KN_STATUS_NO_WRITER_MEMORY, &image1, image2, image3,
                                        nullptr, &request);
}

// Throws {3, status} when the processor fails.
void KN_Run_Request(const KN_OverlayRequest& request);

// Makes a request in the context of the first image, sets it up and runs it.
KN_BlockPtr<KN_OverlayRequest> KN_Run_Setup(KN_Setup setup, const KN_SetupInput& input);
