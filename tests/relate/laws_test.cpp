// The table of glenvor/relate.h against brute force, and the laws between relations, selections and
// chunks.

#include "tests/relate/lattice.h"

namespace relate_test {
namespace {

constexpr const char* kMeet = "T********,*T*******,***T*****,****T****";
constexpr const char* kWithin = "T*F**F***";
constexpr int32_t kDisjoint = 33;

// Relations without a pattern stand in `expected`.
const std::map<std::string, std::map<int32_t, const char*>> kTable = {
    {"AA",
     {{16, ""},
      {17, "T********"},
      {18, "F***1****"},
      {19, "F***0****"},
      {20, "F***T****"},
      {21, kWithin},
      {22, kWithin},
      {23, "T*T***T**"},
      {31, "****T****"},
      {32, kMeet},
      {33, ""},
      {74, "T*F**FFF*"}}},
    {"LA",
     {{17, "T********"},
      {18, "F1*******"},
      {19, "F0*******,FF**0****"},
      {20, "FT*******,F***T****"},
      {21, kWithin},
      {22, "**F**F***"},
      {26, "T*T******"},
      {27, "*1*******"},
      {31, "*T*******,****T****"},
      {32, kMeet},
      {33, ""}}},
    {"PA",
     {{17, "T********"},
      {19, "FT*******"},
      {21, "TFF******"},
      {22, "**F******"},
      {26, "TT*******,T*T******"},
      {31, "*T*******"},
      {32, kMeet},
      {33, ""}}},
    {"LL",
     {{17, "T********"},
      {19, "FT*******,F**T*****,F***T****"},
      {21, kWithin},
      {22, kWithin},
      {23, "1*T***T**"},
      {26, "0********"},
      {27, "1********"},
      {28, "*T*******,***T*****,****T****"},
      {29, ""},
      {30, "****T****"},
      {32, kMeet},
      {33, ""},
      {74, kWithin}}},
    {"PL",
     {{17, "T********"},
      {19, "*T*******"},
      {21, "TFF******"},
      {22, "**F******"},
      {26, "TT*******,T*T******"},
      {28, "*T*******"},
      {31, kMeet},
      {33, ""}}},
    {"PP",
     {{17, "T********"},
      {21, "T*F******"},
      {22, "T*F******"},
      {23, "T*T******"},
      {33, ""},
      {74, "T*F******"}}},
};

void give_heights(Shape& shape) {
  shape.has_z = shape.has_m = true;
  for (auto& part : shape.parts)
    for (Vertex& vertex : part) vertex.z = vertex.m = vertex.x;
}

struct Scene {
  std::vector<Figure> classes[3];
  dense::Graph data;

