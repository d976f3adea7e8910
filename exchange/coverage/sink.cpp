/*
 * Writes the output of a run into a coverage and puts it in place at the end.
 * KN_Coverage_Create_Output sets up work.coverage, the output being written, and ties it to a
 * KN_CoverageChange, which outputs into the same coverage share. Vertex and entry calls then
 * gather an arc or a polygon there, and the matching write call stores it and clears it for the
 * next. KN_Coverage_Close_Output enters the change in work.coverage_changes, and
 * KN_Coverage_Commit works through that list, so a run that fails before it leaves the changes
 * uncommitted.
 */
#include "exchange/coverage/sink.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <utility>

#include "exchange/coverage/failure.h"
#include "exchange/coverage/sources.h"
#include "ovproc/output/sinks.h"
#include "ovproc/structure/structure.h"

namespace {

constexpr std::size_t kFullArc = 499;  // points
constexpr int32_t kOutside = 1;

// ---- Opening

struct Files {
  // What an output creates or opens, by the kind of result and what the run asks for. The later
  // steps of KN_Coverage_Create_Output go by these flags, and the write functions by which files
  // are open.
  bool arcs = false, polygons = false, centroids = false;
  bool labels = false, adds_labels = false;  // to those that are there
  bool polygon_table = false, arc_table = false, node_table = false;
  bool polygon_parentage = true, line_parentage = false, node_parentage = false;
};

Files files_of(const OvParamBlock& params, KN_CoverageResult result) {
  const OvOutputs& asked = params.outputs;
  const bool areas = result == KN_CoverageResult::areas;
  const bool transfers_labels = params.code_is(OV_OP_LABEL_COVERAGE);
  // Lines and areas replace the topology. Lines get an arc table in any case, areas only on
  // request. An area output that transfers labels has no polygon parentage.
  if (areas || result == KN_CoverageResult::lines)
    return {.arcs = true,
            .polygons = areas,
            .centroids = areas && params.code_is(OV_OP_LABEL_COVERAGE, OV_OP_COVERAGE),
            .polygon_table = areas,
            .arc_table = !areas || asked.coverage_arcs,
            .node_table = asked.coverage_nodes,
            .polygon_parentage = !(areas && transfers_labels),
            .line_parentage = asked.arc_refs,
            .node_parentage = asked.node_refs};
  const bool points = result == KN_CoverageResult::points;
  // Points and labels leave the arcs as they are. Only a second pass of points adds to the labels
  // that are there, and only points have rows.
  return {.labels = true,
          .adds_labels = points && params.markers.coverage_pass2,
          .polygon_table = result != KN_CoverageResult::labels,
          .node_parentage = !(points && transfers_labels)};
}

std::vector<int64_t> read_source_ids(const OvWorkArea& work) {
  constexpr int32_t kPointLayer = 1;  // behind that of the lines
  // The n-th label read has its identifier at index n - 1, which is how KN_Coverage_Write_Label
  // looks it up.
  std::vector<int64_t> ids;
  KN_Coverage_Each_Label(work, kPointLayer, [&](int32_t, const CoverageLabel& label) {
    ids.push_back(label.user_id);
  });
  return ids;
}

// Null while the run has closed no output into the coverage.
std::shared_ptr<KN_CoverageChange> find_change(const OvWorkArea& work) {
  // The path identifies a change, so a later output into the same coverage goes on with the files
  // and the source identifiers of the first.
  for (const auto& change : work.coverage_changes)
    if (change->coverage.path() == work.params->output_root) return change;
  return nullptr;
}

std::shared_ptr<KN_CoverageChange> begin_change(const OvWorkArea& work) {
  const OvParamBlock& params = *work.params;
  const std::string path = params.output_root;
  KN_Coverage_Require(!ov_output_keeps(params, path), OV_COVERAGE_FILE);
  const auto change = std::make_shared<KN_CoverageChange>();
  // Their coverage may be this one, which nobody else can read while a large change is written.
  if (params.code_is(OV_OP_LABEL_COVERAGE)) change->source_ids = read_source_ids(work);
  Coverage& coverage = change->coverage;
  KN_Coverage_Require(feskar_coverage_exists(path) ? coverage.open(path)
                                                   : coverage.create(path, params.precision_kind),
                      OV_COVERAGE_FILE);
  return change;
}

void create_topology(KN_CoverageOutput& out, const Files& files) {
  Coverage& coverage = out.change->coverage;
  if (files.polygons) {
    CoverageTable general;
    KN_Coverage_Open_Table(general, coverage, CoverageTableKind::general,
                           OV_COVERAGE_GENERAL_TABLE);
  }
  // The old topology is cleared before the new arc file is created, and the polygon and centroid
  // files follow.
  KN_Coverage_Require(coverage.clear_topology() && out.arcs.create(coverage),
                      OV_COVERAGE_ARC_WRITE);
  if (files.polygons) KN_Coverage_Require(out.polygons.create(coverage), OV_COVERAGE_POLYGON_WRITE);
  if (files.centroids)
    KN_Coverage_Require(out.centroids.create(coverage), OV_COVERAGE_CENTROID_WRITE);
  // Parentage from earlier runs speaks of arcs that are now gone, and KN_Coverage_Commit removes
  // it on this flag.
  out.change->replaces_arcs = true;
}

void create_labels(KN_CoverageOutput& out, const Files& files) {
  Coverage& coverage = out.change->coverage;
  // Starts from the bounds the coverage has, so that closing the output does not shrink them to
  // the labels alone.
  out.box = coverage.box();
  const auto count = [&](int32_t number, const CoverageLabel&) { out.last_label = number; };
  // Going through the labels leaves last_label at the last number, and new ones are written behind
  // it. Where no label file can be opened a new one is created, as for a first pass.
  const bool adds = files.adds_labels && out.labels.open(coverage);
  KN_Coverage_Require(
      adds ? out.labels.each(count) : out.labels.create(coverage) && coverage.clear_label_lists(),
      OV_COVERAGE_LABEL_WRITE);
}

void open_tables(KN_CoverageOutput& out, const Files& files) {
  using enum CoverageTableKind;
  Coverage& coverage = out.change->coverage;
  // Points have no rows where the table is that of polygons.
  if (files.polygons || (files.polygon_table && !coverage.has_polygons())) {
    KN_Coverage_Open_Table(out.polygon_table, coverage, polygon, OV_COVERAGE_POLYGON_TABLE);
    // Rows are numbered from 1 again, so the old ones go. When labels are added, theirs are kept
    // and the new rows follow them.
    KN_Coverage_Require(files.adds_labels || out.polygon_table.clear(), OV_COVERAGE_POLYGON_TABLE);
  }
  if (files.arc_table) KN_Coverage_Open_Table(out.arc_table, coverage, arc, OV_COVERAGE_ARC_TABLE);
  if (files.node_table)
    KN_Coverage_Open_Table(out.node_table, coverage, node, OV_COVERAGE_NODE_TABLE);
}

// The parentage files belong to the change and not to the output. A second output into the
// coverage creates them again in the same place, so whatever is still needed has to be taken out
// before.
void create_parentage(KN_CoverageChange& change, const Files& files) {
  using enum CoverageParentage;
  const auto create = [&](ParentageFile& file, CoverageParentage kind, OvprocStatEnum failure) {
    KN_Coverage_Require(file.create(change.coverage.path(), kind), failure);
  };
  if (files.polygon_parentage)
    create(change.polygon_parentage, polygons, OV_COVERAGE_POLYGON_PARENTAGE);
  if (files.line_parentage) create(change.line_parentage, lines, OV_COVERAGE_LINE_PARENTAGE);
  if (files.node_parentage) create(change.node_parentage, nodes, OV_COVERAGE_NODE_PARENTAGE);
}

// ---- Writing

bool is_empty(const KN_Mbr& box) {
  // The box of a single point has equal sides and does not count as empty.
  return box.xmin > box.xmax;
}

void grow(KN_Mbr& box, const CoveragePoint& at) {
  box = {std::min(box.xmin, at.x), std::min(box.ymin, at.y), std::max(box.xmax, at.x),
         std::max(box.ymax, at.y)};
}

double distance(const CoveragePoint& a, const CoveragePoint& b) {
  return std::hypot(b.x - a.x, b.y - a.y);
}

// The moments are sums over the segments, relative to the origin, and dividing by three times the
// doubled area gives the centre. The sign of the area cancels, so the direction of the rings does
// not matter. Without an area the middle of the box serves, and without any vertex the point stays
// at its default.
CoveragePoint centroid(const KN_PolygonSums& sums, const KN_Mbr& box) {
  if (is_empty(box)) return {};
  if (sums.twice_area == 0) return {(box.xmin + box.xmax) / 2, (box.ymin + box.ymax) / 2};
  const double weight = 3 * sums.twice_area;
  return {sums.origin.x + sums.moment.x / weight, sums.origin.y + sums.moment.y / weight};
}

// Numbers run on in the order of writing, and id is the user identifier in the row. The sums, the
// box and the entries are emptied for the next polygon, the box only after the centroid has used
// it.
void write_polygon(KN_CoverageOutput& out, int32_t id) {
  const int32_t number = ++out.last_polygon;
  KN_PolygonSums sums = std::exchange(out.sums, {});
  // Of a boundary that only runs there and back, nothing but rounding errors is left.
  constexpr double kRounding = std::numeric_limits<double>::epsilon();
  // The bound grows with the square of the perimeter, as an area does: at a perimeter of 1000 it
  // is about 2.2e-10. An area set to 0 also sends the centroid to the middle of the box.
  if (std::fabs(sums.twice_area) < kRounding * sums.perimeter * sums.perimeter) sums.twice_area = 0;
  KN_Coverage_Require(out.polygons.write(number, out.polygon), OV_COVERAGE_POLYGON_WRITE);
  KN_Coverage_Require(out.polygon_table.write(number, id, {sums.twice_area / 2, sums.perimeter}),
                      OV_COVERAGE_POLYGON_ROW);
  if (out.centroids.is_open())
    KN_Coverage_Require(out.centroids.write(number, {centroid(sums, out.polygon.box), {}}),
                        OV_COVERAGE_CENTROID_WRITE);
  out.polygon.box = KN_EMPTY_MBR;
  out.polygon.entries.clear();
}

void write_parentage(ParentageFile& file, std::initializer_list<int32_t> words,
                     OvprocStatEnum failure) {
  // A parentage that the output does not keep has no open file, and its records are passed over.
  KN_Coverage_Require(!file.is_open() || file.write(words), failure);
}

}  // namespace

