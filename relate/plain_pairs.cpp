#include "relate/plain_pairs.h"

#include <cmath>
#include <iterator>
#include <utility>

#include "host/add_feature.h"
#include "host/box_tree.h"
#include "host/graph.h"
#include "ovproc/base/tolerances.h"
#include "relate/narrows.h"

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
  kOpen = 32,
};
constexpr int32_t kInteriors = kCrossing | kOverlap | kWithin | kAround;

// For which contacts a relation holds; when kVertex is not among them, it takes more than a common
// vertex to tell. Of DISJOINT the pairs that meet are asked for. Whatever is missing depends on
// where third features cross the two, or on all that two lines do where they meet.
struct Meaning {
  KN_OPTION relation;
  int32_t holds;
  bool tells_of_lines = true;
};

constexpr Meaning kMeanings[] = {
    {KN_OPTION_RELATE_INTERIORS_MEET, kInteriors},
    {KN_OPTION_RELATE_TOUCHES_ALONG, 0},
    {KN_OPTION_RELATE_TOUCHES_AT_POINTS, 0},
    {KN_OPTION_RELATE_TOUCHES, 0},
    {KN_OPTION_RELATE_WITHIN, kWithin},
    {KN_OPTION_RELATE_COVERED_BY, kWithin},
    {KN_OPTION_RELATE_OVERLAPS, kCrossing | kOverlap, false},
    {KN_OPTION_RELATE_CROSSES, kCrossing | kOverlap, false},
    {KN_OPTION_RELATE_MEETS_OUTLINE, kCrossing | kVertex},
    {KN_OPTION_RELATE_INTERSECTS, kInteriors | kVertex},
    {KN_OPTION_RELATE_DISJOINT, kInteriors | kVertex},
    {KN_OPTION_RELATE_EQUALS, 0},
};

const Meaning* meaning_of(const KN_RelateCall& call) {
  if (call.pairing.first == KN_FTYPE_POINT) return nullptr;
  const auto found = std::ranges::find(kMeanings, call.relation, &Meaning::relation);
  const bool of_lines = call.pairing.second == KN_FTYPE_LINE;
  return found != std::end(kMeanings) && (found->tells_of_lines || !of_lines) ? found : nullptr;
}

// ---- The search

class Search {
 public:
  Search(const KN_RelateCall& call, const KN_RelateInputs& inputs, int32_t holds, double margin)
      : inputs_(inputs),
        holds_(holds),
        first_partner_(call.pairing.of_one_kind() ? 0 : inputs.queried()),
        margin_(margin),
        first_(inputs.first),
        second_(inputs.second),
        partners_(boxes()),
        close_(margin),
        narrows_(margin, inputs.count()) {}

  // What lies outside the box is refused in a run.
  bool is_all_in(const KN_Mbr& box) const { return first_.lie_in(box) && second_.lie_in(box); }

  KN_PlainPairs run() {
    result_.open.resize(inputs_.count());

    // A few that are spread over the input tell whether the search pays.
    constexpr int32_t kSamples = 100;
    const int32_t queried = inputs_.queried(), step = std::max(1, queried / kSamples);
    int32_t next = 0, samples = 0, open = 0;
    for (; next < queried && close_.effort() <= effort_of_run(0.05); next += step, ++samples) {
      relate_to_partners(next);
      open += result_.open[next];
    }
    const double share = queried ? static_cast<double>(samples) / queried : 1;
    if (2 * open > samples || close_.effort() > effort_of_run(share)) return {};
    for (int32_t a = 0; a < queried; ++a)
      if (a % step || a >= next) relate_to_partners(a);

    open_what_may_vanish();
    keep_one_of(0, queried);
    keep_one_of(queried, inputs_.count());
    result_.decided = true;
    return std::move(result_);
  }

 private:
  KN_Outline outline(int32_t place) const {
    return place < inputs_.queried() ? first_[place] : second_[place - inputs_.queried()];
  }

