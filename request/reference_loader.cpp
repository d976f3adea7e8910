/*
 * Reads the record channels that a run leaves under its output root and turns them into reference
 * tables of the request. KN_Request_Load_Refs picks up to three rules, makes their tables and lets
 * one loader per rule reshape, filter and insert the records; labels come last, as they may need
 * the polygons' new numbers. Indexing and the identifier functions walk the finished tables in
 * order, so they come after a load. Coverage tables are filled from records in memory instead,
 * while relations, point references, the report and tile borders go straight to the caller without
 * a table.
 */
#include "request/reference_loader.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cstdlib>
#include <cstring>
#include <optional>
#include <string>

#include "glenvor/host_data.h"
#include "host/add_feature.h"
#include "host/graph.h"
#include "runtime/channels.h"
#include "runtime/out_of_memory.h"

namespace {

static_assert(kSideBits == kFeatureBits);  // the processor packs a layer and a side as it does keys

using RefTable = std::unique_ptr<KN_RefTable>;
using Triple = std::array<int32_t, 3>;

// Asks the host now and then whether to go on; `done` counts the rounds of a loop. A million
// references take a second to load, and as long to sort.
void poll(const KN_OverlayRequest& request, int64_t done) {
  constexpr int64_t kPollEvery = 4096;
  KN_ClassImage* image = request.control.ProgressImage;
  if (done % kPollEvery == 0 && image) KN_ClassImage_Poll(*image);
}

// ---- Reading

struct Channel {
  const char* suffix;
  KN_STATUS cannot_open, cannot_read;
};

// Hands out the leading words of each record, and its length, until `take` answers false. Words
// that a record does not have are 0.
template <std::size_t words, class Take>
void read_records(const KN_OverlayRequest& request, const Channel& channel, Take&& take) {
  KN_Context& context = *request.context;
  const std::string name = request.control.OutputRoot + std::string(channel.suffix);
  const int32_t number = KN_Channel_Open(*context.channels.current, name.c_str());
  if (number < 0) throw channel.cannot_open;
  int32_t length = 0;
  for (int64_t n = 1; KN_Channel_Seek_Record(context, number, n, length) > 0; ++n) {
    std::array<int32_t, words> record{};
    // A longer record is cut but keeps its true length: of five words, a reader of three gets the
    // first three and a length of 5, by which kTriplesOnly knows where to stop.
    const int32_t wanted = std::min<int32_t>(length, words);
    if (KN_Channel_Read(context, 1, wanted, record.data()) < 1) throw channel.cannot_read;
    if (!take(record, length)) return;
    poll(request, n);
  }
}

// The size of Record sets how many words are read, so a new field changes what is taken from the
// channel. The bit_cast compiles only for a trivially copyable type of whole words.
template <class Record>
void read_each(const KN_OverlayRequest& request, const Channel& channel,
               const std::function<void(const Record&)>& take) {
  read_records<sizeof(Record) / sizeof(int32_t)>(request, channel, [&](const auto& words, int32_t) {
    take(std::bit_cast<Record>(words));
    return true;
  });
}

// ---- Filling tables

constexpr int32_t kSiteAdd = 1162, kSiteAddSided = 1158, kSiteAddNode = 1160;

void make_table(RefTable& table) {
  if (table) throw KN_STATUS_REFS_LOADED;
  table = std::make_unique<KN_RefTable>();
}

void add(KN_RefTable& table, const Triple& key, int32_t site = kSiteAdd, int32_t side = 0) {
  KN_Insert_At_Site(site, [&] { return table.insert({key[0], key[1], key[2], 0, 0, side}); });
}

enum Trait {
  kTriplesOnly = 1,  // the first record of another length ends the channel
  kSided = 2,        // the source's sign becomes the side
  kNoSigns = 4,      // the source's sign is dropped
  kClips = 8,        // a clip keeps only references to its first layer
  kNoRepeats = 16,   // equal references become one
  kRenumbers = 32,   // elements are numbered in the order in which they appear
  kBySource = 64,    // {source, layer, element}
  kOfRegions = 128,  // the records are {layer, source, element}
};

// A rule without a table is an unused place in the array of three that rules_of returns; the loops
// over the rules pass over it.
struct Rule {
  RefTable KN_OverlayRequest::*table = nullptr;
  Channel channel = {};
  int32_t traits = 0;
  int32_t only_layer = 0;  // 0: all
};

using R = KN_OverlayRequest;

constexpr Channel kPolygons{".prf", KN_STATUS_POLYGON_REFS_OPEN, KN_STATUS_POLYGON_REFS_READ};
constexpr Channel kArcs{".arf", KN_STATUS_ARC_REFS_OPEN, KN_STATUS_ARC_REFS_READ};
constexpr Channel kNodes{".nrf", KN_STATUS_NODE_REFS_OPEN, KN_STATUS_NODE_REFS_READ};
constexpr Channel kLabels{".xprf", KN_STATUS_NODE_REFS_OPEN, KN_STATUS_LABEL_REFS_READ};

// Their callers know other statuses.
constexpr Channel kPointNodes{".nrf", KN_STATUS_NODE_REFS_OPEN, KN_STATUS_POLYGON_REFS_READ};
constexpr Channel kCheckedArcs{".arf", KN_STATUS_POLYGON_REFS_OPEN, KN_STATUS_POLYGON_REFS_READ};

// No set with labels names the node table: KN_Request_Load_Refs makes that one itself for the
// labels, and a second make_table would throw. Where a rule has neither kSided nor kNoSigns, the
// source enters the table with its sign.
constexpr std::array<Rule, 3> rules_of(KN_Refs which) {
  constexpr int32_t kSides = kSided | kNoRepeats;
  constexpr int32_t kPoints = kTriplesOnly | kClips | kNoSigns;
  switch (which) {
    case KN_Refs::All:
      return {{{&R::polygon_refs, kPolygons, kTriplesOnly},
               {&R::arc_refs, kArcs, kSides},
               {&R::node_refs, kNodes}}};
    case KN_Refs::Overlay:
      return {{{&R::polygon_refs, kPolygons, kTriplesOnly | kClips},
               {&R::arc_refs, kArcs, kSides | kClips},
               {&R::node_refs, kNodes, kClips}}};
    case KN_Refs::Line_Overlay:
      return {{{&R::polygon_refs, kPolygons, kTriplesOnly | kClips},
               {&R::arc_refs, kArcs, kSides | kClips},
               {&R::node_refs, kNodes, kClips | kNoSigns}}};
    case KN_Refs::Node:
      return {{{&R::node_refs, kPointNodes, kPoints}}};
    case KN_Refs::Arc_Node_Option:
      return {{{&R::node_refs, kPointNodes, kPoints}, {&R::arc_refs, kArcs, kSides | kClips}}};
    case KN_Refs::Arc_Node_Sided:
      return {{{&R::arc_refs, kArcs, kSides}, {&R::node_refs, kNodes, 0, kTileLayer}}};
    case KN_Refs::Split:
      return {{{&R::polygon_refs, kPolygons, kTriplesOnly | kRenumbers, 1},
               {&R::arc_refs, kArcs, kSided},
               {&R::node_refs, kNodes}}};
    case KN_Refs::Labeled:
      return {{{&R::polygon_refs, kPolygons, kTriplesOnly | kRenumbers, 1},
               {&R::arc_refs, kArcs, kSided}}};
    case KN_Refs::Labeled_Tile:
      return {{{&R::polygon_refs, kPolygons, kTriplesOnly, kTileLayer}}};
    case KN_Refs::Arc_Node:
      return {{{&R::arc_refs, kArcs, kBySource}, {&R::node_refs, kNodes, kBySource}}};
    case KN_Refs::Validate_Arc_Node:
      return {{{&R::arc_refs, kArcs, kBySource | kNoSigns}, {&R::node_refs, kNodes, kBySource}}};
    case KN_Refs::Topology:
      return {{{&R::arc_refs, kArcs, kBySource},
               {&R::node_refs, kNodes, kBySource},
               {&R::polygon_refs, kPolygons, kOfRegions}}};
    case KN_Refs::Validate_Polygon:
      return {{{&R::polygon_refs, kPolygons, kTriplesOnly}}};
    case KN_Refs::Validate_Arc:
      return {{{&R::arc_refs, kCheckedArcs, kTriplesOnly | kNoSigns | kNoRepeats | kBySource}}};
  }
  return {};
}

// Loads one channel. Renumbering counts every element, also those whose references are left out, as
// their records are numbered alike.
class ChannelLoader {
 public:
  // The loader binds to the table and to polygon_numbers here, so both have to be made before it.
  // has() may be used for only_layer_ because rule_ is declared first and is already set. A clip
  // replaces the rule's own layer with 1.
  ChannelLoader(KN_OverlayRequest& request, const Rule& rule, int32_t option)
      : rule_(rule),
        table_(*(request.*rule.table)),
        numbers_(request.polygon_numbers.get()),
        only_layer_(has(kClips) && option == KN_OPTION_CLIP ? 1 : rule.only_layer) {}

