// Points that operations make from the vertices of the store: nodes, crossings of lines, and points
// that lie in areas, on lines or on other points. One walk serves all; a table says what each
// working code takes, and what its points refer to.

#include "ovproc/base/exchange.h"
#include "ovproc/output/line_paths.h"
#include "ovproc/output/point_writers.h"
#include "ovproc/output/results.h"
#include "ovproc/output/sinks.h"
#include "ovproc/output/store_vertices.h"
#include "ovproc/output/text_tables.h"

// For what a point is written. A visit is that of a source feature, whose values it takes.
enum class OvPointFor { vertex, segment, visit };

// One row of the table that the walk is steered by. is_source decides whether a vertex gives
// points at all, and each decides how many: one for the vertex, one for each half segment handed
// over with it, or one for each visit of a source entry. VertexPointWriter keeps a reference to
// its row, so a row must outlive the writer, as the constants below do.
struct OvVertexPoints {
  OvWalk walk;  // the segments at whose vertices points may be
  OvPointFor each;
  bool (*is_source)(const OvWorkArea& work, const OvClassEntry& owner);
  OvKind lies_in = OvKind::none;  // what else the vertex names, and the points refer to
  bool crossings = false;
  bool among_lines = false;  // whose ends may name them a second time, with the other sign
};

namespace {

// Passes over halves that are not the first of their segment, so that a segment is met through one
// half only. The walk also stops at an end mark or at null, and the caller has to test for both.
OvHalfSegment* next_point(OvWorkArea& work, OvHalfSegment* half) {
  do {
    half = ov_yskip_next_flagged(work, half);
  } while (half && !half->end_mark && !half->is_first());
  return half;
}

bool any(const OvWorkArea&, const OvClassEntry&) {
  return true;
}
bool of_point_layer(const OvWorkArea& work, const OvClassEntry& owner) {
  return ov_key_is(work, owner.key, OvKind::point);
}

// With OvPointFor::segment, a vertex that comes with three halves gives three points at the same
// place, each with a number and references of its own.
constexpr OvVertexPoints kNodes{
    .walk = next_point, .each = OvPointFor::segment, .is_source = of_point_layer};
constexpr OvVertexPoints kSelectedNodes{ov_walk_selected, OvPointFor::vertex, any};
constexpr OvVertexPoints kTruePoints{next_point, OvPointFor::vertex, of_point_layer};
// The crossings flag sends a vertex to write_crossing before each is looked at, so the value of
// each has no effect in this row.
constexpr OvVertexPoints kCrossings{.walk = ov_yskip_next_node_vertex,
                                    .each = OvPointFor::vertex,
                                    .is_source = any,
                                    .crossings = true};
// One point stands for all point features at the vertex. Two of them inside one area give one
// point with three references.
constexpr OvVertexPoints kWithAreas{ov_yskip_next_node_vertex, OvPointFor::vertex, of_point_layer,
                                    OvKind::area};
// Here the same two features, visited once each, give two points, each with two references: its
// own feature and the area.
constexpr OvVertexPoints kInAreas{ov_yskip_next_node_vertex, OvPointFor::visit, of_point_layer,
                                  OvKind::area};
constexpr OvVertexPoints kOnLines{.walk = ov_yskip_next_node_vertex,
                                  .each = OvPointFor::visit,
                                  .is_source = of_point_layer,
                                  .lies_in = OvKind::line,
                                  .among_lines = true};
// Lines at the vertex count as sources here, and are referred to as such. Naming them in lies_in
// as well would write their references twice.
constexpr OvVertexPoints kWithOthers{.walk = ov_yskip_next_node_vertex,
                                     .each = OvPointFor::vertex,
                                     .is_source = any,
                                     .among_lines = true};
constexpr OvVertexPoints kEachVisit{ov_yskip_next_node_vertex, OvPointFor::visit, any};

// Turns one vertex after another into points. The counter work_.numbers.points links a point to
// its references: start_point raises it and refer_to reads it, so all references of a point must
// be written before the next one is started.
class VertexPointWriter {
 public:
  VertexPointWriter(OvWorkArea& work, const OvVertexPoints& taken, int32_t& shapes)
      : work_(work),
        params_(*work.params),
        plan_(ov_output_plan(work)),
        taken_(taken),
        shapes_(shapes) {}

