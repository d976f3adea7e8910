#include "relate/open_pairs.h"

#include <algorithm>
#include <tuple>
#include <utility>

namespace {

// A run of its own takes as long as cutting a feature with some hundred others.
constexpr std::size_t kInARun = 16;

void sort_out(std::vector<int32_t>& places) {
  std::ranges::sort(places);
  places.erase(std::unique(places.begin(), places.end()), places.end());
}

class Sharing {
 public:
  Sharing(KN_Outlines& outlines, const KN_RelateInputs& inputs,
          const std::vector<KN_OpenPair>& open)
      : outlines_(outlines),
        inputs_(inputs),
        partners_(inputs.count()),
        last_count_(inputs.count()) {
    for (const auto& [a, b] : open) {
      partners_[a].push_back(b);
      if (a != b) partners_[b].push_back(a);
    }
  }

  // A run takes long where many features lie over each other in vain. So those that lie over most
  // are left to runs of their own, each with those that it must be related to.
  std::vector<std::vector<int32_t>> run(bool in_one_run) {
    std::vector<std::ptrdiff_t> crowds(inputs_.count());
    for (int32_t place = 0; place < inputs_.count(); ++place) {
      sort_out(partners_[place]);
      if (is_open(place) && !in_one_run)
        crowds[place] = count_strangers(place, [](int32_t) { return true; });
    }

    std::vector<std::vector<int32_t>> runs(1);
    std::size_t apart = 0;
    for (int32_t place = 0; place < inputs_.count(); ++place) {
      if (!is_open(place)) continue;
      const auto is_before = [&](int32_t other) {
        return std::tuple(crowds[other], other) < std::tuple(crowds[place], place);
      };
      const std::ptrdiff_t most = std::max(kMostStrangers, std::ssize(partners_[place]));
      if (crowds[place] <= most || count_strangers(place, is_before) <= most) {
        runs[0].push_back(place);
        continue;
      }
      if (apart++ % kInARun == 0) runs.emplace_back();
      runs.back().insert(runs.back().end(), partners_[place].begin(), partners_[place].end());
      runs.back().push_back(place);
    }
    add_smallest(0, inputs_.queried(), runs[0]);
    add_smallest(inputs_.queried(), inputs_.count(), runs[0]);
    std::ranges::for_each(runs, sort_out);
    return runs;
  }

 private:
  bool is_open(int32_t place) const { return !partners_[place].empty(); }

  // The open lines and areas near one that it need not be related to.
  template <class Counts>
  std::ptrdiff_t count_strangers(int32_t place, Counts counts) {
    if (outlines_[place].kind == KN_FTYPE_POINT) return 0;
    ++counts_;
    std::ptrdiff_t near = 0;
    for (int32_t part = outlines_[place].first; part < outlines_[place].end; ++part)
      outlines_.index.each_near(part, [&](int32_t other) {
        const int32_t owner = outlines_.owner(other);
        if (is_open(owner) && outlines_[owner].kind != KN_FTYPE_POINT && counts(owner))
          near += std::exchange(last_count_[owner], counts_) != counts_;
      });
    return near - std::ssize(partners_[place]);
  }

  // A run reports its steps, and refuses a bad grid, only when it has something to do.
  void add_smallest(int32_t first, int32_t end, std::vector<int32_t>& places) const {
    std::size_t fewest = SIZE_MAX;
    int32_t smallest = end;
    for (int32_t place = first; place < end; ++place) {
      std::size_t vertices = 0;
      for (int32_t part = outlines_[place].first; part < outlines_[place].end; ++part)
        vertices += outlines_.index.vertices(part).size();
      if (is_open(place) || vertices == 0 || vertices >= fewest) continue;
      fewest = vertices;
      smallest = place;
    }
    if (smallest < end) places.push_back(smallest);
  }

  KN_Outlines& outlines_;
  const KN_RelateInputs& inputs_;
  std::vector<std::vector<int32_t>> partners_;  // in open pairs, by place
  std::vector<int32_t> last_count_;             // in which each place was counted
  int32_t counts_ = 0;
};

}  // namespace

std::vector<std::vector<int32_t>> KN_Relate_Share_Out(KN_Outlines& outlines,
                                                      const KN_RelateInputs& inputs,
                                                      const std::vector<KN_OpenPair>& open,
                                                      bool in_one_run) {
  return Sharing(outlines, inputs, open).run(in_one_run);
}
