/*
 * Runs the batched clips and intersections of areas, lines and points with areas, and compares
 * them with the same overlay done in one run or in sequence. Each test fills the input classes and
 * the zones, then sends a form (kind, operation and number of tracks) through one dispatcher,
 * which empties the output class and picks the entry point. Results are compared as drawings, as
 * sums for each combination of rows, or as sets where order is free. Other tests use the observer
 * of the host's callbacks to count calls, to refuse them, and to see that nothing stays held after
 * a failure.
 */
#include "tiling/batched_overlay.h"

#include <atomic>
#include <set>
#include <thread>

#include "runtime/engine_state.h"
#include "tests/operations/operation_fixture.h"
#include "tests/support/heaps.h"
#include "tests/support/measures.h"
#include "tests/support/small_machine.h"

namespace {

using memory_host::Shape;

constexpr KN_OPTION kClip = KN_OPTION_CLIP, kIntersection = KN_OPTION_INTERSECTION;
constexpr KN_OPTION kSingle = KN_OPTION_PARTS_SINGLE, kMulti = KN_OPTION_PARTS_MULTI;
// A refused callback returns this status, so a test can tell whether the operation passed it on or
// put its own in its place.
constexpr KN_Status kRefusal{7, 77};
// Both lie outside the real track counts, which start at 1, so one field of a form can hold
// either.
constexpr int32_t kUntiled = -1, kSequence = 0;

// The values index the geometries, the classes and the expected codes below, so their order must
// match all of those.
enum Kind { kAreas, kLines, kPoints };
constexpr Geometry kGeometries[] = {Geometry::polygon, Geometry::polyline, Geometry::multipoint};

// The last member is the code expected when the host refuses a result that was staged and is being
// handed over; the number before it in that status is 2.
struct Form {
  Kind kind;
  KN_OPTION type;
  int32_t tracks;  // or one of the two ways above; areas run in waves
  int32_t refused_result = 0;
};
std::ostream& operator<<(std::ostream& out, const Form& form) {
  return out << "kind " << form.kind << ", type " << form.type << ", tracks " << form.tracks;
}

constexpr Form kForms[] = {{kAreas, kClip, kSequence, 305}, {kAreas, kClip, 4, 305},
                           {kLines, kClip, kSequence, 297}, {kLines, kIntersection, kSequence, 302},
                           {kLines, kClip, 4, 335},         {kLines, kIntersection, 10, 335},
                           {kPoints, kClip, 8, 341},        {kPoints, kIntersection, 4, 341}};

class BatchedOverlayThreads : public HostSession {
 protected:
  void SetUp() override {
    HostSession::SetUp();
    open_graph();
    for (const Kind kind : {kAreas, kLines, kPoints})
      opened[kind] = {open_class(*inputs[kind]), open_class(*outputs[kind])};
    opened_zones = open_class(zones);
    // Steps and interrupts are registered here so that the observer also sees these two callbacks.
    KN_Engine_Register_CB_Process_Steps_Completed_Ex(context, notify<'S', int32_t, int32_t>);
    KN_Engine_Register_CB_Interrupt_Call_Ex(context, notify<'I'>);
  }

  template <char name, class... Ignored>
  static KN_Status notify(void* user, void*, Ignored...) {
    // The name in the template tells the two callbacks apart, and the ignored arguments let one
    // body fit both signatures. Without an observer the operation just goes on.
    const auto& observer = static_cast<MemoryHost*>(user)->before_callback;
    return observer ? observer(name == 'I' ? "Interrupt_Call" : "Process_Steps_Completed") : KN_OK;
  }

  // This has to come before any feature is put, because each shape takes its z and m flags from
  // its class at that moment.
  void keep_values() {
    for (const Kind kind : {kAreas, kLines, kPoints})
      for (Class* cls : {inputs[kind], outputs[kind], &zones}) cls->has_z = cls->has_m = true;
  }
  static void put(Class& cls, const std::string& name, Kind kind, std::vector<Part> parts) {
    cls.add({kGeometries[kind], std::move(parts), cls.has_z, cls.has_m}, {{{"name", name}}});
  }

