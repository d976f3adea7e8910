#pragma once

#include "glenvor/host_data.h"
#include "runtime/status.h"

// The one class of a graph that is open while an operation goes through several. It is closed when
// the next one is opened and, whatever happens, at the end.
class KN_GraphClass {
 public:
  explicit KN_GraphClass(KN_Graph& graph) : graph_(graph) {}
  ~KN_GraphClass() {
    if (cls_) KN_Ignore(KN_Class_Close(cls_));
  }
  KN_GraphClass(const KN_GraphClass&) = delete;
  KN_GraphClass& operator=(const KN_GraphClass&) = delete;

  // Makes the class of that number in the graph's list the open one, and answers whether it was
  // not. Throws KN_STATUS_CLASS_NOT_IN_GRAPH for a number beyond the list, and what the host
  // answers.
  bool open(int32_t number);

  // The same for a writer: the context learns whether the class's features have Z and M.
  KN_Class& for_writing(int32_t number);

  // Throws what the host answers. Without an open class there is nothing to do.
  void close();

  KN_Class& operator*() const { return *cls_; }
  KN_Class* operator->() const { return cls_; }

 private:
  KN_Graph& graph_;
  KN_Class* cls_ = nullptr;
  int32_t number_ = 0;
};
