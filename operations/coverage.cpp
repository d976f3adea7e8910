// A graph as a coverage, in two passes. The first builds arcs, polygons, nodes and regions from all
// classes but the labels. The second reads that coverage back, to find the arcs that the routes run
// along and the polygons that the labels lie in.

#include <algorithm>
#include <cmath>
#include <cstring>
#include <limits>
#include <set>
#include <string>
#include <utility>

#include "exchange/coverage/sink.h"
#include "glenvor/operations.h"
#include "host/graph.h"
#include "host/mbr.h"
#include "host/progress.h"
#include "operations/coverage_attributes.h"
#include "operations/frame.h"
#include "runtime/log.h"
#include "writers/graph_class.h"
#include "writers/integrate.h"

namespace {

using Role = KN_CoverageRole;

// A request must hold the name with ".cov" behind it.
constexpr std::size_t kLongestName = KN_NAME_SIZE - sizeof ".cov";

// Runs before the coverage is created, so a bad name stops the call with nothing written. Length
// is checked on the whole path, but spelling only on its last component.
void check_names(const KN_Graph& graph, const char* name) {
  if (!name) throw KN_STATUS_NULL_ITEM;
  if (std::strlen(name) > kLongestName ||
      !tullan_name_ok(tullan_last_component(name), CoverageName::coverage))
    throw KN_STATUS_COVERAGE_NAME;
  if (KN_Graph_Class_List(graph).empty()) throw KN_STATUS_NO_CLASSES;
  // Region and route classes become named subclasses, so two of one role must differ even when
  // case is ignored: "Main" and "MAIN" clash as two routes, but not as a route and a region.
  // Repeats of the other roles are left to count().
  std::set<std::pair<Role, std::string>> subclasses;
  for (const KN_ClassName* cls : KN_Graph_Class_List(graph)) {
    const std::string text = KN_Coverage_Class_Name(*cls);
    const Role role = KN_Coverage_Role(*cls);
    const bool is_taken = (role == Role::regions || role == Role::routes) &&
                          !subclasses.emplace(role, tullan_upper_case(text)).second;
    if (is_taken || !tullan_name_ok(text, CoverageName::subclass)) throw KN_STATUS_CLASS_NAME;
  }
}

// Segments that lie this far apart cannot come to cross when their ends are rounded to floats.
double float_tolerance(const KN_Mbr& data) {
  // Half a diagonal is about 0.707 of a step, so two ends can approach by 1.414 steps; 1.5 leaves
  // a margin.
  constexpr double kSteps = 1.5;  // both may move by half the diagonal of a step
  if (KN_Mbr_Is_Empty(data)) return 0;
  // The coordinate farthest from 0 has the coarsest float step. With xmin = -5000 as the farthest,
  // ilogb gives 12, the step is 2^-23 * 2^12 = 2^-11, and the result is about 0.00073.
  const double largest = std::max({-data.xmin, -data.ymin, data.xmax, data.ymax});
  return kSteps * std::ldexp(std::numeric_limits<float>::epsilon(), std::ilogb(largest));
}

// State of a single call. `area_` is set in run() before either pass reads features, and
// `counted_` fills up while the first pass loads, so an object serves one run only.
class CoverageBuild {
 public:
  CoverageBuild(KN_Graph& graph, const char* name, bool single)
      : graph_(graph), context_(*graph.context), name_(name), single_(single) {}

  void run(const KN_Mbr* area);

 private:
  bool has(Role role) const {
    return std::ranges::any_of(KN_Graph_Class_List(graph_), [=](const KN_ClassName* cls) {
      return KN_Coverage_Role(*cls) == role;
    });
  }
  bool has_second_pass() const { return has(Role::routes) || has(Role::labels); }
  OvKind kind() const;
  int32_t steps() const;

  template <class Change>
  void change_tables(KN_STATUS failure, Change change) const;
  template <class Load>
  void load_classes(KN_ClassImage& image, Load load);
  void count(Role role);
  bool load_first(KN_ClassImage& image);
  KN_BlockPtr<KN_ClassImage> first_pass();
  void second_pass(KN_ClassImage& image);
  void set_attributes(KN_ResultWriter& writer, std::initializer_list<Role> roles) const;