  // Of each kind so many features, some of two parts.
  void heap_up(int count, uint32_t seed = 1) {
    Heaps heaps(seed);
    for (int i = 0; i < count; ++i) {
      const std::string name = std::to_string(i);
      // Only every third name gets an area: a count of 40 gives 14 areas, but 40 lines and 40
      // point features.
      if (i % 3 == 0) put(*inputs[kAreas], name, kAreas, {heaps.disc()});
      std::vector<Part> walks(1 + i % 2);
      for (Part& walk : walks) walk = heaps.walk();
      put(*inputs[kLines], name, kLines, walks);
      // Odd numbers give a single spot and even ones three, so both sizes of multipoint occur.
      put(*inputs[kPoints], name, kPoints,
          {i % 2 ? Part{heaps.spot()} : Part{heaps.spot(), heaps.spot(), heaps.spot()}});
    }
    for (char name = 'A'; const Part& circle : Heaps::circles())
      put(zones, {name++}, kAreas, {circle});
  }

  KN_BatchedResult call(const Form& form, KN_OPTION parts, const KN_Mbr* area = nullptr) {
    const auto [kind, type, tracks, refused] = form;
    KN_Class &in = *opened[kind].first, &by = *opened_zones, &out = *opened[kind].second;
    // Each call starts from an empty output with its identifiers reset, so that two calls can be
    // compared and nothing is left from the one before.
    outputs[kind]->features.clear();
    outputs[kind]->last_id = 0;
    constexpr KN_OPTION kApart = KN_OPTION_NON_PLANAR;
    // The one-run entries return a bare status, which is wrapped here so that all ways give the
    // same type.
    if (tracks == kUntiled && kind == kAreas)
      return {KN_Areas_Overlay_With_Areas(area, &in, &by, &out, type, kApart, KN_OPTION_DEFAULT,
                                          parts)};
    if (tracks == kUntiled)
      return {(kind == kLines ? KN_Lines_Overlay_With_Areas : KN_Points_Overlay_With_Areas)(
          area, &in, &by, &out, type, kApart, parts)};
    // The clip of areas in waves takes no number of tracks, so any positive number in the form
    // means the same.
    if (kind == kAreas)
      return (tracks ? KN_Areas_Clip_With_Areas_Batched_PRL : KN_Areas_Clip_With_Areas_Batched_SEQ)(
          area, in, by, out, parts);
    if (tracks == kSequence)
      return (type == kClip ? KN_Lines_Clip_With_Areas_Batched
                            : KN_Lines_Overlay_With_Areas_Batched_SEQ)(area, in, by, out, parts);
    // Points have no entry for the sequence, so a form of points needs a positive number of
    // tracks.
    return (kind == kLines
                ? KN_Lines_Overlay_With_Areas_Batched_PRL
                : KN_Points_Overlay_With_Areas_Batched_PRL)(tracks, area, in, by, out, type, parts);
  }

  // The results, in the order of their identifiers.
  Drawings results(const Form& form, KN_OPTION parts) {
    EXPECT_EQ(call(form, parts).status, KN_OK) << form;
    Drawings drawn;
    for (const auto& [id, feature] : outputs[form.kind]->features) {
      drawn.push_back(draw(feature));
      EXPECT_EQ(feature.given_second_id, 0);
    }
    return drawn;
  }

  // Of areas, by the tiled entry, which may choose the batches.
  Drawings tiled_clip(const KN_Mbr& extent, bool on_tracks, KN_Class* tiles = nullptr) {
    const auto [in, out] = opened[kAreas];
    constexpr KN_OPTION kApart = KN_OPTION_NON_PLANAR, kGaps = KN_OPTION_GAPS_KEEP;
    outputs[kAreas]->features.clear();
    // Both tiled entries must succeed even when the result is empty, unlike the batched ones,
    // which report missing data with a code.
    EXPECT_EQ(on_tracks ? KN_Areas_Overlay_With_Areas_Tiled_PRL(4, &extent, in, opened_zones, out,
                                                                tiles, kClip, kApart, kGaps, kMulti,
                                                                2, 5, KN_OverlapStatus{}, nullptr)
                        : KN_Areas_Overlay_With_Areas_Tiled_SEQ(&extent, in, opened_zones, out,
                                                                tiles, kClip, kApart, kGaps, kMulti,
                                                                2, 5, nullptr),
              KN_OK);
    Drawings found;
    for (const auto& [id, feature] : outputs[kAreas]->features) found.push_back(draw(feature));
    return found;
  }

