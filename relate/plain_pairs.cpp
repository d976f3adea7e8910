#include "relate/plain_pairs.h"

#include <algorithm>
#include <numeric>
#include <ranges>
#include <span>
#include <utility>

#include "host/graph.h"
#include "ovproc/base/tolerances.h"
#include "relate/open_pairs.h"

namespace {

// ---- What plain contacts mean

// How a and b lie to each other.
enum Contact {
  kApart = 0,
  kCrossing = 1,  // the outline of one passes through that of the other
  kOverlap = 2,   // their interiors meet, their outlines do not, and neither lies inside the other
  kWithin = 4,    // a lies inside b,
  kAround = 8,    // or b inside a
  kVertex = 16,   // they have a vertex in common, and whatever else
  kUnfit = 32,    // however they lie, the relation does not hold
  kOpen = 64,
};
constexpr int32_t kInteriors = kCrossing | kOverlap | kWithin | kAround;

enum Trait {
  kEachPlaceCounts = 1,     // where two features meet: these cross if they do nothing else
  kThirdFeaturesCount = 2,  // those that run through the ground or stretch that two have in common
};

// For which contacts a relation holds. Without kVertex among them, it takes more than a common
// vertex to tell. Of DISJOINT the pairs that meet are asked for.
struct Meaning {
  KN_OPTION relation;
  int32_t holds;
  int32_t traits = 0;
  enum { anyhow, a_in_b, each_in_other } needs = anyhow;  // how the two lie where it holds
};

constexpr Meaning kMeanings[] = {
    {KN_OPTION_RELATE_ADJOINS, kInteriors, kThirdFeaturesCount},
    {KN_OPTION_RELATE_INTERIORS_MEET, kInteriors},
    {KN_OPTION_RELATE_TOUCHES_ALONG, 0},
    {KN_OPTION_RELATE_TOUCHES_AT_POINTS, 0},
    {KN_OPTION_RELATE_TOUCHES, 0},
    {KN_OPTION_RELATE_WITHIN, kWithin, 0, Meaning::a_in_b},
    {KN_OPTION_RELATE_COVERED_BY, kWithin, 0, Meaning::a_in_b},
    {KN_OPTION_RELATE_OVERLAPS, kCrossing | kOverlap},
    {KN_OPTION_RELATE_CROSSES, kCrossing | kOverlap},
    {KN_OPTION_RELATE_RUNS_ALONG, 0, kEachPlaceCounts},
    {KN_OPTION_RELATE_AT_END, 0, kEachPlaceCounts},
    {KN_OPTION_RELATE_INNER_VERTEX, kCrossing, kEachPlaceCounts | kThirdFeaturesCount},
    {KN_OPTION_RELATE_ENDS_MEET, 0, kEachPlaceCounts},
    {KN_OPTION_RELATE_MEETS_OUTLINE, kCrossing | kVertex},
    {KN_OPTION_RELATE_INTERSECTS, kInteriors | kVertex},
    {KN_OPTION_RELATE_DISJOINT, kInteriors | kVertex},
    {KN_OPTION_RELATE_EQUALS, 0, 0, Meaning::each_in_other},
};

// Between lines these mean something else.
constexpr Meaning kOfLines[] = {
    {KN_OPTION_RELATE_OVERLAPS, 0, kEachPlaceCounts},
    {KN_OPTION_RELATE_CROSSES, kCrossing, kEachPlaceCounts},
};

const Meaning* meaning_of(const KN_RelateCall& call) {
  const auto find = [&](std::span<const Meaning> meanings) {
    const auto found = std::ranges::find(meanings, call.relation, &Meaning::relation);
    return found != meanings.end() ? &*found : nullptr;
  };
  // A run is as fast, since it leaves out the areas' outlines that no point comes near.
  if (call.pairing.second == KN_FTYPE_POINT || call.pairing.kinds == KN_Pairing::point_area)
    return nullptr;
  const Meaning* of_lines = call.pairing.kinds == KN_Pairing::line_line ? find(kOfLines) : nullptr;
  return of_lines ? of_lines : find(kMeanings);
}

// ---- The search

// A run takes as long for what two features have in common as for so many vertices.
constexpr std::size_t kVerticesPerPair = 10;

// One feature after the other is compared with those near it.
class Search {
 public:
  Search(const KN_RelateCall& call, const KN_RelateInputs& inputs, const Meaning& meaning,
         double margin)
      : inputs_(inputs),
        meaning_(meaning),
        first_partner_(call.pairing.of_one_kind() ? 0 : inputs.queried()),
        outlines_(inputs, call.graph().params, margin) {}

