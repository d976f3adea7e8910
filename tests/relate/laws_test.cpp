// The table of glenvor/relate.h against brute force, and the laws between relations, selections and
// chunks.

#include "tests/relate/lattice.h"

namespace relate_test {
namespace {

// Alternatives are separated by commas: here, interior or outline of one meets interior or outline
// of the other. expected() negates this pattern for kDisjoint.
constexpr const char* kMeet = "T********,*T*******,***T*****,****T****";
// expected() compares with this constant by address, not by text, to tell which relations of lines
// go part by part. A table entry that spells out the same characters might not be recognised.
constexpr const char* kWithinPattern = "T*F**F***";

// Relations without a pattern stand in `expected`.
const std::map<std::string, std::map<Relation, const char*>> kTable = {
    {"AA",
     {{kAdjoins, ""},
      {kInteriorsMeet, "T********"},
      {kTouchesAlong, "F***1****"},
      {kTouchesAtPoints, "F***0****"},
      {kTouches, "F***T****"},
      {kWithin, kWithinPattern},
      {kCoveredBy, kWithinPattern},
      {kOverlaps, "T*T***T**"},
      {kMeetsOutline, "****T****"},
      {kIntersects, kMeet},
      {kDisjoint, ""},
      {kEquals, "T*F**FFF*"}}},
    {"LA",
     {{kInteriorsMeet, "T********"},
      {kTouchesAlong, "F1*******"},
      {kTouchesAtPoints, "F0*******,FF**0****"},
      {kTouches, "FT*******,F***T****"},
      {kWithin, kWithinPattern},
      {kCoveredBy, "**F**F***"},
      {kCrosses, "T*T******"},
      {kRunsAlong, "*1*******"},
      {kMeetsOutline, "*T*******,****T****"},
      {kIntersects, kMeet},
      {kDisjoint, ""}}},
    {"PA",
     {{kInteriorsMeet, "T********"},
      {kTouchesAtPoints, "FT*******"},
      {kWithin, "TFF******"},
      {kCoveredBy, "**F******"},
      {kCrosses, "TT*******,T*T******"},
      {kMeetsOutline, "*T*******"},
      {kIntersects, kMeet},
      {kDisjoint, ""}}},
    {"LL",
     {{kInteriorsMeet, "T********"},
      {kTouchesAtPoints, "FT*******,F**T*****,F***T****"},
      {kWithin, kWithinPattern},
      {kCoveredBy, kWithinPattern},
      {kOverlaps, "1*T***T**"},
      {kCrosses, "0********"},
      {kRunsAlong, "1********"},
      {kAtEnd, "*T*******,***T*****,****T****"},
      {kInnerVertex, ""},
      {kEndsMeet, "****T****"},
      {kIntersects, kMeet},
      {kDisjoint, ""},
      {kEquals, kWithinPattern}}},
    {"PL",
     {{kInteriorsMeet, "T********"},
      {kTouchesAtPoints, "*T*******"},
      {kWithin, "TFF******"},
      {kCoveredBy, "**F******"},
      {kCrosses, "TT*******,T*T******"},
      {kAtEnd, "*T*******"},
      {kMeetsOutline, kMeet},
      {kDisjoint, ""}}},
    {"PP",
     {{kInteriorsMeet, "T********"},
      {kWithin, "T*F******"},
      {kCoveredBy, "T*F******"},
      {kOverlaps, "T*T******"},
      {kDisjoint, ""},
      {kEquals, "T*F******"}}},
};

void give_heights(Shape& shape) {
  shape.has_z = shape.has_m = true;
  for (auto& part : shape.parts)
    for (Vertex& vertex : part) vertex.z = vertex.m = vertex.x;
}

// Random figures and the graph built from them. classes[k][i] and data.layers[k].shapes[i] are the
// same feature, number i + 1 of class k + 1 in a tuple. Class 0 has the first type of the pairing,
// the other two the second.
struct Scene {
  std::vector<Figure> classes[3];
  dense::Graph data;

  Scene(const Pairing& pairing, uint32_t seed) {
    Lattice lattice(seed);
    // Odd seeds turn the lattice by up to 6.283 radians and add noise of half a tolerance; even
    // seeds do neither.
    const double angle = seed % 2 ? lattice.below(6283) / 1000. : 0;
    const double noise = seed % 2 ? data.tolerance / 2 : 0;
    for (int k = 0; k < 3; ++k) {
      dense::Layer& layer = data.layers.emplace_back(k ? pairing.second : pairing.first);
      for (int count = lattice.below(k == 2 ? 2 : 4) + (k == 0); count > 0; --count) {
        // Now and then the first figure is copied, so that equal features occur within the queried
        // class and, where both types agree, across classes.
        const bool repeats =
            layer.type == pairing.first && !classes[0].empty() && !lattice.below(6);
        classes[k].push_back(repeats ? Figure(classes[0][0]) : lattice.figure(layer.type));
        layer.shapes.push_back(lattice.place(classes[k].back(), angle, noise));
        if (seed % 5 == 0) give_heights(layer.shapes.back());
      }
    }
  }

