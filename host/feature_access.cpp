// The road of every feature between host and engine: exported, and used by all operations.

#include "glenvor/host_data.h"
#include "host/callbacks.h"
#include "host/graph.h"
#include "host/progress.h"
#include "runtime/open_records.h"

namespace {

constexpr KN_Status kNullOut{KN_KIND_ENGINE, KN_STATUS_NULL_ITEM};

// Operations come here for every feature, and also with classes that no host has opened. So only
// what a host hands in is looked up. Its classes serve on when their graph is closed.
KN_Context& context_of(void* context) {
  return context && KN_In_Operation() ? *static_cast<KN_Context*>(context)
                                      : KN_Required_Context(context);
}
KN_Class& class_of(KN_Class* cls) {
  if (!cls) throw KN_STATUS_NULL_CLASS;
  if (!KN_In_Operation() && !KN_OpenRecords_Find(cls)) throw KN_STATUS_NOT_IN_LIST;
  return *cls;
}

template <class Body>
KN_Status with_context(void* context, Body&& body) noexcept {
  return KN_Guarded([&] { return body(context_of(context)); });
}

// The turn also covers what the class's context notes of the call.
template <class Body>
KN_Status with_class(KN_Class* cls, Body&& body) noexcept {
  return KN_Guarded([&] {
    KN_Context& context = *class_of(cls).graph->context;
    const auto turn = KN_Host_Turn();
    return body(context);
  });
}

// An operation may have millions of results, and many ways to hand them over. So it asks here
// whether to go on. The refusal is thrown, as failures are inside an operation: some callers put a
// status of their own in place of what they are answered.
void poll_for_operation(const KN_Class* cls) {
  if (KN_In_Operation()) KN_Interrupt_Poll(*cls->graph->context, cls->graph);
}

// Before a feature of the host is updated or deleted. Errors may be left half changed, since the
// next validation finds them again.
void begin_change(const KN_Class* cls) {
  poll_for_operation(cls);
  if (KN_In_Operation() && cls->name.type < KN_CLASS_AREA_ERRORS)
    cls->graph->context->progress.changes_host = true;
}

// A change to a feature: timed, and counted when it succeeds.
template <class Call>
KN_Status change(const char* clock, int32_t& changed, Call&& call) {
  const KN_Status status = KN_Host_Timed(clock, call);
  if (status.ok()) ++changed;
  return status;
}

}  // namespace

// ---- Reading

KN_Status KN_Area_Get_Feature_Iterator(void* context, int32_t* shape, void* cls,
                                       KN_RETRIEVAL_TYPE how, void** iterator) {
  return with_context(context, [&](KN_Context& c) {
    if (!iterator) return kNullOut;
    return KN_Host_Call(c, KN_Callback::Area_Get_Feature_Iterator, shape, cls, how, iterator);
  });
}

KN_Status KN_Table_Get_Feature_Iterator(void* context, void* cls, void** iterator) {
  return with_context(context, [&](KN_Context& c) {
    if (!iterator) return kNullOut;
    return KN_Host_Timed("kn_callback", [&] {
      return KN_Host_Call(c, KN_Callback::Table_Get_Feature_Iterator, cls, iterator);
    });
  });
}

KN_Status KN_Set_Get_Feature_Iterator(void* context, int64_t** selection, void* cls,
                                      void** iterator) {
  return with_context(context, [&](KN_Context& c) {
    if (!iterator) return kNullOut;
    return KN_Host_Call(c, KN_Callback::Set_Get_Feature_Iterator, selection, cls, iterator);
  });
}

KN_Status KN_Area_Delete_Feature_Iterator(void* context, void* iterator) {
  return with_context(context, [&](KN_Context& c) {
    return KN_Host_Call_Or(KN_OK, c, KN_Callback::Area_Delete_Feature_Iterator, iterator);
  });
}

KN_Status KN_Get_Next_Feature(void* context, void* iterator, KN_Feature** feature) {
  return with_context(context, [&](KN_Context& c) {
    if (!feature) return kNullOut;
    *feature = nullptr;
    const KN_Status status = KN_Host_Timed("kn_getfeature", [&] {
      return KN_Host_Call(c, KN_Callback::Get_Next_Feature, iterator, feature);
    });
    if (status.ok() && *feature && !(*feature)->shape)
      return KN_Status{KN_KIND_ENGINE, KN_STATUS_NO_SHAPE};
    return status;
  });
}