  // False where a run over everything is as fast, or refuses a vertex.
  bool run(KN_PlainPairs& result) {
    if (!outlines_.are_valid) return false;
    for (int32_t place = 0; place < inputs_.count(); ++place) stays_.push_back(stays(place));
    const OvLooks& looks = outlines_.index.looks;
    if (!looks.are_left()) return false;

    // A few that are spread over the input tell whether the search pays.
    constexpr std::size_t kSamples = 100;
    const std::vector<int32_t> queried = in_order();
    const std::size_t step = 1 + queried.size() / kSamples;
    std::size_t unclear = 0;
    for (std::size_t i = 0; i < queried.size(); i += step) {
      const std::size_t open = open_.size();
      relate_to_partners(queried[i]);
      unclear += open_.size() > open;
    }
    if (2 * unclear * step > queried.size() && !is_crowded()) return false;
    for (std::size_t i = 0; i < queried.size() && looks.are_left(); ++i)
      if (i % step) relate_to_partners(queried[i]);
    open_surroundings();
    const bool in_one_run = !looks.are_left();
    if (in_one_run && !open_near_points()) return false;
    result.related = std::move(related_);
    result.runs = KN_Relate_Share_Out(outlines_, inputs_, open_, in_one_run);
    return true;
  }

 private:
  // Parts of two features whose boxes are close.
  struct Near {
    int32_t partner, part, other;
    auto operator<=>(const Near&) const = default;
  };

  // Neighbours follow each other, which makes the search fast.
  std::vector<int32_t> in_order() const {
    std::vector<int32_t> queried;
    for (const int32_t part : outlines_.index.rings()) {
      const int32_t place = outlines_.owner(part);
      if (inputs_.is_queried(place) && part == outlines_[place].first) queried.push_back(place);
    }
    return queried;
  }

  // Whether a run surely keeps some of an area, or each part of a line.
  bool stays(int32_t place) {
    const KN_Outline& outline = outlines_[place];
    if (outline.is_malformed || outline.parts() == 0) return false;
    return outline.kind == KN_FTYPE_AREA
               ? any_part(place, [&](int32_t part) { return outlines_.stays(part); })
               : all_stay(place);
  }

  // A run over everything may never end where many features lie over each other.
  bool is_crowded() {
    return std::ranges::any_of(outlines_.index.rings(), [&](int32_t part) {
      int32_t near = 0;
      outlines_.index.each_near(part, [&](int32_t) { ++near; });
      return near > kMostStrangers;
    });
  }

  // Where points lie in the boxes of many lines, the search gives up. It is far quicker to ask
  // which points each way comes near. One run over those and their lines takes no longer than one
  // over everything, and tiny lines drop out as in that, which needs all their neighbours. False
  // where there are no points, or too many near the lines.
  bool open_near_points() {
    if (inputs_.first.kind != KN_FTYPE_POINT) return false;
    related_.clear();
    open_.clear();
    OvRingIndex& index = outlines_.index;
    OvBoxTree<OvBox> points;
    std::vector<int32_t> owners;
    for (const int32_t part : index.rings()) {
      index.looks.allow(index.vertices(part).size());
      if (outlines_.owner(part) >= first_partner_) continue;
      points.add(index.box(part));
      owners.push_back(outlines_.owner(part));
    }
    points.sort();
    std::vector<bool> is_near(inputs_.count());
    for (const int32_t part : index.rings()) {
      const int32_t line = outlines_.owner(part);
      if (line < first_partner_) continue;
      for (int32_t i = 1; i < std::ssize(index.vertices(part)); ++i) {
        if (!index.looks.are_left()) return false;
        const OvCorridor way(ov_way(index.vertices(part), i), 0);
        index.looks.take(points.each_in(way, [&](const auto& point) {
          return is_near[line] = is_near[owners[point.number]] = true;
        }));
      }
    }
    for (int32_t place = 0; place < inputs_.count(); ++place)
      if (is_near[place]) open_.push_back({place, place});
    open_surroundings();
    return index.looks.are_left();
  }

