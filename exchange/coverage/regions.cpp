// A region of one polygon is a copy of it. Several are loaded as one layer and overlaid once more,
// into a temporary coverage and with a selection that dissolves the boundaries between them. Every
// node stays one, so each arc of that result is an arc of the output, which its parentage names.
// Each group writes over the records of the one before, and nothing there is ever committed.

#include "exchange/coverage/regions.h"

#include <algorithm>
#include <cstdlib>
#include <optional>
#include <set>
#include <span>
#include <utility>

#include "exchange/coverage/failure.h"
#include "exchange/coverage/sink.h"
#include "exchange/coverage/sources.h"
#include "ovproc/output/region_build.h"
#include "ovproc/output/sinks.h"
#include "runtime/log.h"
#include "runtime/temp_folder.h"

namespace {

using Entry = CoveragePolygon::Entry;
// The first field is the arc and the third the polygon. Without an arc an entry is a separator:
// polygon 0 ends a ring, polygon 1 ends a piece of a region that has several.
constexpr Entry kEndOfRing{0, 0, 0}, kEndOfPiece{0, 0, 1};

// One region while its pieces are gathered. The measures are sums and the box only widens, so each
// region has to begin from a fresh value.
struct Region {
  CoveragePolygon outline;
  double area = 0, perimeter = 0;
};

// Adds a polygon's measures and box to the region, and answers its entries.
std::vector<Entry> add_piece(Region& region, CoverageFile<CoveragePolygon>& polygons,
                             CoverageTable& table, int32_t number) {
  // The first two values of a row are the area and the perimeter, in the order in which
  // write_polygon in the sink stores them. A value of another type is a failure, not a zero.
  CoverageRow row;
  KN_Coverage_Require(table.read(number, row), OV_COVERAGE_ROW_READ);
  const double *area = std::get_if<double>(&row[0]), *perimeter = std::get_if<double>(&row[1]);
  KN_Coverage_Require(area && perimeter, OV_COVERAGE_ROW_VALUE);
  region.area += *area;
  region.perimeter += *perimeter;

  CoveragePolygon piece;
  KN_Coverage_Require(polygons.read(number, piece), OV_COVERAGE_POLYGON_READ);
  KN_Mbr& box = region.outline.box;
  box = {std::min(box.xmin, piece.box.xmin), std::min(box.ymin, piece.box.ymin),
         std::max(box.xmax, piece.box.xmax), std::max(box.ymax, piece.box.ymax)};
  // The entries are not stored in the region, because both callers have to rewrite them first: one
  // drops inner arcs, the other renumbers the arcs.
  return std::move(piece.entries);
}

// The rings of a polygon without the arcs that have it on both sides. What the boundary passes
// between its two ways along such an arc is a ring of its own, or nothing.
std::vector<Entry> without_inner_arcs(std::span<const Entry> entries, int32_t polygon) {
  // A ring that is still open, with the inner arc that led into it. The bottom one has 0 there,
  // which no arc matches, so only an entry without an arc closes it.
  struct Ring {
    int32_t entered_by;
    std::vector<Entry> arcs;
  };
  std::vector<Entry> outline, islands;
  // The open rings form a stack. Take polygon 4 with the entries 5, 7, 8, -7, 6, 0, where arc 7
  // has 4 on both sides: 7 opens a ring, 8 goes into it, -7 closes it as an island, and 6 follows
  // 5. The result is 5, 6, 0, 8, 0.
  std::vector<Ring> open(1);
  const auto close = [&](std::vector<Entry>& into) {
    std::vector<Entry>& arcs = open.back().arcs;
    // Where only inner arcs ran nothing is left, and a separator alone would stand for an empty
    // ring.
    if (!arcs.empty()) arcs.push_back(kEndOfRing);
    into.insert(into.end(), arcs.begin(), arcs.end());
    open.pop_back();
  };
  for (const Entry& entry : entries) {
    if (entry.arc == 0) {
      // Arcs of the bottom ring reach the result only here, so the last ring of the list needs its
      // closing entry too.
      close(outline);
      open.assign(1, {});
    } else if (entry.polygon != polygon) {
      open.back().arcs.push_back({entry.arc});
    } else if (entry.arc == -open.back().entered_by) {
      close(islands);
    } else {
      open.push_back({entry.arc, {}});
    }
  }
  outline.insert(outline.end(), islands.begin(), islands.end());
  return outline;
}

// ---- A subclass

// Which subclass a source feature belongs to; number 0 for none.
struct SubclassName {
  int32_t number;
  std::string name;
};

// Regions and links are each numbered from 1 in the order of writing, and a region has one number
// in the arc lists and in the table. The number comes from write, so a region's links are entered
// after it.
class Subclass {
 public:
  Subclass(Coverage& coverage, const SubclassName& named) : number(named.number) {
    KN_Coverage_Require(links_.create(coverage, named.name), OV_COVERAGE_LINKS);
    KN_Coverage_Require(outlines_.create(coverage, named.name), OV_COVERAGE_REGION_LISTS);
    KN_Coverage_Open_Table(table_, coverage, CoverageTableKind::region, OV_COVERAGE_POLYGON_TABLE,
                           named.name);
  }

