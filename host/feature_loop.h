#pragma once

// Reading features from the host. What the host has lent goes back to it whatever happens.

#include <utility>

#include "glenvor/host_data.h"
#include "host/true_header.h"
#include "runtime/status.h"

// Gives each feature of an iterator to `use`, then back to the host, while `use` answers true.
// Answers whether the end was reached, which releases the iterator; else it is deleted. When the
// host fails or `use` throws, feature and iterator are given back and the failure is thrown on.
template <class Use>
bool KN_For_Features_While(KN_Context& context, void* iterator, Use&& use) {
  KN_Feature* feature = nullptr;
  KN_TrueHeader header;
  try {
    for (bool goes_on = true; goes_on;) {
      KN_Check(KN_Get_Next_Feature(&context, iterator, &feature));
      if (!feature) return true;
      goes_on = use(header.of(*feature));
      KN_Check(KN_Feature_Free(&context, std::exchange(feature, nullptr)));
    }
  } catch (...) {
    if (feature) KN_Ignore(KN_Feature_Free(&context, feature));
    KN_Ignore(KN_Area_Delete_Feature_Iterator(&context, iterator));
    throw;
  }
  KN_Check(KN_Area_Delete_Feature_Iterator(&context, iterator));
  return false;
}

// The same for all features.
template <class Use>
void KN_For_Each_Feature(KN_Context& context, void* iterator, Use&& use) {
  KN_For_Features_While(context, iterator, [&](KN_Feature& feature) {
    use(feature);
    return true;
  });
}

// KN_For_Features_While over the features of a class that a shape selects, or all without one.
template <class Use>
bool KN_Read_Class_While(KN_Class& cls, int32_t* area, KN_RETRIEVAL_TYPE retrieval, Use&& use) {
  KN_Context& context = *cls.graph->context;
  void* iterator = nullptr;
  KN_Check(area ? KN_Area_Get_Feature_Iterator(&context, area, cls.handle, retrieval, &iterator)
                : KN_Table_Get_Feature_Iterator(&context, cls.handle, &iterator));
  return KN_For_Features_While(context, iterator, use);
}
