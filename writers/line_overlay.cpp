#include "writers/line_overlay.h"

namespace {

// The layer word of an area reference holds the area's layer above these bits and its side in them.
constexpr int32_t kSideMask = (1 << 26) - 1;
constexpr int32_t kLastLineLayer = 2;

// Adds an area's row, led by the side on which the area lies.
void load_area(KN_ResultWriter& writer, const KN_RefRecord& ref, bool reversed) {
  static char name[] = "$SideCode";
  const int32_t side = ref.layer & kSideMask;
  KN_Attribute code{.name = name, .type = KN_ATTRIBUTE_INT32, .width = 2, .value = {}};
  code.value.int32 = reversed ? 3 - side : side;
  std::vector<KN_Attribute>& fixed = writer.attributes.fixed;
  fixed.push_back(code);
  KN_ResultWriter_Load_Attributes(writer, *writer.images[1], KN_FTYPE_AREA, ref.source);
  fixed.clear();
}

void load_source(KN_ResultWriter& writer, const KN_RefRecord& ref, bool reversed) {
  if (ref.layer > kLastLineLayer)
    load_area(writer, ref, reversed);
  else
    KN_ResultWriter_Load_Attributes(writer, *writer.images[0], KN_FTYPE_LINE, ref.source);
}

// Draws the arc like the source of its first reference.
void assemble(KN_ResultWriter& writer, const KN_ResultHeader& header, const KN_RefRecord& first) {
  KN_ResultWriter_Assemble_Feature(writer, header, first.side != 0, {first.layer, first.source});
}

}  // namespace

void KN_Write_Lines_Overlay_Areas_SinglePart(KN_ResultWriter& writer, KN_Class& output) {
  const KN_WritingMethods methods(writer, KN_Write_Context_Methods(*writer.context));
  KN_Write_Start(writer, output);
  KN_Write_Each_Record(writer, ".rte", [&](int32_t arc, const KN_ResultHeader& header) {
    const KN_RefRecord* found = SkipList_Find_Id(*writer.request->arc_refs, arc);
    const KN_RefRecord first = found ? *found : KN_RefRecord{};
    assemble(writer, header, first);
    KN_Write_Make_Feature(writer, KN_SHAPE_POLYLINE);
    KN_Write_Set_SideCode_Attributes(writer, arc, first.side != 0);
    KN_Write_Add_Feature(writer, output);
  });
}

void KN_Write_Lines_Overlay_Areas_MultiPart(KN_ResultWriter& writer, KN_Class& output) {
  const KN_WritingMethods methods(writer, KN_Write_Context_Methods(*writer.context));
  KN_Write_Start(writer, output);
  const int32_t channel = KN_ResultWriter_Open_Channel(writer, ".rte");
  KN_RunIndex_Walk(*writer.request->arc_runs, [&](const KN_Run& run, bool ends_group) {
    assemble(writer, KN_Write_Read_Record(writer, channel, run.first->element), *run.first);
    if (!ends_group) return;
    KN_Write_Make_Feature(writer, KN_SHAPE_POLYLINE);
    KN_Write_Set_SideCode_Run_Attributes(writer, run, run.first->side != 0);
    KN_Write_Add_Feature(writer, output);
  });
}

void KN_Write_Set_SideCode_Attributes(KN_ResultWriter& writer, int32_t arc, bool reversed) {
  const KN_RefRecord* ref = SkipList_Find_Id(*writer.request->arc_refs, arc);
  for (; ref && ref->element == arc; ref = KN_RefTable::after(ref))
    load_source(writer, *ref, reversed);
}

void KN_Write_Set_SideCode_Run_Attributes(KN_ResultWriter& writer, const KN_Run& run,
                                          bool reversed) {
  const KN_RefRecord* ref = run.first;
  for (int32_t i = 0; i < run.length; ++i, ref = KN_RefTable::after(ref))
    load_source(writer, *ref, reversed);
}
