/*
 * Settles how far and how finely a feature is buffered, and makes room for the result in the
 * graph. Values from a feature's first row go before the operation's; then the chord height is
 * adjusted, by fixed limits on a globe and otherwise by way of a whole number of circle points.
 * The dissolve tolerance is worked out from the adjusted height, so it comes after. The rest keeps
 * the graph's origin below its extent, also while another extent is lent to it.
 */
#include "buffer/parameters.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <string_view>

#include "buffer/outline/circle.h"
#include "glenvor/buffers.h"
#include "host/attribute_record.h"
#include "host/callbacks.h"
#include "host/mbr.h"
#include "ovproc/base/geodesic.h"
#include "runtime/status.h"

namespace {

using Spellings = std::array<std::string_view, 3>;
// Names are compared exactly, so a spelling that mixes cases in another way is not found.
constexpr Spellings kDistance = {"bufferdistance", "BUFFERDISTANCE", "BufferDistance"};
constexpr Spellings kChordHeight = {"chordheight", "CHORDHEIGHT", "ChordHeight"};

constexpr double kOriginRoom = 2;  // grid units

// Of geodesic buffers, in metres.
constexpr double kLongDistance = 50'000, kShortDistance = 10'000;
constexpr double kMostShortChordHeight = 1, kLeastChordHeight = 0.01;
constexpr double kLeastDistanceInChordHeights = 500;

std::optional<double> number_in(const KN_Attribute& attribute) {
  switch (attribute.type) {
    case KN_ATTRIBUTE_INT32:
      return attribute.value.int32;
    case KN_ATTRIBUTE_INT64:
      return static_cast<double>(attribute.value.int64);
    case KN_ATTRIBUTE_FLOAT:
      return attribute.value.float32;
    case KN_ATTRIBUTE_DOUBLE:
      return attribute.value.float64;
    case KN_ATTRIBUTE_INT16:
    case KN_ATTRIBUTE_TEXT:
    case KN_ATTRIBUTE_BLOB:
    case KN_ATTRIBUTE_TIME:
      return std::nullopt;
    // The types above are passed over as if the attribute were absent; a type outside the list is
    // an error.
    default:
      throw KN_STATUS_ATTRIBUTE_TYPE;
  }
}

// Of several, the last counts.
std::optional<double> number_named(const KN_AttributeRow& row, const Spellings& names) {
  std::optional<double> found;
  for (KN_Attribute* const* at = row.attributes; at && *at; ++at) {
    // A null name has to be sorted out first, because a string_view cannot be made from one.
    if (!(*at)->name || std::ranges::count(names, (*at)->name) == 0) continue;
    // A later match that holds no number leaves the earlier one in place.
    if (const std::optional<double> number = number_in(**at)) found = number;
  }
  return found;
}

// An infinite chord height passes; an infinite distance does not.
bool are_numbers(const KN_BufferValues& values) {
  return std::isfinite(values.distance) && !std::isnan(values.chord_height);
}

// By whole grid units, so that data on the grid stay on it.
void fit(double& origin, double lowest, double scale) {
  // The remainder is at most half a grid unit either way, so the new origin lies 1.5 to 2.5 units
  // below the lowest value. With a scale of 1, an origin of 0 and a lowest value of -7.3, it is
  // -7.3 - 2 + 0.3 = -9, a whole number of units from the old one.
  if (ov_coord_to_grid(lowest, origin, scale, OvRounding::false_origin) < 0)
    origin = lowest - kOriginRoom / scale + std::remainder(origin - lowest, 1 / scale);
}

}  // namespace

double KN_Buffer_Get_ChordHeight(double radius, int32_t points) {
  return ov_buffer_chord_height(radius, points);
}

KN_Status KN_Buffer_Get_NumCirclePoints(double radius, double chord_height, int32_t* points) {
  if (radius <= 0) return {KN_KIND_ENGINE, KN_STATUS_RADIUS};
  if (!points) return {KN_KIND_ENGINE, KN_STATUS_NULL_ITEM};
  *points = ov_buffer_num_circle_points(radius, chord_height);
  return KN_OK;
}

void KN_Buffer_Require_Numbers(const KN_BufferValues& values) {
  if (!std::isfinite(values.distance)) throw KN_STATUS_DISTANCE;
  if (std::isnan(values.chord_height)) throw KN_STATUS_CHORD_HEIGHT;
}

// A distance of 20,000 with a height of 100 gives a ratio of 200, so the height drops to 20,000 /
// 500 = 40. A distance of 100 with a height of 5 is first cut to 1, then to 0.2. Up to 50,000 the
// ratio keeps the height within 100, and beyond that it is set to 100. The floor comes last, so a
// distance of 0 gives 0.01.
double KN_Buffer_Geodesic_Chord_Height(const KN_BufferValues& values) {
  const double distance = std::abs(values.distance);
  double height = distance > kLongDistance ? kMostGeodesicChordHeight : values.chord_height;
  if (distance < kShortDistance && height > kMostShortChordHeight) height = kMostShortChordHeight;
  if (distance / height < kLeastDistanceInChordHeights)
    height = distance / kLeastDistanceInChordHeights;
  return std::max(height, kLeastChordHeight);
}