void KN_Coverage_Open_Table(CoverageTable& table, Coverage& coverage, CoverageTableKind kind,
                            OvprocStatEnum failure, const std::string& subclass) {
  const CoverageTable::Outcome outcome = table.open(coverage, kind, subclass);
  // A table that lacks an item has a failure of its own; anything else is reported as the
  // caller's.
  KN_Coverage_Require(outcome != CoverageTable::Outcome::lacks_item, OV_COVERAGE_ITEM);
  KN_Coverage_Require(outcome == CoverageTable::Outcome::done, failure);
}

// Where the outside is no polygon of the run it still takes number 1 in the coverage, and all
// others move up: polygon 0 becomes 1, and 3 becomes 4.
int32_t KN_Coverage_Polygon_Shift(const OvParamBlock& params) {
  return ov_outside_is_polygon(params) ? 0 : 1;
}

void KN_Coverage_Create_Output(OvWorkArea& work, KN_CoverageResult result) {
  const Files files = files_of(*work.params, result);
  const auto out = std::make_shared<KN_CoverageOutput>();
  out->change = find_change(work);
  if (!out->change) out->change = begin_change(work);
  if (files.arcs) create_topology(*out, files);
  if (files.labels) create_labels(*out, files);
  open_tables(*out, files);
  create_parentage(*out->change, files);
  if (files.polygons) out->polygon_shift = KN_Coverage_Polygon_Shift(*work.params);
  // The outside is written ahead of all others, with no entries and no area, so that the polygons
  // of the run begin at number 2.
  if (out->polygon_shift) write_polygon(*out, kOutside);
  // Set last, so that a failure on the way leaves no half-opened output in the work area.
  work.coverage = out;
}

