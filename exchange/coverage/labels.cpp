/*
 * Sets the polygon of each label in an output coverage and enters the label in that polygon's
 * centroid. Both entry points load parentage and labels through OutputLabels, work out the polygon
 * from the parentage and pass the label to rewrite. One finds the record by the label's place in
 * the source, the other by the label's number. A failed requirement throws its own status and ends
 * the transfer.
 */
#include "exchange/coverage/labels.h"

#include <algorithm>
#include <utility>

#include "exchange/coverage/failure.h"
#include "exchange/coverage/sink.h"

namespace {

constexpr std::size_t kMostLabels = 100;  // of a centroid

// What the polygon parentage says of a label.
constexpr std::size_t kLabel = 0, kPolygon = 2;

// The labels of the run's output, and what they are entered in.
struct OutputLabels {
  Coverage& coverage;
  CoverageFile<CoverageLabel> file;
  CoverageFile<CoverageCentroid> centroids;
  std::vector<ParentageRecord> parentage;
  // Collected in full first, so that no label is written while each still walks the file.
  std::vector<std::pair<int32_t, CoverageLabel>> labels;

  explicit OutputLabels(KN_CoverageChange& output) : coverage(output.coverage) {
    auto records = output.polygon_parentage.take();
    KN_Coverage_Require(records.has_value(), OV_COVERAGE_PARENTAGE_OPEN);
    parentage = std::move(*records);
    const auto keep = [&](int32_t number, const CoverageLabel& label) {
      labels.emplace_back(number, label);
    };
    KN_Coverage_Require(file.open(coverage) && file.each(keep), OV_COVERAGE_LABELS);
    KN_Coverage_Require(centroids.open(coverage), OV_COVERAGE_CENTROIDS);
  }

  void rewrite(int32_t number, const CoverageLabel& label) {
    KN_Coverage_Require(file.write(number, label), OV_COVERAGE_LABEL_WRITE);
    CoverageCentroid centroid;
    // A missing or full centroid is no failure: the label itself is already written.
    if (!centroids.read(label.polygon, centroid) || centroid.labels.size() >= kMostLabels) return;
    centroid.labels.push_back(number);
    KN_Coverage_Require(centroids.write(label.polygon, centroid), OV_COVERAGE_CENTROID_WRITE);
  }
};

}  // namespace

// The parentage names labels by their places in the source. One on a boundary has parentage but was
// not written.
void KN_Coverage_Transfer_Labels(OvWorkArea& work) {
  OutputLabels out(KN_Coverage_Written(work));
  const auto label_of = [](const ParentageRecord& record) { return record[kLabel]; };
  for (auto [number, label] : out.labels) {
    // Until now polygon held the label's place in the source; 0 stays if no record is found.
    const int32_t place = std::exchange(label.polygon, 0);
    // Needs the parentage sorted by label. With labels 2, 5 and 7, a search for 6 stops at 7, and
    // the comparison below rejects it.
    const auto record = std::ranges::lower_bound(out.parentage, place, {}, label_of);
    if (record != out.parentage.end() && label_of(*record) == place)
      label.polygon = (*record)[kPolygon] + KN_Coverage_Polygon_Shift(*work.params);
    out.rewrite(number, label);
  }
}

void KN_Coverage_Transfer_Labels_By_Id(OvWorkArea& work) {
  OutputLabels out(KN_Coverage_Written(work));
  CoverageTable table;
  KN_Coverage_Open_Table(table, out.coverage, CoverageTableKind::polygon,
                         OV_COVERAGE_POLYGON_TABLE);
  CoverageRow row;
  for (const auto& [number, label] : out.labels) {
    // Numbers count from 1: label 3 takes parentage[2].
    KN_Coverage_Require(number <= std::ssize(out.parentage), OV_COVERAGE_PARENTAGE_READ);
    const int32_t polygon = out.parentage[number - 1][kPolygon];
    KN_Coverage_Require(table.read(polygon, row), OV_COVERAGE_ROW_READ);
    const int64_t* id = std::get_if<int64_t>(&row[table.id_item()]);
    KN_Coverage_Require(id, OV_COVERAGE_ROW_VALUE);
    out.rewrite(number, {*id, polygon, label.at});
  }
}
