/*
 * Moves one open class through a graph's list, closing the old one before the next is looked up.
 */
#include "writers/graph_class.h"

#include "host/graph.h"
#include "runtime/status.h"
#include "writers/result_features.h"

bool KN_GraphClass::open(int32_t number) {
  if (cls_ && number == number_) return false;
  close();
  const KN_ClassName* name = KN_Graph_Class_Entry(graph_, number);
  if (!name) throw KN_STATUS_CLASS_NOT_IN_GRAPH;
  KN_Check(KN_Class_Open(&graph_, *name, &cls_));
  number_ = number;
  return true;
}

KN_Class& KN_GraphClass::for_writing(int32_t number) {
  // Only a class that was just opened is asked, not each feature written to it.
  if (open(number)) KN_Write_Ask_Values(*graph_.context, *cls_);
  return *cls_;
}

void KN_GraphClass::close() {
  if (!cls_) return;
  KN_Check(KN_Class_Close(cls_));
  cls_ = nullptr;
}