  void relate_to_partners(int32_t a) {
    near_.clear();
    for (int32_t part = outlines_[a].first; part < outlines_[a].end; ++part)
      outlines_.index.each_near(part, [&](int32_t other) {
        const int32_t b = outlines_.owner(other);
        if (b > a && b >= first_partner_) near_.push_back({b, part, other});
      });
    std::ranges::sort(near_);
    for (auto first = near_.begin(); first != near_.end();) {
      const int32_t b = first->partner;
      const auto end = std::ranges::upper_bound(first, near_.end(), b, {}, &Near::partner);
      relate(a, b, {first, end});
      first = end;
    }
  }

  void relate(int32_t a, int32_t b, std::span<const Near> near) {
    const Contact contact = contact_of(a, b, near);
    if (!outlines_.index.looks.are_left()) return;  // nor is the contact known
    if (contact != kApart) outlines_.index.looks.allow(kVerticesPerPair);
    if (contact == kOpen) open_.push_back({a, b});
    if (meaning_.holds & contact) related_.push_back({a, b, 0, 0});
    if (inputs_.is_queried(b) && (meaning_.holds & seen_from_b(contact)))
      related_.push_back({b, a, 0, 0});
  }

  static Contact seen_from_b(Contact contact) {
    return contact == kWithin ? kAround : contact == kAround ? kWithin : contact;
  }

  // Whether a contact at one place is that of the pair, whatever the others are. Where each place
  // counts, an open one leaves the pair open; else one that is told is enough.
  bool settles_pair(Contact contact) const {
    const bool each_place_counts = meaning_.traits & kEachPlaceCounts;
    return contact != kApart && (contact == kOpen) == each_place_counts;
  }

  Contact contact_of(int32_t a, int32_t b, std::span<const Near> near) {
    if (!stays_[a] || !stays_[b]) return kOpen;
    Contact last = kApart;
    for (const Near& parts : near) {
      const Contact contact = contact_of_parts(parts.part, parts.other);
      if (settles_pair(contact)) return contact;
      if (contact != kApart) last = contact;
    }
    if (last == kApart) return without_meeting(a, b, near);
    if (last != kOpen) return last;
    if (cannot_hold(a, b)) return kUnfit;
    for (const Near& parts : near)
      if (passes_through(parts.part, b) || passes_through(parts.other, a)) return kCrossing;
    return kOpen;
  }

  Contact contact_of_parts(int32_t a, int32_t b) {
    Contact contact = kApart;
    const bool saw_all = outlines_.index.each_near_pair(
        a, b, [&](int32_t i, const OvWay& way, int32_t k, const OvWay& other) {
          const bool meet_plainly = ov_meet_plainly(way, other, outlines_.margin);
          if (meet_plainly && !ov_cross(way, other)) return true;
          contact = kOpen;
          if (meet_plainly && outlines_.stays_at(a, i, other) && outlines_.stays_at(b, k, way))
            contact = kCrossing;
          else if ((meaning_.holds & kVertex) && have_common_vertex(a, i, b, k))
            contact = kVertex;
          return !settles_pair(contact);
        });
    return saw_all || settles_pair(contact) ? contact : kOpen;
  }

  // At an end of two ways.
  bool have_common_vertex(int32_t a, int32_t way, int32_t b, int32_t other) {
    for (const int32_t i : {way - 1, way})
      for (const int32_t k : {other - 1, other})
        if (outlines_.index.vertices(a)[i] == outlines_.index.vertices(b)[k] &&
            outlines_.stays_at(a, i) && outlines_.stays_at(b, k))
          return true;
    return false;
  }

  // Whether one reaches out of the other, an area, where the relation does not allow it.
  bool cannot_hold(int32_t a, int32_t b) {
    if (meaning_.needs == Meaning::anyhow || outlines_[b].kind != KN_FTYPE_AREA) return false;
    if (meaning_.needs == Meaning::each_in_other) return leaves(a, b) || leaves(b, a);
    return leaves(a, b) && (!inputs_.is_queried(b) || leaves(b, a));
  }

  // Equal areas have no vertex that is clear of the other one, be it inside or outside.
  bool leaves(int32_t feature, int32_t other) {
    const bool must_equal = meaning_.needs == Meaning::each_in_other;
    return any_part(feature, [&](int32_t part) {
      return any_clear_vertex(part, other,
                              [&](bool is_inside) { return must_equal || !is_inside; });
    });
  }