  void load(const KN_OverlayRequest& request) {
    read_records<3>(request, rule_.channel, [this](const Triple& record, int32_t length) {
      if (has(kTriplesOnly) && length != 3) return false;
      take(record);
      return true;
    });
  }

 private:
  bool has(int32_t traits) const { return rule_.traits & traits; }

  // With kSided, {7, 1, -12} becomes element 7 of source 12 with side 1, so the side must be read
  // before the sign is dropped. With kBySource and kNoSigns the same record is stored as {12, 1,
  // 7}. With kOfRegions, {1, 12, 7} is first put in order as element 7, layer 1, source 12.
  void take(const Triple& record) {
    auto [element, layer, source] = record;
    if (has(kOfRegions)) element = record[2], layer = record[0], source = record[1];
    const int32_t side = has(kSided) && source < 0;
    if (has(kSided | kNoSigns)) source = std::abs(source);
    if (has(kRenumbers)) element = renumbered(element);

    if (only_layer_ != 0 && layer != only_layer_) return;
    add(table_, has(kBySource) ? Triple{source, layer, element} : Triple{element, layer, source},
        has(kSided) ? kSiteAddSided : kSiteAdd, side);
    if (has(kNoRepeats)) drop_if_repeated();
  }

  // A line that runs out and back has two references to an arc. It counts as one that runs along
  // the arc: which of the two comes first may differ between neighbouring tiles.
  void drop_if_repeated() {
    // Relies on add having left the current record on the one just inserted. Sides 1 and 0 leave 0
    // in either order, 1 and 1 leave 1. Since this follows each insertion, there is at most one
    // older equal to look for.
    const KN_RefRecord* const added = table_.current();
    KN_RefRecord* const older = KN_RefTable::after(added);  // equal records lie newest first
    if (!older || KN_RefTable::Order()(*added, *older) != 0) return;
    older->side &= added->side;
    table_.remove_current();
  }

