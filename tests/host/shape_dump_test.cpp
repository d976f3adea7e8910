/*
 * Writes a shape, its segment parentage and a shape of unknown type to the log, then compares the
 * whole log with the expected text. The log has to be open before the first dump and closed before
 * it is read back. Spacing and line breaks are part of what is checked.
 */
#include "host/shape_dump.h"

#include "runtime/log.h"
#include "shapes.h"
#include "tests/support/scratch_user.h"

namespace {

using memory_host::Geometry;
using memory_host::kNoValue;

using ShapeDump = ScratchUser;

TEST_F(ShapeDump, ShowsValuesAndParentage) {
  FILE* log = nullptr;
  ASSERT_EQ(KN_LogFile_Open(true, &log).code, 0);
  // M values are present but all kNoValue, so both the range and the vertices must print a word in
  // place of a number.
  const memory_host::Shape line{
      Geometry::polyline, {{{0, 0, 5, kNoValue, 7}, {3, 4, 6, kNoValue, 8}}}, true, true, true};
  KN_Shape_Dump(memory_host::write_shape(line).data());
  const int32_t parentage[] = {2, 1, 1, 70, 4, 2, 80};
  KN_Shape_Dump_Segment_Parentage(parentage);
  // A null parentage prints nothing: the text has a single parentage section.
  KN_Shape_Dump_Segment_Parentage(nullptr);
  // There is only this one word to read, so the dump must stop after the type.
  const int32_t unknown = 4;
  KN_Shape_Dump(&unknown);
  KN_LogFile_Close();

  // The type prints as a signed number: 0xd0000032 appears as -805306318.
  EXPECT_EQ(read("OvprocLogFile"), R"(
=========================
Shape Dump
=========================

Type Info
-----------------------
Shape type: -805306318
Shape is polyline
Shape has Zs
Shape has Ms
Shape has Point IDs
-----------------------

Mbr
-----------------------
XMin 0.000000
XMax 3.000000
YMin 0.000000
YMax 4.000000
-----------------------

Parts and Points
-----------------------
Parts: 1
Points: 2
-----------------------

Z Range
-----------------------
ZMin: 5.000000
ZMax: 6.000000
-----------------------

M Range
-----------------------
MMin: Av_NaN
MMax: Av_NaN
-----------------------

Part: 1
Points in part: 2
--------------------------------------
XY:1 1      0.0000000000000      0.0000000000000
Z:   5.000000 M: AV_NaN     ID: 7 XY:2 2      3.0000000000000      4.0000000000000
Z:   6.000000 M: AV_NaN     ID: 8 --------------------------------------

Segment Parentage
-------------------------
NumTuples 2
1 1 1 70
2 4 2 80
NumPoints 5

=========================
Shape Dump
=========================

Type Info
-----------------------
Shape type: 4
Shape is of unknown type
)");
}

}  // namespace