  void write(const Region& region) {
    KN_Coverage_Require(outlines_.write(++regions, region.outline), OV_COVERAGE_REGION_LISTS);
    KN_Coverage_Require(table_.write(regions, regions, {region.area, region.perimeter}),
                        OV_COVERAGE_POLYGON_ROW);
  }
  void link(int32_t region, int32_t polygon) {
    KN_Coverage_Require(links_.write(++last_link_, {region, polygon}), OV_COVERAGE_LINK_WRITE);
  }

  const int32_t number;
  int32_t regions = 0;

 private:
  CoverageFile<CoverageRegionLink> links_;
  CoverageFile<CoveragePolygon> outlines_;
  CoverageTable table_;
  int32_t last_link_ = 0;
};

// ---- The temporary coverage

class Scratch {
 public:
  explicit Scratch(OvWorkArea& work) : work_(work) {
    std::string folder;
    if (KN_TempDir_Find(folder) == kTempFound) path = tullan_free_name(folder);
  }
  // The output goes first, as it holds files of the temporary coverage. This also runs when a
  // failure is thrown, so the coverage is deleted then as well.
  ~Scratch() {
    work_.coverage.reset();
    feskar_coverage_delete(path);
  }
  Scratch(const Scratch&) = delete;
  Scratch& operator=(const Scratch&) = delete;

  std::string path;  // empty without a temporary folder

 private:
  OvWorkArea& work_;
};

// The name has to be shorter than the buffer, which leaves room for the closing zero. It is empty
// when no temporary folder was found.
void write_into(OvParamBlock& params, const std::string& coverage) {
  KN_Coverage_Require(!coverage.empty() && coverage.size() < sizeof params.output_root,
                      OV_COVERAGE_FILE);
  params.output_root[coverage.copy(params.output_root, coverage.size())] = 0;
  params.code = OV_OP_SELECT;
  params.asked = OvAsked::everything;
  params.markers = {};
  params.feature_one_layers = 0;
  // Cleared as a whole, so that no output the run itself asked for carries over. Of the three set
  // next, arc_refs makes the sink create the line parentage, without which no arc of a group could
  // be translated.
  params.outputs = {};
  params.outputs.coverage = params.outputs.arc_refs = params.outputs.node_refs = true;
}

// ---- The build

// A record of the polygon parentage: a polygon that lies in a source feature.
struct Member {
  // The words stand in the order in which KN_Coverage_Write_Region_Parentage writes them.
  int32_t layer, feature, polygon;
};

// By their sources. One that is named as an earlier one, as files of two folders may be, has its
// number behind the name.
std::vector<std::string> names_of_layers(const OvParamBlock& run) {
  std::vector<std::string> names;
  std::set<std::string> taken;
  for (int32_t layer = 1; layer <= run.layer_count; ++layer) {
    const OvSource source = ov_input_parse_source(run.layers[layer - 1].source);
    std::string& name = names.emplace_back(source.subclass[0] ? source.subclass
                                                              : tullan_last_component(source.name));
    // Names are compared in capitals, so Roads and ROADS clash. If ROADS is layer 3 and comes
    // second, it becomes ROADS_3, and if that is taken too, ROADS_3_3.
    while (!taken.insert(tullan_upper_case(name)).second)
      name.append("_").append(std::to_string(layer));
  }
  return names;
}

// Goes over members_ once, group by group, with at most one subclass open. The order of the fields
// matters: run_ and output_ are bound before unions_ exists, and scratch_ is declared ahead of
// unions_, so it is destroyed later and the temporary coverage outlasts the runs that write into
// it.
class RegionBuild {
 public:
  RegionBuild(OvWorkArea& work, bool by_class);
  void build();

