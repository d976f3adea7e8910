#include "writers/graph_class.h"

#include "host/graph.h"
#include "runtime/status.h"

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
  if (open(number)) {
    int32_t has_z = 0, has_m = 0;
    KN_Check(KN_Class_HasZM(cls_, &has_z, &has_m));
    graph_.context->output.has_z = has_z != 0;
    graph_.context->output.has_m = has_m != 0;
  }
  return *cls_;
}

void KN_GraphClass::close() {
  if (!cls_) return;
  KN_Check(KN_Class_Close(cls_));
  cls_ = nullptr;
}
