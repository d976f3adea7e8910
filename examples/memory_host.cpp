#include "memory_host.h"

#include <algorithm>
#include <cstring>

namespace memory_host {

namespace {

// Any code but 0 tells the engine that a callback failed; its caller gets the status unchanged.
constexpr KN_Status kNotFound{KN_KIND_ENGINE, KN_STATUS_NOT_IN_LIST};

// Through the plain forms the engine says nothing of the host that it calls.
MemoryHost* plain_host = nullptr;

// Names have fixed sizes; an unterminated one fills its field.
template <std::size_t size>
std::string text(const char (&field)[size]) {
  return {field, strnlen(field, size)};
}

bool meet(const KN_Mbr& a, const KN_Mbr& b) {
  return a.xmin <= b.xmax && b.xmin <= a.xmax && a.ymin <= b.ymax && b.ymin <= a.ymax;
}

// ---- Attributes

constexpr KN_ATTRIBUTE_TYPE kTypes[] = {  // by index in Value
    KN_ATTRIBUTE_INT16, KN_ATTRIBUTE_INT32, KN_ATTRIBUTE_FLOAT, KN_ATTRIBUTE_DOUBLE,
    KN_ATTRIBUTE_TEXT,  KN_ATTRIBUTE_BLOB,  KN_ATTRIBUTE_TIME,  KN_ATTRIBUTE_INT64};

Value read_value(const KN_Attribute& attribute) {
  const KN_AttributeValue& value = attribute.value;
  switch (attribute.type) {
    case KN_ATTRIBUTE_INT16:
      return value.int16;
    case KN_ATTRIBUTE_INT32:
      return value.int32;
    case KN_ATTRIBUTE_FLOAT:
      return value.float32;
    case KN_ATTRIBUTE_DOUBLE:
      return value.float64;
    case KN_ATTRIBUTE_TEXT:
      return std::string(value.text ? value.text : "");
    case KN_ATTRIBUTE_BLOB: {
      if (!value.blob) return std::vector<uint8_t>();
      const auto* bytes = static_cast<const uint8_t*>(value.blob->bytes);
      return std::vector<uint8_t>(bytes, bytes + value.blob->length);
    }
    case KN_ATTRIBUTE_TIME:
      return value.time ? *value.time : KN_Time{};
    default:
      return value.int64;
  }
}

std::vector<Row> read_rows(KN_AttributeRow** rows) {
  std::vector<Row> result;
  for (; rows && *rows; ++rows) {
    Row& row = result.emplace_back();
    for (KN_Attribute** a = (*rows)->attributes; a && *a; ++a)
      row.push_back({(*a)->name ? (*a)->name : "", read_value(**a)});
  }
  return result;
}

// A feature on loan to the engine: a copy that the engine may change, with the pointers through
// which it looks at the copy.
struct LentFeature : KN_Feature {
  struct LentRow {
    KN_AttributeRow row;
    std::vector<KN_Attribute> attributes;
    std::vector<KN_Attribute*> pointers;
    std::vector<KN_Blob> blobs;
  };

  LentFeature(int64_t identifier, const Feature& source)
      : copy(source), lent_rows(copy.rows.size()) {
    id = identifier;
    second_id = second_id_of(identifier);
    related_id = copy.related_id;
    part = copy.subtype;
    shape = copy.shape.data();
    if (!copy.parentage.empty()) parentage = copy.parentage.data();
    for (std::size_t i = 0; i < copy.rows.size(); ++i) {
      lend(copy.rows[i], lent_rows[i]);
      row_pointers.push_back(&lent_rows[i].row);
    }
    row_pointers.push_back(nullptr);
    rows = row_pointers.data();
  }

 private:
  static void lend(Row& row, LentRow& lent) {
    lent.attributes.reserve(row.size());
    lent.blobs.reserve(row.size());
    for (Attribute& attribute : row) {
      KN_Attribute& a = lent.attributes.emplace_back();
      a.name = attribute.name.data();
      a.type = kTypes[attribute.value.index()];
      lend(attribute.value, a.value, lent.blobs);
      lent.pointers.push_back(&a);
    }
    lent.pointers.push_back(nullptr);
    lent.row = {static_cast<int16_t>(row.size()), lent.pointers.data()};
  }