  // Looks at the faces on both sides of each edge in the outline of any figure, not only of a and
  // b. Two overlapping areas therefore adjoin where a third outline cuts through what they share:
  // a then holds one face and b the other.
  bool adjoin(const Body& a, const Body& b) const {
    Samples outlines;
    for (const auto& figures : classes)
      for (const Figure& figure : figures) outlines |= figure.body.boundary;
    return samples_where([&](Spot at) {
             if (!outlines[sample(at)] || dimension(at) != 1) return false;
             const Path faces = faces_beside(at);
             if (faces.size() != 2) return false;
             const int one = sample(faces[0]), other = sample(faces[1]);
             return (a.interior[one] && b.interior[other]) ||
                    (a.interior[other] && b.interior[one]);
           })
        .any();
  }
};

// Lines of the first input are taken part by part, on either side.
bool by_parts(const Relation& relation, const char* pattern, const Figure& a, const Figure& b,
              bool b_queried) {
  // A partner from the queried class is itself split into parts; one from another class counts as
  // a whole.
  const std::vector<Body> partners = b_queried ? b.parts : std::vector{b.body};
  // Counts the parts of a that fit at least one partner. Different parts may fit different
  // partners.
  const auto parts_with = [&](const char* wanted) {
    return std::ranges::count_if(a.parts, [&](const Body& part) {
      return std::ranges::any_of(partners, [&](const Body& p) { return matches(part, p, wanted); });
    });
  };
  const auto all = std::ssize(a.parts);
  if (relation != kOverlaps && relation != kCrosses) return parts_with(pattern) == all;
  if (parts_with(pattern) > 0) return true;
  if (b.type == KN_CLASS_LINES && relation == kCrosses) return false;
  // The parts together can show what no single one does. Take a line with one part inside an area
  // and one outside: neither matches T*T******, but some is 1 and all is 2, so the line crosses.
  // With both parts inside, some equals all and it does not.
  const auto some = parts_with(b.type == KN_CLASS_LINES ? "1********" : kWithinPattern);
  return some > 0 && some < all;
}

// Nothing where either answer is right.
std::optional<bool> expected(const Scene& scene, const Relation& relation, const char* pattern,
                             const Figure& a, const Figure& b, bool b_queried) {
  if (relation == kDisjoint) return !matches(a.body, b.body, kMeet);
  if (relation == kAdjoins) return scene.adjoin(a.body, b.body);
  if (relation == kInnerVertex) {
    // Along a shared stretch the patterns do not tell whether a vertex lies there, so the caller
    // accepts whatever was sent.
    if (matches(a.body, b.body, "1********")) return {};
    return matches(a.body, b.body, "0********");
  }
  if (a.type == KN_CLASS_LINES &&
      (pattern == kWithinPattern || relation == kOverlaps || relation == kCrosses))
    return by_parts(relation, pattern, a, b, b_queried);
  // Patterns see where points lie, not how many a figure lists, so differing counts rule out
  // equality first.
  if (a.type == KN_CLASS_POINTS && relation == kEquals && a.paths[0].size() != b.paths[0].size())
    return false;
  return matches(a.body, b.body, pattern);
}

class RelateLaws : public testing::TestWithParam<Pairing> {
 protected:
  const Pairing& pairing = GetParam();
  const std::map<Relation, const char*>& table = kTable.at(pairing.name);
};

// Every other scene is turned and shaken. Identifiers ascend, so both orders of sending are one.
TEST_P(RelateLaws, AnswersAreThoseOfTheTable) {
  for (const uint32_t seed : dense::seeds(60)) {
    const Scene scene(pairing, seed);
    Session session(scene.data, seed % 4 < 2 ? DropOuts::wanted : DropOuts::unwanted);
    for (const auto& [relation, pattern] : table) {
      const Tuples sent = session.relate(pairing, relation);
      Tuples right;
      for (int32_t a = 1; a <= std::ssize(scene.classes[0]); ++a) {
        // With equal types k starts at 0 and the queried class is also its own partner; otherwise
        // k starts at 1.
        for (int32_t k = pairing.first != pairing.second; k < 3; ++k) {
          for (int32_t b = 1; b <= std::ssize(scene.classes[k]); ++b) {
            const Tuple tuple{1, a, k + 1, b};
            if (k == 0 && a == b) continue;
            // Where expected() is undecided, the presence of the tuple in sent decides. It still
            // enters right only once, so a tuple sent twice fails the comparison below. The loops
            // ascend, which is the order sent must have.
            if (expected(scene, relation, pattern, scene.classes[0][a - 1], scene.classes[k][b - 1],
                         k == 0)
                    .value_or(std::ranges::count(sent, tuple)))
              right.push_back(tuple);
          }
        }
      }
      ASSERT_EQ(sent, right) << relation << ", seed " << seed << '\n' << scene.data;
      ASSERT_EQ(session.drop_outs(), Tuples{});
    }
  }
}

TEST_P(RelateLaws, ChunksAndSelectionsGiveTheTuplesOfTheWhole) {
  for (const uint32_t seed : dense::seeds(8)) {
    const Scene scene(pairing, seed);
    Session session(scene.data);
    // Levels run from 1 to 4, the default bottom_level: seed 7 gives 1 + 3 % 4 = 4. Level 0 would
    // choose the whole form.
    const int32_t level = 1 + seed / 2 % 4;
    if (seed % 3 == 0) session.inside().memory.allocation_limit = 5.05;  // twelve segments
    for (const auto& [relation, pattern] : table) {
      SCOPED_TRACE(testing::Message() << relation << ", seed " << seed << scene.data);
      const Tuples whole = session.relate(pairing, relation);
      ASSERT_EQ(session.relate(pairing, relation, {.start_level = level}), whole);

      const Tuples selected = session.relate(pairing, relation, {.selection = {1}});
      const Tuples in_chunks = session.relate(pairing, relation, {{1}, level});
      ASSERT_EQ(in_chunks, selected);
      // For disjoint pairs a selection may report fewer than the whole run, but none that the
      // whole run lacks.
      if (relation == kDisjoint) {
        ASSERT_TRUE(std::ranges::includes(whole, selected));
        continue;
      }
      // Keeps the tuples on which both runs must agree: those of feature 1, less those whose
      // partner is in the queried class and has several parts.
      const auto comparable = [&](Tuples tuples) {
        std::erase_if(tuples, [&](const Tuple& t) {
          return t[1] != 1 || (t[2] == 1 && scene.classes[0][t[3] - 1].parts.size() > 1);
        });
        return tuples;
      };
      ASSERT_EQ(comparable(selected), comparable(whole));
    }
  }
}

// On lattices a few tolerances wide no table holds, but the relations still divide each other.
TEST_P(RelateLaws, RelationsFitTogetherWhereFeaturesCollapse) {
  // For the pairings named, each pair in whole must be in exactly one of the two others.
  struct Division {
    std::string_view pairings;
    Relation whole, one, other;
  };
  constexpr Division kDivisions[] = {{"AA LA", kIntersects, kInteriorsMeet, kTouches},
                                     {"PA LL", kIntersects, kInteriorsMeet, kTouchesAtPoints},
                                     {"AA LA", kTouches, kTouchesAlong, kTouchesAtPoints},
                                     {"LA PA PL", kInteriorsMeet, kWithin, kCrosses}};
  for (const uint32_t seed : dense::seeds(100)) {
    const dense::Graph data = dense::Random(seed).graph({pairing.first, pairing.second});
    SCOPED_TRACE(testing::Message() << "seed " << seed << '\n' << data);
    Session session(data, DropOuts::wanted);
    // Merging keeps duplicates, so a pair reported by both relations appears twice and no longer
    // equals the whole.
    const auto both = [&](const Relation& one, const Relation& other) {
      Tuples tuples;
      std::ranges::merge(session.relate(pairing, one), session.relate(pairing, other),
                         std::back_inserter(tuples));
      return tuples;
    };
    for (const auto& [pairings, whole, one, other] : kDivisions) {
      if (pairings.find(pairing.name) == pairings.npos) continue;
      ASSERT_EQ(both(one, other), session.relate(pairing, whole)) << whole;
    }
    // Picks the opposite of kDisjoint. kIntersects comes first because kMeetsOutline is narrower
    // for lines and points on areas; points on points have neither, and there only interiors can
    // meet.
    const Tuples all = both(kDisjoint, table.contains(kIntersects)     ? kIntersects
                                       : table.contains(kMeetsOutline) ? kMeetsOutline
                                                                       : kInteriorsMeet);
    std::size_t sizes[] = {data.layers[0].shapes.size(), data.layers[1].shapes.size()};
    if (!pairing.has_lines())
      for (const Tuple& dropped : session.drop_outs()) --sizes[dropped[0] - 1];
    // A feature of the first class pairs with all of the second and, if the types agree, with the
    // others of its own class: 3 and 4 areas make 3 * (4 + 2) = 18.
    ASSERT_EQ(all.size(),
              sizes[0] * (sizes[1] + (pairing.first == pairing.second ? sizes[0] - 1 : 0)));
    ASSERT_EQ(std::ranges::adjacent_find(all), all.end());
  }
}

INSTANTIATE_TEST_SUITE_P(All, RelateLaws, testing::Values(AA, LA, PA, LL, PL, PP),
                         testing::PrintToStringParamName());

}  // namespace
}  // namespace relate_test
