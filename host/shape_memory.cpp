// Shapes that the engine hands to the host, and their way back.

#include "glenvor/shapes.h"
#include "host/shape_buffer.h"
#include "runtime/context.h"
#include "runtime/log.h"
#include "runtime/open_records.h"

KN_Status KN_Shape_Generate_Rectangle(const KN_Mbr& r, int32_t** shape) {
  if (!shape) return {KN_KIND_ENGINE, KN_STATUS_NULL_ITEM};
  const KN_ShapeLayout layout = KN_Shape_Layout(KN_SHAPE_POLYGON, 1, 5);
  // The caller's pointer is set before the check, so it becomes null when memory runs out.
  int32_t* words = *shape = static_cast<int32_t*>(std::malloc(layout.words * sizeof(int32_t)));
  if (!words) {
    if (KN_Log_Enabled()) KN_Log_Print(KN_Log_Stream(), "Out of memory %d\n", 1114);
    return {KN_KIND_ENGINE, KN_STATUS_BOOKKEEPING_MEMORY};
  }
  words[0] = KN_SHAPE_POLYGON;
  store<KN_Mbr>(words + layout.box, r);
  words[9] = layout.parts;
  words[10] = layout.points;
  words[layout.starts] = 0;
  // Up the left side, along the top, down and back: clockwise, as an outer ring runs. The fifth
  // point repeats the first to close it.
  const double ring[] = {r.xmin, r.ymin, r.xmin, r.ymax, r.xmax,
                         r.ymax, r.xmax, r.ymin, r.xmin, r.ymin};
  std::memcpy(words + layout.xy, ring, sizeof ring);
  return KN_OK;
}

// Counting down keeps the index valid when a removal shortens the list. A block that no cell holds
// is left alone, but its pointer is cleared too.
static void free_block(KN_PtrList<KN_ShapeCell>& list, int32_t** words) {
  if (!words) return;
  for (int32_t i = list.size(); *words && i-- > 0;)
    if (list.items[i]->words == *words) KN_PtrList_Remove(list, list.items[i]);
  *words = nullptr;
}

// Shapes and parentage are looked up in separate lists, and either pointer may be null.
KN_Status KN_Shape_Free(void* context, int32_t** shape, int32_t** parentage) {
  return KN_Guarded([&] {
    KN_Context& owner = KN_Required_Context(context);
    free_block(owner.shapes, shape);
    free_block(owner.parentage_blocks, parentage);
    return KN_OK;
  });
}
