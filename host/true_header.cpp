/*
 * Works out box and ranges from a shape's points and compares them with those that the shape
 * carries. Where they agree, the feature goes out with the host's own shape. Otherwise the whole
 * shape is copied into a buffer of the object and the header is overwritten there.
 */
#include "host/true_header.h"

#include <cstring>

#include "host/shape_measures.h"
#include "runtime/coord_conversion.h"

namespace {

// Stands on both sides of the comparison for a missing Z or M, which therefore never makes headers
// differ.
constexpr KN_Range kNoRange{OV_NO_VALUE, OV_NO_VALUE};

struct Header {
  KN_Mbr box;
  KN_Range z = kNoRange, m = kNoRange;

  // Bit by bit, since what is no number equals nothing.
  bool operator==(const Header& other) const { return !std::memcmp(this, &other, sizeof *this); }
};

Header read_header(const int32_t* shape, const KN_ShapeLayout& layout) {
  Header header{KN_Shape_Box(shape, layout)};
  if (layout.has_z) header.z = KN_Shape_Z_Range(shape, layout);
  if (layout.has_m) header.m = KN_Shape_M_Range(shape, layout);
  return header;
}

Header header_of_points(const int32_t* shape, const KN_ShapeLayout& layout) {
  Header header{KN_Box_Of_Points(shape + layout.xy, layout.points)};
  if (layout.has_z) header.z = KN_Range_Of_Values(shape + layout.z, layout.points);
  if (layout.has_m) header.m = KN_Range_Of_Values(shape + layout.m, layout.points);
  return header;
}

}  // namespace

KN_Feature& KN_TrueHeader::of(const KN_Feature& lent) {
  feature_ = lent;
  if (!lent.shape) return feature_;  // for whoever needs it to refuse
  const KN_ShapeLayout layout = KN_Shape_Read_Layout(lent.shape);
  // Without points there is nothing to work a box out from.
  if (layout.kind == KN_SHAPE_POINT || layout.points == 0) return feature_;
  const Header header = header_of_points(lent.shape, layout);
  // A box with -0.0 for 0.0 counts as different, which merely costs a copy.
  if (header == read_header(lent.shape, layout)) return feature_;

  shape_.assign(lent.shape, lent.shape + layout.words);
  // Taken after the assignment, which may move the buffer.
  feature_.shape = shape_.data();
  store<KN_Mbr>(feature_.shape + layout.box, header.box);
  if (layout.has_z) store<KN_Range>(feature_.shape + layout.z_range, header.z);
  if (layout.has_m) store<KN_Range>(feature_.shape + layout.m_range, header.m);
  return feature_;
}