 private:
  void read_output();
  SubclassName name_of(const Member& member) const;
  void enter(const SubclassName& named);
  void leave();
  void write_single_region(int32_t polygon);
  void write_group_regions(std::span<const Member> group);

  OvWorkArea& work_;
  const OvParamBlock& run_;
  const bool by_class_, logs_;
  KN_CoverageChange& output_;
  CoverageFile<CoverageArc> arcs_;
  CoverageFile<CoveragePolygon> polygons_;
  CoverageTable table_;
  std::vector<Member> members_;
  std::vector<std::string> layer_names_;
  std::optional<Subclass> subclass_;
  std::set<std::string> subclasses_;
  Scratch scratch_;
  OvUnionRuns unions_;
};

RegionBuild::RegionBuild(OvWorkArea& work, bool by_class)
    : work_(work),
      run_(*work.params),
      by_class_(by_class),
      logs_(ov_logging(work)),
      output_(KN_Coverage_Written(work)),
      layer_names_(names_of_layers(run_)),
      scratch_(work),
      unions_(work) {}

void RegionBuild::read_output() {
  Coverage& coverage = output_.coverage;
  KN_Coverage_Require(arcs_.open(coverage), OV_COVERAGE_REGION_ARCS);
  KN_Coverage_Require(polygons_.open(coverage), OV_COVERAGE_REGION_POLYGONS);
  // KN_Coverage_Close_Output set these records aside. They are moved out here, so they can be read
  // only once.
  for (const auto& [layer, feature, polygon] : std::exchange(output_.regions, {})) {
    // The layer less one is later an index into layer_names_.
    KN_Coverage_Require(layer >= 1 && layer <= run_.layer_count, OV_COVERAGE_PARENTAGE_READ);
    members_.push_back({layer, feature, polygon});
  }
  KN_Coverage_Open_Table(table_, coverage, CoverageTableKind::polygon, OV_COVERAGE_REGION_ROWS);
}

SubclassName RegionBuild::name_of(const Member& member) const {
  if (!by_class_) return {member.layer, layer_names_[member.layer - 1]};
  const OverlayControlData& request = run_.request;
  KN_Coverage_Require(request.RecordIdentityHook, OV_NO_SUCH_FEATURE);
  int64_t id;
  int32_t number, type;
  const KN_ClassName* cls;
  const int32_t area = member.feature - 1;  // the outside comes first
  ov_check(request.RecordIdentityHook(request.ProgressImage, area, KN_FTYPE_AREA, &id, &number,
                                      &cls, &type));
  return {number, KN_Coverage_Class_Name(*cls)};
}

// A second subclass of one name would take the place of the first.
void RegionBuild::enter(const SubclassName& named) {
  if (subclass_ && subclass_->number == named.number) return;
  leave();
  // Groups of one subclass have to follow one another. If a number came back after a different
  // one, its name would already be in the set and the build would fail here.
  KN_Coverage_Require(tullan_name_ok(named.name, CoverageName::subclass) &&
                          subclasses_.insert(tullan_upper_case(named.name)).second,
                      OV_COVERAGE_LINKS);
  subclass_.emplace(output_.coverage, named);
}

void RegionBuild::leave() {
  // The count of regions lives in the subclass, so it is logged before the subclass is let go.
  if (subclass_ && logs_) {
    const int32_t number = subclass_->number, regions = subclass_->regions;
    if (by_class_) {
      KN_Log_Print_Both("  Class %d, Regions: %d\n", number, regions);
    } else {
      KN_Log_Print(stdout, "  Layer %d, Regions: %d\n", number, regions);
      KN_Log_Print(KN_Log_Stream(), "Layer %d, Regions: %d\n", number, regions);
    }
  }
  subclass_.reset();
}

void RegionBuild::write_single_region(int32_t polygon) {
  Region region;
  // add_piece enters the measures and the box in the region while its entries pass through the
  // filter.
  region.outline.entries =
      without_inner_arcs(add_piece(region, polygons_, table_, polygon), polygon);
  subclass_->write(region);
  subclass_->link(subclass_->regions, polygon);
}

void RegionBuild::write_group_regions(std::span<const Member> group) {
  KN_CoverageOutput& pieces = *work_.coverage;
  // Numbering starts over for each group. With a shift of 1 the outside keeps number 1 and the
  // pieces begin at 2; three pieces then leave last_polygon at 4, and the loop below runs from 2
  // to 4.
  const int32_t first_piece = (pieces.last_polygon = pieces.polygon_shift) + 1;
  unions_.begin();
  for (const Member& member : group)
    KN_Input_Read_Coverage_Polygon(work_, polygons_, arcs_, member.polygon);
  unions_.unite();

  const auto arcs = pieces.change->line_parentage.take();
  const auto parts = pieces.change->polygon_parentage.take();
  KN_Coverage_Require(arcs && parts && !parts->empty(), OV_COVERAGE_PARENTAGE_READ);
  // Translates an arc of the temporary coverage to one of the output. Record n has to be that of
  // arc n, and the sign carries the direction over: with the record {3, 1, 57}, arc -3 becomes
  // -57.
  const auto in_output = [&](int32_t arc) -> Entry {
    if (arc == 0) return kEndOfRing;
    const int32_t number = std::abs(arc);
    KN_Coverage_Require(number <= std::ssize(*arcs), OV_COVERAGE_REGION_ARC);
    const auto [named, layer, source] = (*arcs)[number - 1];
    KN_Coverage_Require(named == number, OV_COVERAGE_REGION_ARC);
    return {arc < 0 ? -source : source};
  };

  const bool separately = run_.request.CoverageRegionSwitch;
  const int32_t first_region = subclass_->regions + 1;
  Region region;
  for (int32_t piece = first_piece; piece <= pieces.last_polygon; ++piece) {
    for (const Entry& entry : add_piece(region, pieces.polygons, pieces.polygon_table, piece))
      region.outline.entries.push_back(in_output(entry.arc));
    // Unless each piece is a region, the pieces gather in one region that is written with the last
    // of them. The exchange leaves empty sums and an empty list for the next piece.
    if (separately || piece == pieces.last_polygon) {
      subclass_->write(std::exchange(region, {}));
    } else {
      region.outline.entries.push_back(kEndOfPiece);
    }
  }
  // If the first region is 5 and the first piece 2, a polygon in piece 4 is linked to region 7
  // when pieces are separate, and to region 5 when they are not.
  for (const auto& [piece, layer, polygon] : *parts)
    subclass_->link(first_region + (separately ? piece - first_piece : 0), polygon);
}

void RegionBuild::build() {
  read_output();
  // The output is created at the root that the parameters name, so this comes before it is opened.
  write_into(unions_.params(), scratch_.path);
  ov_output_open_areas(work_);
  // The groups need neither the arcs themselves nor the node parentage. The sink passes over both
  // when their files are not open.
  work_.coverage->arcs = {};
  work_.coverage->change->node_parentage.close();

  // Without members the loop enters nothing, so the subclass of the first layer is made here even
  // if it stays empty.
  if (!by_class_) enter(name_of({1, 0, 0}));
  for (auto first = members_.begin(), last = first; first != members_.end(); first = last) {
    // Records of one source feature have to be neighbours, since a group ends at the first record
    // with another layer or feature.
    last = std::find_if(first, members_.end(), [&](const Member& member) {
      return member.layer != first->layer || member.feature != first->feature;
    });
    const SubclassName named = name_of(*first);
    if (named.number == 0) continue;
    enter(named);
    if (last - first == 1) {
      write_single_region(first->polygon);
    } else {
      write_group_regions({first, last});
    }
  }
  leave();
  // With no output left, KN_Coverage_Close_Output returns at once. The temporary change is thus
  // not entered in coverage_changes, from which KN_Coverage_Commit works.
  work_.coverage.reset();
  ov_output_close_areas(work_);
}

void build_regions(OvWorkArea& work, bool by_class) {
  OvParamBlock& params = *work.params;
  if (ov_logging(work)) {
    KN_Log_Print_Both("\n\n");
    KN_Log_Section(work.log, "REGION-BUILDING");
    KN_Log_Print_Both("\n");
  }
  params.current = OvKind::area;
  // RegionBuild finds the output's change by this root, so the suffix has to be on it beforehand.
  if (params.result_kinds > 1) ov_output_suffix_root(params);
  RegionBuild(work, by_class).build();
}

}  // namespace

void KN_Coverage_Build_Regions(OvWorkArea& work) {
  build_regions(work, false);
}

void KN_Coverage_Build_Regions_By_Class(OvWorkArea& work) {
  build_regions(work, true);
}