  // What all results with the same rows add up to. Values are weighed by length, so that further
  // vertices on a line change nothing.
  struct Sum {
    double size = 0, outline = 0, z = 0, m = 0;
    int32_t features = 0;
  };
  std::map<std::string, Sum> sums(const Form& form, KN_OPTION parts) {
    EXPECT_EQ(call(form, parts).status, KN_OK) << form;
    std::map<std::string, Sum> sums;
    for (const auto& [id, feature] : outputs[form.kind]->features) {
      const std::string drawn = draw(feature);
      // The text up to the first space names the rows: "a+1A+2A (5 5, 15 5)" is summed under
      // "a+1A+2A".
      Sum& sum = sums[drawn.substr(0, drawn.find(' '))];
      const Shape shape = stored_shape(feature);
      ++sum.features;
      sum.outline += outline_length(shape);
      sum.size += form.kind == kAreas ? shape_area(shape) : outline_length(shape);
      for (const Part& part : shape.parts) {
        for (std::size_t i = 1; i < part.size(); ++i) {
          // Half the length times the sum of both ends is the length times the mean. A line of
          // length 10 with z from 0 to 10 gives 5 * 10 = 50; split in the middle it gives 2.5 * 5
          // + 2.5 * 15 = 50 again.
          const double half = std::hypot(part[i].x - part[i - 1].x, part[i].y - part[i - 1].y) / 2;
          sum.z += half * (part[i].z + part[i - 1].z);
          sum.m += half * (part[i].m + part[i - 1].m);
        }
      }
    }
    return sums;
  }

  // This must hold after success and failure alike: no channel in a slot, no operation counted, no
  // progress left over, and no iterator or feature of the host still out.
  void expect_nothing_held() {
    for (const KN_ChannelCache* slot : inside().channels.slots) EXPECT_EQ(slot, nullptr);
    EXPECT_EQ(KN_EngineState_Get().active_operations, 0);
    EXPECT_FALSE(inside().busy || inside().counts.no_report || inside().progress.steps_total);
    EXPECT_EQ(host.open_iterators() + host.lent_features(), 0u);
  }

