// The relates over the whole graph.

#include "glenvor/relate.h"

#include "relate/rules.h"
#include "runtime/log.h"

namespace {

// For the disjoint relation the answer holds the pairs that meet, so they cannot be sent as the
// result themselves; a separate sender takes them, told whether both sides are of one kind and
// whether lines take part.
void send_relations(const KN_RelateCall& call, const KN_RelateAnswer& answer) {
  if (!call.asks_disjoint()) return KN_Relate_Send_Pairs(answer);
  KN_Relate_Send_Disjoint(answer, {.also_queried = call.pairing.of_one_kind(),
                                   .also_drop_outs = call.pairing.has_lines()});
}

void relate(const char* name, const KN_RelatePairing& pairing, KN_Class* cls, int64_t** selection,
            KN_OPTION relation) {
  KN_Log_Operation_Banner(name);
  const KN_RelateCall call{pairing, KN_Required(cls), selection, relation};
  KN_Require_Kind(call.cls, pairing.first);
  const KN_OperationSlot slot(call.context());
  // A relation that the pairing does not know throws in here when there is something to relate,
  // before any of the sends below.
  const KN_RelateAnswer answer = KN_Relate_Decide(call, KN_Relate_Fetch_Input(call));
  // With lines, the pairs are put in key order and go out before the drop-outs. With areas and
  // points alone, the drop-outs go first and the pairs keep the order in which they were decided.
  // Swapping the calls changes the order of the output.
  if (pairing.has_lines()) {
    send_relations(call, KN_Relate_In_Key_Order(answer));
    KN_Relate_Send_Drop_Outs(answer);
  } else {
    KN_Relate_Send_Drop_Outs(answer);
    send_relations(call, answer);
  }
}

}  // namespace

KN_Status KN_Graph_Area_Relate_Area(KN_Class* cls, int64_t** selection, KN_OPTION relation) {
  return KN_Run_Operation([&] {
    // Only this pairing is counted. As a local of the lambda, the counter ends with the operation,
    // also when relate throws.
    const KN_CountedOperation counted;
    relate("KN_Graph_Area_Relate_Area", kAreaArea, cls, selection, relation);
  });
}

KN_Status KN_Graph_Line_Relate_Area(KN_Class* cls, int64_t** selection, KN_OPTION relation) {
  return KN_Run_Operation(
      [&] { relate("KN_Graph_Line_Relate_Area", kLineArea, cls, selection, relation); });
}

KN_Status KN_Graph_Point_Relate_Area(KN_Class* cls, int64_t** selection, KN_OPTION relation) {
  return KN_Run_Operation(
      [&] { relate("KN_Graph_Point_Relate_Area", kPointArea, cls, selection, relation); });
}

KN_Status KN_Graph_Line_Relate_Line(KN_Class* cls, int64_t** selection, KN_OPTION relation) {
  return KN_Run_Operation(
      [&] { relate("KN_Graph_Line_Relate_Line", kLineLine, cls, selection, relation); });
}

KN_Status KN_Graph_Point_Relate_Line(KN_Class* cls, int64_t** selection, KN_OPTION relation) {
  return KN_Run_Operation(
      [&] { relate("KN_Graph_Point_Relate_Line", kPointLine, cls, selection, relation); });
}

KN_Status KN_Graph_Point_Relate_Point(KN_Class* cls, int64_t** selection, KN_OPTION relation) {
  return KN_Run_Operation(
      [&] { relate("KN_Graph_Point_Relate_Point", kPointPoint, cls, selection, relation); });
}