KN_Status KN_Feature_Free(void* context, KN_Feature* feature) {
  return with_context(
      context, [&](KN_Context& c) { return KN_Host_Call(c, KN_Callback::Feature_Free, feature); });
}

// ---- Changing

KN_Status KN_Fid_Get_New(void* context, KN_Class* cls, int64_t* fid) {
  return with_context(context, [&](KN_Context& c) {
    const KN_Class& asked = class_of(cls);
    if (!fid) return kNullOut;
    return KN_Host_Call(c, KN_Callback::Fid_Get_New, asked.graph->handle, asked.handle, fid);
  });
}

KN_Status KN_Class_Add_Feature(KN_Class* cls, KN_Feature* feature) {
  poll_for_operation(cls);
  return with_class(cls, [&](KN_Context& c) {
    return change("kn_addfeature", c.counts.features_added, [&] {
      return KN_Host_Call(c, KN_Callback::Class_Add_Feature, cls->handle, feature);
    });
  });
}

KN_Status KN_Class_Update_Feature(KN_Class* cls, KN_Feature* feature) {
  begin_change(cls);
  return with_class(cls, [&](KN_Context& c) {
    return change("kn_updfeature", c.counts.features_updated, [&] {
      return KN_Host_Call(c, KN_Callback::Class_Update_Feature, cls->handle, feature);
    });
  });
}

KN_Status KN_Class_Delete_Feature(KN_Class* cls, int64_t fid) {
  begin_change(cls);
  return with_class(cls, [&](KN_Context& c) {
    return KN_Host_Timed("kn_callback", [&] {
      return change("kn_delfeature", c.counts.features_deleted, [&] {
        return KN_Host_Call(c, KN_Callback::Class_Delete_Feature, cls->handle, fid);
      });
    });
  });
}

KN_Status KN_Class_Transform_Feature(KN_Class* cls, bool input, KN_Feature* feature) {
  return with_class(cls, [&](KN_Context& c) {
    if (!KN_Host_Has(c, KN_Callback::Transform_Feature)) return KN_OK;
    return KN_Host_Timed("kn_tfmfeature", [&] {
      return KN_Host_Call(c, KN_Callback::Transform_Feature, cls->handle, input, feature);
    });
  });
}

// ---- Classes

KN_Status KN_Class_Get_FeatureType(KN_Class* cls, KN_FTYPE* kind) {
  return KN_Guarded([&] {
    const KN_ClassName& name = class_of(cls).name;
    if (!kind) return kNullOut;
    *kind = KN_Class_Kind(name.type);
    return KN_OK;
  });
}

KN_Status KN_Class_HasZM(KN_Class* cls, int32_t* has_z, int32_t* has_m) {
  return with_class(cls, [&](KN_Context& c) {
    if (!has_z || !has_m) return kNullOut;
    *has_z = *has_m = 0;
    return KN_Host_Call(c, KN_Callback::Class_HasZM, cls->handle, has_z, has_m);
  });
}

KN_Status KN_Class_Flush(KN_Class* cls) {
  return with_class(cls, [&](KN_Context& c) {
    return KN_Host_Timed("kn_callback",
                         [&] { return KN_Host_Call(c, KN_Callback::Class_Flush, cls->handle); });
  });
}

// ---- Error features

KN_Status KN_ErrorFid_Get(void* context, KN_Class* error_class, int32_t class1, int64_t id1,
                          int32_t class2, int64_t id2, int32_t rule, int64_t* fid,
                          int64_t* second_id) {
  return with_context(context, [&](KN_Context& c) {
    class_of(error_class);
    if (!fid || !second_id) return kNullOut;
    return KN_Host_Timed("kn_callback", [&] {
      return KN_Host_Call(c, KN_Callback::ErrorFid_Get, error_class, class1, id1, class2, id2, rule,
                          fid, second_id);
    });
  });
}

KN_Status KN_ErrorInfo_Get(void* context, KN_Class* error_class, int64_t fid, int64_t second_id,
                           int32_t* rule, int32_t* class1, int64_t* id1, int32_t* class2,
                           int64_t* id2, int32_t* flag) {
  return with_context(context, [&](KN_Context& c) {
    class_of(error_class);
    if (!rule || !class1 || !id1 || !class2 || !id2 || !flag) return kNullOut;
    return KN_Host_Timed("kn_callback", [&] {
      return KN_Host_Call(c, KN_Callback::ErrorInfo_Get, error_class, fid, second_id, rule, class1,
                          id1, class2, id2, flag);
    });
  });
}