  // Elements 5, 5, 9 become 1, 1, 2. Only the element before is remembered, so the records of one
  // element have to stand together; the map keeps the first number that an element got. An element
  // 0 at the very start gets the number 0.
  int32_t renumbered(int32_t element) {
    if (element == last_element_) return elements_;
    last_element_ = element;
    ++elements_;
    if (numbers_ && !SkipList_Find_Id(*numbers_, element))
      numbers_->insert({element, 0, elements_, 0, 0});
    return elements_;
  }

  const Rule& rule_;
  KN_RefTable& table_;
  SkipListHandle* numbers_;  // where a labelled run keeps the new numbers
  int32_t only_layer_;
  int32_t last_element_ = 0, elements_ = 0;
};

// Label records are {label, -, layer, area}. Of a labelled run, areas that are not in the result
// have no labels.
void load_labels(KN_OverlayRequest& request) {
  // The polygon numbers must be complete by now. If area 9 was renumbered 2, label 4 of layer 1
  // goes in as {4, 1, 2}, to be found by label, and as {2, 1, 4}, to be found by polygon. Without
  // a number map, as for KN_Refs::Labeled_Tile, the area's own number is used.
  read_records<4>(request, kLabels, [&](const std::array<int32_t, 4>& record, int32_t) {
    const auto [label, unused, layer, area] = record;
    int32_t polygon = area;
    if (request.polygon_numbers) {
      const KN_IdRecord* number = SkipList_Find_Id(*request.polygon_numbers, area);
      if (!number) return true;
      polygon = static_cast<int32_t>(number->a);
    }
    add(*request.node_refs, {label, layer, polygon});
    add(*request.label_refs, {polygon, layer, label});
    return true;
  });
}

// ---- Looking sources up

const KN_IdEntry& entry_of(const KN_IdMap& ids, int32_t number, KN_STATUS absent) {
  const KN_IdEntry* entry = KN_IdMap_Find_Record(ids, number);
  if (!entry) throw absent;
  return *entry;
}

// An unknown class counts as one of another type, so its references are left out without an error.
bool has_type(const KN_Graph& graph, int32_t class_number, int32_t type) {
  const KN_ClassName* cls = KN_Graph_Class_Entry(graph, class_number);
  return cls && cls->type == type;
}

// ---- Runs of references

// An empty table has one run, without references. The runs are sorted before they are inserted: in
// their final order each finds its place next to the one before.
void index_runs(const KN_OverlayRequest& request, const RefTable& table,
                std::unique_ptr<KN_RunIndex>& index, KN_STATUS refused) {
  if (index || !table) throw refused;
  std::vector<KN_Run> runs;
  const KN_RefRecord* record = table->first();
  int64_t done = 0;
  // Elements 3, 3, 5 give a run of two and a run of one. Without records the body still runs once
  // and leaves a run with a null first and length 0, so check the length before using the record.
  // The runs point into the table, which therefore has to be complete here and outlive them.
  do {
    KN_Run& run = runs.emplace_back(record, 0, nullptr);
    for (; record && record->element == run.first->element; ++run.length)
      record = KN_RefTable::after(record);
    poll(request, ++done);
  } while (record);

  std::ranges::stable_sort(runs, [&](const KN_Run& a, const KN_Run& b) {
    poll(request, ++done);
    return KN_RunOrder()(a, b) < 0;
  });

  index = std::make_unique<KN_RunIndex>();
  for (const KN_Run& run : runs) {
    KN_RunIndex_Add(*index, run.first, run.length);
    poll(request, ++done);
  }
}

}  // namespace

