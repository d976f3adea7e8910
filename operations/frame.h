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
#include <memory>

#include "host/add_feature.h"
#include "request/result_writer.h"
#include "request/setups.h"
#include "runtime/block_cache.h"
#include "runtime/status.h"

// Classes that a failed operation takes from the host. Either may be null, and both may be one.
struct KN_ClosedClasses {
  KN_Class* first = nullptr;
  KN_Class* second = nullptr;
};

// Closes the classes, unless another operation is running on their context and may be using them,
// writes the status to the logs and answers it.
KN_Status KN_Operation_Failed(KN_Status status, const KN_ClosedClasses& closed) noexcept;

template <class Body>
KN_Status KN_Run_Operation(Body&& body, const KN_ClosedClasses& closed = {}) noexcept {
  try {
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

// ---- Arguments

// What the host gave; KN_STATUS 58 for no class.
KN_Class& KN_Required(KN_Class* cls);

// Throws KN_STATUS 46 or 61 for a class that is not of areas or of lines.
void KN_Require_Kind(KN_Class& cls, KN_FTYPE kind);

// ---- Input

// The context's channel cache of slot 1. KN_STATUS 31 while another operation has it.
class KN_OperationSlot {
 public:
  explicit KN_OperationSlot(KN_Context& context);
  ~KN_OperationSlot();
  KN_OperationSlot(const KN_OperationSlot&) = delete;
  KN_OperationSlot& operator=(const KN_OperationSlot&) = delete;

 private:
  KN_Context& context_;
};

// Where features are looked for.
struct KN_FreeShape {
  void operator()(int32_t* shape) const { std::free(shape); }
};
using KN_SearchArea = std::unique_ptr<int32_t, KN_FreeShape>;

KN_SearchArea KN_Search_In(const KN_Mbr& area);
KN_SearchArea KN_Search_In(const KN_Mbr* area, const KN_Graph& graph);  // null: the graph's extent

// Adds the features of a class that lie in the area, or all of them without one, to an image. The
// tables of the class's kind are opened. Answers how many there were.
int32_t KN_Load_Class(KN_ClassImage& image, KN_Class& cls, const KN_FeatureClass& description,
                      const KN_SearchArea& area);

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