  static void lend(Value& value, KN_AttributeValue& lent, std::vector<KN_Blob>& blobs) {
    if (const auto* int16 = std::get_if<int16_t>(&value)) lent.int16 = *int16;
    if (const auto* int32 = std::get_if<int32_t>(&value)) lent.int32 = *int32;
    if (const auto* float32 = std::get_if<float>(&value)) lent.float32 = *float32;
    if (const auto* float64 = std::get_if<double>(&value)) lent.float64 = *float64;
    if (const auto* int64 = std::get_if<int64_t>(&value)) lent.int64 = *int64;
    if (auto* text = std::get_if<std::string>(&value)) lent.text = text->data();
    if (auto* time = std::get_if<KN_Time>(&value)) lent.time = time;
    if (auto* bytes = std::get_if<std::vector<uint8_t>>(&value))
      lent.blob = &blobs.emplace_back(KN_Blob{static_cast<int32_t>(bytes->size()), bytes->data()});
  }

  Feature copy;
  std::vector<LentRow> lent_rows;
  std::vector<KN_AttributeRow*> row_pointers;
};

std::vector<int32_t> read_parentage(const int32_t* words) {
  if (!words) return {};
  return {words, words + 1 + 3 * words[0]};
}

// The engine uses the record again for its next feature: everything is copied.
Feature take_copy(const KN_Feature& feature) {
  return {.shape = {feature.shape, feature.shape + shape_words(feature.shape)},
          .rows = read_rows(feature.rows),
          .parentage = read_parentage(feature.parentage),
          .related_id = feature.related_id,
          .given_second_id = feature.second_id};
}

}  // namespace

// ---- Setting up

int64_t Class::add(const Shape& shape, std::vector<Row> rows) {
  features[++last_id] = {write_shape(shape), std::move(rows)};
  return last_id;
}

// Origins lie below all data. A coordinate becomes (value - origin) * scale on the engine's grid.
MemoryHost::MemoryHost(const KN_Mbr& extent) {
  params.extent = extent;
  params.xy_tolerance = 0.001;
  params.x_origin = extent.xmin - 5;
  params.y_origin = extent.ymin - 5;
  params.z_origin = params.m_origin = -1000;
  params.xy_scale = params.z_scale = params.m_scale = 10000;
}

Class& MemoryHost::add_class(const std::string& class_name, int32_t type, bool has_z, bool has_m) {
  Class& cls = *classes_.emplace_back(std::make_unique<Class>());
  std::memcpy(cls.name.dataset, name.dataset, sizeof name.dataset);
  std::memcpy(cls.name.graph, name.graph, sizeof name.graph);
  class_name.copy(cls.name.name, sizeof cls.name.name - 1);
  cls.name.type = type;
  cls.has_z = has_z;
  cls.has_m = has_m;
  return cls;
}

template <class... Parameters, class... Args>
KN_Status MemoryHost::answer(const char* callback, KN_Status (MemoryHost::*method)(Parameters...),
                             const Args&... args) {
  if (before_callback) {
    const KN_Status status = before_callback(callback);
    if (!status.ok()) return status;
  }
  return (this->*method)(args...);
}

// A host registers one form of each callback. The extended form receives the user pointer that the
// context was opened with.
KN_Status MemoryHost::open_context(void** context, Forms forms) {
  const KN_Status status = KN_Context_Open_Ex(context, this);
  if (!status.ok()) return status;
  if (forms == Forms::plain) plain_host = this;

#define REGISTER(callback)                                                                      \
  if (forms == Forms::plain)                                                                    \
    KN_Engine_Register_CB_##callback(*context, [](auto... args) {                               \
      return plain_host->answer(#callback, &MemoryHost::callback, args...);                     \
    });                                                                                         \
  else                                                                                          \
    KN_Engine_Register_CB_##callback##_Ex(*context, [](void* host, auto... args) {              \
      return static_cast<MemoryHost*>(host)->answer(#callback, &MemoryHost::callback, args...); \
    });

  REGISTER(Graph_Open)
  REGISTER(Graph_Get_Params)
  REGISTER(Graph_Get_Classes)
  REGISTER(Graph_Free_Classes)
  REGISTER(Graph_Close)
  REGISTER(Class_Open)
  REGISTER(Class_Close)
  REGISTER(Class_Flush)
  REGISTER(Class_HasZM)
  REGISTER(Area_Get_Feature_Iterator)
  REGISTER(Table_Get_Feature_Iterator)
  REGISTER(Set_Get_Feature_Iterator)
  REGISTER(Get_Next_Feature)
  REGISTER(Area_Delete_Feature_Iterator)
  REGISTER(Feature_Free)
  REGISTER(Fid_Get_New)
  REGISTER(Class_Add_Feature)
  REGISTER(Class_Update_Feature)
  REGISTER(Class_Delete_Feature)
  REGISTER(ErrorFid_Get)
  REGISTER(ErrorInfo_Get)
  REGISTER(Graph_Output_Binary_Relation)
  if (wants_drop_outs) {
    REGISTER(Graph_Output_DropOut_List)
  }
