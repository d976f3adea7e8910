/*
 * Turns measured lines into route sections, which are stretches of the output's arcs with a
 * measure at both ends. RouteWriter::add starts a new route when the feature changes and takes the
 * line segment by segment: detour bridges a segment that the arcs lack, match finds arc and
 * positions in the store, and add_sections joins neighbours that continue one another. The
 * sections of a route are held back until the next route or finish, then sorted and written. The
 * store must still hold the arcs, and only finish commits the coverage.
 */
#include "exchange/coverage/routes.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <limits>
#include <map>
#include <optional>
#include <utility>

#include "exchange/coverage/failure.h"
#include "exchange/coverage/sink.h"
#include "exchange/coverage/sources.h"
#include "ovproc/base/store_order.h"
#include "ovproc/input/coverage_arc.h"

namespace {

// An absolute bound on the difference of two rates. Between 1 and 2 neighbouring doubles still
// pass; from 2 upwards their step is larger, and only equal rates do.
constexpr double kRateTolerance = std::numeric_limits<double>::epsilon();

struct RouteVertex {
  OvPoint at;
  double measure;
};

struct Section {
  int32_t arc;
  int32_t from_position, to_position;  // as the store holds them
  double from_measure, to_measure;
  double rate;     // of its last segment
  bool backwards;  // along the arc