void KN_Coverage_Close_Output(OvWorkArea& work) {
  // The output is taken out of the work area, so a second call finds nothing and returns.
  const std::shared_ptr<KN_CoverageOutput> out = std::move(work.coverage);
  if (!out) return;
  // Without a shift nothing was written at the start. If no polygon came either, the outside still
  // gets its record.
  if (out->polygons.is_open() && out->last_polygon == 0) write_polygon(*out, kOutside);
  KN_CoverageChange& change = *out->change;
  if (out->polygons.is_open() && work.params->builds_regions()) {
    // Before labels write a polygon parentage of their own.
    auto records = change.polygon_parentage.take();
    KN_Coverage_Require(records.has_value(), OV_COVERAGE_PARENTAGE_OPEN);
    change.regions = std::move(*records);
  }
  KN_Coverage_Require(change.coverage.store_bounds(out->box, work.params->xy_used),
                      OV_COVERAGE_CLOSE);
  // From here on the change can be found by its path and will be committed. One that an earlier
  // output entered is not entered twice.
  if (!find_change(work)) work.coverage_changes.push_back(out->change);
}

KN_CoverageChange& KN_Coverage_Written(const OvWorkArea& work) {
  const std::shared_ptr<KN_CoverageChange> change = find_change(work);
  KN_Coverage_Require(change != nullptr, OV_COVERAGE_FILE);
  return *change;
}