#undef REGISTER
  return status;
}

// ---- Graph and classes
//
// The handles that Graph_Open and Class_Open give out come back with every later call. What they
// point to is the host's business.

KN_Status MemoryHost::Graph_Open(const KN_GraphName& wanted, void** graph) {
  if (text(wanted.dataset) != text(name.dataset) || text(wanted.graph) != text(name.graph))
    return kNotFound;
  *graph = this;
  return KN_OK;
}

KN_Status MemoryHost::Graph_Get_Params(void*, KN_GraphParams* wanted) {
  *wanted = params;
  return KN_OK;
}

// The engine writes ranks and shape types into the names, so each call gives out fresh copies.
KN_Status MemoryHost::Graph_Get_Classes(void*, KN_ClassName*** classes) {
  ClassList list;
  for (const auto& cls : classes_) list.names.push_back(cls->name);
  for (KN_ClassName& copy : list.names) list.pointers.push_back(&copy);
  list.pointers.push_back(nullptr);
  *classes = list.pointers.data();
  class_lists_[*classes] = std::move(list);
  return KN_OK;
}

KN_Status MemoryHost::Graph_Free_Classes(KN_ClassName** classes) {
  class_lists_.erase(classes);
  return KN_OK;
}

KN_Status MemoryHost::Graph_Close(void*) {
  return KN_OK;
}

KN_Status MemoryHost::Class_Open(void*, const KN_ClassName& wanted, void** cls) {
  for (const auto& candidate : classes_) {
    if (text(candidate->name.name) != text(wanted.name)) continue;
    *cls = candidate.get();
    return KN_OK;
  }
  return kNotFound;
}

KN_Status MemoryHost::Class_Close(void*) {
  return KN_OK;
}

KN_Status MemoryHost::Class_Flush(void*) {
  return KN_OK;
}

KN_Status MemoryHost::Class_HasZM(void* cls, int32_t* has_z, int32_t* has_m) {
  *has_z = static_cast<Class*>(cls)->has_z;
  *has_m = static_cast<Class*>(cls)->has_m;
  return KN_OK;
}

// ---- Reading features
//
// An iterator works on the identifiers as they were when it was made, in ascending order: results
// then repeat, and the engine may add and delete features while it reads.

void* MemoryHost::add_iterator(void* cls, std::vector<int64_t> ids) {
  auto iterator = std::make_unique<Iterator>(Iterator{static_cast<Class*>(cls), std::move(ids), 0});
  void* handle = iterator.get();
  iterators_[handle] = std::move(iterator);
  return handle;
}

// All retrieval types may be answered alike. Borders count.
KN_Status MemoryHost::Area_Get_Feature_Iterator(int32_t* shape, void* cls, KN_RETRIEVAL_TYPE,
                                                void** iterator) {
  const KN_Mbr wanted = shape_box(shape);
  std::vector<int64_t> ids;
  for (const auto& [id, feature] : static_cast<Class*>(cls)->features)
    if (meet(shape_box(feature.shape.data()), wanted)) ids.push_back(id);
  *iterator = add_iterator(cls, std::move(ids));
  return KN_OK;
}

KN_Status MemoryHost::Table_Get_Feature_Iterator(void* cls, void** iterator) {
  std::vector<int64_t> ids;
  for (const auto& [id, feature] : static_cast<Class*>(cls)->features) ids.push_back(id);
  *iterator = add_iterator(cls, std::move(ids));
  return KN_OK;
}

KN_Status MemoryHost::Set_Get_Feature_Iterator(int64_t** selection, void* cls, void** iterator) {
  std::vector<int64_t> ids;
  for (; *selection; ++selection) ids.push_back(**selection);
  std::sort(ids.begin(), ids.end());
  *iterator = add_iterator(cls, std::move(ids));
  return KN_OK;
}

