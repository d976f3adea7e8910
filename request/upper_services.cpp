// The subsystems of tiles, relations and validation are not built yet. Every request names their
// services all the same; until they are built, each answers as it would for something that it does
// not hold. A run only calls them when its operation lent it one of their objects.

#include "request/upper_services.h"

bool KN_RegionMerge_Move_Edge(KN_RegionMerge&, const KN_TileCrossing&, int64_t) {
  return false;
}

bool KN_TileOutputStore_Find_Piece(KN_TileOutputStore&, int32_t, int32_t&, int32_t&) {
  return false;
}

void KN_RelationSet_Report_Pair(void*, int32_t, int32_t, int32_t, int32_t) {
  throw KN_STATUS_NOT_RELATED;
}

int32_t KN_IdTable_Action(void*, int32_t operation, uint32_t, uint32_t*, uint32_t*) {
  return operation == 1 || operation == 2 ? OV_NO_SUCH_PIECE : OV_NO_SUCH_TABLE_ACTION;
}

int32_t KN_Rule_Check_Dispatch(OvWorkArea*, int32_t, int32_t, OvClassList*, OvClassList*,
                               OvClassList*, OvTripleSet*) {
  return OV_NO_SUCH_RULE;
}
