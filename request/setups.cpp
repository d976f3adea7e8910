/*
 * Fills the control data of a processor run from a table. KN_Request_Setup fetches the entry for a
 * KN_Setup, which describes layers, selection, operation code, traits and settings, and applies it
 * together with the caller's input. The steps depend on each other through the control data: the
 * tile's values come first so that settings can override them, settings precede the layers because
 * the validation mode decides which layers count, and layers precede the selection because its
 * text can depend on their number.
 */
#include "request/setups.h"

#include <cstdio>
#include <string>

#include "glenvor/shapes.h"
#include "host/graph.h"
#include "ovproc/base/class_list.h"
#include "ovproc/base/param_block.h"
#include "ovproc/base/tolerances.h"
#include "request/result_writer.h"
#include "runtime/channels.h"

namespace {

using C = OverlayControlData;

// ---- What the table says of a set-up

struct Layer {
  // `none` also ends the list: add_layers stops at the first such layer, so unused places must
  // come last.
  enum Source { none, image, earlier_run, earlier_faces, coverage };

  Source source = none;
  int32_t kind = 0;  // of the table or result, a KN_FTYPE
  // How the processor is to take the geometry, which may differ from the kind of the table: areas
  // can be read as lines.
  OvKind read_as = OvKind::none;
  int32_t number = 1;  // of the image, from 1
  double weight = 1;
};

constexpr Layer areas(int32_t number = 1) {
  return {Layer::image, KN_FTYPE_AREA, OvKind::area, number};
}
constexpr Layer lines(int32_t number = 1) {
  return {Layer::image, KN_FTYPE_LINE, OvKind::line, number};
}
constexpr Layer points(int32_t number = 1) {
  return {Layer::image, KN_FTYPE_POINT, OvKind::point, number};
}
// The area table read as lines, for runs that work on boundaries.
constexpr Layer outlines(int32_t number = 1) {
  return {Layer::image, KN_FTYPE_AREA, OvKind::line, number};
}
// Twice the default weight, which sets the splitting layer apart from the one that it splits.
constexpr Layer splitting(Layer layer) {
  layer.weight = 2;
  return layer;
}
// `kind` picks the channel by its suffix, `read_as` how it is taken. The third validation step,
// for instance, reads the lines of the earlier run, `.rte`, as points.
constexpr Layer result(KN_FTYPE kind, OvKind read_as) {
  return {Layer::earlier_run, kind, read_as};
}
constexpr Layer faces() {
  return {Layer::earlier_faces, KN_FTYPE_AREA, OvKind::area};
}

// The selection expression: a text, one for each number of layers, or one for each type of overlay.
enum class Overlay {
  none,
  areas,
  lines,
  areas_in_tile,
  lines_in_tile,
  non_planar_lines_in_tile,
  points_in_tile,
  without_areas,  // also in a tile, which the expression leaves out
};
// The constructors are implicit so that the table can put a text, an array of texts or an Overlay
// in the same place. Empty braces give a null text, and select then leaves CodeFile as it is.
struct Selection {
  const char* text = nullptr;
  const char* const* by_layers = nullptr;
  Overlay overlay = Overlay::none;

  constexpr Selection(const char* text = nullptr) : text(text) {}
  constexpr Selection(const char* const* by_layers) : by_layers(by_layers) {}
  constexpr Selection(Overlay overlay) : overlay(overlay) {}
};

// Gives the operation code to use when the caller's option equals `option`. Zero marks an unused
// entry.
struct CodeForOption {
  int32_t option = 0;
  OvOpCode code = OV_OP_SELECT;
};
struct OperationCode {
  OvOpCode code;
  CodeForOption others[3];

  constexpr OperationCode(OvOpCode code, CodeForOption a = {}, CodeForOption b = {},
                          CodeForOption c = {})
      : code(code), others{a, b, c} {}
};

// Bits that are combined freely, except that only one of the tolerance traits takes effect: the
// first that applies in the order in which tolerance_of tests them.
enum Trait {
  kHeldOnly = 1,           // layers of which the image holds nothing are left out
  kDefaultPreference = 2,  // not the context's point preference
  kZTolerance = 4,         // the graph's; else none
  kTile = 8,               // takes over how the current tile is to be run
  kTileOverload = 16,      // of that, only whether it is overloaded
  kLendsStorage = 32,      // the request's memory cache holds the result lists
  kRules = 64,             // names the types of the rules to be checked
  kRegionsAlone = 128,     // what is left of each area is read, not the pieces that they cut