// The engine does not give back an iterator that it has read to its end.
KN_Status MemoryHost::Get_Next_Feature(void* handle, KN_Feature** feature) {
  *feature = nullptr;
  const auto found = iterators_.find(handle);
  if (found == iterators_.end()) return kNotFound;
  Iterator& iterator = *found->second;
  const auto& features = iterator.cls->features;
  while (iterator.next < iterator.ids.size()) {
    const auto next = features.find(iterator.ids[iterator.next++]);
    if (next == features.end()) continue;  // deleted since
    *feature = new LentFeature(next->first, next->second);
    ++lent_features_;
    return KN_OK;
  }
  iterators_.erase(found);
  return KN_OK;
}

// Comes for abandoned iterators, and perhaps for one that is gone already.
KN_Status MemoryHost::Area_Delete_Feature_Iterator(void* iterator) {
  iterators_.erase(iterator);
  return KN_OK;
}

KN_Status MemoryHost::Feature_Free(KN_Feature* feature) {
  if (feature) --lent_features_;
  delete feature;
  return KN_OK;
}

// ---- Storing results

KN_Status MemoryHost::Fid_Get_New(void*, void* cls, int64_t* fid) {
  *fid = ++static_cast<Class*>(cls)->last_id;
  return KN_OK;
}

// Some operations number their features themselves, from 1: an identifier that is taken gives way
// to a fresh one.
KN_Status MemoryHost::Class_Add_Feature(void* handle, KN_Feature* feature) {
  Class& cls = *static_cast<Class*>(handle);
  const bool taken = cls.features.count(feature->id) != 0;
  const int64_t id = taken ? cls.last_id + 1 : feature->id;
  cls.last_id = std::max(cls.last_id, id);
  cls.features[id] = take_copy(*feature);
  return KN_OK;
}

// An update does not bring the subtype, which stays.
KN_Status MemoryHost::Class_Update_Feature(void* handle, KN_Feature* feature) {
  Class& cls = *static_cast<Class*>(handle);
  const auto found = cls.features.find(feature->id);
  if (found == cls.features.end()) return kNotFound;
  const int32_t subtype = found->second.subtype;
  found->second = take_copy(*feature);
  found->second.subtype = subtype;
  return KN_OK;
}

// The identifier is the second one that the feature was lent with.
KN_Status MemoryHost::Class_Delete_Feature(void* handle, int64_t second_id) {
  Class& cls = *static_cast<Class*>(handle);
  const int64_t id = second_id - kSecondIdOffset;
  cls.errors.erase(id);
  return cls.features.erase(id) != 0 ? KN_OK : kNotFound;
}

// ---- Errors
//
// One error can be several features, so each call gives a new identifier; the feature is added
// next. These two callbacks get the engine's record of the class, which has the host's handle.

KN_Status MemoryHost::ErrorFid_Get(KN_Class* open, int32_t class1, int64_t id1, int32_t class2,
                                   int64_t id2, int32_t rule, int64_t* fid, int64_t* second_id) {
  Class& cls = *static_cast<Class*>(open->handle);
  *fid = ++cls.last_id;
  *second_id = second_id_of(*fid);
  cls.errors[*fid] = {rule, class1, id1, class2, id2};
  return KN_OK;
}

KN_Status MemoryHost::ErrorInfo_Get(KN_Class* open, int64_t fid, int64_t, int32_t* rule,
                                    int32_t* class1, int64_t* id1, int32_t* class2, int64_t* id2,
                                    int32_t* flag) {
  const Class& cls = *static_cast<Class*>(open->handle);
  const auto found = cls.errors.find(fid);
  if (found == cls.errors.end()) return kNotFound;
  const ErrorInfo& error = found->second;
  *rule = error.rule;
  *class1 = error.class1;
  *id1 = error.id1;
  *class2 = error.class2;
  *id2 = error.id2;
  *flag = cls.compares_by_ground;
  return KN_OK;
}

// ---- Relations
//
// The engine uses the batch again.

KN_Status MemoryHost::Graph_Output_Binary_Relation(KN_RelationTupleBuffer* batch) {
  relations.insert(relations.end(), batch->tuples, batch->tuples + batch->count);
  return KN_OK;
}

KN_Status MemoryHost::Graph_Output_DropOut_List(KN_RelationTupleBuffer* batch) {
  drop_outs.insert(drop_outs.end(), batch->tuples, batch->tuples + batch->count);
  return KN_OK;
}

}  // namespace memory_host