  Scene(const Pairing& pairing, uint32_t seed) {
    Lattice lattice(seed);
    const double angle = seed % 2 ? lattice.below(6283) / 1000. : 0;
    const double noise = seed % 2 ? data.tolerance / 2 : 0;
    for (int k = 0; k < 3; ++k) {
      dense::Layer& layer = data.layers.emplace_back(k ? pairing.second : pairing.first);
      for (int count = lattice.below(k == 2 ? 2 : 4) + (k == 0); count > 0; --count) {
        const bool repeats =
            layer.type == pairing.first && !classes[0].empty() && !lattice.below(6);
        classes[k].push_back(repeats ? Figure(classes[0][0]) : lattice.figure(layer.type));
        layer.shapes.push_back(lattice.place(classes[k].back(), angle, noise));
        if (seed % 5 == 0) give_heights(layer.shapes.back());
      }
    }
  }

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
bool by_parts(int32_t option, const char* pattern, const Figure& a, const Figure& b,
              bool b_queried) {
  const std::vector<Body> partners = b_queried ? b.parts : std::vector{b.body};
  const auto parts_with = [&](const char* wanted) {
    return std::ranges::count_if(a.parts, [&](const Body& part) {
      return std::ranges::any_of(partners, [&](const Body& p) { return matches(part, p, wanted); });
    });
  };
  const auto all = std::ssize(a.parts);
  if (option != 23 && option != 26) return parts_with(pattern) == all;
  if (parts_with(pattern) > 0) return true;
  if (b.type == KN_CLASS_LINES && option == 26) return false;
  const auto some = parts_with(b.type == KN_CLASS_LINES ? "1********" : kWithin);
  return some > 0 && some < all;
}

// Nothing where either answer is right.
std::optional<bool> expected(const Scene& scene, int32_t option, const char* pattern,
                             const Figure& a, const Figure& b, bool b_queried) {
  if (option == kDisjoint) return !matches(a.body, b.body, kMeet);
  if (option == 16) return scene.adjoin(a.body, b.body);
  if (option == 29) {
    if (matches(a.body, b.body, "1********")) return {};
    return matches(a.body, b.body, "0********");
  }
  if (a.type == KN_CLASS_LINES && (pattern == kWithin || option == 23 || option == 26))
    return by_parts(option, pattern, a, b, b_queried);
  if (a.type == KN_CLASS_POINTS && option == 74 && a.paths[0].size() != b.paths[0].size())
    return false;
  return matches(a.body, b.body, pattern);
}

class RelateLaws : public testing::TestWithParam<Pairing> {
 protected:
  const Pairing& pairing = GetParam();
  const std::map<int32_t, const char*>& table = kTable.at(pairing.name);
};

// Every other scene is turned and shaken. Identifiers ascend, so both orders of sending are one.
TEST_P(RelateLaws, AnswersAreThoseOfTheTable) {
  for (const uint32_t seed : dense::seeds(60)) {
    const Scene scene(pairing, seed);
    Session session(scene.data, seed % 4 < 2 ? DropOuts::wanted : DropOuts::unwanted);
    for (const auto& [option, pattern] : table) {
      const Tuples sent = session.relate(pairing, option);
      Tuples right;
      for (int32_t a = 1; a <= std::ssize(scene.classes[0]); ++a) {
        for (int32_t k = pairing.first != pairing.second; k < 3; ++k) {
          for (int32_t b = 1; b <= std::ssize(scene.classes[k]); ++b) {
            const Tuple tuple{1, a, k + 1, b};
            if (k == 0 && a == b) continue;
            if (expected(scene, option, pattern, scene.classes[0][a - 1], scene.classes[k][b - 1],
                         k == 0)
                    .value_or(std::ranges::count(sent, tuple)))
              right.push_back(tuple);
          }
        }
      }
      ASSERT_EQ(sent, right) << "option " << option << ", seed " << seed << '\n' << scene.data;
      ASSERT_EQ(session.drop_outs(), Tuples{});
    }
  }
}

TEST_P(RelateLaws, ChunksAndSelectionsGiveTheTuplesOfTheWhole) {
  for (const uint32_t seed : dense::seeds(8)) {
    const Scene scene(pairing, seed);
    Session session(scene.data);
    const int32_t level = 1 + seed / 2 % 4;
    if (seed % 3 == 0) session.inside().memory.allocation_limit = 5.05;  // twelve segments
    for (const auto& [option, pattern] : table) {
      SCOPED_TRACE(testing::Message() << "option " << option << ", seed " << seed << scene.data);
      const Tuples whole = session.relate(pairing, option);
      ASSERT_EQ(session.relate(pairing, option, {.start_level = level}), whole);

      const Tuples selected = session.relate(pairing, option, {.selection = {1}});
      const Tuples in_chunks = session.relate(pairing, option, {{1}, level});
      if (option == kDisjoint) {
        ASSERT_TRUE(std::ranges::includes(whole, selected) &&
                    std::ranges::includes(whole, in_chunks));
        continue;
      }
      ASSERT_EQ(in_chunks, selected);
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
  struct Division {
    std::string_view pairings;
    int32_t whole, one, other;
  };
  constexpr Division kDivisions[] = {{"AA LA", 32, 17, 20},
                                     {"PA LL", 32, 17, 19},
                                     {"AA LA", 20, 18, 19},
                                     {"LA PA PL", 17, 21, 26}};
  for (const uint32_t seed : dense::seeds(100)) {
    const dense::Graph data = dense::Random(seed).graph({pairing.first, pairing.second});
    SCOPED_TRACE(testing::Message() << "seed " << seed << '\n' << data);
    Session session(data, DropOuts::wanted);
    const auto both = [&](int32_t one, int32_t other) {
      Tuples tuples;
      std::ranges::merge(session.relate(pairing, one), session.relate(pairing, other),
                         std::back_inserter(tuples));
      return tuples;
    };
    for (const auto& [pairings, whole, one, other] : kDivisions) {
      if (pairings.find(pairing.name) == pairings.npos) continue;
      ASSERT_EQ(both(one, other), session.relate(pairing, whole)) << whole;
    }
    const Tuples all = both(kDisjoint, table.contains(32) ? 32 : table.contains(31) ? 31 : 17);
    std::size_t sizes[] = {data.layers[0].shapes.size(), data.layers[1].shapes.size()};
    if (!pairing.has_lines())
      for (const Tuple& dropped : session.drop_outs()) --sizes[dropped[0] - 1];
    ASSERT_EQ(all.size(),
              sizes[0] * (sizes[1] + (pairing.first == pairing.second ? sizes[0] - 1 : 0)));
    ASSERT_EQ(std::ranges::adjacent_find(all), all.end());
  }
}

INSTANTIATE_TEST_SUITE_P(All, RelateLaws, testing::Values(AA, LA, PA, LL, PL, PP),
                         testing::PrintToStringParamName());

}  // namespace
}  // namespace relate_test