  // The tolerance, where it is not the given one, or else the graph's.
  kNoTolerance = 256,
  kToleranceOfContext = 512,    // the given one only where the context has none
  kToleranceOfSeam = 1024,      // so that nothing is joined over more than the given one
  kToleranceOfIdentity = 2048,  // a few steps of the grid
};

// One field of the control data and the value it gets. A null `field` marks an unused entry; the
// value could not, since settings such as kQuiet store 0.
struct Setting {
  int32_t C::*field = nullptr;
  int32_t value = 0;
};

// The numbers in a selection are positions in `layers`, counted from 1, and not numbers of images.
// Whoever reorders the layers of an entry must rewrite its expression too.
struct Setup {
  Layer layers[3] = {};
  Selection selection;
  OperationCode code;
  int32_t traits = 0;
  Setting settings[5] = {};
};

// ---- The table

constexpr const char* kAnyLayer[] = {"{SEL 1}", "{SEL 1; SEL 2; OR}",
                                     "{SEL 1; SEL 2; OR; SEL 3; OR}"};
// Indexed by the number of layers less one. With three layers the second is not selected; with
// two, where one was left out, both are.
constexpr const char* kAnyButSecond[] = {"{SEL 1}", "{SEL 1; SEL 2; OR}", "{SEL 1; SEL 3; OR}"};
// The expressions are postfix: operands stand before AND and OR, and NOT applies to what stands
// just before it.
constexpr char kOne[] = "{SEL 1}";
constexpr char kDissolve[] = "{SEL 1; IDL 1}";
constexpr char kBoth[] = "{SEL 1; SEL 2; AND}";
constexpr char kEither[] = "{SEL 1; SEL 2; OR}";
constexpr char kEitherLine[] = "{SEL 1; SEL 2; OR;}";

// Update and merge share a code. What separates them is the expression that overlay_statements
// gives for each.
constexpr OperationCode kAreasNonPlanar = {OV_OP_OVERLAY_NONPLANAR,
                                           {KN_OPTION_UPDATE, OV_OP_UPDATE_NONPLANAR},
                                           {KN_OPTION_MERGE, OV_OP_UPDATE_NONPLANAR},
                                           {KN_OPTION_CLIP, OV_OP_CLIP_AREAS_NONPLANAR}};
constexpr OperationCode kLinesPlanar = {OV_OP_OVERLAY, {KN_OPTION_CLIP, OV_OP_CLIP_LINES}};
constexpr OperationCode kLinesNonPlanar = {OV_OP_OVERLAY_NONPLANAR,
                                           {KN_OPTION_CLIP, OV_OP_CLIP_LINES_NONPLANAR}};
constexpr OperationCode kSplit = {OV_OP_SPLIT, {KN_OPTION_LOOSE_ENDS, OV_OP_SPLIT_WITH_GAPS}};

constexpr Setting kChunk = {&C::ChunkRun, 1}, kTileRun = {&C::TileRun, 1};
constexpr Setting kPreOverlay = {&C::PreOverlay, 1};
// The same mode that take_tile sets for runs with a tile trait; the entries that use this constant
// have no such trait.
constexpr Setting kRefineGrid = {&C::CrackRetryMode, OV_RETRY_ON_FINER_GRID};
constexpr Setting kNoNodes = {&C::NodeRefsOutput, 0};
constexpr Setting kNoArcs = {&C::ArcRefsOutput, 0};
constexpr Setting kJoinsLines = {&C::ProcessorSwitch1, 1};
constexpr Setting kQuiet = {&C::LogSwitch, 0};
constexpr Setting kBorders = {&C::TileBoundaryRefs, 1};

// Reads the three channels of the run before, with its areas as lines. Kinds that the image does
// not hold are left out, as they were from the input of the first pass. The default `setting` has
// a null field and does nothing.
constexpr Setup second_pass(int32_t traits, Setting setting = {}) {
  return {{result(KN_FTYPE_AREA, OvKind::line), result(KN_FTYPE_LINE, OvKind::line),
           result(KN_FTYPE_POINT, OvKind::point)},
          kAnyLayer,
          OV_OP_ARCS_UNCRACKED,
          traits | kHeldOnly | kDefaultPreference,
          {setting}};
}

// The clipping areas come from the second image and are always layer 2, which kBoth relies on.
// There is no tile trait, so the run needs no current tile although it sets TileRun.
constexpr Setup clip_on_same_grid(Layer clipped, OvOpCode code) {
  return {{clipped, areas(2)}, kBoth, code, kNoTolerance, {kTileRun, {&C::TileFieldB, 1}}};
}

// The mode travels as a setting, so it is in place when add_layers looks for the kinds that have
// rules. An empty layer for `points` ends the list after two.
constexpr Setup validation_step(OvValidationMode mode, OvOpCode code, Layer points) {
  return {{result(KN_FTYPE_AREA, OvKind::area), result(KN_FTYPE_LINE, OvKind::line), points},
          kAnyLayer,
          code,
          kHeldOnly | kDefaultPreference | kNoTolerance | kRules,
          {{&C::ValidationMode, mode}}};
}

// The window has no weight: it gives way to the errors.
constexpr Layer kErrorWindow{Layer::image, KN_FTYPE_AREA, OvKind::area, 2, 0};
constexpr int32_t kOfErrors = kToleranceOfIdentity | kDefaultPreference;

// Layer 1 holds the errors of the first image, layer 2 those of the second, and layer 3 the
// window. Expressions that are passed in must keep to these numbers.
constexpr Setup merge_errors(KN_FTYPE kind, OvKind read_as, const char* selection, OvOpCode code,
                             int32_t traits = 0) {
  return {{{Layer::image, kind, read_as}, {Layer::image, kind, read_as, 2}, kErrorWindow},
          selection,
          code,
          kOfErrors | traits};
}

// Sets an error table beside the result of an earlier run. The errors are read as whatever
// `merged` is read as, so both layers have one type.
constexpr Setup match_errors(KN_FTYPE kind, Layer merged, OvOpCode code) {
  return {{{Layer::image, kind, merged.read_as}, merged}, kEither, code, kOfErrors};
}

constexpr Setup buffer_overlay(const char* selection) {
  return {{areas(), areas(2)}, selection, OV_OP_OVERLAY, 0, {kQuiet}};
}

constexpr Setup pair_test(KN_FTYPE table) {
  return {{{Layer::image, table, OvKind::line}}, kOne, OV_OP_LINES_LINES, kNoTolerance};
}

// A pure lookup: the entry depends on `setup` alone, and all that depends on the caller's input is
// left to KN_Request_Setup and its helpers.
constexpr Setup setup_of(KN_Setup setup) {
  using enum KN_Setup;
  switch (setup) {
    case Integrate:
      return {{areas(), lines(), points()}, kAnyLayer, OV_OP_INTEGRATE, kHeldOnly};
    case Integrate_Arcs_Chunked:
      // Needs a current tile, but takes only its overload from it; TileLock and TileRun keep their
      // values.
      return {{areas(), lines(), points()}, kAnyLayer, OV_OP_INTEGRATE, kHeldOnly | kTileOverload};
    case Integrate_Tiled:
      return {{areas(), lines(), points()},
              kAnyLayer,
              OV_OP_INTEGRATE,
              kHeldOnly | kZTolerance,
              {kTileRun}};
    case Integrate_Chunked:
      return {{areas(), lines(), points()},
              kAnyLayer,
              OV_OP_INTEGRATE,
              kHeldOnly | kZTolerance,
              {kChunk}};
    case Integrate_Pass2:
      return second_pass(0);
    case Integrate_Arcs_Chunked_Pass2:
      return second_pass(kTileOverload);
    case Integrate_Chunked_Pass2:
      return second_pass(0, kChunk);
    case Integrate_Tiled_Pass2:
      return second_pass(0, kTileRun);

    // Differs from the clips of lines and points that follow: areas also set PreOverlay, carry
    // kRegionsAlone and add a statement for layer 2 to the expression.
    case Integrate_Tiled_Clip_Areas:
      return {{areas(), areas(2)},
              "{SEL 1; SEL 2; AND; IDL 2}",
              OV_OP_CLIP_AREAS_NONPLANAR,
              kNoTolerance | kRegionsAlone,
              {kTileRun, kPreOverlay}};
    case Integrate_Tiled_Clip_Lines:
      return clip_on_same_grid(lines(), OV_OP_CLIP_LINES_NONPLANAR);
    case Integrate_Tiled_Clip_Split_Lines:
      return clip_on_same_grid(lines(), OV_OP_CLIP_SPLIT_LINES);
    case Integrate_Tiled_Clip_Points:
      return clip_on_same_grid(points(), OV_OP_POINTS_AREAS_NONPLANAR);

    case Graph_Arcs:
      return {{lines()}, kOne, OV_OP_ARCS};
    case Graph_Arcs_With_Sides:
      return {{lines(), areas()}, kEither, OV_OP_ARCS_WITH_SIDES};
    case Graph_Arcs_With_Sides_Chunked:
      return {{lines(), areas()}, kEither, OV_OP_ARCS_WITH_SIDES, kTileOverload};
    // Without kHeldOnly all three layers are added, even when a table is not open, so kAnyLayer
    // yields its third text here.
    case Graph_Elements:
      return {{lines(), areas(), points()}, kAnyLayer, OV_OP_ELEMENTS};

    case Lines_From_Lines:
      return {{lines()}, kOne, OV_OP_ARCS, 0, {kJoinsLines}};
    case Lines_From_Areas:
      return {{outlines()}, kOne, OV_OP_ARCS, 0, {kJoinsLines}};
    case Lines_Create:
      return {{lines()}, kOne, OV_OP_INTEGRATE};
    case Buffer_Lines_OneSided:
      return {{lines()}, {}, OV_OP_INTEGRATE, kDefaultPreference};
    // The option is a type of shape here and not of overlay: planar lines get OV_OP_ARCS, all
    // others OV_OP_SELECT.
    case Shape_Simplify:
      return {{lines()}, kOne, {OV_OP_SELECT, {KN_STYPE_PLANAR_LINES, OV_OP_ARCS}}};
    case Shape_Faces:
      return {{lines()}, kOne, OV_OP_POLYGONIZE};
    case Shape_Color_Map:
      return {{lines()}, kOne, OV_OP_COLOR_MAP};
    // Reads the `.poly` channel of an earlier run, yet still needs the first image: it becomes the
    // layer's image, and its graph supplies the tolerance when none is given.
    case Shape_Inner_Faces:
      return {{faces()}, kDissolve, OV_OP_DISSOLVE_GROUP};
    case Copy_Lines:
      return {{lines()}, kOne, OV_OP_COPY_LINES, kDefaultPreference};
    case Areas_Self_Planar:
      return {{areas()}, kOne, OV_OP_OVERLAY};
    case Areas_Self_Alone:
      return {{areas()}, kOne, OV_OP_OVERLAY_ALONE};
    case Areas_Self_NonPlanar:
      return {{areas()}, kOne, OV_OP_OVERLAY_NONPLANAR, kRegionsAlone};
    case Generate_Lines:
      return {{areas()}, {}, OV_OP_GENERATE_LINES, kDefaultPreference};
    case Generate_Points:
      return {{areas()}, {}, OV_OP_GENERATE_POINTS, kDefaultPreference};

    case Test_Line_Self:
      return {{lines()}, kOne, OV_OP_ARCS, kNoTolerance};
    case Test_Line_Error_Pair:
      return pair_test(KN_FTYPE_LINE_ERROR);
    case Test_Area_Error_Pair:
      return pair_test(KN_FTYPE_AREA_ERROR);

    case Area_Relate_Area:
      return {{areas(), areas(2)}, kEither, OV_OP_RELATE};
    case Point_Relate_Area:
      return {{points(), areas(2)}, kEither, OV_OP_RELATE, 0, {kNoNodes}};
    // The same as Point_Relate_Area but for RelatePointMode, so a change to the layers or
    // expression of one very likely concerns the other.
    case Line_Points_Relate_Area:
      return {{points(), areas(2)},
              kEither,
              OV_OP_RELATE,
              0,
              {kNoNodes, {&C::RelatePointMode, OV_POINT_REFS_BY_SOURCE}}};
    case Line_Relate_Area:
      return {{lines(), areas(2)}, kEitherLine, OV_OP_RELATE, 0, {kNoNodes}};
    case Line_Relate_Line:
    case Shape_Validate:
      return {{lines(), lines(2)}, kEitherLine, OV_OP_RELATE, 0, {kNoNodes}};
    case Point_Relate_Line:
      return {{points(), lines(2)}, kEither, OV_OP_RELATE, 0, {kNoNodes}};
    case Line_Points_Relate_Line:
      return {{points(), lines(2)},
              kEither,
              OV_OP_RELATE,
              0,
              {kNoNodes, {&C::RelatePointMode, OV_POINTS_BY_SOURCE}}};
    case Point_Relate_Point:
      return {{points(), points(2)}, kEither, OV_OP_RELATE, 0, {kNoNodes}};
    case Point_Parts_Relate:
      return {{points(), points(2)},
              kEither,
              OV_OP_RELATE,
              0,
              {kNoNodes, {&C::RelatePointMode, OV_POINTS_BY_SOURCE}}};

    case Polygons_Create_From_Area:
      return {{areas(), areas(2)}, Overlay::areas, OV_OP_SELECT};
    case Polygons_Split:
      return {{areas(), lines(2)}, kEither, kSplit};
    // The images are swapped: the areas of the second are layer 1, and the splitting lines of the
    // first are layer 2. The expression names layer 1 alone. The code for the right side is the
    // default, and KN_OPTION_SIDE_LEFT replaces it.
    case Polygons_Split_OneSided:
      return {{areas(2), splitting(lines())},
              kDissolve,
              {OV_OP_SPLIT_RIGHT, {KN_OPTION_SIDE_LEFT, OV_OP_SPLIT_LEFT}},
              0,
              {kQuiet}};
    case Polygons_Split_OneSided_By_Areas:
      return {{areas(2), splitting(outlines())},
              kDissolve,
              {OV_OP_SPLIT_RIGHT, {KN_OPTION_SIDE_LEFT, OV_OP_SPLIT_LEFT}},
              0,
              {kQuiet}};
    case Buffer_Areas_From_Lines:
      return {{outlines()}, kOne, OV_OP_AREAS_FROM_LINES, 0, {kQuiet}};
    case Labeled_Polygons_Split:
      return {{areas(), lines(2), points()}, "{SEL 1; SEL 2; OR; IDL 3;}", kSplit};
    case Area_Split:
      return {{areas(), lines()}, kOne, OV_OP_SPLIT_AREA, 0, {kNoArcs}};
    case Areas_From_Lines:
      return {{lines()}, kOne, OV_OP_AREAS_FROM_LINES, 0, {kNoArcs}};
    case Labeled_Areas_From_Lines:
      return {{lines(), points()}, "{SEL 1; IDL 2;}", OV_OP_AREAS_FROM_LINES, 0, {kNoArcs}};
    case Labeled_Areas_Update:
      return {{areas(), points(2)}, kEither, OV_OP_INTEGRATE, kRegionsAlone};
    // The tile comes from the areas of the second image but stands third, and `SEL 3; AND`
    // confines the result to it. TileLayer has to follow the position of the tile: in
    // Areas_Clip_Tile, where the tile stands second, it is 2.
    case Labeled_Areas_From_Lines_Tiled:
      return {{lines(), points(), areas(2)},
              "{SEL 1; SEL 3; AND; IDL 2}",
              OV_OP_AREAS_FROM_LINES,
              kTile | kLendsStorage,
              {kPreOverlay, kTileRun, kBorders, {&C::TileLayer, kTileLayer}}};
    case Areas_Auto_Complete:
      return {{areas(), lines(2)},
              "{SEL 1; IDL 2; SEL 2; OR}",
              OV_OP_AUTO_COMPLETE,
              kRegionsAlone,
              {{&C::NoGaps, 1}}};

    case Areas_Overlay_Planar:
      return {{areas(), areas(2)}, Overlay::areas, OV_OP_OVERLAY};
    // The option of an overlay is used twice, for the expression and for the operation code.
    // KN_OPTION_CLIP gives "{SEL 1; SEL 2; AND; IDL 2}" together with OV_OP_CLIP_AREAS_NONPLANAR
    // here, whereas the planar entry above keeps OV_OP_OVERLAY for each type.
    case Areas_Overlay_NonPlanar:
      return {{areas(), areas(2)}, Overlay::areas, kAreasNonPlanar, kRegionsAlone};
    case Areas_Overlay_Planar_Chunked:
      return {{areas(), areas(2)}, Overlay::areas, OV_OP_OVERLAY, kZTolerance, {kChunk}};
    case Areas_Overlay_NonPlanar_Chunked:
      return {{areas(), areas(2)}, Overlay::areas, kAreasNonPlanar, kRegionsAlone, {kTileRun}};
    case Areas_Overlay_Planar_Tiled:
      return {{areas(), areas(2), areas(3)},
              Overlay::areas_in_tile,
              OV_OP_OVERLAY,
              kTile | kLendsStorage,
              {kTileRun}};
    case Areas_Overlay_NonPlanar_Tiled:
      return {{areas(), areas(2), areas(3)},
              Overlay::areas_in_tile,
              kAreasNonPlanar,
              kTile | kRegionsAlone,
              {kTileRun}};
    case Areas_NoGaps:
      return {{areas()}, kOne, OV_OP_GAPS, 0, {{&C::NoGaps, 1}}};
    case Chunk_Mask:
      return {{areas(), areas(2)}, "{SEL 1; IDL 1; SEL 2; NOT}", OV_OP_OVERLAY};
    case Chunk_Carry:
      return {{areas(), areas(2)}, "{SEL 1; SEL 2; NOT; AND}", OV_OP_CARRY};
    case Areas_Subdivide:
      return {{areas(), areas(2)}, kBoth, OV_OP_OVERLAY, kLendsStorage};
    case Areas_Subdivide_Tile:
      return {{areas(), areas(2)},
              "{SEL 1; SEL 2; AND; IDL 1}",
              OV_OP_OVERLAY,
              kLendsStorage | kToleranceOfContext};
    case Areas_Clip_Areas_Batched:
      return {{areas(), areas(2)}, kBoth, OV_OP_CLIP_AREAS_NONPLANAR, 0, {kPreOverlay}};
    case Lines_Clip_Areas_Batched:
      return {{lines(), areas(2)},
              kBoth,
              OV_OP_CLIP_LINES_NONPLANAR,
              kNoTolerance,
              {kPreOverlay, kQuiet, kRefineGrid}};
    case Lines_Overlay_Areas_Planar:
      return {{lines(), areas(2)}, Overlay::lines, kLinesPlanar};
    case Lines_Overlay_Areas_NonPlanar:
      return {{lines(), areas(2)}, Overlay::lines, kLinesNonPlanar};
    case Lines_Overlay_Lines_Planar:
      return {{lines(), lines(2)}, Overlay::without_areas, OV_OP_LINES_LINES};
    case Lines_Overlay_Lines_NonPlanar:
      return {{lines(), lines(2)}, Overlay::without_areas, OV_OP_LINES_LINES_NONPLANAR};
    case Points_Overlay_Areas_Planar:
      return {{points(), areas(2)}, Overlay::without_areas, OV_OP_POINTS_AREAS};
    case Points_Overlay_Areas_NonPlanar:
      return {{points(), areas(2)}, Overlay::without_areas, OV_OP_POINTS_AREAS_NONPLANAR};
    case Points_Overlay_Lines_Planar:
      return {{points(), lines(2)}, Overlay::without_areas, OV_OP_POINTS_LINES};
    case Points_Overlay_Lines_NonPlanar:
      return {{points(), lines(2)}, Overlay::without_areas, OV_OP_POINTS_LINES_NONPLANAR};
    case Points_Overlay_3DPathLines_NonPlanar:
      return {{points(), lines(2)}, Overlay::without_areas, OV_OP_POINTS_PATHS_NONPLANAR};
    case Points_Overlay_Points_Planar:
      return {{points(), points(2)}, Overlay::without_areas, OV_OP_POINTS_POINTS};
    case Points_Overlay_Points_NonPlanar:
      return {{points(), points(2)}, Overlay::without_areas, OV_OP_POINTS_POINTS_NONPLANAR};
    case Lines_Overlay_Areas_Planar_Tiled:
      return {{lines(), areas(2), areas(3)},
              Overlay::lines_in_tile,
              kLinesPlanar,
              kTile | kLendsStorage,
              {kTileRun}};
    case Lines_Overlay_Areas_NonPlanar_Tiled:
      return {{lines(), areas(2), areas(3)},
              Overlay::non_planar_lines_in_tile,
              kLinesNonPlanar,
              kTile | kLendsStorage,
              {kTileRun}};
    case Lines_Overlay_Lines_Planar_Tiled:
      return {{lines(), lines(2), areas(3)},
              Overlay::without_areas,
              OV_OP_LINES_LINES,
              kTile,
              {kTileRun}};
    case Lines_Overlay_Lines_NonPlanar_Tiled:
      return {{lines(), lines(2), areas(3)},
              Overlay::without_areas,
              OV_OP_LINES_LINES_NONPLANAR,
              kTile,
              {kTileRun}};
    // Without kTile the caller's tile is not looked at and may be null; the tile's area still
    // enters as layer 3. The _PRL entries carry the trait and throw when there is no tile.
    case Points_Overlay_Areas_Planar_Tiled_SEQ:
      return {{points(), areas(2), areas(3)},
              Overlay::points_in_tile,
              OV_OP_POINTS_AREAS,
              0,
              {kTileRun}};
    // Relies on settings being applied after take_tile, which asks for a finer grid:
    // OV_RETRY_NEVER must have the last word.
    case Points_Overlay_Areas_Planar_Tiled_PRL:
      return {{points(), areas(2), areas(3)},
              Overlay::points_in_tile,
              OV_OP_POINTS_AREAS,
              kTile,
              {kTileRun, {&C::CrackRetryMode, OV_RETRY_NEVER}}};
    case Points_Overlay_Areas_NonPlanar_Tiled_SEQ:
      return {{points(), areas(2), areas(3)},
              Overlay::points_in_tile,
              OV_OP_POINTS_AREAS_NONPLANAR,
              0,
              {kTileRun}};
    case Points_Overlay_Areas_NonPlanar_Tiled_PRL:
      return {{points(), areas(2), areas(3)},
              Overlay::points_in_tile,
              OV_OP_POINTS_AREAS_NONPLANAR,
              kTile,
              {kTileRun}};
    case Points_Overlay_Lines_Planar_Tiled:
      return {{points(), lines(2), areas(3)},
              Overlay::without_areas,
              OV_OP_POINTS_LINES,
              0,
              {kTileRun}};
    case Points_Overlay_Lines_NonPlanar_Tiled:
      return {{points(), lines(2), areas(3)},
              Overlay::without_areas,
              OV_OP_POINTS_LINES_NONPLANAR,
              0,
              {kTileRun}};
    case Points_Overlay_3DPathLines_NonPlanar_Tiled:
      return {{points(), lines(2), areas(3)},
              Overlay::without_areas,
              OV_OP_POINTS_PATHS_NONPLANAR,
              0,
              {kTileRun}};

    case Validate_Integrate:
      return {{areas(), lines(), points()},
              kAnyLayer,
              OV_OP_VALIDATE,
              kHeldOnly | kZTolerance | kRules | kRegionsAlone};
    // Has no point layer, which is why kinds_with_rules refuses rules on point classes in this
    // step.
    case Validate_Second_Phase_Step1:
      return validation_step(OV_STEP_LINES, OV_OP_VALIDATE_ELEMENTS, {});
    case Validate_Second_Phase_Step2:
      return validation_step(OV_STEP_POINTS, OV_OP_VALIDATE_ELEMENTS,
                             result(KN_FTYPE_POINT, OvKind::point));
    case Validate_Second_Phase_Step3:
      return validation_step(OV_STEP_LINES_IN_AREAS, OV_OP_VALIDATE_LINES_IN_AREAS,
                             result(KN_FTYPE_LINE, OvKind::point));
    // The expression reads (1 and not 3) or (2 and 3): outside the window the errors of the first
    // image are kept, inside it those of the second take their place.
    case Validate_Area_Merge:
      return merge_errors(KN_FTYPE_AREA_ERROR, OvKind::area,
                          "{SEL 1; SEL 3; NOT; AND; SEL 2; SEL 3; AND; OR}",
                          OV_OP_MERGE_AREA_ERRORS, kRegionsAlone);
    case Validate_Line_Merge:
      return merge_errors(KN_FTYPE_LINE_ERROR, OvKind::line,
                          "{SEL 1; SEL 3; NOT; AND; SEL 2; SEL 3; AND; OR; XDL 1;}",
                          OV_OP_MERGE_LINE_ERRORS);
    case Validate_Point_Merge:
      return merge_errors(KN_FTYPE_POINT_ERROR, OvKind::point, kAnyLayer[2],
                          OV_OP_MERGE_POINT_ERRORS);
    // The window is layer 2 here and does not appear in the expression. The errors come from the
    // second image alone.
    case Validate_Whole_Area_Merge:
      return {{{Layer::image, KN_FTYPE_AREA_ERROR, OvKind::area, 2}, kErrorWindow},
              kOne,
              OV_OP_MERGE_WHOLE_AREA_ERRORS,
              kOfErrors};
    case Validate_Area_Identity:
      return match_errors(KN_FTYPE_AREA_ERROR, result(KN_FTYPE_AREA, OvKind::area),
                          OV_OP_MATCH_AREA_ERRORS);
    case Validate_Line_Identity:
      return match_errors(KN_FTYPE_LINE_ERROR, result(KN_FTYPE_LINE, OvKind::line),
                          OV_OP_MATCH_LINE_ERRORS);
    case Validate_Point_Identity:
      return match_errors(KN_FTYPE_POINT_ERROR, result(KN_FTYPE_POINT, OvKind::point),
                          OV_OP_MATCH_POINT_ERRORS);

    case Areas_Dissolve_In_Tile:
      return {{areas()}, kDissolve, OV_OP_OVERLAY, kLendsStorage | kToleranceOfContext};
    case Areas_Clip_Tile:
      return {{areas(), areas(2)},
              kBoth,
              OV_OP_OVERLAY,
              kTile | kLendsStorage,
              {kPreOverlay, kTileRun, kBorders, {&C::TileLayer, 2}}};
    case Areas_Dissolve_Into_Feature:
    case Areas_Dissolve_FeatureCache:
      return {{areas()}, kDissolve, OV_OP_OVERLAY};
    case Areas_Dissolve_Batch:
      return {{areas()}, kDissolve, OV_OP_OVERLAY, kNoTolerance, {kQuiet}};
    case Areas_Dissolve_Planar:
      return {{areas()}, kDissolve, OV_OP_CHUNK_MASK};
    case Area_Tile_Dissolve:
      return {{areas()}, kDissolve, OV_OP_UNITE, kLendsStorage};
    // The same as Area_Tile_Dissolve except that tolerance_of divides the tolerance by
    // kClusterReach.
    case Area_Seam_Dissolve:
      return {{areas()}, kDissolve, OV_OP_UNITE, kLendsStorage | kToleranceOfSeam};
    case Line_Seam_Dissolve_Planar:
      return {{lines()}, kOne, OV_OP_LINE_SEAMS};
    case Line_Seam_Dissolve_NonPlanar:
      return {{lines()}, kOne, OV_OP_LINE_SEAMS_NONPLANAR};
    case Point_Seam_Dissolve_Planar:
      return {{points()}, kOne, OV_OP_POINTS_POINTS};
    case Point_Seam_Dissolve_NonPlanar:
      return {{points()}, kOne, OV_OP_POINTS_POINTS_NONPLANAR};

    case Buffer_Final_Dissolve:
      return {{areas()}, kDissolve, OV_OP_OVERLAY, 0, {kQuiet}};
    case Buffer_Band_Dissolve:
      return {{areas()}, kDissolve, OV_OP_OVERLAY, 0, {kQuiet}};
    case Buffer_Group_Dissolve:
      return {{areas()}, kDissolve, OV_OP_DISSOLVE, kNoTolerance, {kQuiet}};
    case Buffer_Dissolve:
      return {{areas()}, kDissolve, OV_OP_DISSOLVE, 0, {kQuiet, kRefineGrid}};
    case Buffer_Raw_Dissolve:
      return {{areas()}, kDissolve, OV_OP_DISSOLVE, 0, {kQuiet, kRefineGrid, {&C::RawDissolve, 1}}};
    // Non-planar is the default for lines and areas; only KN_OPTION_PLANAR switches the code.
    case Buffer_Lines_Raw:
      return {{lines()},
              kOne,
              {OV_OP_BUFFER_LINES_NONPLANAR, {KN_OPTION_PLANAR, OV_OP_BUFFER_LINES}},
              kDefaultPreference,
              {kQuiet}};
    case Buffer_Areas_Raw:
      return {{areas()},
              kOne,
              {OV_OP_BUFFER_AREAS_NONPLANAR, {KN_OPTION_PLANAR, OV_OP_BUFFER_AREAS}},
              kDefaultPreference,
              {kQuiet}};
    case Buffer_Points_Raw:
      return {{points()}, kOne, OV_OP_BUFFER_POINTS, kDefaultPreference, {kQuiet}};
    // Grow, shrink and the two bands differ by expression alone. With the first image's areas as 1
    // and the second's as 2, grow selects what either covers, shrink what 1 covers without 2, the
    // outer band what 2 covers without 1, and the inner band what both cover.
    case Buffer_Area_Grow:
      return buffer_overlay("{SEL 1; SEL 2; OR; IDL 1; IDL 2}");
    case Buffer_Area_Shrink:
      return buffer_overlay("{SEL 1; SEL 2; NOT; AND}");
    case Buffer_Area_Outer_Band:
      return buffer_overlay("{SEL 2; SEL 1; NOT; AND; IDL 1; IDL 2}");
    case Buffer_Area_Inner_Band:
      return buffer_overlay("{SEL 1; SEL 2; AND; IDL 1; IDL 2}");
    case Buffer_Erase_Grown:
      return buffer_overlay("{SEL 1; SEL 2; NOT; AND; IDL 1}");
    case Buffer_Erase_Shrunk:
      return buffer_overlay("{SEL 2; SEL 1; NOT; AND; IDL 2}");

    // CoverageOutput also affects the name of the output: KN_Request_Setup then uses the caller's
    // root instead of a generated one.
    case Build_Coverage:
      return {{areas(), lines(), points()},
              kAnyLayer,
              OV_OP_COVERAGE,
              kHeldOnly,
              {{&C::CoverageOutput, 1}, {&C::ChannelOutput, 0}}};
    // The option serves the coverage layer here: above 1 it lets the layer in, and add_layer
    // stores it as the layer's type. At 1 or below only lines and points can remain, and they move
    // up to positions 1 and 2.
    case Build_Coverage_Pass2:
      return {{{Layer::coverage}, lines(), points()},
              kAnyButSecond,
              OV_OP_COVERAGE_PASS2,
              kHeldOnly,
              {{&C::CoverageOutput, 1}, {&C::ChannelOutput, 0}}};
  }
  // A KN_Setup without a case ends here, with no layers and with CodeFile left alone.
  return {{}, {}, OV_OP_SELECT};
}

// ---- Selections of overlays

const char* overlay_statements(int32_t type, bool between_areas) {
  // Null stands for a type that these layers do not have: update and merge need areas on both
  // sides. The texts come without braces because select_overlay may add statements before it
  // closes them.
  switch (type) {
    case KN_OPTION_UPDATE:
      return between_areas ? "SEL 1; SEL 2; IDL 1; OR" : nullptr;
    case KN_OPTION_UNION:
      return "SEL 1; SEL 2; OR";
    case KN_OPTION_INTERSECTION:
      return "SEL 1; SEL 2; AND";
    case KN_OPTION_CLIP:
      return between_areas ? "SEL 1; SEL 2; AND; IDL 2" : "SEL 1; SEL 2; AND";
    case KN_OPTION_IDENTITY:
      return "SEL 1; SEL 2; AND; SEL 1; OR";
    case KN_OPTION_ERASE:
      return "SEL 1; SEL 2; NOT; AND";
    case KN_OPTION_MERGE:
      return between_areas ? "SEL 1; SEL 2; AND; XDL 2; SEL 2; IDL 1; SEL 1; OR; OR" : nullptr;
    // Reads (1 or 2) and not (1 and 2), that is, what exactly one of the two layers covers.
    case KN_OPTION_SYMMETRIC_DIFFERENCE:
      return "SEL 1; SEL 2; OR; SEL 1; SEL 2; AND; NOT; AND";
    default:
      return nullptr;
  }
}

// Leaves the expression empty for types that do not exist between such layers. In a tile, what only
// one class covers is filtered beforehand where the type drops it, and lines that must lie outside
// the areas are confined to the tile.
void select_overlay(C& c, Overlay overlay, int32_t type) {
  const bool of_areas = overlay == Overlay::areas || overlay == Overlay::areas_in_tile;
  const bool non_planar_lines = overlay == Overlay::non_planar_lines_in_tile;
  const bool of_lines =
      overlay == Overlay::lines || overlay == Overlay::lines_in_tile || non_planar_lines;
  // Overlay::without_areas counts as outside a tile even for the tiled entries, so the expression
  // does not mention their third layer.
  const bool in_tile =
      overlay != Overlay::areas && overlay != Overlay::lines && overlay != Overlay::without_areas;
  const char* statements = overlay_statements(type, of_areas);
  if (!statements) return;

  const bool outside = type == KN_OPTION_ERASE || type == KN_OPTION_SYMMETRIC_DIFFERENCE;
  // Erasing from lines in a tile, for example, gives "{SEL 1; SEL 2; NOT; AND; XDL 1; SEL 3;
  // AND}". The tile comes last so that its AND applies to the whole selection before it.
  std::snprintf(c.CodeFile, sizeof c.CodeFile, "{%s%s%s}", statements,
                of_lines && outside ? "; XDL 1" : "", in_tile ? "; SEL 3; AND" : "");
  // Assigned, not just switched on: for the remaining types PreOverlay becomes 0, whatever a
  // setting stored before. Points in a tile keep the value they have.
  if (in_tile && (of_areas || of_lines))
    c.PreOverlay = type == KN_OPTION_INTERSECTION || type == KN_OPTION_CLIP ||
                   type == KN_OPTION_IDENTITY || (non_planar_lines && type == KN_OPTION_UNION);
  if (in_tile && of_lines && outside) {
    c.TileLayer = kTileLayer;
    c.ClipToTileLayer = 1;
  }
}

void select(C& c, const Selection& selection, int32_t option) {
  const char* text = selection.text;
  // An image with areas and points but no lines gives two layers and thus entry 1, "{SEL 1; SEL 2;
  // OR}", in which SEL 2 means the points. When nothing is held the count is 0 and no text is
  // written.
  if (selection.by_layers && c.LayerCount > 0) text = selection.by_layers[c.LayerCount - 1];
  if (text) std::snprintf(c.CodeFile, sizeof c.CodeFile, "%s", text);
  if (selection.overlay != Overlay::none) select_overlay(c, selection.overlay, option);
}

// ---- Layers

void add_layer(C& c, const Layer& layer, const KN_SetupInput& input) {
  // Layers are appended, so LayerCount must be 0 before a set-up. Otherwise the numbers in the
  // expression miss their layers, and the texts by number of layers, which end at three, are
  // indexed too far.
  const int32_t n = c.LayerCount++;
  // Needed for results of earlier runs as well: their names come from the root, but the image is
  // still entered beside them.
  KN_ClassImage* image = input.images[layer.number - 1];
  c.Weight[n] = layer.weight;
  c.LayerType[n] = static_cast<int32_t>(layer.read_as);
  c.LayerImage[n] = image;
  // A reference to the array and not a pointer, so that `sizeof source` is the full size of the
  // name; a longer name is cut off there.
  char(&source)[KN_NAME_SIZE] = c.InputFile[n];
  switch (layer.source) {
    case Layer::image:
      std::snprintf(source, sizeof source, "%s", image->kind(layer.kind).geometry.name.c_str());
      break;
    // With the root "cache7", an area layer reads "cache7.reg" and a line layer "cache7.rte".
    case Layer::earlier_run:
      std::snprintf(source, sizeof source, "%s%s", input.root, KN_Result_Suffix(layer.kind));
      break;
    case Layer::earlier_faces:
      std::snprintf(source, sizeof source, "%s.poly", input.root);
      break;
    case Layer::coverage:
      std::snprintf(source, sizeof source, "%s.cov", input.root);
      c.LayerType[n] = input.option;
      break;
    case Layer::none:
      break;
  }
}

// The kinds of classes with rules that a step of the validation checks, as a bit for each kind.
uint32_t kinds_with_rules(const KN_ClassImage& image, std::span<const int32_t> class_flags,
                          int32_t mode) {
  // Each of the three later steps looks at one bit of a class's flags. A mode that is neither the
  // line nor the point step is taken for the step of lines in areas.
  constexpr int32_t kWithoutPoints = 2, kWithPoints = 4, kOfPairs = 8;
  const int32_t flag = mode == OV_STEP_LINES    ? kWithoutPoints
                       : mode == OV_STEP_POINTS ? kWithPoints
                                                : kOfPairs;
  uint32_t kinds = 0;
  for (std::size_t i = 0; i < class_flags.size(); ++i) {
    // Classes are numbered from 1 and their flags from 0, so `class_flags[0]` belongs to class 1.
    const KN_ClassName* cls = KN_Graph_Class_Entry(*image.graph, static_cast<int32_t>(i) + 1);
    // Two neighbouring class types share a kind, by the division by 2: KN_CLASS_AREAS and the type
    // after it give KN_FTYPE_AREA, the next two KN_FTYPE_AREA + 1. Types above KN_CLASS_NODES are
    // passed over, as are numbers without a class.
    if (cls && cls->type <= KN_CLASS_NODES && class_flags[i] & flag)
      kinds |= 1u << (KN_FTYPE_AREA + (cls->type - KN_CLASS_AREAS) / 2);
  }
  if (mode == OV_STEP_LINES && kinds & 1u << KN_FTYPE_POINT) throw KN_STATUS_POINT_CLASS_RULE;
  return kinds;
}

void add_layers(C& c, const Setup& setup, const KN_SetupInput& input) {
  const KN_ClassImage& image = *input.images[0];
  // All bits are set, so each kind passes unless a later validation step with a graph narrows
  // them.
  uint32_t kinds = ~0u;
  if (c.ValidationMode != OV_STEP_INTEGRATION && image.graph)
    kinds = kinds_with_rules(image, input.class_flags, c.ValidationMode);
  for (const Layer& layer : setup.layers) {
    if (layer.source == Layer::none) break;
    // Asks the first image whatever the layer's number is, which fits because the entries with
    // kHeldOnly name no other. For results it takes the place of a look at the channel: a kind
    // that the image does not hold is not read from the earlier run either.
    const bool held = layer.source == Layer::coverage
                          ? input.option > 1
                          : image.kind(layer.kind).open && kinds & 1u << layer.kind;
    if (held || !(setup.traits & kHeldOnly)) add_layer(c, layer, input);
  }
}

// ---- The rest

double tolerance_of(const KN_OverlayRequest& request, int32_t traits, double given) {
  const KN_ContextBuffer& context = request.context->buffer;
  if (traits & kNoTolerance) return 0;
  // An override of 0 counts; a negative one means that the context has none, and `given` is used
  // in the end.
  if (traits & kToleranceOfContext && context.tolerance_override >= 0)
    return context.tolerance_override;
  if (traits & kToleranceOfSeam) return given / kClusterReach;
  if (traits & kToleranceOfIdentity) {
    // A length is converted and not a position, so the origin passed below is 0. The scale is that
    // of the request's model, which must be set before the set-up.
    const OvCoordConversion& model = request.model;
    return 2 * ov_coord_from_grid(kMinXYGridTolerance, 0, model.xy.scale, model.xy.inverse_scale,
                                  model.rounding);
  }
  return given;
}

void take_tile(C& c, int32_t traits, const KN_TileStatus* tile) {
  // Set-ups without a tile trait ignore the tile, so a missing one is an error only where its
  // values are needed.
  if (!(traits & (kTile | kTileOverload))) return;
  if (!tile) throw KN_STATUS_NO_CURRENT_TILE;
  c.UFGridOverload = tile->grid_overload;
  if (traits & kTile) c.TileLock = tile->locked;
  c.CrackRetryMode = OV_RETRY_ON_FINER_GRID;
}

// Consecutive rules of one type are checked together.
void list_rule_types(C& c, std::span<const int32_t> rule_types) {
  int32_t previous = 0;
  c.RuleTypeCount = 0;
  for (const int32_t type : rule_types) {
    // Only neighbours are compared: the types 3, 3, 5, 3 are listed as 3, 5, 3. Because `previous`
    // starts at 0, a leading type 0 is not listed.
    if (type == previous) continue;
    // Tested before the write, so kMaxRules entries still fit and one more throws instead of
    // running past the array.
    if (c.RuleTypeCount == kMaxRules) throw KN_STATUS_RULE_TYPES;
    c.RuleType[c.RuleTypeCount++] = previous = type;
  }
}

OvOpCode code_for(const OperationCode& code, int32_t option) {
  // Unused entries hold option 0. Without the first test an input option of 0 would match one of
  // them and yield OV_OP_SELECT in place of the entry's own code.
  for (const auto& other : code.others)
    if (other.option != 0 && other.option == option) return other.code;
  return code.code;
}

void name_results(KN_OverlayRequest& request) {
  // The number 12 gives the root "cache12". The suffixes for areas, lines and points are joined to
  // such a root when a later set-up reads the results.
  const int32_t number = KN_ChannelCache_Next_Name(*request.context->channels.current);
  std::snprintf(request.control.OutputRoot, KN_NAME_SIZE, "cache%d", number);
}

}  // namespace