double KN_Buffer_Adjust_Chord_Height(const KN_Graph& graph, const KN_Context& context,
                                     KN_BufferValues& values, KN_ToleranceGrid grid) {
  if (!are_numbers(values)) return -1;
  const KN_ContextBuffer& buffer = context.buffer;
  if (buffer.globe) {
    values.chord_height = KN_Buffer_Geodesic_Chord_Height(values);
    const KN_Mbr& extent = grid.extent ? *grid.extent : buffer.data_extent;
    return ov_geodesic_tolerance_grid(*buffer.globe, values.chord_height, extent, grid.prints);
  }
  // Negative distances shrink an area, but the count of circle points refuses a radius below 0.
  const double radius = std::abs(values.distance);
  int32_t points = 0;
  KN_Check(KN_Buffer_Get_NumCirclePoints(radius, values.chord_height, &points));
  values.chord_height = KN_Buffer_Get_ChordHeight(radius, points);
  // The larger of the two: with a graph tolerance of 0.5, a height of 0.3 gives 0.6 and one of 0.1
  // gives 0.5.
  return std::max(2 * values.chord_height, graph.params.xy_tolerance);
}

std::optional<KN_BufferValues> KN_Buffer_Own_Values(const KN_Feature& feature,
                                                    const KN_BufferValues& of_operation) {
  if (!feature.rows || !*feature.rows) return std::nullopt;
  const std::optional<double> distance = number_named(**feature.rows, kDistance);
  const std::optional<double> chord_height = number_named(**feature.rows, kChordHeight);
  if (!distance && !chord_height) return std::nullopt;
  // With 10 and 0.5 from the operation, a row that has only a distance of 25 gives 25 and 0.5. A
  // NaN in the row is not equal to 0 and is kept.
  const auto chosen = [](std::optional<double> own, double given) {
    return own.value_or(0) == 0 ? given : *own;
  };
  return KN_BufferValues{chosen(distance, of_operation.distance),
                         chosen(chord_height, of_operation.chord_height)};
}

std::optional<KN_BufferValues> KN_Buffer_Get_Feature_Params(const KN_Graph& graph,
                                                            KN_Context& context,
                                                            const KN_Feature& feature,
                                                            const KN_BufferValues& of_operation) {
  std::optional<KN_BufferValues> own = KN_Buffer_Own_Values(feature, of_operation);
  // Values that are not numbers come back unadjusted, not replaced by the operation's.
  if (!own || !are_numbers(*own)) return own;
  if (context.buffer.globe)
    own->chord_height = KN_Buffer_Geodesic_Chord_Height(*own);
  else
    KN_Buffer_Adjust_Chord_Height(graph, context, *own);
  return own;
}

bool KN_Buffer_Use_Area_Iterator(const KN_Context& context, const KN_Mbr* area,
                                 const KN_Graph& graph) {
  // An area that is given counts even if it is empty; the graph's extent decides only without one.
  return KN_Host_Has(context, KN_Callback::Area_Get_Feature_Iterator) &&
         (area || !KN_Mbr_Is_Empty(graph.params.extent));
}

void KN_Graph_Fit_Origin(KN_Graph& graph) {
  KN_GraphParams& params = graph.params;
  // The negated test also catches a NaN scale, before fit() divides by it.
  if (!(params.xy_scale > 0)) return;  // the first run will refuse it
  fit(params.x_origin, params.extent.xmin, params.xy_scale);
  fit(params.y_origin, params.extent.ymin, params.xy_scale);
}

KN_Mbr KN_Buffer_Extent_Around(const KN_Context& context, const KN_Mbr& box, double reach) {
  return context.buffer.globe ? context.buffer.globe->span : KN_Mbr_Widened(box, reach);
}

// The old values are copied before the body overwrites them, and the extent is set first because
// the origin is fitted to it. The graph is held by reference and has to outlive this object.
KN_LentExtent::KN_LentExtent(KN_Graph& graph, const KN_Mbr& extent)
    : params_(graph.params),
      extent_(params_.extent),
      x_origin_(params_.x_origin),
      y_origin_(params_.y_origin) {
  params_.extent = extent;
  KN_Graph_Fit_Origin(graph);
}

// Puts back the saved origin instead of fitting it again, so the old grid returns exactly. Where
// several are lent on one graph, they have to end in reverse order.
KN_LentExtent::~KN_LentExtent() {
  params_.extent = extent_;
  params_.x_origin = x_origin_;
  params_.y_origin = y_origin_;
}