void KN_Request_Load_Refs(KN_OverlayRequest& request, KN_Refs which, int32_t option) {
  const std::array<Rule, 3> rules = rules_of(which);
  const bool renumbers_labels = which == KN_Refs::Labeled;
  const bool has_labels = renumbers_labels || which == KN_Refs::Labeled_Tile;
  // All tables are made before a channel is opened, so a request that already holds one of them is
  // refused before anything is read.
  for (const Rule& rule : rules)
    if (rule.table) make_table(request.*rule.table);
  if (has_labels) {
    make_table(request.node_refs);
    make_table(request.label_refs);
  }
  if (renumbers_labels) request.polygon_numbers = std::make_unique<SkipListHandle>(request.context);
  for (const Rule& rule : rules)
    if (rule.table) ChannelLoader(request, rule, option).load(request);
  if (has_labels) load_labels(request);
}

void KN_Request_Load_Integrate_Arc_Refs(KN_OverlayRequest& request, const KN_Graph& graph,
                                        const KN_ClassImage& image) {
  make_table(request.arc_refs);
  const int32_t line_layer = KN_Layer_Of_Lines(image);
  read_records<3>(request, kArcs, [&](const Triple& record, int32_t) {
    const auto [arc, layer, source] = record;
    // This has to come before the lookup: the number of a source in another layer would be sought
    // among the lines, where it is unknown or means something else.
    if (layer != line_layer) return true;
    const int32_t line = std::abs(source);
    const int32_t class_number =
        entry_of(image.kind(KN_FTYPE_LINE).ids, line, KN_STATUS_NO_SUCH_FEATURE).class_number;
    if (has_type(graph, class_number, KN_CLASS_ARCS))
      add(*request.arc_refs, {line, class_number, arc}, kSiteAddSided, source < 0);
    return true;
  });
}