  // The source test comes first because it also rejects a vertex without a class list, which the
  // later steps dereference unchecked. The repeats must be known before write_points, since both
  // the surroundings and the references are filtered by them.
  void write(const OvVertex& vertex, OvHalves halves) {
    if (!has_source(vertex)) return;
    if (taken_.crossings) return write_crossing(vertex);
    if (taken_.among_lines) repeats_ = OvLineRepeats(*vertex.classes);
    write_points(vertex, halves);
  }

 private:
  bool has_source(const OvVertex& vertex) const {
    const OvClassEntry* owner = vertex.classes ? vertex.classes->first : nullptr;
    while (owner && !taken_.is_source(work_, *owner)) owner = owner->next;
    return owner;
  }

  void write_points(const OvVertex& vertex, OvHalves halves) {
    // Gathered once for the vertex, as all its points share the same surroundings.
    find_surroundings(*vertex.classes);
    if (taken_.each == OvPointFor::visit) return write_visits(vertex);
    // The count runs down to zero, so in the segment case a vertex that comes without halves gives
    // no point.
    for (std::size_t n = taken_.each == OvPointFor::segment ? halves.size() : 1; n; --n) {
      start_point(vertex.at, vertex.attrs);
      for (const OvClassEntry* owner = vertex.classes->first; owner; owner = owner->next)
        if (taken_.is_source(work_, *owner) && !repeats_.has(owner->key)) refer_to(owner->key);
      refer_to_surroundings();
    }
  }

  // Shares the values of a source among its visits in list order. With two visits and the values
  // v1, v2 and v3, the first point takes v1 and the last takes v2 and v3. When the values run out
  // early, the remaining points are written without any.
  void write_visits(const OvVertex& vertex) {
    OvValueSearch search(vertex);
    for (const OvClassEntry* owner = vertex.classes->first; owner; owner = owner->next) {
      if (!taken_.is_source(work_, *owner)) continue;
      // The sign of the key is dropped for the search only; the reference below keeps it.
      const OvVertexAttr* value = search.find(ov_key_abs(owner->key));
      for (int32_t visits = ov_entry_count(*owner); visits; --visits) {
        take_values(value, visits == 1);
        const OvAttrList values = ov_link_values(values_);
        start_point(vertex.at, values.first ? &values : nullptr);
        refer_to(owner->key);
        refer_to_surroundings();
      }
    }
  }

  // A visit has one value; but a source that repeats a point has left several for one visit.
  void take_values(const OvVertexAttr*& value, bool all) {
    values_.clear();
    // Takes one value, or all that are left on the last visit. The caller's pointer moves along,
    // so the next visit goes on where this one stopped.
    while (value && (all || values_.empty())) {
      const OvVertexAttr* next = value->next;
      values_.push_back(*value);
      // A value with another key ends the run, which relies on the values of one source standing
      // next to each other in the list.
      value = next && next->key == value->key ? next : nullptr;
    }
  }

  // The number is raised before anything is written, so that the files and the references that
  // follow carry the same one.
  void start_point(const OvPoint& at, const OvAttrList* values) {
    ++work_.numbers.points;
    write_to_files(at);
    if (plan_.channels) ov_output_write_point_record(work_, at, values);
  }

  void write_to_files(const OvPoint& at) {
    const int32_t number = work_.numbers.points;
    if (plan_.coverage) ov_exchange.Coverage_Write_Label(work_, number, at);
    // Either shapefile kind gets a shape of a single vertex. The count belongs to the caller and
    // goes up before the shape is written.
    if (plan_.point_shapefile || plan_.multipoint_shapefile) {
      ov_exchange.Shapefile_Point_Add_Vertex(work_, at);
      ++shapes_;
      ov_exchange.Shapefile_Write_Point(work_);
    }
    if (plan_.database) ov_exchange.SpatialDb_Write_Point(work_, number, at);
  }

  // The row for the text table is offered whatever the plan says about node references. Those go
  // to one place only: the channels if they are on, otherwise the coverage.
  void refer_to(OvClassKey source) {
    const int32_t point = work_.numbers.points;
    const int32_t layer = ov_key_layer(source), feature = ov_key_feature(source);
    ov_table_npr(work_, point, layer, feature);
    if (!plan_.node_refs) return;
    if (plan_.channels) return ov_output_write_nrf(work_, point, layer, feature);
    if (!plan_.coverage) return;
    ov_exchange.Coverage_Write_Node_Parentage(work_, point, layer, feature);
  }

