#pragma once

// Which features of a class stand in a relation to the features around them.
//
// The answer is a list of tuples (a, b), given to the callback Graph_Output_Binary_Relation a
// hundred at a time; an empty batch is never sent. No tuple comes twice, and no feature is paired
// with itself. Geometry is compared within the graph's XY tolerance: vertices may each move by 1.41
// tolerances, so features up to 2.83 apart may meet, and farther ones where vertices are crowded.
// Where a gap is that small, the rest of the graph can tip the answer.
//
// a is a feature of the first input: of `selection`, a null-terminated array of pointers to
// identifiers of `cls`, or of the whole class when the array is null or empty. b is a feature of
// the second kind from any other class of the graph. Where both kinds are the same, b may also be
// of `cls`, selected or not; two features of the first input are then judged in both orders. With a
// selection only features within ten tolerances of its extent are read, so DISJOINT speaks of those
// alone.
//
// ---- The relations
//
// The names are those of KN_OPTION_RELATE_*. AA is area with area, PL point with line, and so on. A
// pattern lists interior, boundary and exterior of a against those of b: II IB IE BI BB BE EI EB
// EE. T: they meet, F: they do not, 0: only in points, 1: along a line, *: either way. Any one of
// the patterns is enough. "Meet" is anything but FF*FF****. What is not listed is refused.
//
//   ADJOINS            AA: note 1
//   INTERIORS_MEET     all: T********
//   TOUCHES_ALONG      AA: F***1****   LA: F1*******
//   TOUCHES_AT_POINTS  AA: F***0****   LA: F0*******, FF**0****   PA: FT*******
//                      LL: FT*******, F**T*****, F***T****        PL: *T*******
//   TOUCHES            AA: F***T****   LA: FT*******, F***T****
//   WITHIN             AA, LA (3), LL: T*F**F***   PA, PL: TFF******   PP: T*F******
//   COVERED_BY         AA, LL, PP: as WITHIN       LA: **F**F***       PA, PL: **F******
//   OVERLAPS           AA: T*T***T**   LL (4): 1*T***T**   PP: T*T******
//   CROSSES            LA (3): T*T******   PA, PL: TT*******, T*T******   LL (4): 0********
//   RUNS_ALONG         LA: *1*******   LL: 1********
//   AT_END             LL: *T*******, ***T*****, ****T****   PL: *T*******
//   INNER_VERTEX       LL: note 2
//   ENDS_MEET          LL: ****T****
//   MEETS_OUTLINE      AA: ****T****   LA: *T*******, ****T****   PA: *T*******   PL: meet
//   INTERSECTS         AA, LA, PA, LL: meet
//   DISJOINT           all: not meet
//   EQUALS             AA: T*F**FFF*   LL, PP (5): as WITHIN
//
// 1. Some edge has a on one side and b on the other. That is every pair of TOUCHES_ALONG and of
//    INTERIORS_MEET, except where only outline of both bounds their common part (equal areas) and
//    no third outline runs through it.
// 2. True for 0********, false for F********. With 1******** it is true when the interiors also
//    have a common vertex, which any third line can make.
// 3. A line of several parts is within only when each part reaches the interior. With one part that
//    lies wholly on the boundary it crosses instead.
// 4. Lines of several parts are judged part by part: one crossing part is enough, even where
//    another runs along b. So is b when it is of the first input: a line that lies across two parts
//    of b is within b only when b is of the second.
// 5. The two features must also have equally many points, repeated ones counted.
//
// This holds for valid areas, and for lines whose parts do not touch themselves or each other; a
// closed part has no boundary. Where parts do touch, an end stays an end however many parts end
// there, and a place where a line both ends and passes through is both. A part of no length counts
// as a point; on an outline it also runs along it. Features and parts smaller than the tolerance
// (with Z: than 2.83 tolerances) lie outside these rules. Such a part vanishes and is related to
// nothing, so its line is within nothing; with Z it becomes a point.
//
// ---- Order and drop-outs
//
// AA, PA and PP send in order of arrival: by a, then b, as the host delivered them, the first input
// before the second. The others and all chunked forms send by class and identifier of a, then of b.
//
// A host that has registered Graph_Output_DropOut_List also learns which features of either input
// have vanished within the tolerance, as tuples (a, 0, 0). AA and PA send them before the
// relations, the others and the chunked forms after them, PP never. The chunked forms order them by
// class and identifier, and list what has vanished in any one chunk; but except for DISJOINT,
// chunks without features of the first input read none of the second, so the finer the chunks, the
// fewer of those are listed. The others keep the order of arrival. DISJOINT then leaves the
// vanished out, except in the whole forms of LA, LL and PL.
//
// ---- Failures
//
// As in glenvor/operations.h, but no class of the caller is closed. The other classes of the graph
// are opened and closed one at a time.
//
//   KN_STATUS_NOT_AREAS        `cls` is not of areas,
//   KN_STATUS_NOT_LINES        of lines,
//   KN_STATUS_NOT_POINTS       of points
//   KN_STATUS_RELATION_OPTION  no such relation,
//   KN_STATUS_LINES_RELATION   for LL. It is looked at once all is read, and not at all when there
//                              are no lines to relate
//   KN_STATUS_NOT_SELECTED     the host gave a feature that is not selected. The whole forms of
//                              LA, PA and PL do not ask
//   KN_STATUS_WEIGHT           the weight of a class is out of range,
//   KN_STATUS_RANK             or its rank
//   KN_STATUS_ID_TOO_LARGE     an identifier in a tuple does not fit in 32 bits
//   {2, code}                  the host refused a batch with that code, of whatever kind

