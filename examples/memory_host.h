#pragma once

// A host that keeps its data in memory: one graph with classes and their features. It shows what a
// host has to do for the engine; memory_host.cpp has one function for each callback and says what
// the engine expects of it.
//
//   MemoryHost host({0, 0, 100, 100});
//   Class& parcels = host.add_class("parcels", KN_CLASS_AREAS);
//   parcels.add({Geometry::polygon, {{{0, 0}, {0, 1}, {1, 1}, {0, 0}}}});
//   void* context = nullptr;
//   host.open_context(&context);

#include <functional>
#include <map>
#include <memory>
#include <string>
#include <variant>
#include <vector>

#include "shapes.h"

namespace memory_host {

// Values in the order of the types 1 to 7 and 11.
using Value = std::variant<int16_t, int32_t, float, double, std::string, std::vector<uint8_t>,
                           KN_Time, int64_t>;

struct Attribute {
  std::string name;
  Value value;
};
using Row = std::vector<Attribute>;

// What an error feature stands for. Class and identifier are 0 for a side that it does not have.
struct ErrorInfo {
  int32_t rule = 0;
  int32_t class1 = 0;
  int64_t id1 = 0;
  int32_t class2 = 0;
  int64_t id2 = 0;

  auto operator<=>(const ErrorInfo&) const = default;
};

struct Feature {
  std::vector<int32_t> shape;
  std::vector<Row> rows;
  std::vector<int32_t> parentage = {};  // a count, then first vertex, segments and source of each
  int64_t related_id = 0;
  int64_t given_second_id = 0;  // what the engine had in that field when it stored the feature
  int32_t subtype = 0;          // which the rules of a validation can ask for
};

// The engine knows a feature by two identifiers. This host makes them differ, so that it shows when
// one is taken for the other.
constexpr int64_t kSecondIdOffset = 1'000'000;
constexpr int64_t second_id_of(int64_t id) {
  return id + kSecondIdOffset;
}

struct Class {
  KN_ClassName name{};
  bool has_z = false, has_m = false;
  std::map<int64_t, Feature> features;  // by identifier
  int64_t last_id = 0;

  // Of a class of errors: what each stands for, by identifier, and the flag that all are lent with.
  // It has them compared by the ground they cover, not vertex by vertex.
  std::map<int64_t, ErrorInfo> errors;
  bool compares_by_ground = false;

  // Answers the new feature's identifier.
  int64_t add(const Shape& shape, std::vector<Row> rows = {});
};

enum class Forms { extended, plain };

class MemoryHost {
 public:
  // The extent must cover all data, results included. Grid and tolerance suit metres: for degrees,
  // change `params` before the graph is opened.
  explicit MemoryHost(const KN_Mbr& extent);
  MemoryHost(const MemoryHost&) = delete;

  // `type` is a KN_CLASS_TYPE.
  Class& add_class(const std::string& name, int32_t type, bool has_z = false, bool has_m = false);

  // Opens a context that calls this host. The plain forms have no user pointer: only one host at a
  // time can be reached through them.
  KN_Status open_context(void** context, Forms forms = Forms::extended);

  KN_GraphName name{"memory", "graph"};
  KN_GraphParams params{};

  // What the relates have sent. Drop-outs must be wished for before a context is opened; a relate
  // then also leaves them out of the disjoint pairs.
  std::vector<KN_RelationTuple> relations, drop_outs;
  bool wants_drop_outs = false;

  // For tests: called with the name of each callback before it runs. A failure is answered in the
  // callback's place.
  std::function<KN_Status(const std::string& callback)> before_callback;

  // What the engine has not given back.
  std::size_t open_iterators() const { return iterators_.size(); }
  int lent_features() const { return lent_features_; }

 private:
  struct ClassList {
    std::vector<KN_ClassName> names;
    std::vector<KN_ClassName*> pointers;  // null-terminated
  };
  struct Iterator {
    Class* cls;
    std::vector<int64_t> ids;
    std::size_t next;
  };

  template <class... Parameters, class... Args>
  KN_Status answer(const char* callback, KN_Status (MemoryHost::*method)(Parameters...),
                   const Args&... args);
  void* add_iterator(void* cls, std::vector<int64_t> ids);

  KN_Status Graph_Open(const KN_GraphName& name, void** graph);
  KN_Status Graph_Get_Params(void* graph, KN_GraphParams* params);
  KN_Status Graph_Get_Classes(void* graph, KN_ClassName*** classes);
  KN_Status Graph_Free_Classes(KN_ClassName** classes);
  KN_Status Graph_Close(void* graph);
  KN_Status Class_Open(void* graph, const KN_ClassName& name, void** cls);
  KN_Status Class_Close(void* cls);
  KN_Status Class_Flush(void* cls);
  KN_Status Class_HasZM(void* cls, int32_t* has_z, int32_t* has_m);

  KN_Status Area_Get_Feature_Iterator(int32_t* shape, void* cls, KN_RETRIEVAL_TYPE how,
                                      void** iterator);
  KN_Status Table_Get_Feature_Iterator(void* cls, void** iterator);
  KN_Status Set_Get_Feature_Iterator(int64_t** selection, void* cls, void** iterator);
  KN_Status Get_Next_Feature(void* iterator, KN_Feature** feature);
  KN_Status Area_Delete_Feature_Iterator(void* iterator);
  KN_Status Feature_Free(KN_Feature* feature);

  KN_Status Fid_Get_New(void* graph, void* cls, int64_t* fid);
  KN_Status Class_Add_Feature(void* cls, KN_Feature* feature);
  KN_Status Class_Update_Feature(void* cls, KN_Feature* feature);
  KN_Status Class_Delete_Feature(void* cls, int64_t second_id);

  KN_Status ErrorFid_Get(KN_Class* cls, int32_t class1, int64_t id1, int32_t class2, int64_t id2,
                         int32_t rule, int64_t* fid, int64_t* second_id);
  KN_Status ErrorInfo_Get(KN_Class* cls, int64_t fid, int64_t second_id, int32_t* rule,
                          int32_t* class1, int64_t* id1, int32_t* class2, int64_t* id2,
                          int32_t* flag);

  KN_Status Graph_Output_Binary_Relation(KN_RelationTupleBuffer* batch);
  KN_Status Graph_Output_DropOut_List(KN_RelationTupleBuffer* batch);

  std::vector<std::unique_ptr<Class>> classes_;
  std::map<KN_ClassName**, ClassList> class_lists_;  // given out
  std::map<void*, std::unique_ptr<Iterator>> iterators_;
  int lent_features_ = 0;
};

}  // namespace memory_host
