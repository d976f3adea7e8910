// Areas that know where their segments come from are treated like others, as fast, and still know
// it afterwards.

#include "tests/operations/operation_fixture.h"
#include "tests/support/effort.h"

namespace {

class ParentageTest : public OperationTest {
 protected:
  Class& parcels = host.add_class("parcels", KN_CLASS_AREAS);

  void add_parcel(const Part& ring) {
    parcels.features[add(parcels, "P", Geometry::polygon, {ring})].parentage = {1, 1, 4, 70};
  }
};

// A strip cuts the parcel in three. A run of segments begins at each crossing, and at the corner
// where one of the pieces did.
TEST_F(ParentageTest, IsToldFromNodeToNode) {
  add_parcel(box(0, 0, 6, 4));
  add(parcels, "S", Geometry::polygon, {box(-1, 1, 7, 2)});
  start();
  ASSERT_EQ(KN_Graph_Integrate(nullptr, graph), KN_OK);
  const Feature& parcel = parcels.features[1];
  const memory_host::Shape shape = memory_host::read_shape(parcel.shape.data());
  std::ostringstream runs;
  for (std::size_t i = 1; i < parcel.parentage.size(); i += 3) {
    const auto& from = shape.parts[0].at(parcel.parentage[i] - 1);
    runs << from.x << ' ' << from.y << " +" << parcel.parentage[i + 1] << ", ";
  }
  EXPECT_EQ(runs.str(), "6 4 +1, 6 2 +1, 6 1 +2, 0 0 +1, 0 1 +1, 0 2 +2, ");
}

// A line divides a hole that reaches the parcel's outline.
TEST_F(ParentageTest, HasNoSayInWhatIsAGap) {
  const int64_t parcel =
      add(parcels, "P", Geometry::polygon, {box(0, 0, 10, 10), reversed(box(2, 6, 8, 10))});
  parcels.features[parcel].parentage = {2, 1, 4, 70, 6, 4, 80};
  Class& lines = host.add_class("lines", KN_CLASS_LINES);
  add(lines, "L", Geometry::polyline, {{{5, 5}, {5, 12}}});
  start();
  ASSERT_EQ(KN_Areas_Auto_Complete(nullptr, open_class(parcels), open_class(lines)), KN_OK);
  EXPECT_EQ(drawings(parcels),
            (Drawings{"1 P (0 0, 0 10, 2 10, 2 6, 5 6, 8 6, 8 10, 10 10, 10 0)",
                      "2  (2 6, 2 10, 5 10, 5 6)", "3  (5 6, 5 10, 8 10, 8 6)"}));
}

// Each parcel is cut into some thousand polygons, but has an outline of a few hundred segments.
TEST_F(ParentageTest, CostsLittleWhereAreasLieOverEachOther) {
  for (int32_t k = 0; k < 120; ++k) add_parcel(box(0.3 * k, 0.3 * k, 50 + 0.3 * k, 50 + 0.3 * k));
  start();
  const auto integrate = [this] {
    return fine_effort(context, [this] { return KN_Graph_Integrate(nullptr, graph); });
  };
  integrate();  // gives them their common vertices
  const int64_t with_parentage = integrate();
  for (auto& [id, parcel] : parcels.features) parcel.parentage.clear();
  EXPECT_LE(with_parentage, 2.2 * integrate());
}

}  // namespace