void KN_Coverage_Commit(OvWorkArea& work) {
  // The list is emptied first, so no change is taken up again by a later call, even if one of them
  // fails.
  for (const auto& change : std::exchange(work.coverage_changes, {})) {
    KN_Coverage_Require(change->polygon_parentage.close(), OV_COVERAGE_POLYGON_PARENTAGE_WRITE);
    KN_Coverage_Require(change->line_parentage.close(), OV_COVERAGE_LINE_PARENTAGE_WRITE);
    KN_Coverage_Require(change->node_parentage.close(), OV_COVERAGE_NODE_PARENTAGE_WRITE);
    KN_Coverage_Require(change->coverage.commit(), OV_COVERAGE_CLOSE);
    // Old parentage goes only after the commit has succeeded, and before the new files are put in
    // place, so that these are not removed with it.
    if (change->replaces_arcs) ParentageFile::remove_all(change->coverage.path());
    for (ParentageFile* file :
         {&change->polygon_parentage, &change->line_parentage, &change->node_parentage})
      KN_Coverage_Require(file->put_in_place(), OV_COVERAGE_CLOSE);
  }
}

// ---- Arcs and nodes

bool KN_Coverage_Arc_Add_Vertex(OvWorkArea& work, const OvPoint& at) {
  KN_CoverageOutput& out = *work.coverage;
  std::vector<CoveragePoint>& points = out.arc.points;
  const auto point = ov_coord_xy_from_grid<CoveragePoint>(work.frame.mapping, at);
  // The length starts over with the first point of an arc and not when the arc is written, so
  // KN_Coverage_Write_Arc_Attributes can still use it afterwards.
  out.arc_length = points.empty() ? 0 : out.arc_length + distance(points.back(), point);
  points.push_back(point);
  grow(out.box, point);
  // True tells the caller that the arc is full and has to be written before more points come.
  return points.size() == kFullArc;
}

void KN_Coverage_Write_Arc(OvWorkArea& work, const OvArc& arc) {
  KN_CoverageOutput& out = *work.coverage;
  out.arc.user_id = arc.number;
  out.arc.from_node = arc.start_node;
  out.arc.to_node = arc.end_node;
  out.arc.left_polygon = arc.left_polygon + out.polygon_shift;
  out.arc.right_polygon = arc.right_polygon + out.polygon_shift;
  // The temporary coverage of the region build has its arc file closed. Its arcs are not stored,
  // but their points still have to be cleared.
  KN_Coverage_Require(!out.arcs.is_open() || out.arcs.write(arc.number, out.arc),
                      OV_COVERAGE_ARC_WRITE);
  out.arc.points.clear();
}

void KN_Coverage_Write_Arc_Attributes(OvWorkArea& work, const OvArc& arc) {
  KN_CoverageOutput& out = *work.coverage;
  KN_Coverage_Require(
      out.arc_table.write(arc.number, arc.number,
                          {arc.start_node, arc.end_node, arc.left_polygon + out.polygon_shift,
                           arc.right_polygon + out.polygon_shift, out.arc_length}),
      OV_COVERAGE_ROW);
}

// The table has no gaps: nodes that no arc has reached yet get blank rows.
void KN_Coverage_Write_Node_Attributes(OvWorkArea& work, const OvArc& arc) {
  KN_CoverageOutput& out = *work.coverage;
  CoverageTable& table = out.node_table;
  for (const int32_t node : {arc.start_node, arc.end_node}) {
    // With last_node at 4 and an arc at node 7, rows 5 and 6 are written blank and 7 is filled
    // below. When an arc reaches node 5 later, its blank row is overwritten. A node with several
    // arcs ends up with the last of them.
    while (out.last_node < node)
      if (++out.last_node < node)
        KN_Coverage_Require(table.write(table.blank_row(out.last_node)), OV_COVERAGE_ROW);
    KN_Coverage_Require(table.write(node, node, {arc.number}), OV_COVERAGE_ROW);
  }
}

// ---- Polygons and labels

void KN_Coverage_Polygon_Add_Vertex(OvWorkArea& work, bool new_ring, const OvPoint& at) {
  KN_CoverageOutput& out = *work.coverage;
  KN_PolygonSums& sums = out.sums;
  const auto point = ov_coord_xy_from_grid<CoveragePoint>(work.frame.mapping, at);
  // Coordinates are taken relative to the polygon's first vertex, which keeps the products small
  // and the sums exact to more digits far from zero.
  if (is_empty(out.polygon.box)) sums.origin = point;
  grow(out.polygon.box, point);
  const CoveragePoint to{point.x - sums.origin.x, point.y - sums.origin.y};
  const CoveragePoint from = std::exchange(sums.last, to);
  // The first vertex of a ring only sets the point to go on from, so no segment joins two rings.
  // Nothing closes a ring here: its first vertex has to be given again at its end.
  if (new_ring) return;
  // Positive for a clockwise ring, so a ring that runs the other way is subtracted. The square
  // (0,0), (0,1), (1,1), (1,0) has the products 0, 1, 1, 0: its doubled area is 2, the x moment is
  // 3, and 3 / (3 * 2) puts the centre at 0.5.
  const double cross = from.y * to.x - from.x * to.y;
  sums.twice_area += cross;
  sums.perimeter += distance(from, to);
  sums.moment.x += (from.x + to.x) * cross;
  sums.moment.y += (from.y + to.y) * cross;
}