void KN_Request_Load_Coverage_Polygon_Refs(KN_OverlayRequest& request, const KN_Graph& graph,
                                           const KN_ClassImage& image,
                                           std::span<const KN_CoverageRecord> records) {
  make_table(request.polygon_refs);
  for (const auto& [unused, region, polygon] : records) {
    const int32_t area = region - 1;  // the outside comes first
    const int32_t class_number =
        entry_of(image.kind(KN_FTYPE_AREA).ids, area, KN_STATUS_NO_SUCH_FEATURE).class_number;
    if (has_type(graph, class_number, KN_CLASS_POLYGONS))
      add(*request.polygon_refs, {polygon, class_number, area}, kSiteAddSided);
  }
}

void KN_Request_Load_Coverage_Node_Refs(KN_OverlayRequest& request, int32_t layer,
                                        std::span<const KN_CoverageRecord> records) {
  make_table(request.node_refs);
  int32_t point = 0;
  bool open = false;  // the point has no node yet
  for (const auto& [of_point, of_layer, node] : records) {
    // The point moves on only at a record of the wanted layer, so one whose first records are of
    // other layers still gets its turn when a record of this layer follows.
    if (of_point != point) {
      open = of_layer == layer;
      if (!open) continue;
      point = of_point;
    }
    // A node goes to the first point that claims it. For layer 1, {1, 1, 10}, {2, 1, 10}, {2, 1,
    // 11} give node 10 to point 1, while point 2 passes over it and gets 11. A point that finds
    // only taken nodes gets none.
    if (!open || SkipList_Find_Id(*request.node_refs, node)) continue;
    add(*request.node_refs, {node, of_layer, point}, kSiteAddNode);
    open = false;
  }
}

void KN_Request_Index_Polygon_Refs(KN_OverlayRequest& request) {
  index_runs(request, request.polygon_refs, request.polygon_runs, KN_STATUS_POLYGONS_INDEXED);
}

void KN_Request_Index_Arc_Refs(KN_OverlayRequest& request) {
  index_runs(request, request.arc_refs, request.arc_runs, KN_STATUS_ARCS_INDEXED);
}

void KN_Request_Index_Node_Refs(KN_OverlayRequest& request) {
  index_runs(request, request.node_refs, request.node_runs, KN_STATUS_NODES_INDEXED);
}

// References of one polygon are neighbours, and each marks the one after it; an identifier of 0 is
// still undecided. Say source 4 has identifier 40, and polygons 1, 2 and 3 come from 4, from 4 and
// 6, and from 4, all of layer 1. Polygon 1 takes 40, polygon 2 gets a new one at its first
// reference and none at the second, and polygon 3 gets a new one because 40 is taken.
void KN_Request_Resolve_Polygon_Fids(KN_OverlayRequest& request, const KN_ClassImage& image,
                                     KN_Class* output) {
  if (!request.polygon_refs) throw KN_STATUS_REFS_LOADED;
  const auto take_new = [&](int64_t& id) {
    KN_Check(KN_Fid_Get_New(request.context, output, &id));
  };
  constexpr int32_t kStoredLayer = 1, kNewLayer = 2;
  const KN_IdMap& areas = image.kind(KN_FTYPE_AREA).ids;
  KN_IdMap used;
  KN_RefRecord* next = nullptr;
  int64_t done = 0;
  for (KN_RefRecord* ref = request.polygon_refs->first(); ref; ref = next) {
    poll(request, ++done);
    next = KN_RefTable::after(ref);
    if (ref->layer != kStoredLayer)
      ref->source_id = KN_NO_IDENTIFIER;
    else if (ref->source_id == 0)
      ref->source_id = entry_of(areas, ref->source, KN_STATUS_NO_SOURCE).id;

    if (next && next->element == ref->element) {
      if (ref->output_id != KN_NO_IDENTIFIER) take_new(ref->output_id);
      next->output_id = KN_NO_IDENTIFIER;
    }
    if (ref->output_id == 0) {
      if (ref->layer == kNewLayer)
        take_new(ref->output_id);
      else
        ref->output_id = ref->source_id;
    }
    // For a source of layer 1 the two are equal only where it is the polygon's sole source, so
    // polygons merged from several do not use its identifier up.
    if (ref->output_id == ref->source_id && ref->layer != kNewLayer &&
        KN_IdMap_Mark_Seen(used, ref->source))
      take_new(ref->output_id);
  }
}