  // Positions are compared as the store's whole numbers, so the next stretch has to begin exactly
  // where this one ends. On a closed arc, passing the node where it starts and ends therefore
  // begins a new section.
  bool goes_on_with(const Section& next) const {
    return next.arc == arc && next.backwards == backwards && next.from_position == to_position &&
           std::fabs(next.rate - rate) <= kRateTolerance;
  }
};

// The rate of measure over the distance. The ends must differ, which add_sections sees to.
double KN_Coverage_Section_Measure(const OvWorkArea& work, const RouteVertex& from,
                                   const RouteVertex& to) {
  return (to.measure - from.measure) / ov_input_grid_distance(work, from.at, to.at);
}

// The section that one segment of a route makes.
Section match(OvWorkArea& work, const RouteVertex& from, const RouteVertex& to) {
  ov_store_count_halves(work);
  const OvSegmentRecord* segment = KN_Coverage_Find_Segment(work, from.at, to.at);
  KN_Coverage_Require(segment, OV_COVERAGE_ROUTE_OFF_ARCS);
  const OvClassList* self = segment->classes->self;
  KN_Coverage_Require(self && !self->empty(), OV_COVERAGE_ROUTE_NO_ARC);
  // The list holds the arc, then the position at the end that comes first in point order, then
  // that at the other end. The arc's key is positive if the arc runs in point order. With -12, 45,
  // 30 and a route against point order, the section is on arc 12, from 30 to 45, and not
  // backwards.
  const OvClassEntry *arc = self->first, *lower = arc->next;
  KN_Coverage_Require(lower && lower->next, OV_COVERAGE_ROUTE_NO_POSITION);
  const bool upwards = ov_point_before(from.at, to.at);
  return {.arc = std::abs(ov_key_feature(arc->key)),
          .from_position = (upwards ? lower : lower->next)->key,
          .to_position = (upwards ? lower->next : lower)->key,
          .from_measure = from.measure,
          .to_measure = to.measure,
          .rate = KN_Coverage_Section_Measure(work, from, to),
          .backwards = upwards != (arc->key > 0)};
}

// The other ends of the segments at a vertex. `towards` is any other point.
std::vector<OvPoint> neighbours(OvWorkArea& work, const OvPoint& at, const OvPoint& towards) {
  OvStorePlace place =
      ov_store_find_place(work.store, {{at, 0, nullptr}, {towards, 0, nullptr}, 1, 0});
  if (!ov_index_stand(place)) return {};
  const OvHalfSegment* half = place.half();
  // The place found may be amid the halves at this vertex, so the walk goes back to the first of
  // them before it collects.
  for (const OvHalfSegment* before; (before = ov_yskip_prev(work, half)) && before->at() == at;)
    half = before;
  std::vector<OvPoint> ends;
  for (; half && half->at() == at; half = ov_yskip_next(work, half))
    ends.push_back(half->partner()->at());
  return ends;
}

// The first pass holds a route twice, as arcs and as a line, and its sweep may have cut the first
// copy when it comes to the second. Where much meets within a few tolerances, one is then drawn to
// a vertex that the other passes by, and the route takes the shortest way over the arcs; these are
// the vertices in between.
std::vector<RouteVertex> detour(OvWorkArea& work, const RouteVertex& from, const RouteVertex& to) {
  constexpr double kLongestDetour = 16;  // tolerances
  // An empty answer means that the segment is there or that no way was found. In the second case
  // match throws for the segment.
  if (KN_Coverage_Find_Segment(work, from.at, to.at)) return {};
  const auto rest = [&](const OvPoint& at) { return ov_input_grid_distance(work, at, to.at); };
  // With 100 from end to end and a tolerance of 0.5, only ways shorter than 108 are followed.
  const double longest = rest(from.at) + kLongestDetour * work.params->xy_used;

  struct Step {
    OvPoint at, before;
    double length;  // of the way so far
  };
  // Ordered by the way so far plus the straight distance that is left. The straight distance is no
  // longer than any way over the arcs, so the first arrival at a vertex is by the shortest way,
  // and later ones are dropped.
  std::multimap<double, Step> open{{0, {from.at, from.at, 0}}};  // by the least length in all
  std::map<OvPoint, Step, decltype(&ov_point_before)> reached(ov_point_before);
  while (!open.empty() && !reached.contains(to.at)) {
    const Step step = open.extract(open.begin()).mapped();
    if (!reached.emplace(step.at, step).second || step.at == to.at) continue;
    for (const OvPoint& next : neighbours(work, step.at, to.at)) {
      const double length = step.length + ov_input_grid_distance(work, step.at, next);
      if (length + rest(next) < longest)
        open.insert({length + rest(next), {next, step.at, length}});
    }
  }
  if (!reached.contains(to.at)) return {};

  const Step& last = reached.at(to.at);
  // The measure is spread evenly over the way. From 0 to 10 over a length of 5, a vertex after 2
  // gets 4.
  const double rate = (to.measure - from.measure) / last.length;
  std::vector<RouteVertex> way;
  // The steps lead back from the end, so the vertices come in reverse. Neither end is among them.
  for (OvPoint at = last.before; at != from.at; at = reached.at(at).before)
    way.push_back({at, from.measure + rate * reached.at(at).length});
  std::ranges::reverse(way);
  return way;
}

class RouteWriter {
 public:
  explicit RouteWriter(OvWorkArea& work) : work_(work) {
    KN_Coverage_Require(coverage_.open(work.params->output_root), OV_COVERAGE_SECTION_TABLE);
  }

  void add(OvFeatureRecord& record) {
    // Successive records with the same feature are parts of one route. feature_ is empty at first,
    // so the first record begins a route too.
    if (record.feature != feature_) begin_route(record.feature);
    ov_input_read_vertices(record);
    add_sections(record);
  }

  void finish() {
    write_sections();
    KN_Coverage_Require(coverage_.commit(), OV_COVERAGE_CLOSE);
  }

 private:
  void begin_route(int32_t feature);
  void begin_system(const std::string& name);
  RouteVertex vertex(const OvFeatureRecord& record, std::size_t i) const;
  void add_sections(const OvFeatureRecord& record);
  void write_sections();

