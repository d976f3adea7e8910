// Validation of 12,500 to 100,000 parcels against gaps and overlaps. One in a hundred is out of
// place, and so has both. "time" compares with the integration of the same parcels; the last form
// has 500 more rules, on classes without features.

#include <benchmark/benchmark.h>

#include <cstdlib>

#include "bench/parcels.h"
#include "bench/session.h"

namespace {

enum Form { kIntegrate, kValidate, kIdleRules };
constexpr int32_t kFaultEvery = 100, kIdleClasses = 10, kIdleRuleCount = 500;

void validate(benchmark::State& state) {
  // Kept between calls: the integrating form sets it, and the other forms of the same size divide
  // by it, so that form has to run first.
  static double integration_seconds;
  Session session;
  memory_host::Class& parcels = session.host.add_class("parcels", KN_CLASS_AREAS);
  for (Ring& ring : make_layer(kSizes[state.range(1)], false)) {
    // True when last_id is 50, 150, 250 and so on; the ring then moves a tenth of a parcel along
    // x.
    if (parcels.last_id % kFaultEvery == kFaultEvery / 2)
      for (Vertex& at : ring) at.x += kParcelSize / 10;
    parcels.add({memory_host::Geometry::polygon, {ring}});
  }
  for (int32_t i = 0; i < kIdleClasses; ++i)
    session.host.add_class("idle" + std::to_string(i), KN_CLASS_AREAS);
  const memory_host::Class& overlaps = session.host.add_class("overlaps", KN_CLASS_AREA_ERRORS);
  const memory_host::Class& gaps = session.host.add_class("gaps", KN_CLASS_LINE_ERRORS);
  KN_Graph* const graph = session.open(parcels)->graph;

  std::vector<KN_RuleInstance> rules;
  for (int32_t i = 0; i < 2 + (state.range(0) == kIdleRules ? kIdleRuleCount : 0); ++i) {
    // Rules 0 and 1 go to class 1, the others in turn to classes 2 to 11: i = 2 and 3 give class
    // 3, i = 20 and 21 give class 2. Each pair puts both kinds of rule on one class.
    const int32_t cls = i < 2 ? 1 : 2 + i / 2 % kIdleClasses;
    rules.push_back(
        {i % 2 ? KN_RULE_AREAS_APART : KN_RULE_AREAS_SEAMLESS, i + 1, cls, cls, 0, 0, 0, 0});
  }
  std::vector<KN_RuleInstance*> listed;
  // Addresses are taken only once rules is complete, since push_back may move its elements.
  for (KN_RuleInstance& rule : rules) listed.push_back(&rule);
  // The list is passed without a count; null ends it.
  listed.push_back(nullptr);
  int32_t* area = nullptr;
  check(KN_Shape_Generate_Rectangle(session.host.params.extent, &area));

  const double start = processor_seconds();
  for (auto _ : state)
    check(state.range(0) == kIntegrate
              ? KN_Graph_Integrate(nullptr, graph)
              : KN_Graph_Validate(area, graph, listed.data(), KN_NO_ERROR_LIMIT, nullptr));
  const double seconds = processor_seconds() - start;
  std::free(area);
  if (state.range(0) == kIntegrate) integration_seconds = seconds;
  state.counters["time"] = seconds / integration_seconds;
  state.counters["errors"] = static_cast<double>(overlaps.features.size() + gaps.features.size());
}
// ArgsProduct varies the first argument fastest, so each size integrates, then validates, then
// validates with the idle rules.
BENCHMARK(validate)
    ->ArgsProduct({{kIntegrate, kValidate, kIdleRules}, {0, 1, 2, 3}})
    ->Iterations(1)
    ->Unit(benchmark::kSecond);

}  // namespace