void KN_Request_Resolve_Arc_Fids(KN_OverlayRequest& request, const KN_ClassImage& image) {
  if (!request.arc_refs) throw KN_STATUS_REFS_LOADED;
  const KN_IdMap& lines = image.kind(KN_FTYPE_LINE).ids;
  KN_RefRecord* next = nullptr;
  for (KN_RefRecord* ref = request.arc_refs->first(); ref; ref = next) {
    next = KN_RefTable::after(ref);
    const int32_t line = std::abs(ref->of_split_line().line);
    if (ref->source_id == 0) ref->source_id = entry_of(lines, line, KN_STATUS_NO_SOURCE).id;
    if (ref->output_id == 0) ref->output_id = ref->source_id;
    // Marked before the loop reaches it, the next arc of the line no longer has 0 and so does not
    // take the identifier above.
    if (next && next->same_lead(*ref)) next->output_id = KN_NO_IDENTIFIER;
  }
}

void KN_Request_Read_Relations(const KN_OverlayRequest& request,
                               const std::function<void(const OvBinRelRecord&)>& take) {
  read_each(request, {".binrel", KN_STATUS_CHANNEL_OPEN, KN_STATUS_RESULT_RECORD}, take);
}

void KN_Request_Read_Point_Refs(const KN_OverlayRequest& request,
                                const std::function<void(const KN_PointReference&)>& take) {
  read_each(request, kPolygons, take);
}

OvRunCounts KN_Request_Read_Report(const KN_OverlayRequest& request) {
  std::optional<OvRunCounts> report;
  read_records<4>(request, {".report", KN_STATUS_REPORT_OPEN, KN_STATUS_RESULT_RECORD},
                  [&](const std::array<int32_t, 4>& r, int32_t) {
                    // Only the first record counts, hence the false that ends the reading. Without
                    // a record the optional stays empty, and the call throws.
                    report = {r[0], r[1], r[2] != 0, r[3] != 0};
                    return false;
                  });
  if (!report) throw KN_STATUS_RESULT_RECORD;
  return *report;
}

std::vector<KN_TileStretch> KN_Request_Load_Tile_Boundary_Refs(const KN_OverlayRequest& request) {
  std::vector<KN_TileStretch> stretches;
  const auto take = [&](const std::array<int32_t, 6>& record, int32_t) {
    // The size of the second word is the side, its sign tells whether the stretch is open: 2 is
    // north and open, -2 north and not open. The enumeration rests on int, so a number outside it
    // survives the cast, and 0 or 5 is refused by the check.
    const auto side = static_cast<KN_TileSide>(std::abs(record[1]));
    if (side < KN_TileSide::west || side > KN_TileSide::south) throw KN_STATUS_BORDER_SIDE;
    // The ends are 64-bit values that fill the last four words. The array is only sure to be
    // aligned for 32 bits, so they are copied out.
    int64_t ends[2];
    std::memcpy(ends, &record[2], sizeof ends);
    stretches.push_back({record[0], side, record[1] > 0, ends[0], ends[1]});
    return true;
  };
  read_records<6>(request, {".tbrf", KN_STATUS_BORDER_OPEN, KN_STATUS_BORDER_READ}, take);
  return stretches;
}
