/*
 * Decides whether an output feature differs from the stored one by bringing the stored one into
 * the same form. Its records are read from the image into the writer's assembly, put through the
 * run's grid and made into a second shape, which is compared with the output shape; parentage
 * follows if asked for. The output shape was made before, and the second one goes into a room of
 * its own, so both exist during the comparison.
 */
#include "request/shape_changed.h"

#include <algorithm>
#include <cstdlib>

#include "glenvor/shapes.h"
#include "host/graph.h"
#include "request/feature_assembly.h"
#include "request/shape_builder.h"
#include "runtime/channels.h"

namespace {

// Error features lie behind the header record of their table, one record each.
int32_t first_record(const KN_ImageKind& kind, int32_t number, bool is_error) {
  if (is_error) return number + 1;
  // The map gives the first of the feature's records; the others are found by reading on from
  // there.
  const KN_IdEntry* entry = KN_IdMap_Find_Record(kind.ids, number);
  if (!entry) throw KN_STATUS_NO_SUCH_FEATURE;
  return entry->first_record;
}

// Assembles the feature as the image holds it and answers the head of its last record.
KN_ResultHeader assemble_stored(KN_ResultWriter& writer, const KN_ImageTable& table, int32_t record,
                                int32_t number) {
  KN_ResultHeader last{}, header;
  int32_t words = 0;
  // A feature's records lie in a row. With labels 4, 4, 5 in records 7 to 9, feature 4 is
  // assembled from 7 and 8, and the head of 8 is answered. If the first label already differs, the
  // head stays zeroed.
  for (; KN_Channel_Seek_Record(*table.cache, table.channel, record, words) > 0; ++record) {
    if (KN_Channel_Read(*table.cache, 1, sizeof(header) / 4, &header) < 1)
      throw KN_STATUS_IMAGE_RECORD;
    if (header.label != number) break;
    KN_ResultWriter_Assemble_Stored_Feature(writer, *table.cache, header);
    last = header;
  }
  return last;
}

// ---- Coordinates as a run would have made them

void snap(KN_GeometryArray<double>& values, const OvCoordValue& mapping, OvRounding rounding,
          double null_value) {
  for (int32_t i = 0; i < values.count; ++i) {
    const double value = values[i];
    // Written as a negated comparison so that NaN, which fails every comparison, counts as missing
    // too.
    const bool missing = !mapping.present || !(value >= OV_NO_VALUE_BELOW) || value == null_value;
    const int64_t grid =
        missing ? OV_GRID_NULL : ov_coord_to_grid(value, mapping.origin, mapping.scale, rounding);
    values.set(i, grid == OV_GRID_NULL
                      ? OV_NO_VALUE
                      : ov_coord_from_grid(static_cast<double>(grid), mapping.origin, mapping.scale,
                                           mapping.inverse_scale, rounding));
  }
}

// Stored coordinates may lie off the run's grid. Without this step, a mere rounding difference
// would count as a change.
void snap_to_grid(KN_Assembly& assembly, const OvCoordConversion& model) {
  for (int32_t i = 0; i < assembly.points(); ++i) {
    const KN_CoordPair at = assembly.xy[i];
    assembly.xy.set(i, {ov_coord_x_from_grid(model, ov_coord_x_to_grid(model, at.x)),
                        ov_coord_y_from_grid(model, ov_coord_y_to_grid(model, at.y))});
  }
  snap(assembly.z, model.z, model.rounding, model.z.null_value);
  snap(assembly.m, model.m, model.rounding, OV_NO_VALUE);
}

// ---- Comparing

bool shapes_differ(KN_ResultWriter& writer, const KN_ResultHeader& stored) {
  const int32_t* made = writer.feature.shape;
  int32_t kind = 0;
  KN_Check(KN_Shape_Get_Basic_Type(made[0], kind));
  // The kind comes from the output shape but the flags from the stored record, so that the second
  // shape carries what was stored and not what the output has.
  const uint32_t type = KN_Shape_Type(static_cast<KN_SHAPE_KIND>(kind), stored.has_z(),
                                      stored.has_m(), stored.has_ids());
  const int32_t* shape =
      KN_Assembly_Make_Shape(writer.assembly, type, writer.compared_room, writer.memory_cache);
  bool differ = false;
  KN_Check(KN_Shape_Geometry_Compare(shape, made, &differ));
  return differ;
}

// The block is a count followed by that many tuples. Counts are compared first, which keeps the
// comparison of tuples within the block; the same tuples in another order differ. A stored feature
// without tuples never differs here.
bool parentage_differs(const KN_Assembly& assembly, const int32_t* block) {
  const KN_GeometryArray<KN_ParentageTuple>& tuples = assembly.parentage;
  if (!tuples.count) return false;
  return !block || *block != tuples.count ||
         !std::equal(tuples.words(), tuples.at(tuples.count), block + 1);
}

}  // namespace

bool KN_ResultWriter_Shape_Changed(KN_ResultWriter& writer, KN_Class& cls, int32_t number,
                                   const KN_ClassImage& image, bool compares_parentage) {
  KN_ResultWriter_Poll(writer);
  const KN_FTYPE kind = KN_Class_Kind(cls.name.type);
  const bool is_error = kind > KN_FTYPE_POINT;
  if (!is_error) number = std::abs(number);  // negative where the result runs against its source

  const KN_ImageKind& features = image.kind(kind);
  const int32_t record = first_record(features, number, is_error);
  // The output's shape and parentage are read after this reset, so it must leave them in place.
  KN_ResultWriter_Reset_Feature(writer);
  const KN_ResultHeader stored = assemble_stored(writer, features.geometry, record, number);
  snap_to_grid(writer.assembly, writer.model);
  const bool changed =
      shapes_differ(writer, stored) ||
      (compares_parentage && parentage_differs(writer.assembly, writer.feature.parentage));
  // Drops the stored vertices, which would otherwise mix with those of the next feature assembled.
  KN_ResultWriter_Reset_Feature(writer);
  return changed;
}
