/*
 * Keeps an in-memory host, turns its classes into a coverage and reads the files of the result
 * back for comparison. CoverageTest fills the host through add and runs the build through
 * build_at; stored then opens the same path as a StoredCoverage, which reads records and rows
 * afresh on each call. Its checks report through EXPECT and return the shapes they put together,
 * so that callers can compare these with the sources.
 */
#pragma once

// Coverages built from a host's classes in a scratch folder, what they hold, and the laws that
// every one of them obeys.

#include <limits>
#include <map>
#include <set>

#include "platform/coverage_library.h"
#include "tests/exchange/exchange_fixture.h"
#include "tests/exchange/memory_shortage.h"
#include "tests/support/dense_data.h"
#include "tests/support/measures.h"

inline memory_host::Shape area_of(Parts rings) {
  return {memory_host::Geometry::polygon, std::move(rings)};
}
inline memory_host::Shape line_of(Parts::value_type vertices, bool has_m = false) {
  return {memory_host::Geometry::polyline, {std::move(vertices)}, false, has_m};
}
inline memory_host::Shape point_at(double x, double y) {
  return {memory_host::Geometry::point, {{{x, y}}}};
}

// All that a coverage holds; empty where it has no such file.
class StoredCoverage {
 public:
  using Row = std::map<std::string, CoverageValue>;
  using enum CoverageTableKind;

  explicit StoredCoverage(const std::string& path) { EXPECT_TRUE(coverage_.open(path)) << path; }

  template <class Record>
  std::map<int32_t, Record> file(const std::string& subclass = {}) {
    std::map<int32_t, Record> records;
    CoverageFile<Record> file;
    const auto keep = [&](int32_t number, const Record& record) { records[number] = record; };
    // A file that does not open is fine and gives no records; one that opens but cannot be read
    // through is a failure.
    EXPECT_TRUE(!file.open(coverage_, subclass) || file.each(keep));
    return records;
  }

  // Row n at n - 1, by the names of the items; the last standard item is "ID" too.
  std::vector<Row> table(CoverageTableKind kind, const std::string& subclass = {}) {
    CoverageTable table;
    EXPECT_EQ(table.open(coverage_, kind, subclass), CoverageTable::Outcome::done);
    std::vector<Row> rows;
    for (CoverageRow values; table.read(rows.size() + 1, values);) {
      Row& row = rows.emplace_back(Row{{"ID", values[table.id_item()]}});
      for (std::size_t i = 0; i < values.size(); ++i) row[table.items()[i].name] = values[i];
    }
    return rows;
  }

  // Some items of each row, with a blank between them and "-" for no value.
  Texts texts(CoverageTableKind kind, const Texts& items, const std::string& subclass = {}) {
    Texts found;
    for (const Row& row : table(kind, subclass)) {
      std::ostringstream text;
      for (const std::string& item : items) {
        if (&item != items.data()) text << ' ';
        std::visit(
            [&](const auto& value) {
              // The alternative for no value cannot be streamed and ends in the other branch.
              // Doubles print with the stream's six digits, so 4000000.0 would show as 4e+06.
              if constexpr (requires { text << value; }) {
                text << value;
              } else {
                text << '-';
              }
            },
            row.at(item));
      }
      found.push_back(text.str());
    }
    return found;
  }

  static double real(const Row& row, const char* item) { return std::get<double>(row.at(item)); }
  static int32_t whole(const Row& row, const char* item) { return std::get<int64_t>(row.at(item)); }

  static double length(const CoverageArc& arc) {
    double sum = 0;
    for (std::size_t i = 1; i < arc.points.size(); ++i)
      sum +=
          std::hypot(arc.points[i].x - arc.points[i - 1].x, arc.points[i].y - arc.points[i - 1].y);
    return sum;
  }

  // The lists close into rings with the area of their rows; those of the polygons agree with the
  // arcs, and add up to nothing. Answers the shapes.
  std::map<int32_t, memory_host::Shape> check_lists(const std::string& subclass, double slack) {
    const auto arcs = file<CoverageArc>();
    const auto rows = table(subclass.empty() ? polygon : region, subclass);
    std::map<int32_t, memory_host::Shape> shapes;
    std::multiset<int32_t> passed;
    double sum = 0;
    for (const auto& [number, list] : file<CoveragePolygon>(subclass)) {
      memory_host::Shape& shape = shapes[number] = area_of({{}});
      // first is the node where the open ring began and node the one it has reached; 0 means that
      // no ring is open.
      int32_t first = 0, node = 0;
      for (const CoveragePolygon::Entry& entry : list.entries) {
        if (entry.arc == 0) {
          // An entry with arc 0 ends a ring, which must be back at its first node. Both are reset
          // for the next ring.
          EXPECT_EQ(std::exchange(node, 0), std::exchange(first, 0)) << "list " << number;
          shape.parts.emplace_back();
          continue;
        }
        CoverageArc arc = arcs.at(std::abs(entry.arc));
        // A negative number passes the arc backwards. Only the copy is turned, so arcs stays as
        // stored for later lists.
        if (entry.arc < 0) turn(arc);
        if (!first) first = node = arc.from_node;
        EXPECT_EQ(std::exchange(node, arc.to_node), arc.from_node) << "list " << number;
        for (const CoveragePoint& at : arc.points) shape.parts.back().push_back({at.x, at.y});
        if (!subclass.empty()) continue;
        passed.insert(entry.arc);
        // Once turned, an arc has the polygon of the list on its right and the neighbour on its
        // left.
        EXPECT_EQ(std::tuple(number, entry.node, entry.polygon),
                  std::tuple(arc.right_polygon, arc.from_node, arc.left_polygon));
      }
      // Fails too if the last ring lacks its closing entry, since only that resets first.
      EXPECT_EQ(first, 0) << "list " << number;
      // The closing entry of the last ring has opened one part too many.
      std::erase(shape.parts, Parts::value_type{});
      const double area = real(rows.at(number - 1), "AREA");
      EXPECT_NEAR(shape_area(shape), area, slack) << "list " << number;
      // Polygon 1, the outside, must have no positive area; other polygons and all regions must
      // have one.
      EXPECT_EQ(area <= 0, subclass.empty() && number == 1) << "list " << number;
      sum += area;
    }
    if (!subclass.empty()) return shapes;
    // The outside carries the negative sum of the rest, as in -8 + 4 + 4.
    EXPECT_NEAR(sum, 0, slack);
    // An arc is passed once in either direction, by the polygon on each side; a dangle gets both
    // from the same one.
    for (const auto& [number, arc] : arcs)
      EXPECT_TRUE(passed.count(number) == 1 && passed.count(-number) == 1) << "arc " << number;
    return shapes;
  }