  OvWorkArea& work_;
  Coverage coverage_;
  CoverageTable section_table_, route_table_;
  std::optional<int32_t> class_, feature_;
  int32_t last_route_ = 0, last_section_ = 0;  // of the system
  std::vector<Section> sections_;              // of the route
};

void RouteWriter::begin_route(int32_t feature) {
  // The waiting sections belong to the route before, so they are written while last_route_ and the
  // tables are still its own.
  write_sections();
  feature_ = feature;
  const OverlayControlData& request = work_.params->request;
  KN_Coverage_Require(request.RecordIdentityHook, OV_NO_SUCH_FEATURE);
  int64_t id;
  int32_t number, type;
  const KN_ClassName* cls;
  ov_check(request.RecordIdentityHook(request.ProgressImage, feature, KN_FTYPE_LINE, &id, &number,
                                      &cls, &type));
  // Numbering starts over with each system, so the lines of one class have to come together.
  if (number != class_) begin_system(KN_Coverage_Class_Name(*cls));
  class_ = number;
  KN_Coverage_Require(route_table_.write(++last_route_, id), OV_COVERAGE_ROUTE_ROW);
}

void RouteWriter::begin_system(const std::string& name) {
  KN_Coverage_Open_Table(section_table_, coverage_, CoverageTableKind::section,
                         OV_COVERAGE_SECTION_TABLE, name);
  KN_Coverage_Open_Table(route_table_, coverage_, CoverageTableKind::route, OV_COVERAGE_ROUTE_TABLE,
                         name);
  last_route_ = last_section_ = 0;
}

// Rounded as the vertices of the arcs were.
RouteVertex RouteWriter::vertex(const OvFeatureRecord& record, std::size_t i) const {
  const OvCoordConversion& c = work_.frame.mapping;
  const OvAttrList* values = record.attrs[i];
  // A vertex without a measure counts as 0.
  const bool measured = values && values->first && values->first->m != OV_GRID_NULL;
  return {{ov_coord_x_to_grid(c, coverage_.rounded(record.coords[i].x)),
           ov_coord_y_to_grid(c, coverage_.rounded(record.coords[i].y))},
          measured ? ov_coord_m_from_grid(c, values->first->m) : 0};
}

void RouteWriter::add_sections(const OvFeatureRecord& record) {
  // Sections from earlier parts of the route lie before this index and are not extended, so each
  // part begins a section of its own.
  const std::size_t before = sections_.size();
  const auto add = [&](const RouteVertex& from, const RouteVertex& to) {
    const Section next = match(work_, from, to);
    if (sections_.size() == before || !sections_.back().goes_on_with(next))
      return sections_.push_back(next);
    Section& open = sections_.back();
    open.to_position = next.to_position;
    open.to_measure = next.to_measure;
    open.rate = next.rate;
  };
  for (std::size_t i = 1; i < record.coords.size(); ++i) {
    RouteVertex from = vertex(record, i - 1);
    const RouteVertex to = vertex(record, i);
    // A segment without length lies along no arc, and its rate would divide by zero.
    if (from.at == to.at) continue;
    // With B and C on the way from A to D, this adds AB and BC and leaves C in from for the last
    // stretch.
    for (const RouteVertex& via : detour(work_, from, to)) add(std::exchange(from, via), via);
    add(from, to);
  }
}

void RouteWriter::write_sections() {
  // Compared as the rounded values that are written, so sections whose measures become equal keep
  // the order of the route.
  std::ranges::stable_sort(
      sections_, {}, [](const Section& section) { return nearest_float(section.from_measure); });
  for (const Section& section : sections_) {
    const int32_t number = ++last_section_;
    KN_Coverage_Require(
        section_table_.write(number, number,
                             {last_route_, section.arc, nearest_float(section.from_measure),
                              nearest_float(section.to_measure),
                              nearest_float(section.from_position / kPositionScale),
                              nearest_float(section.to_position / kPositionScale)}),
        OV_COVERAGE_SECTION_ROW);
  }
  sections_.clear();
}

}  // namespace

void KN_Coverage_Build_Route_Sections(OvWorkArea& work, int32_t layer) {
  constexpr OvRecordForm form = OvRecordForm::coordinates;
  OvFeatureRecord record = ov_input_open_layer(work, layer, form);
  RouteWriter writer(work);
  ov_input_each_record(record, [&] { writer.add(record); });
  // The sections of the last route are still waiting at this point.
  writer.finish();
}