  std::vector<KN_Mbr> boxes() const {
    std::vector<KN_Mbr> boxes;
    for (int32_t place = first_partner_; place < inputs_.count(); ++place)
      boxes.push_back(outline(place).box);
    return boxes;
  }

  void relate_to_partners(int32_t a) {
    KN_ClassImage_Poll(*inputs_.first.image);
    const KN_Mbr box = outline(a).box;
    if (KN_Mbr_Is_Empty(box)) return;
    partners_.find(KN_Mbr_Widened(box, margin_), found_);
    for (std::size_t i = 0; i < found_.size(); ++i) {
      if (i % 1000 == 999) KN_ClassImage_Poll(*inputs_.first.image);
      if (const int32_t b = found_[i] + first_partner_; b > a) relate(a, b);
    }
  }

  void relate(int32_t a, int32_t b) {
    const Contact contact = contact_of(a, b);
    if (contact == kOpen) result_.open[a] = result_.open[b] = true;
    if (holds_ & contact) result_.related.push_back({a, b, 0, 0});
    if (b < inputs_.queried() && (holds_ & seen_from_b(contact)))
      result_.related.push_back({b, a, 0, 0});
  }

  static Contact seen_from_b(Contact contact) {
    return contact == kWithin ? kAround : contact == kAround ? kWithin : contact;
  }

  // Making a share of a run over all features takes about as long as so many looks at a box for
  // each of its segments, and for each pair that it relates.
  int64_t effort_of_run(double share) const {
    constexpr double kLooks = 1000;
    const auto segments = static_cast<double>(inputs_.first.segments + inputs_.second.segments);
    return std::llround(kLooks * (share * segments + static_cast<double>(result_.related.size())));
  }

  Contact contact_of(int32_t a, int32_t b) {
    const KN_Outline one = outline(a), other = outline(b);
    const KN_Narrows of_one = narrows_.of(a, one), of_other = narrows_.of(b, other);
    if (!of_one.is_firm || !of_other.is_firm) return kOpen;
    const auto is_clear = [&](const KN_Mbr& ground) {
      return !narrows_.meet(of_one, ground) && !narrows_.meet(of_other, ground);
    };

    Contact contact = kApart;
    close_.between(one, other, [&](const KN_Edge& edge, const KN_Edge& other_edge) {
      const KN_Meeting meeting = KN_Edges_Meet(edge, other_edge, margin_);
      if (meeting == KN_Meeting::apart) return true;
      contact = kOpen;
      if (meeting == KN_Meeting::crossing &&
          is_clear(KN_Edges_Common_Ground(edge, other_edge, margin_)))
        contact = kCrossing;
      else if (const KN_ShapeVertex* common =
                   holds_ & kVertex ? common_end(edge, other_edge) : nullptr;
               common && is_clear(KN_Mbr_Around(*common)))
        contact = kVertex;
      return contact == kOpen;
    });
    if (contact == kApart) return without_meeting(one, of_one, other, of_other);
    if (contact != kOpen) return contact;
    return passes_through(one, of_one, other) || passes_through(other, of_other, one) ? kCrossing
                                                                                      : kOpen;
  }

  static const KN_ShapeVertex* common_end(const KN_Edge& a, const KN_Edge& b) {
    const auto is_end_of_b = [&](const KN_ShapeVertex& at) {
      return (at.x == b.from.x && at.y == b.from.y) || (at.x == b.to.x && at.y == b.to.y);
    };
    return is_end_of_b(a.from) ? &a.from : is_end_of_b(a.to) ? &a.to : nullptr;
  }

  // Whether a part surely crosses the outline of an area, wherever that may be: one of its vertices
  // lies well inside the area, another one well outside.
  bool passes_through(const KN_Outline& outline, const KN_Narrows& narrows,
                      const KN_Outline& area) const {
    constexpr int32_t kMostTried = 100;
    if (!area.is_area) return false;
    for (const KN_OutlinePart& part : outline.parts) {
      bool goes_inside = false, goes_outside = false;
      const int32_t step = 1 + (part.last - part.first) / kMostTried;
      for (int32_t i = part.first; i <= part.last; i += step) {
        const KN_ShapeVertex& at = outline.vertices[i];
        if (narrows_.meet(narrows, KN_Mbr_Around(at)) || area.comes_near(at, margin_)) continue;
        (area.turns_around(at) ? goes_inside : goes_outside) = true;
        if (goes_inside && goes_outside) return true;
      }
    }
    return false;
  }

