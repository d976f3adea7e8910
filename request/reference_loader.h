#pragma once

// Reads back, after a run, which source features its output elements come from. An operation loads
// the references that its result writer reads, once for each run; they then belong to the request.
//
// Failures are thrown: KN_STATUS_REFS_LOADED when the request holds references already,
// KN_STATUS_POLYGON_REFS_OPEN, KN_STATUS_POLYGON_REFS_READ and their siblings of arcs and nodes
// when those cannot be opened or read. A channel that the run did not write gives an empty table.

#include <functional>
#include <span>
#include <vector>

#include "host/class_image.h"
#include "ovproc/base/relation_codes.h"
#include "ovproc/base/work_area.h"
#include "request/overlay_request.h"

// Which references, and what becomes of them. Where the source's number loses its sign, the record
// says instead on which side of an arc the source lies. Tables "by source" are read through
// KN_RefRecord::by_source.
enum class KN_Refs {
  All,  // polygons, sides of arcs, nodes

  // Option: the overlay's type. A clip keeps those of the first layer only.
  Overlay,          // as above
  Line_Overlay,     // nodes without signs
  Node,             // nodes alone, without signs
  Arc_Node_Option,  // sides of arcs, nodes without signs

  Arc_Node_Sided,  // sides of arcs, nodes of the third layer

  // Polygons are renumbered in the order of their records; only those of the first layer count.
  Split,         // and sides of arcs, nodes
  Labeled,       // and sides of arcs; by_label in the node table, by_labeled_polygon in their own
  Labeled_Tile,  // polygons of the third layer as they are, and labels

  Arc_Node,           // by source
  Validate_Arc_Node,  // by source, arcs without signs
  Topology,           // by source, also polygons
  Validate_Polygon,
  Validate_Arc,  // by source, without signs
};

void KN_Request_Load_Refs(KN_OverlayRequest& request, KN_Refs which, int32_t option = 0);

// The layer of the lines in a run over all that an image holds: areas come first.
inline int32_t KN_Layer_Of_Lines(const KN_ClassImage& image) {
  return image.kind(KN_FTYPE_AREA).open ? 2 : 1;
}

// Arcs of the lines whose classes are split at nodes: of_split_line, with the side.
// KN_STATUS_NO_SUCH_FEATURE for a line that the image does not know.
void KN_Request_Load_Integrate_Arc_Refs(KN_OverlayRequest& request, const KN_Graph& graph,
                                        const KN_ClassImage& image);

// ---- Of coverages, from the three words of each record of their tables

using KN_CoverageRecord = std::array<int32_t, 3>;

// Polygons of classes of the type KN_CLASS_POLYGONS: of_coverage_polygon. KN_STATUS_NO_SUCH_FEATURE
// for an unknown area.
void KN_Request_Load_Coverage_Polygon_Refs(KN_OverlayRequest& request, const KN_Graph& graph,
                                           const KN_ClassImage& image,
                                           std::span<const KN_CoverageRecord> records);

// One node {node, layer, point} for each point of a layer that has one to itself.
void KN_Request_Load_Coverage_Node_Refs(KN_OverlayRequest& request, int32_t layer,
                                        std::span<const KN_CoverageRecord> records);

// ---- Output elements with the same sources

// Index the references by output element. KN_STATUS_POLYGONS_INDEXED, KN_STATUS_ARCS_INDEXED or
// KN_STATUS_NODES_INDEXED when that is done already or there are none.
void KN_Request_Index_Polygon_Refs(KN_OverlayRequest& request);
void KN_Request_Index_Arc_Refs(KN_OverlayRequest& request);
void KN_Request_Index_Node_Refs(KN_OverlayRequest& request);

// Visits the output elements of an index, group by group: visit(run, ends_group).
template <class Visit>
void KN_RunIndex_Walk(const KN_RunIndex& index, Visit&& visit) {
  KN_RunIndex::Cursor cursor(index);
  for (const KN_Run* run = cursor.next(); run;) {
    const KN_Run* next = cursor.next();
    if (run->length > 0) visit(*run, !next || next->group != run->group);  // 0: no references
    run = next;
  }
}

// ---- Identifiers at the host

// Stands where a reference has none. Hosts may well number new features -1, -2 and so on.
constexpr int64_t KN_NO_IDENTIFIER = INT64_MIN;

// Gives each reference its source's identifier, none unless the source is of layer 1, and the one
// that the output polygon takes: the source's for the first polygon that comes from it alone, else
// a new one, which stands at the polygon's first reference while the others have none. Throws
// KN_STATUS_REFS_LOADED without references, KN_STATUS_NO_SOURCE for an unknown source, and what the
// host answers.
void KN_Request_Resolve_Polygon_Fids(KN_OverlayRequest& request, const KN_ClassImage& image,
                                     KN_Class* output);

// The same for the arcs of integrated lines: the first keeps the line's identifier, the others
// have none.
void KN_Request_Resolve_Arc_Fids(KN_OverlayRequest& request, const KN_ClassImage& image);

// ---- What else a run leaves

// Throws KN_STATUS_REPORT_OPEN or KN_STATUS_RESULT_RECORD.
OvRunCounts KN_Request_Read_Report(const KN_OverlayRequest& request);

// The records of a relate run or of rule checks, in the order of writing. Throws
// KN_STATUS_CHANNEL_OPEN or KN_STATUS_RESULT_RECORD.
void KN_Request_Read_Relations(const KN_OverlayRequest& request,
                               const std::function<void(const OvBinRelRecord&)>& take);

// The areas that a relate run has found around points. Throws KN_STATUS_POLYGON_REFS_OPEN or
// KN_STATUS_POLYGON_REFS_READ.
struct KN_PointReference {
  int32_t source;  // the first word of the point's record
  int32_t point;   // counts the points of one source
  int32_t layer, area;
};
void KN_Request_Read_Point_Refs(const KN_OverlayRequest& request,
                                const std::function<void(const KN_PointReference&)>& take);

enum class KN_TileSide { west = 1, north, east, south };

// Where a polygon of a tile's run lies along the tile's frame.
struct KN_TileStretch {
  int32_t polygon;
  KN_TileSide side;
  bool is_open;          // no line or outline of the input lies there
  int64_t lower, upper;  // on the grid, along the side

  bool operator==(const KN_TileStretch&) const = default;
};

// For the region merge. Throws KN_STATUS_BORDER_OPEN, KN_STATUS_BORDER_READ or
// KN_STATUS_BORDER_SIDE.
std::vector<KN_TileStretch> KN_Request_Load_Tile_Boundary_Refs(const KN_OverlayRequest& request);