  KN_Graph& graph_;
  KN_Context& context_;
  const char* const name_;
  const bool single_;
  KN_SearchArea area_;
  std::set<Role> counted_;
};

// The highest dimension present wins. Labels and nodes don't raise it, so a graph of just these is
// of kind point.
OvKind CoverageBuild::kind() const {
  if (has(Role::regions) || has(Role::polygons)) return OvKind::area;
  return has(Role::routes) || has(Role::arcs) ? OvKind::line : OvKind::point;
}

// Labels outweigh routes here: polygons with labels give 16 + 14 = 30 whether or not there are
// routes, while routes alone give 14 + 2 = 16.
int32_t CoverageBuild::steps() const {
  constexpr int32_t kRun = 14, kRunWithAreas = 16, kRoutes = 2;
  const int32_t first = kind() == OvKind::area ? kRunWithAreas : kRun;
  if (has(Role::labels)) return first + (KN_Graph_Class_List(graph_).size() == 1 ? 1 : kRun);
  return first + (has(Role::routes) ? kRoutes : 0);
}

// In one transaction, which must have ended before the processor runs.
template <class Change>
void CoverageBuild::change_tables(KN_STATUS failure, Change change) const {
  Coverage coverage;
  if (!coverage.open(name_)) throw failure;
  // An exception from `change` passes the commit by.
  change(KN_CoverageTarget{coverage, kind() == OvKind::point});
  if (!coverage.commit()) throw failure;
}

// Opens each class for `load`, which gets its number too.
template <class Load>
void CoverageBuild::load_classes(KN_ClassImage& image, Load load) {
  // One holder serves all classes in turn, so each is closed before the next opens. Numbers start
  // at 1, as KN_Graph_Class_Entry is given them.
  KN_GraphClass cls(graph_);
  for (int32_t number = 1; number <= std::ssize(KN_Graph_Class_List(graph_)); ++number) {
    cls.open(number);
    load(*cls, number);
    cls.close();
  }
  KN_ClassImage_Finish_Tables(image);
  KN_Progress_Steps_Completed(context_, 1);
}

// Regions and routes fall through without an error, since a coverage takes several of each under
// different names.
void CoverageBuild::count(Role role) {
  if (counted_.insert(role).second) return;
  if (role == Role::polygons) throw KN_STATUS_POLYGON_CLASSES;
  if (role == Role::arcs) throw KN_STATUS_ARC_CLASSES;
  if (role == Role::labels) throw KN_STATUS_LABEL_CLASSES;
  if (role == Role::nodes) throw KN_STATUS_NODE_CLASSES;
}

// Answers whether there was a class to load.
bool CoverageBuild::load_first(KN_ClassImage& image) {
  bool loaded = false;
  change_tables(KN_STATUS_ITEM_ADD, [&](const KN_CoverageTarget& target) {
    load_classes(image, [&](KN_Class& cls, int32_t number) {
      const KN_ClassName& listed = *KN_Graph_Class_Entry(graph_, number);
      // Counted before labels are turned away, or a second label class would go unnoticed.
      count(KN_Coverage_Role(listed));
      if (KN_Coverage_Role(listed) == Role::labels) return;
      const KN_FeatureClass description = KN_Class_Describe(cls, number);
      if (description.kind > KN_FTYPE_POINT) return;
      // Set even if the class turns out to have no feature in the area, so the request still runs.
      loaded = true;
      KN_ClassImage_Open_Tables(image, graph_, description.kind);
      bool first = true;
      KN_Read_Class(cls, area_, [&](const KN_Feature& feature) {
        // Items are defined from the first feature read; a class without features in the area
        // defines none.
        if (std::exchange(first, false)) KN_Coverage_Define_Items(target, listed, feature);
        KN_ClassImage_Add_Feature(image, description, feature);
      });
    });
  });
  return loaded;
}

void CoverageBuild::set_attributes(KN_ResultWriter& writer,
                                   std::initializer_list<Role> roles) const {
  change_tables(KN_STATUS_ROW_WRITE, [&](const KN_CoverageTarget& target) {
    for (const Role role : roles)
      if (has(role)) KN_Coverage_Set_Attributes(target, writer, role);
  });
}

// Answers the image for the second pass, with the routes as they now lie; null when there is none.
KN_BlockPtr<KN_ClassImage> CoverageBuild::first_pass() {
  const auto image = KN_New_Image(context_);
  image->widens_extent = single_;
  KN_BlockPtr<KN_ClassImage> next;
  if (has_second_pass()) next = KN_New_Image(context_);
  // With labels alone nothing is loaded, and the second pass starts from an empty image.
  if (!load_first(*image)) return next;

  const auto request = KN_New_Request(context_);
  KN_Request_Setup(*request, KN_Setup::Build_Coverage, {.images = {image.get()}, .root = name_});
  OverlayControlData& control = request->control;
  control.CoverageArcTable = has(Role::arcs);
  control.CoverageNodeTable = has(Role::nodes);
  // Only ever raises the tolerance, and needs the extent of the loaded data, hence after
  // load_first().
  if (single_) control.Tolerance = std::max(control.Tolerance, float_tolerance(image->extent));
  KN_Run_Request(*request);

  const auto writer = KN_New_Writer(*request, *image);
  // Opens the coverage anew, so it has to wait until the request has run.
  set_attributes(*writer, {Role::regions, Role::polygons, Role::arcs, Role::nodes});
  if (!has(Role::routes)) return next;
  // `next` can't be null here, because routes alone already call for a second pass.
  KN_ClassImage_Open_Tables(*next, graph_, KN_FTYPE_LINE);
  KN_Request_Load_Refs(*request, KN_Refs::Arc_Node);
  KN_Write_Build_Coverage_Lines(*writer, graph_, *next);
  return next;
}

void CoverageBuild::second_pass(KN_ClassImage& image) {
  // Routes are in the image already, so only labels are read from the host. Without labels this
  // still has to run, as it finishes the image's tables.
  load_classes(image, [&](KN_Class& cls, int32_t number) {
    if (KN_Coverage_Role(*KN_Graph_Class_Entry(graph_, number)) != Role::labels) return;
    KN_Load_Class(image, cls, {.number = number, .kind = KN_FTYPE_POINT, .weight = 0, .xy_rank = 1},
                  area_);
  });
  const auto request =
      KN_Run_Setup(KN_Setup::Build_Coverage_Pass2,
                   {.images = {&image}, .option = static_cast<int32_t>(kind()), .root = name_});
  if (has(Role::routes)) set_attributes(*KN_New_Writer(*request, image), {Role::routes});
}

void CoverageBuild::run(const KN_Mbr* area) {
  const KN_BusyContext busy(context_);
  NewCoverage coverage;
  // Comes before both passes, which open the coverage by name.
  if (!coverage.create(name_, single_ ? Coverage::kSingle : Coverage::kDouble))
    throw KN_STATUS_COVERAGE_CREATE;
  KN_Progress_Set_Steps(context_, &graph_, steps());
  const KN_OperationSlot slot(context_);
  area_ = KN_Search_In(area, graph_);
  if (const auto image = first_pass()) second_pass(*image);
  // Reached only when both passes succeed; any exception leaves the coverage without this call.
  coverage.keep();
}

}  // namespace

KN_Status KN_Graph_Build_Coverage(const KN_Mbr* area, KN_Graph* graph, const char* name,
                                  KN_OPTION precision) {
  return KN_Run_Operation(
      [&] {
        KN_Log_Operation_Banner("KN_Graph_Build_Coverage");
        // KN_Required must see `graph` before the next line dereferences it.
        check_names(KN_Required(graph), name);
        // Any precision other than single builds a double coverage; no value is refused here.
        CoverageBuild(*graph, name, precision == KN_OPTION_PRECISION_SINGLE).run(area);
      },
      {.all_of = graph});
}