#include <cstdio>

#include "glenvor/records.h"

KN_API KN_Status KN_Graph_Area_Relate_Area(KN_Class* cls, int64_t** selection, KN_OPTION relation);
KN_API KN_Status KN_Graph_Line_Relate_Area(KN_Class* cls, int64_t** selection, KN_OPTION relation);
KN_API KN_Status KN_Graph_Point_Relate_Area(KN_Class* cls, int64_t** selection, KN_OPTION relation);
KN_API KN_Status KN_Graph_Line_Relate_Line(KN_Class* cls, int64_t** selection, KN_OPTION relation);
KN_API KN_Status KN_Graph_Point_Relate_Line(KN_Class* cls, int64_t** selection, KN_OPTION relation);
KN_API KN_Status KN_Graph_Point_Relate_Point(KN_Class* cls, int64_t** selection,
                                             KN_OPTION relation);

// ---- Chunk by chunk, for graphs that are too large for one run
//
// Areas that overlap each other fifty deep are no reason: coordinates tell how most of them lie to
// each other, and the others come into small runs.
//
// The graph's extent is cut into 4^(start_level - 1) chunks, and a chunk that does not fit into
// memory into four more, down to `bottom_level`. Levels below 1 count as 1. Low levels are the fast
// ones, for a chunk costs time even where it is empty, and features between chunks are read in
// each. The tuples are those of the whole form unless gaps are close to the tolerance; nothing is
// sent before the last chunk is done. `tiles`, which may be null, gets the rectangle in which each
// chunk has looked for features, and is not related. The tile tree writes to `log`, unless that is
// null.

KN_API KN_Status KN_Graph_Area_Relate_Area_Chunked(KN_Class* cls, int64_t** selection,
                                                   KN_OPTION relation, KN_Class* tiles,
                                                   int32_t start_level, int32_t bottom_level,
                                                   FILE* log);
KN_API KN_Status KN_Graph_Line_Relate_Area_Chunked(KN_Class* cls, int64_t** selection,
                                                   KN_OPTION relation, KN_Class* tiles,
                                                   int32_t start_level, int32_t bottom_level,
                                                   FILE* log);
KN_API KN_Status KN_Graph_Point_Relate_Area_Chunked(KN_Class* cls, int64_t** selection,
                                                    KN_OPTION relation, KN_Class* tiles,
                                                    int32_t start_level, int32_t bottom_level,
                                                    FILE* log);
KN_API KN_Status KN_Graph_Line_Relate_Line_Chunked(KN_Class* cls, int64_t** selection,
                                                   KN_OPTION relation, KN_Class* tiles,
                                                   int32_t start_level, int32_t bottom_level,
                                                   FILE* log);
KN_API KN_Status KN_Graph_Point_Relate_Line_Chunked(KN_Class* cls, int64_t** selection,
                                                    KN_OPTION relation, KN_Class* tiles,
                                                    int32_t start_level, int32_t bottom_level,
                                                    FILE* log);
KN_API KN_Status KN_Graph_Point_Relate_Point_Chunked(KN_Class* cls, int64_t** selection,
                                                     KN_OPTION relation, KN_Class* tiles,
                                                     int32_t start_level, int32_t bottom_level,
                                                     FILE* log);