// Expects the first image, and a request whose context is set and whose control data has no layers
// yet. Fields for which neither the table nor the input has a value keep what they held, so the
// control data must arrive with its defaults. A throw on the way leaves it partly filled.
void KN_Request_Setup(KN_OverlayRequest& request, KN_Setup which, const KN_SetupInput& input) {
  const Setup setup = setup_of(which);
  C& c = request.control;
  take_tile(c, setup.traits, input.tile);
  for (const Setting& setting : setup.settings)
    if (setting.field) c.*setting.field = setting.value;

  add_layers(c, setup, input);
  select(c, setup.selection, input.option);
  c.OperationCode = code_for(setup.code, input.option);
  if (const KN_Graph* graph = input.images[0]->graph) {
    // A given tolerance of 0 is taken as it is; only a negative one calls for that of the graph.
    // Without a graph neither tolerance is written.
    c.Tolerance = tolerance_of(request, setup.traits,
                               input.tolerance < 0 ? graph->params.xy_tolerance : input.tolerance);
    if (setup.traits & kZTolerance) c.ZTolerance = graph->params.z_tolerance;
  }
  // The context's choice is translated here, and any value other than the two named becomes
  // OV_PREFER_NONE. With the trait the field keeps its earlier value.
  if (!(setup.traits & kDefaultPreference)) {
    const KN_OPTION preference = request.context->settings.point_preference;
    c.PointPreference = preference == KN_OPTION_POINT_PREFERENCE_2   ? OV_PREFER_VERTICES
                        : preference == KN_OPTION_POINT_PREFERENCE_3 ? OV_PREFER_CROSSINGS
                                                                     : OV_PREFER_NONE;
  }
  // Switched on but not off, since entries such as Areas_NoGaps have already set it whatever the
  // caller asks for.
  if (input.gaps == KN_OPTION_GAPS_FILL) c.NoGaps = 1;
  if (input.ends == KN_OPTION_END_ROUND) c.EndCap = 1;
  if (input.ends == KN_OPTION_END_FLAT) c.EndCap = 2;
  if (setup.traits & kRules) list_rule_types(c, input.rule_types);
  if (setup.traits & kLendsStorage) c.ListStorageCache = request.memory_cache;
  if (setup.traits & kRegionsAlone) c.FeatureType[0] = KN_OUTPUT_REGION;
  c.ProgressImage = input.images[0];

  name_results(request);
  // Has to follow name_results, whose generated root it replaces. The copy is cut at KN_NAME_SIZE.
  if (c.CoverageOutput) std::snprintf(c.OutputRoot, KN_NAME_SIZE, "%s", input.root);
}