  // By how many parts of each lie in the other.
  static Contact without_meeting(const KN_Outline& a, const KN_Narrows& of_a, const KN_Outline& b,
                                 const KN_Narrows& of_b) {
    const int64_t in_b = count_inside(a, b), in_a = count_inside(b, a);
    if (in_b == 0 && in_a == 0) return kApart;
    if (in_b == std::ssize(a.parts) && in_a == 0) return kWithin;
    if (in_a == std::ssize(b.parts) && in_b == 0) return kAround;
    return of_a.has_firm_parts && of_b.has_firm_parts ? kOverlap : kOpen;
  }

  static int64_t count_inside(const KN_Outline& outline, const KN_Outline& area) {
    if (!area.is_area) return 0;
    return std::ranges::count_if(outline.parts, [&](const KN_OutlinePart& part) {
      return area.turns_around(outline.vertices[part.first]) != 0;
    });
  }

  // Whether a mere sliver stays can depend on what lies beside or around it.
  void open_what_may_vanish() {
    std::vector<KN_Mbr> slivers;
    for (int32_t place = 0; place < inputs_.count(); ++place) {
      const KN_Outline own = outline(place);
      if (narrows_.of(place, own).is_firm) continue;
      result_.open[place] = true;
      if (!KN_Mbr_Is_Empty(own.box)) slivers.push_back(KN_Mbr_Widened(own.box, margin_));
    }
    const KN_BoxTree tree(slivers);
    for (int32_t place = 0; place < inputs_.count(); ++place) {
      if (result_.open[place]) continue;
      const KN_Outline other = outline(place);
      tree.find(other.box, found_);
      result_.open[place] =
          std::ranges::any_of(found_, [&](int32_t at) { return is_at(other, slivers[at]); });
    }
  }

  static bool is_at(const KN_Outline& outline, const KN_Mbr& box) {
    const double width = box.xmax - box.xmin, height = box.ymax - box.ymin;
    const KN_ShapeVertex middle{box.xmin + width / 2, box.ymin + height / 2};
    return outline.comes_near(middle, std::sqrt(width * width + height * height) / 2) ||
           (outline.is_area && outline.turns_around(middle));
  }

  // A run reports its steps, and refuses a bad grid, only when it has something to do.
  void keep_one_of(int32_t first, int32_t end) {
    const auto chains = [&](int32_t place) { return outline(place).chains.size(); };
    int32_t smallest = end;
    for (int32_t place = first; place < end; ++place)
      if (chains(place) > 0 && (smallest == end || chains(place) < chains(smallest)))
        smallest = place;
    if (smallest < end) result_.open[smallest] = true;
  }

  const KN_RelateInputs& inputs_;
  int32_t holds_;
  int32_t first_partner_;
  double margin_;
  KN_Outlines first_, second_;
  KN_BoxTree partners_;  // from the first partner on
  KN_CloseEdges close_;
  KN_NarrowSearch narrows_;
  KN_PlainPairs result_;
  std::vector<int32_t> found_;  // scratch
};

}  // namespace

KN_PlainPairs KN_Relate_Plain_Pairs(const KN_RelateCall& call, const KN_RelateInputs& inputs) {
  const KN_GraphParams& grid = call.graph().params;
  const Meaning* meaning = meaning_of(call);
  if (!meaning || !(grid.xy_scale > 0)) return {};
  const double tolerance = std::max(grid.xy_tolerance, kMinXYGridTolerance / grid.xy_scale);
  Search search(call, inputs, meaning->holds, kInfluence * tolerance);
  return search.is_all_in(grid.extent) ? search.run() : KN_PlainPairs{};
}