  // The same for regions, each of which is as large as its polygons.
  std::map<int32_t, memory_host::Shape> check_regions(const std::string& subclass, double slack) {
    const auto polygons = table(polygon), regions = table(region, subclass);
    std::vector<double> sums(regions.size());
    // A polygon where regions overlap counts in full for each of them: two regions with 3 of their
    // own and 1 in common have 4 each.
    for (const auto& [number, link] : file<CoverageRegionLink>(subclass))
      sums.at(link.region - 1) += real(polygons.at(link.polygon - 1), "AREA");
    for (std::size_t i = 0; i < sums.size(); ++i)
      EXPECT_NEAR(sums[i], real(regions[i], "AREA"), slack) << "region " << i + 1;
    return check_lists(subclass, slack);
  }

  // By route, what its sections add up to.
  std::map<int32_t, double> route_lengths(const std::string& system) {
    const auto arcs = file<CoverageArc>();
    std::map<int32_t, double> lengths;
    // Positions are percentages of the arc: 0 to 50 on an arc of length 6 adds 3. They fall where
    // a section runs against its arc, hence fabs.
    for (const Row& row : table(section, system))
      lengths[whole(row, "ROUTELINK#")] += length(arcs.at(whole(row, "ARCLINK#"))) *
                                           std::fabs(real(row, "T-POS") - real(row, "F-POS")) / 100;
    return lengths;
  }

 private:
  static void turn(CoverageArc& arc) {
    std::swap(arc.from_node, arc.to_node);
    std::swap(arc.left_polygon, arc.right_polygon);
    std::ranges::reverse(arc.points);
  }

  Coverage coverage_;
};

class CoverageTest : public ExchangeTest {
 protected:
  using enum CoverageTableKind;
  using MemoryHost = memory_host::MemoryHost;

  // A class whose features have a "name" each: its own and their number.
  memory_host::Class& add(const std::string& name, int32_t type,
                          const std::vector<memory_host::Shape>& shapes) {
    memory_host::Class& cls = host->add_class(name, type, false, type == KN_CLASS_LINES);
    // The name is made before the feature is added, hence last_id + 1: the first feature of r is
    // r1.
    for (const memory_host::Shape& shape : shapes)
      cls.add(shape, {{{"name", name + std::to_string(cls.last_id + 1)}}});
    return cls;
  }
  // Replaces the host with its classes and its hook, so references from add are void afterwards;
  // the scratch folder stays as it is.
  void start_anew(const KN_Mbr& extent = {0, 0, 100, 100}) { host.emplace(extent); }

  KN_Status build_at(const char* name, KN_OPTION precision = KN_OPTION_DEFAULT) {
    void* context = nullptr;
    KN_Graph* graph = nullptr;
    KN_Status status = host->open_context(&context);
    // Sends progress to the hook as "Steps", so that a test can make it fail like a callback of
    // the host.
    KN_Engine_Register_CB_Process_Steps_Completed_Ex(context, [](void* user, auto...) {
      const auto& listener = static_cast<MemoryHost*>(user)->before_callback;
      return listener ? listener("Steps") : KN_OK;
    });
    if (status.ok()) status = KN_Graph_Open(context, host->name, &graph);
    if (status.ok()) {
      // The limit holds in this block only, so opening, closing and the checks of a test are not
      // starved.
      const MemoryShortage shortage(allocations);
      status = KN_Graph_Build_Coverage(nullptr, graph, name, precision);
    }
    // Reached after a failure too, for the check below wants a failed build to have given back its
    // iterators and features as well.
    KN_Context_Close(context);
    EXPECT_EQ(host->open_iterators() + host->lent_features(), 0u);
    return status;
  }
  KN_Status build(const std::string& name = "map", KN_OPTION precision = KN_OPTION_DEFAULT) {
    return build_at(path(name).c_str(), precision);
  }
  StoredCoverage stored(const std::string& name = "map") { return StoredCoverage(path(name)); }

  // All files and folders in the scratch folder, which is the temporary one too.
  Texts files() const {
    Texts found;
    for (const auto& entry : std::filesystem::recursive_directory_iterator(folder.path))
      if (entry.path().filename() != "v1.2") found.push_back(entry.path().filename());
    return sorted(found);
  }

  std::optional<MemoryHost> host{KN_Mbr{0, 0, 100, 100}};
  int64_t allocations = std::numeric_limits<int64_t>::max();  // that a build may make
};