  // What every point at the vertex refers to.
  void find_surroundings(const OvClassList& around) {
    // Emptied before the early return, so that nothing from the previous vertex is referred to.
    surroundings_.clear();
    if (taken_.lies_in == OvKind::none) return;
    for (const OvClassEntry* entry = around.first; entry; entry = entry->next)
      if (ov_key_is(work_, entry->key, taken_.lies_in) && !repeats_.has(entry->key))
        surroundings_.push_back(entry->key);
  }

  void refer_to_surroundings() {
    for (const OvClassKey feature : surroundings_) refer_to(feature);
  }

  // Where lines cross at several heights, and lines are written too, the heights make a path.
  void write_crossing(const OvVertex& vertex) {
    // Counts values that have a height without comparing them, so two equal heights also count as
    // two.
    int32_t heights = 0;
    bool on_stubs_only = true;  // their values are not written, nor is a vertex that has no others
    for (auto* value = vertex.attrs ? vertex.attrs->first : nullptr; value; value = value->next) {
      heights += ov_is_height(*value);
      on_stubs_only &= value->z == -OV_GRID_NULL;
    }
    if (params_.keeps_upright_lines && params_.line_result && plan_.channels && heights > 1)
      return write_path(vertex);

    // A path has been ruled out here, so the crossing becomes one point that refers to its lines.
    start_point(vertex.at, on_stubs_only ? nullptr : vertex.attrs);
    OvClassList lines{};
    // The renumbering works on a copy, which leaves the vertex's own list as the store has it. The
    // copy takes its entries from the pools and has to be cleared back into them.
    ov_classlist_copy_renumber(work_.pools, *vertex.classes, lines);
    for (const OvClassEntry* line = lines.first; line; line = line->next) refer_to(line->key);
    ov_classlist_clear(work_.pools, lines);
  }

  // Needs a vertex with values, which the caller has made sure of by finding more than one height.
  // No point is numbered; the references go by the chain number that stands after the path is
  // written.
  void write_path(const OvVertex& vertex) {
    ov_output_write_path(work_, vertex.at, *vertex.attrs, 0);
    if (!plan_.arc_refs) return;
    const OvLineRepeats repeats(*vertex.classes);
    for (const OvClassEntry* line = vertex.classes->first; line; line = line->next)
      if (!repeats.has(line->key))
        ov_output_write_arf(work_, work_.numbers.chains, ov_key_layer(line->key),
                            ov_key_feature(line->key));
  }

  OvWorkArea& work_;
  const OvParamBlock& params_;
  const OvSinkPlan& plan_;
  const OvVertexPoints& taken_;
  int32_t& shapes_;
  // Set anew only in rows with among_lines; in the others it stays as constructed.
  OvLineRepeats repeats_;                 // at the vertex at hand
  std::vector<OvClassKey> surroundings_;  // of the points there
  std::vector<OvVertexAttr> values_;      // of the visit at hand
};

}  // namespace

// The order of the tests matters: a run that keeps all kinds gets its nodes whatever its operation
// code is. Null means that the operation makes no points from vertices.
const OvVertexPoints* ov_output_vertex_points(const OvParamBlock& params) {
  if (params.keeps_all_kinds() || params.checks_lines_in_areas())
    return params.markers.checks_elements ? &kSelectedNodes : &kNodes;
  if (params.code_is(OV_OP_ELEMENTS) || params.markers.matches_point_errors) return &kTruePoints;
  switch (params.code) {
    case OV_OP_LINES_LINES:
    case OV_OP_LINES_LINES_NONPLANAR:
      return &kCrossings;
    case OV_OP_POINTS_AREAS:
      return &kWithAreas;
    case OV_OP_POINTS_AREAS_NONPLANAR:
      return &kInAreas;
    case OV_OP_POINTS_LINES_NONPLANAR:
      return &kOnLines;
    case OV_OP_POINTS_LINES:
    case OV_OP_POINTS_POINTS:
      return &kWithOthers;
    case OV_OP_POINTS_POINTS_NONPLANAR:
      return &kEachVisit;
    default:
      return nullptr;
  }
}

// One writer serves the whole walk, so its buffers are reused from vertex to vertex and the shapes
// add up in the caller's count.
void ov_output_write_vertex_points(OvWorkArea& work, const OvVertexPoints& taken, int32_t& shapes) {
  VertexPointWriter writer(work, taken, shapes);
  ov_output_each_vertex(work, taken.walk, [&](const OvVertex& vertex, OvHalves halves) {
    return writer.write(vertex, halves);
  });
}