  // Whether a part surely crosses the outline of an area, wherever that may be.
  bool passes_through(int32_t part, int32_t area) {
    bool goes_inside = false, goes_outside = false;
    return outlines_[area].kind == KN_FTYPE_AREA &&
           any_clear_vertex(part, area, [&](bool is_inside) {
             (is_inside ? goes_inside : goes_outside) = true;
             return goes_inside && goes_outside;
           });
  }

  // Tells of vertices that surely stay, well away from another feature, whether they lie inside it,
  // until one answer is true.
  template <class Visit>
  bool any_clear_vertex(int32_t part, int32_t other, Visit visit) {
    constexpr std::size_t kMostTried = 100;
    const std::span<const OvPoint> vertices = outlines_.index.vertices(part);
    for (std::size_t i = 0; i < vertices.size(); i += 1 + vertices.size() / kMostTried) {
      const OvPoint& at = vertices[i];
      if (outlines_.comes_near(other, at) || !outlines_.stays_at(part, static_cast<int32_t>(i)))
        continue;
      if (visit(outlines_.turns_around(other, at) != 0)) return true;
    }
    return false;
  }

  // By how many parts of each lie in the other.
  Contact without_meeting(int32_t a, int32_t b, std::span<const Near> near) {
    const int32_t in_b = count_inside(near, &Near::part, b);
    const int32_t in_a = count_inside(near, &Near::other, a);
    if (in_b == 0 && in_a == 0) return kApart;
    if (in_b == outlines_[a].parts() && in_a == 0) return kWithin;
    if (in_a == outlines_[b].parts() && in_b == 0) return kAround;
    return all_stay(a) && all_stay(b) ? kOverlap : kOpen;
  }

  int32_t count_inside(std::span<const Near> near, int32_t Near::*side, int32_t area) {
    parts_.clear();
    for (const Near& parts : near) parts_.push_back(parts.*side);
    std::ranges::sort(parts_);
    parts_.erase(std::unique(parts_.begin(), parts_.end()), parts_.end());
    return static_cast<int32_t>(std::ranges::count_if(parts_, [&](int32_t part) {
      return outlines_.turns_around(area, outlines_.index.vertices(part).front()) != 0;
    }));
  }

  bool all_stay(int32_t place) {
    return !any_part(place, [&](int32_t part) { return !outlines_.stays(part); });
  }

  template <class Test>
  bool any_part(int32_t place, Test test) const {
    const auto parts = std::views::iota(outlines_[place].first, outlines_[place].end);
    return std::ranges::any_of(parts, test);
  }

  // Whether a mere sliver stays can depend on what lies beside or around it, and some relations on
  // third features.
  void open_surroundings() {
    std::vector<bool> is_settled = stays_;
    if (meaning_.traits & kThirdFeaturesCount)
      for (const KN_OpenPair& pair : open_) is_settled[pair.a] = is_settled[pair.b] = false;
    for (int32_t place = 0; place < inputs_.count(); ++place) {
      if (is_settled[place]) continue;
      open_.push_back({place, place});
      for (int32_t part = outlines_[place].first; part < outlines_[place].end; ++part)
        outlines_.index.each_near(part, [&](int32_t other) {
          if (!outlines_.index.stand_apart(part, other))
            open_.push_back({place, outlines_.owner(other)});
        });
    }
  }

  const KN_RelateInputs& inputs_;
  const Meaning meaning_;
  const int32_t first_partner_;
  KN_Outlines outlines_;
  std::vector<bool> stays_;  // by place
  std::vector<KN_Link> related_;
  std::vector<KN_OpenPair> open_;
  std::vector<Near> near_;  // scratch
  std::vector<int32_t> parts_;
};

}  // namespace

KN_PlainPairs KN_Relate_Plain_Pairs(const KN_RelateCall& call, const KN_RelateInputs& inputs) {
  const KN_GraphParams& grid = call.graph().params;
  const double tolerance = std::max(grid.xy_tolerance, kMinXYGridTolerance / grid.xy_scale);
  KN_PlainPairs result;
  const Meaning* meaning = meaning_of(call);
  if (!meaning || !(grid.xy_scale > 0) ||
      !Search(call, inputs, *meaning, kInfluence * tolerance).run(result)) {
    result.runs.resize(1, std::vector<int32_t>(inputs.count()));
    std::iota(result.runs[0].begin(), result.runs[0].end(), 0);
  }
  return result;
}
