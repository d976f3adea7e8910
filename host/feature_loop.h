#pragma once

// Reading features from the host. What the host has lent goes back to it whatever happens.

#include <utility>

#include "glenvor/host_data.h"
#include "runtime/status.h"

// Gives each feature of an iterator to `use`, then back to the host. Reading to the end releases
// the iterator; when the host fails or `use` throws, feature and iterator are given back and the
// failure is thrown on.
template <class Use>
void KN_For_Each_Feature(KN_Context& context, void* iterator, Use&& use) {
  KN_Feature* feature = nullptr;
  try {
    while (true) {
      KN_Check(KN_Get_Next_Feature(&context, iterator, &feature));
      if (!feature) return;
      use(*feature);
      KN_Check(KN_Feature_Free(&context, std::exchange(feature, nullptr)));
    }
  } catch (...) {
    if (feature) KN_Feature_Free(&context, feature);
    KN_Area_Delete_Feature_Iterator(&context, iterator);
    throw;
  }
}