void KN_Coverage_Pal_Add_Entry(OvWorkArea& work, int32_t arc, int32_t node, int32_t polygon) {
  KN_CoverageOutput& out = *work.coverage;
  // An entry without an arc keeps polygon 0 whatever the shift. A shifted 1 there would be read as
  // the end of a region's piece.
  out.polygon.entries.push_back({arc, node, arc ? polygon + out.polygon_shift : 0});
}

void KN_Coverage_Write_Polygon(OvWorkArea& work, int32_t polygon) {
  KN_CoverageOutput& out = *work.coverage;
  // With a shift the outside was written when the output was created. A polygon without entries is
  // then the outside once more and gets no second record.
  const bool outside_again = out.polygon_shift && out.polygon.entries.empty();
  if (!outside_again) write_polygon(out, polygon + out.polygon_shift);
}

void KN_Coverage_Write_Label(OvWorkArea& work, int32_t id, const OvPoint& at) {
  KN_CoverageOutput& out = *work.coverage;
  CoverageLabel label{.user_id = id,
                      .at = ov_coord_xy_from_grid<CoveragePoint>(work.frame.mapping, at)};
  if (work.params->code_is(OV_OP_LABEL_COVERAGE)) {
    // When labels are transferred, id is the number of a source label, counted from 1. It is
    // replaced by the user identifier read at the start and itself becomes the label's polygon. A
    // number beyond the labels read is a failure.
    const std::vector<int64_t>& ids = out.change->source_ids;
    KN_Coverage_Require(id <= std::ssize(ids), OV_COVERAGE_NO_LABEL);
    label.user_id = ids[id - 1];
    label.polygon = id;
  }
  KN_Coverage_Require(out.labels.write(++out.last_label, label), OV_COVERAGE_LABEL_WRITE);
  grow(out.box, label.at);
  // The row has the number of the label just written. A point has no area and no perimeter.
  if (out.polygon_table.is_open())
    KN_Coverage_Require(out.polygon_table.write(out.last_label, id, {0.0, 0.0}), OV_COVERAGE_ROW);
}

// ---- Parentage

void KN_Coverage_Write_Polygon_Parentage(OvWorkArea& work, int32_t element, int32_t layer,
                                         int32_t feature) {
  KN_CoverageOutput& out = *work.coverage;
  write_parentage(out.change->polygon_parentage, {element + out.polygon_shift, layer, feature},
                  OV_COVERAGE_POLYGON_PARENTAGE_WRITE);
}

void KN_Coverage_Write_Region_Parentage(OvWorkArea& work, int32_t layer, int32_t feature,
                                        int32_t polygon) {
  KN_CoverageOutput& out = *work.coverage;
  // The same file as above, but with the source in front and the polygon last, which is how the
  // region build reads its groups.
  write_parentage(out.change->polygon_parentage, {layer, feature, polygon + out.polygon_shift},
                  OV_COVERAGE_POLYGON_PARENTAGE_WRITE);
}

void KN_Coverage_Write_Line_Sides(OvWorkArea& work, int32_t arc, int32_t layer, int32_t left,
                                  int32_t right) {
  // Records of this kind have four words, so what the polygon parentage holds depends on the
  // operation.
  write_parentage(work.coverage->change->polygon_parentage, {arc, layer, left, right},
                  OV_COVERAGE_POLYGON_PARENTAGE_WRITE);
}

void KN_Coverage_Write_Line_Parentage(OvWorkArea& work, int32_t arc, int32_t layer,
                                      int32_t feature) {
  write_parentage(work.coverage->change->line_parentage, {arc, layer, feature},
                  OV_COVERAGE_LINE_PARENTAGE_WRITE);
}

void KN_Coverage_Write_Node_Parentage(OvWorkArea& work, int32_t node, int32_t layer,
                                      int32_t feature) {
  write_parentage(work.coverage->change->node_parentage, {node, layer, feature},
                  OV_COVERAGE_NODE_PARENTAGE_WRITE);
}