  SmallMachine machine;
  // These initializers run before SetUp, so the classes exist by the time the graph and the
  // classes are opened.
  Class* inputs[3] = {&host.add_class("areas", 1), &host.add_class("lines", 3),
                      &host.add_class("points", 5)};
  Class* outputs[3] = {&host.add_class("new areas", 1), &host.add_class("new lines", 3),
                       &host.add_class("new points", 5)};
  Class& zones = host.add_class("zones", 1);
  Class& tiles = host.add_class("tiles", 1);
  // By kind, the opened input first and its output second.
  std::pair<KN_Class*, KN_Class*> opened[3];
  KN_Class* opened_zones = nullptr;
};

// ---- Results

TEST_F(BatchedOverlayThreads, AreasAndLinesAreThoseOfOneRun) {
  keep_values();
  heap_up(40);
  const double tolerance = host.params.xy_tolerance;
  for (const Form& form : kForms) {
    if (form.kind == kPoints) continue;
    for (const KN_OPTION parts : {kSingle, kMulti}) {
      // The reference is the same overlay without batches. It is not const because the lookup
      // below uses operator[].
      auto expected = sums({form.kind, form.type, kUntiled}, parts);
      const auto found = sums(form, parts);
      ASSERT_EQ(found.size(), expected.size()) << form;
      for (const auto& [rows, sum] : found) {
        // A name that the reference lacks is compared with a sum of zeros and fails there, since
        // the number of names is already known to agree.
        const Sum& whole = expected[rows];
        SCOPED_TRACE(testing::Message() << form << ", parts " << parts << ", rows " << rows);
        // The area may be off by the tolerance along the whole outline, while a length may only
        // differ by ten tolerances.
        EXPECT_NEAR(sum.size, whole.size, tolerance * (form.kind == kAreas ? whole.outline : 10));
        EXPECT_NEAR(sum.z, whole.z, 1);
        if (form.kind == kLines) {
          EXPECT_NEAR(sum.m, whole.m, 1);
        }
        // With multiple parts all pieces with the same rows belong in one feature; single parts
        // may give several.
        EXPECT_TRUE(parts == kSingle || sum.features == 1);
      }
    }
  }
}

TEST_F(BatchedOverlayThreads, PointsAreThoseOfOneRun) {
  keep_values();
  heap_up(60);
  const auto points = [&](const Form& form, KN_OPTION parts) {
    EXPECT_EQ(call(form, parts).status, KN_OK);
    // Multisets ignore the order of features and of points within them, which may change with the
    // tracks, but still notice a point that is lost or doubled.
    std::multiset<std::pair<std::string, std::multiset<std::array<long, 4>>>> found;
    for (const auto& [id, feature] : outputs[kPoints]->features) {
      const Shape shape = stored_shape(feature);
      EXPECT_EQ(shape.geometry, parts == kSingle ? Geometry::point : Geometry::multipoint);
      std::multiset<std::array<long, 4>> members;
      for (const memory_host::Vertex& at : shape.parts[0])
        members.insert({std::lround(at.x * 1e4), std::lround(at.y * 1e4), std::lround(at.z),
                        std::lround(at.m)});
      const std::string drawn = draw(feature);
      found.insert({drawn.substr(0, drawn.find(' ')), members});
    }
    return found;
  };
  for (const KN_OPTION type : {kClip, kIntersection}) {
    for (const KN_OPTION parts : {kSingle, kMulti}) {
      const auto expected = points({kPoints, type, kUntiled}, parts);
      // Without this, two empty results would pass as equal.
      EXPECT_GT(expected.size(), 20u);
      for (const int32_t tracks : {1, 8})
        EXPECT_EQ(points({kPoints, type, tracks}, parts), expected) << type << ' ' << parts;
    }
  }
}

// The outline of all areas together is no other than the one between two of them.
TEST_F(BatchedOverlayThreads, WhatLiesWithinTheToleranceOfTheOutlineIsOnIt) {
  put(zones, "A", kAreas, {box(20, 20, 60, 60)});
  // The zone ends at x = 60. The first place is inside, the second is 0.0005 beyond the edge and
  // still counts as on it, and the third, 0.005 beyond, is dropped; that leaves two results.
  for (const double x : {30.0, 60.0005, 60.005}) {
    put(*inputs[kLines], std::to_string(x), kLines, {{{x, 30}, {x, 40}}});
    put(*inputs[kPoints], std::to_string(x), kPoints, {{{x, 30}}});
  }
  for (const Form& form : kForms) {
    if (form.kind == kAreas || (form.kind == kLines && form.type == kClip)) continue;
    EXPECT_EQ(results(form, kMulti).size(), 2u) << form;
  }
}

TEST_F(BatchedOverlayThreads, AreasCountWhicheverWayTheyRun) {
  put(zones, "A", kAreas, {box(20, 20, 60, 60)});
  // The second ring runs the other way round. If opposite directions cancelled out, the feature at
  // 50 would be lost, and if a reversed ring were a hole, the one at 70 would be.
  put(zones, "B", kAreas, {reversed(box(40, 40, 80, 80))});
  for (const double x : {50.0, 70.0}) {  // in both, and in the second
    put(*inputs[kAreas], std::to_string(x), kAreas, {box(x, x, x + 1, x + 1)});
    put(*inputs[kLines], std::to_string(x), kLines, {{{x, x}, {x + 1, x}}});
    put(*inputs[kPoints], std::to_string(x), kPoints, {{{x, x}}});
  }
  for (const Form& form : kForms)
    if (form.type == kClip) {
      EXPECT_EQ(results(form, kMulti).size(), 2u) << form;
    }
}

TEST_F(BatchedOverlayThreads, StagedResultsKeepTheirOrderOnAnyNumberOfTracks) {
  heap_up(40);
  // The drawings are compared in the order of their identifiers, so waves must write in the same
  // order as the sequence, not just the same features.
  EXPECT_EQ(results({kAreas, kClip, 4}, kMulti), results({kAreas, kClip, kSequence}, kMulti));
  for (const auto [type, parts] : {std::array{kClip, kSingle}, {kIntersection, kMulti}}) {
    // The flag is on for the intersection into multiple parts only and off for the clip into
    // single ones, so both settings must keep the order.
    inside().output.queue_parallel_adds = parts == kMulti;
    const Drawings expected = results({kLines, type, kSequence}, parts);
    for (const int32_t tracks : {1, 4, 8, 10})
      EXPECT_EQ(results({kLines, type, tracks}, parts), expected) << tracks;
  }
}

TEST_F(BatchedOverlayThreads, AHeapOfEqualBoxesIsClippedStepByStep) {
  std::set<std::string> expected;
  for (int i = 1; i <= 120; ++i) {
    // Each name is one letter longer than the last, so the set at the end shows a lost or repeated
    // feature even though all boxes are equal.
    put(*inputs[kAreas], std::string(i, 'n'), kAreas, {box(0, 0, 10, 10)});
    expected.insert(std::string(i, 'n'));
  }
  put(zones, "A", kAreas, {box(5, 0, 15, 5)});
  // The two zones share the edge at y = 5. Together they cover the right half of each box, 5 by
  // 10, and the result must be one part of area 50, not two of 25.
  put(zones, "B", kAreas, {box(5, 5, 15, 10)});
  for (const int32_t tracks : {kSequence, 4}) {
    for (const KN_OPTION parts : {kSingle, kMulti}) {
      int steps = 0;
      host.before_callback = [&](const std::string& callback) {
        steps += callback == "Process_Steps_Completed";
        return KN_OK;
      };
      ASSERT_EQ(call({kAreas, kClip, tracks}, parts).status, KN_OK);
      // That is one step for every five boxes on average, and the same number in sequence and in
      // waves.
      EXPECT_EQ(steps, 24);
      EXPECT_EQ(outputs[kAreas]->features.size(), 120u);
      std::set<std::string> names;
      for (const auto& [id, feature] : outputs[kAreas]->features) {
        EXPECT_EQ(stored_shape(feature).parts.size(), 1u);
        EXPECT_NEAR(shape_area(stored_shape(feature)), 50, 1e-6);
        names.insert(value_in<std::string>(feature.rows.at(0), "name"));
      }
      EXPECT_EQ(names, expected);
    }
  }
  // The observer refers to a counter that ended with the loops, so it must not be called again.
  host.before_callback = nullptr;
}

TEST_F(BatchedOverlayThreads, WavesThatLackMemoryAreDividedAndGiveTheSame) {
  Heaps heaps;
  for (int i = 0; i < 3000; ++i) put(*inputs[kAreas], std::to_string(i), kAreas, {heaps.disc()});
  put(zones, "A", kAreas, {box(10, 10, 70, 70)});
  int writers = 0;
  host.before_callback = [&](const std::string& callback) {
    // The number of these calls stands in for the number of writers: it changes when a wave is
    // divided, which the results alone must not show.
    writers += callback == "Class_HasZM";
    return KN_OK;
  };
  auto expected = sums({kAreas, kClip, 4}, kMulti);
  const int undivided = writers;
  // The memory reported shrinks by 1e6 on each pass until the count differs from that of the
  // undivided run. If no division happens after twenty passes, the assertion on the first line
  // ends the test.
  for (double bytes = 2e7; writers == undivided && !HasFailure(); bytes -= 1e6) {
    ASSERT_GT(bytes, 0);
    const MachineMemory figures{bytes, bytes, bytes, bytes, 1e14, 1e14};
    machine_memory_replace(&figures);
    writers = 0;
    const auto found = sums({kAreas, kClip, 4}, kMulti);
    // The figures live only for this pass, so they are taken out before anything is compared.
    machine_memory_replace(nullptr);
    EXPECT_EQ(found.size(), expected.size());
    for (const auto& [name, sum] : found)
      EXPECT_NEAR(sum.size, expected[name].size, host.params.xy_tolerance * sum.outline) << name;
  }
  host.before_callback = nullptr;
}

TEST_F(BatchedOverlayThreads, TheTiledClipsHandHeapsToTheBatches) {
  for (int i = 0; i < 520; ++i) put(*inputs[kAreas], "a", kAreas, {box(0, 0, 10, 10)});
  // One feature with another name and size comes last, so the order of the results is checked as
  // well as their number.
  put(*inputs[kAreas], "last", kAreas, {box(1, 1, 9, 9)});
  put(zones, "A", kAreas, {box(5, 0, 15, 10)});
  const Drawings expected = results({kAreas, kClip, kSequence}, kMulti);
  for (const bool on_tracks : {false, true}) {
    EXPECT_EQ(tiled_clip({0, 0, 8, 8}, on_tracks), expected);  // tiles would cut the results here
    expect_nothing_held();
  }
}

// Squares of many sizes, in four heaps far apart: neither their ground nor their likeness tells.
TEST_F(BatchedOverlayThreads, ScatteredHeapsOfEitherClassAreClippedAsInTiles) {
  for (const bool input_has_heaps : {true, false}) {
    Class &heaps = input_has_heaps ? *inputs[kAreas] : zones,
          &other = input_has_heaps ? zones : *inputs[kAreas];
    // The two classes swap roles in the second pass, so both are emptied first, whichever held the
    // heaps.
    for (Class* cls : {&heaps, &other}) cls->features.clear();
    for (int i = 0; i < 40; ++i) {
      // Odd numbers lie at x = 5 and even ones at 48, and every second pair switches y in the same
      // way. The half width grows from 0.2 to 2.15, so no two squares are alike.
      const double x = i % 2 ? 5 : 48, y = i / 2 % 2 ? 5 : 48, half = 0.2 + 0.05 * i;
      put(heaps, "heap", kAreas, {box(x - half, y - half, x + half, y + half)});
    }
    // This box is inside the extent but touches no heap, so the clip has to succeed with nothing.
    put(other, "far", kAreas, {box(70, 70, 80, 80)});
    for (const bool on_tracks : {false, true})
      EXPECT_EQ(tiled_clip({0, 0, 90, 90}, on_tracks), Drawings{});

    // The reference is clipped by a box that ends at x = 49. The next one reaches 60, so the cut
    // at 49 must then come from the extent, because the heaps around 48 go as far as 50.15.
    put(other, "wide", kAreas, {box(0, 0, 49, 48)});
    const Drawings expected = results({kAreas, kClip, kSequence}, kMulti);
    // The wide box was put last, so the last identifier is its own and the far box stays.
    other.features.erase(other.last_id);
    put(other, "wide", kAreas, {box(0, 0, 60, 48)});
    for (const bool on_tracks : {false, true})
      EXPECT_EQ(tiled_clip({0, 0, 49, 49}, on_tracks), expected);

    // What batches do not know goes to the tiles.
    tiles.features.clear();
    EXPECT_EQ(tiled_clip({0, 0, 49, 49}, false, open_class(tiles)).size(), expected.size());
    EXPECT_EQ(tiles.features.size(), 4u);
    // In either pass the zone put last lies under a result, so its parentage must turn up in the
    // output.
    zones.features.at(zones.last_id).parentage = {1, 1, 4, 7};
    for (const bool on_tracks : {false, true}) {
      tiled_clip({0, 0, 49, 49}, on_tracks);
      EXPECT_TRUE(std::ranges::any_of(outputs[kAreas]->features, [](const auto& entry) {
        return !entry.second.parentage.empty();
      })) << on_tracks;
    }
  }
}

TEST_F(BatchedOverlayThreads, AClipDissolvesTheAreasAndAnIntersectionKeepsTheirRows) {
  put(*inputs[kLines], "a", kLines, {{{0, 5}, {30, 5}}});
  put(zones, "A", kAreas, {box(5, 0, 15, 10)});
  put(zones, "B", kAreas, {box(15, 0, 25, 10)});
  for (const int32_t tracks : {kSequence, 4}) {
    // The zones meet at x = 15. The clip sees their joint ground and returns one line from 5 to
    // 25, while the intersection splits it there to name the zone of each piece.
    EXPECT_EQ(results({kLines, kClip, tracks}, kSingle), Drawings{"a (5 5, 25 5)"});
    EXPECT_EQ(results({kLines, kIntersection, tracks}, kSingle),
              (Drawings{"a+1A+2A (5 5, 15 5)", "a+1B+2B (15 5, 25 5)"}));
  }
}

TEST_F(BatchedOverlayThreads, AFeatureWithoutPartsIsPassedOver) {
  put(zones, "A", kAreas, {box(0, 0, 50, 50)});
  for (const Kind kind : {kAreas, kLines, kPoints}) {
    const auto shape_at = [&](double x) {
      return kind == kPoints ? Part{{x, 1}} : box(x, 1, x + 2, 3);
    };
    put(*inputs[kind], "a", kind, {shape_at(1)});
    put(*inputs[kind], "none", kind, {});
    // The feature just put is the last in the map, so its stored shape can be changed in place.
    std::vector<int32_t>& empty = inputs[kind]->features.rbegin()->second.shape;
    // Eight int32_t make four doubles, so the box becomes the point 0 0, a corner of the zone.
    std::fill_n(&empty[1], 8, 0);  // its box, so that the host gives it out
    put(*inputs[kind], "b", kind, {shape_at(11)});
  }
  for (const Form& form : kForms) {
    std::string names;
    for (const std::string& drawn : results(form, kSingle)) names += drawn[0];
    // Either order will do, but the empty feature may neither appear nor stop the others.
    EXPECT_TRUE(names == "ab" || names == "ba") << form << ": " << names;
  }
}

TEST_F(BatchedOverlayThreads, AreasThatDissolveToNothingLeaveNothing) {
  // The zone is 0.0005 high, less than the distance that counted as on the outline above, so it
  // dissolves to nothing although the inputs cross it. That is a success without results, not
  // missing data.
  put(zones, "thin", kAreas, {box(0, 2, 50, 2.0005)});
  for (const Kind kind : {kAreas, kLines, kPoints})
    put(*inputs[kind], "a", kind, {box(1, 1.999, 1.004, 2.003)});
  for (const Form& form : kForms) {
    if (form.type != kClip) continue;
    EXPECT_EQ(results(form, kMulti), Drawings{}) << form;
  }
}

// ---- Failures

TEST_F(BatchedOverlayThreads, WrongArgumentsAndMissingDataAreRefused) {
  // Every refusal must come before the host has received a result and must leave nothing held, so
  // both are checked with each code.
  const auto code = [&](const Form& form, KN_OPTION parts = kMulti, const KN_Mbr* area = nullptr) {
    const KN_BatchedResult result = call(form, parts, area);
    EXPECT_FALSE(result.reached_host);
    expect_nothing_held();
    return result.status.code;
  };
  put(zones, "A", kAreas, {box(0, 0, 10, 10)});
  for (const Kind kind : {kAreas, kLines, kPoints})
    put(*inputs[kind], "far", kind, {box(20, 20, 30, 30)});
  // This area holds the inputs but no zone, whereas without an area the zone is found and no input
  // lies near it; the two cases have different codes.
  const KN_Mbr elsewhere{15, 15, 40, 40};
  for (const Form& form : kForms) {
    EXPECT_EQ(code(form), (std::array{307, 127, 342}[form.kind]));
    EXPECT_EQ(code(form, kMulti, &elsewhere), form.kind == kAreas ? 306 : 296);
    // An operation is passed where the option for parts belongs.
    EXPECT_EQ(code(form, kClip), 99);
  }
  EXPECT_EQ(code({kLines, KN_OPTION_DEFAULT, 4}), 336);
  EXPECT_EQ(code({kPoints, kClip, 3}), -1);
  // With the outputs swapped, lines would go into a class of points and points into one of lines.
  std::swap(opened[kLines].second, opened[kPoints].second);
  EXPECT_EQ(code({kLines, kClip, 4}), 61);
  EXPECT_EQ(code({kPoints, kClip, 4}), 59);
}

TEST_F(BatchedOverlayThreads, TracksRefuseLargeAreasBeforeTheyLookForLines) {
  // 1'000'002 points make 1'000'001 segments. All lie on one spot but the second, which gives the
  // ring a box from 5 5 to 5 6.
  Part ring(1'000'002, {5, 5});
  ring[1] = {5, 6};
  put(zones, "A", kAreas, {ring});
  EXPECT_EQ(call({kLines, kIntersection, 4}, kMulti).status.code, 303);
  EXPECT_EQ(call({kPoints, kIntersection, 4}, kMulti).status.code, 303);
  // No line exists yet, so the sequence reports the missing lines first. Only after one is put
  // does it come to the size of the area.
  EXPECT_EQ(call({kLines, kIntersection, kSequence}, kMulti).status.code, 127);
  put(*inputs[kLines], "a", kLines, {{{0, 5}, {30, 5}}});
  EXPECT_EQ(call({kLines, kIntersection, kSequence}, kMulti).status.code, 303);
}

// The code is one that would divide a batch.
TEST_F(BatchedOverlayThreads, PointsThatHaveReachedTheHostNeverComeAgain) {
  heap_up(200);
  int adds = 0;
  host.before_callback = [&](const std::string& callback) {
    // Only the fifth add is refused and later ones would succeed, so dividing the batch and
    // running it again would write its points twice.
    return callback == "Class_Add_Feature" && ++adds == 5 ? KN_Status{7, 285} : KN_OK;
  };
  const KN_BatchedResult result = call({kPoints, kClip, 4}, kSingle);
  host.before_callback = nullptr;
  EXPECT_EQ(result.status, (KN_Status{7, 285}));
  EXPECT_TRUE(result.reached_host);
  std::set<std::string> different;
  for (const auto& [id, feature] : outputs[kPoints]->features) different.insert(draw(feature));
  // Equal drawings fall together in the set, so a smaller set would mean that a point was added
  // more than once.
  EXPECT_EQ(different.size(), outputs[kPoints]->features.size());
}

TEST_F(BatchedOverlayThreads, AnyCallbackCanFailAndNoTwoRunAtOnce) {
  put(zones, "A", kAreas, {box(0, 0, 10, 10)});
  for (const Kind kind : {kAreas, kLines, kPoints})
    for (const double x : {1, 8}) put(*inputs[kind], "a", kind, {box(x, 1, x + 4, 3)});

  for (const Form& form : kForms) {
    for (const KN_OPTION parts : {kSingle, kMulti}) {
      const std::size_t complete = results(form, parts).size();
      // Each pass refuses one callback later than the one before. The loop ends with the first run
      // in which none is left to refuse, and that run must be complete.
      for (int failing = 1;; ++failing) {
        int calls = 0;
        std::atomic<int> threads = 0;
        std::string failed;
        bool offered = false;
        host.before_callback = [&](const std::string& callback) {
          // The counter is above 1 if a second thread enters before the first has left; the yield
          // in between gives it the chance.
          EXPECT_EQ(++threads, 1);
          EXPECT_NE(callback, "Class_Close");
          std::this_thread::yield();
          offered |= callback == "Class_Add_Feature";
          // A feature that the host does not take back would count as lent. And how often it is
          // asked whether to go on depends on the clock.
          const bool fails =
              callback != "Feature_Free" && callback != "Interrupt_Call" && ++calls == failing;
          if (fails) failed = callback;
          --threads;
          return fails ? kRefusal : KN_OK;
        };
        const KN_BatchedResult result = call(form, parts);
        host.before_callback = nullptr;
        SCOPED_TRACE(testing::Message() << form << ", parts " << parts << ", " << failed);
        expect_nothing_held();
        // An add that was offered counts as having reached the host even if it was refused.
        EXPECT_EQ(result.reached_host, offered);
        if (failed.empty()) {
          EXPECT_EQ(result.status, KN_OK);
          EXPECT_EQ(outputs[form.kind]->features.size(), complete);
          break;
        }
        // On tracks, single points and multipart lines are added directly, so a refused add comes
        // back as it is. Areas never are, since their kind matches neither.
        const bool at_once = form.tracks && (parts == kSingle ? kPoints : kLines) == form.kind;
        const bool in_drain =
            failed == "Fid_Get_New" || (failed == "Class_Add_Feature" && !at_once);
        // A refusal while staged results are handed over is replaced by the operation's own code:
        // for a line clip on 4 tracks a refused add gives {2, 335} with single parts, but {7, 77}
        // with multiple ones.
        EXPECT_EQ(result.status, in_drain ? KN_Status(2, form.refused_result) : kRefusal);
      }
    }
  }
}

}  // namespace
