/*
 * Chooses the Z, M and identifier of each vertex from the entries that its sources left there.
 * KN_VertexAttrStore_Index has to run first, since the readers find a vertex's entries through
 * first_entry. Each reader describes its column by an offset within the entry, turns the adjust
 * method into a rule and fills the output array by that rule. With spread vertices the output
 * follows the order of the entries, so that Z, M and identifiers stay in step.
 */
#include "request/vertex_attr_store.h"

#include <algorithm>
#include <functional>

#include "ovproc/base/class_list.h"

namespace {

// The mean is for Z alone: KN_VertexAttrStore_Get_Z handles it before read_column, whose default
// branch would take it for the maximum.
enum class Rule { mean, minimum, maximum, source, others, none, own };

// A method without a case here, KN_ADJUST_NONE among them, gives the mean.
Rule z_rule(int32_t method) {
  switch (method) {
    case KN_ADJUST_MINIMUM:
      return Rule::minimum;
    case KN_ADJUST_MAXIMUM:
      return Rule::maximum;
    case KN_ADJUST_SOURCE:
      return Rule::source;
    case KN_ADJUST_OTHERS:
      return Rule::others;
    case KN_ADJUST_SPREAD:
      return Rule::own;
    default:
      return Rule::mean;
  }
}

// Of M and identifiers, which cannot be averaged.
Rule plain_rule(int32_t method, bool spread) {
  // A method without a case gives the maximum. KN_ADJUST_SPREAD keeps each entry's own value only
  // if the vertices are really spread, because fill_own writes one value per entry; otherwise the
  // source's value is taken.
  switch (method) {
    case KN_ADJUST_MINIMUM:
      return Rule::minimum;
    case KN_ADJUST_SOURCE:
      return Rule::source;
    case KN_ADJUST_NONE:
      return Rule::none;
    case KN_ADJUST_OTHERS:
      return Rule::others;
    case KN_ADJUST_SPREAD:
      return spread ? Rule::own : Rule::source;
    default:
      return Rule::maximum;
  }
}

// One value of the entries. read() is false where the source has none.
struct GridColumn {
  using Value = double;
  static constexpr Value kMissing = OV_NO_VALUE;
  // Matters when one source has several entries at a vertex: of Z values 4 and 9 in that order the
  // 4 is kept, of identifiers 4 and 9 the 9.
  static constexpr bool kFirstOfSourceCounts = true;  // else the last

  int32_t offset;
  const OvCoordValue& mapping;
  OvRounding rounding;

  bool read(const int32_t* entry, double& value) const {
    // The 64-bit value starts at any 32-bit word, as entries may be 3 words long, so it is not
    // read through a plain int64_t pointer.
    const auto grid = load<int64_t>(entry + offset);
    if (!mapping.present || grid == OV_GRID_NULL) return false;
    value = ov_coord_from_grid(static_cast<double>(grid), mapping.origin, mapping.scale,
                               mapping.inverse_scale, rounding);
    return true;
  }
};

struct IdColumn {
  using Value = int32_t;
  static constexpr Value kMissing = 0;
  static constexpr bool kFirstOfSourceCounts = false;

  int32_t offset;

  bool read(const int32_t* entry, int32_t& value) const {
    value = entry[offset];
    // An identifier of 0 means none, which is why kMissing is 0 as well.
    return value != 0;
  }
};

struct Entries {
  int32_t begin, end;
};

// Takes the first value of the wanted sources, then each that replaces the one before. False when
// there is none.
template <class Column, class Wanted, class Replaces>
bool pick(const KN_VertexAttrStore& store, const Column& column, Entries entries, Wanted wanted,
          Replaces replaces, typename Column::Value& picked) {
  // Entries without a value are passed over and do not end the search. For 5, 3, 8 with std::less,
  // 5 is taken and then replaced by 3. When nothing is found, picked keeps what the caller put
  // there, so callers set it to kMissing beforehand.
  bool found = false;
  for (int32_t i = entries.begin; i < entries.end; ++i) {
    const int32_t* entry = store.entry(i);
    typename Column::Value value;
    if (!wanted(*entry) || !column.read(entry, value)) continue;
    if (!found || replaces(value, picked)) picked = value;
    found = true;
  }
  return found;
}

// Looks at keys only: an entry counts even if its value is missing.
template <class Wanted>
bool has_entry(const KN_VertexAttrStore& store, Entries entries, Wanted wanted) {
  for (int32_t i = entries.begin; i < entries.end; ++i)
    if (wanted(*store.entry(i))) return true;
  return false;
}

// Averages the values of the highest rank that has any. Ranks 1, 2, 2 with values 10, 20, 40 give
// 30: the first 2 discards the 10. The best rank rises only after a successful read, so a
// high-ranking entry without a value does not shut out lower ones.
double ranked_mean(const KN_VertexAttrStore& store, const GridColumn& column, Entries entries) {
  double sum = 0;
  int32_t count = 0, best_rank = 0;
  for (int32_t i = entries.begin; i < entries.end; ++i) {
    double value;
    const int32_t rank = store.ranks.count ? store.ranks[i] : 1;
    if (rank < best_rank || !column.read(store.entry(i), value)) continue;
    if (rank > best_rank) sum = count = 0;
    best_rank = rank;
    sum += value;
    ++count;
  }
  return count ? sum / count : OV_NO_VALUE;
}

// Gives each vertex, or each of its copies, what choose() answers for its entries.
template <class Value, class Choose>
void fill(const KN_VertexAttrStore& store, bool spread, KN_GeometryArray<Value>& out,
          Choose choose) {
  int32_t at = 0;
  for (int32_t vertex = 0; vertex < store.vertices(); ++vertex) {
    const Entries entries{store.first_entry[vertex], store.first_entry[vertex + 1]};
    const Value value = choose(entries);
    // A spread vertex with 3 entries fills three places with the same value. One without entries
    // still fills one, or all later vertices would shift.
    const int32_t copies = spread ? std::max(1, entries.end - entries.begin) : 1;
    for (int32_t i = 0; i < copies; ++i) out.set(at++, value);
  }
}

template <class Column>
void fill_own(const KN_VertexAttrStore& store, const Column& column,
              KN_GeometryArray<typename Column::Value>& out) {
  // The loop writes nothing for such a vertex; where there are entries, it overwrites this value.
  if (out.count) out.set(0, Column::kMissing);  // of a lone vertex without entries
  for (int32_t i = 0; i < store.entries; ++i) {
    typename Column::Value value;
    out.set(i, column.read(store.entry(i), value) ? value : Column::kMissing);
  }
}

template <class Column>
void read_column(const KN_VertexAttrStore& store, const Column& column, Rule rule,
                 const KN_VertexReading& reading, KN_GeometryArray<typename Column::Value>& out) {
  using Value = typename Column::Value;
  const KN_SourceFeature& source = reading.source;
  const auto any = [](OvClassKey) { return true; };
  // The sign of a key only tells whether it opens a vertex, so the feature number is compared
  // without it.
  const auto of_source = [&](OvClassKey key) {
    const bool in_layer = source.layer == 0 || ov_key_layer(key) == source.layer;
    return in_layer && ov_key_feature(ov_key_abs(key)) == source.number;
  };
  const auto of_others = [&](OvClassKey key) { return ov_key_layer(key) != source.layer; };
  // Lets each later value replace the one before, so the last one wins.
  const auto always = [](Value, Value) { return true; };
  const auto unless_first_counts = [](Value, Value) { return !Column::kFirstOfSourceCounts; };
  const auto fill_by = [&](auto wanted, auto replaces) {
    fill(store, reading.spread, out, [&](Entries entries) {
      Value value = Column::kMissing;
      pick(store, column, entries, wanted, replaces, value);
      return value;
    });
  };

  switch (rule) {
    case Rule::minimum:
      return fill_by(any, std::less<Value>());
    case Rule::source:
      return fill(store, reading.spread, out, [&](Entries entries) {
        Value value = Column::kMissing;
        // Another source steps in only where the feature's own source has no entry at all. If it
        // has one without a value, the vertex stays missing.
        if (reading.methods.outruns_source && !has_entry(store, entries, of_source))
          pick(store, column, entries, any, unless_first_counts, value);
        else
          pick(store, column, entries, of_source, unless_first_counts, value);
        return value;
      });
    case Rule::none:
      return fill(store, reading.spread, out, [](Entries) { return Column::kMissing; });
    case Rule::own:
      return fill_own(store, column, out);
    case Rule::others:
      return fill(store, reading.spread, out, [&](Entries entries) {
        Value value = Column::kMissing;
        // The last value from another layer wins; the source's own serves only when no other layer
        // has one.
        if (!pick(store, column, entries, of_others, always, value))
          pick(store, column, entries, of_source, unless_first_counts, value);
        return value;
      });
    default:
      return fill_by(any, std::greater<Value>());
  }
}

KN_STATUS vertex_count_status(const KN_VertexAttrStore& store) {
  return store.has_z ? KN_STATUS_VERTEX_Z : store.has_m ? KN_STATUS_VERTEX_M : KN_STATUS_VERTEX_IDS;
}

}  // namespace

void KN_VertexAttrStore_Index(KN_VertexAttrStore& store, int32_t vertices, KN_MemoryCache* cache) {
  // One place more than there are vertices, so that the entries of vertex v run from first[v] up
  // to first[v + 1], for the last vertex too.
  store.first_entry.resize(vertices + 1, cache);
  int32_t* const first = store.first_entry.words();
  int32_t opened = 0;
  for (int32_t i = 0; i < store.entries; ++i) {
    const OvClassKey key = *store.entry(i);
    // A negative key with feature number 0 opens a vertex as well. Entries that open, add and open
    // give 0, 2 and the end 3 for two vertices.
    if (key < 0 && ov_key_feature(key) != 0) {
      if (i == 0) throw KN_STATUS_FIRST_SOURCE;
      continue;
    }
    // Checked before the write, which would otherwise take the place of the end and then run past
    // the array.
    if (opened == vertices) throw vertex_count_status(store);
    first[opened++] = i;
  }
  // A single vertex may come without entries. It gets the empty range 0 to 0 and reads as missing.
  if (store.entries == 0 && vertices == 1) first[opened++] = 0;
  if (opened != vertices) throw vertex_count_status(store);
  first[vertices] = store.entries;
}

void KN_VertexAttrStore_Get_Z(const KN_VertexAttrStore& store, const KN_VertexReading& reading,
                              KN_GeometryArray<double>& z) {
  const GridColumn column{1, reading.model.z, reading.model.rounding};
  const Rule rule = z_rule(reading.methods.z);
  // The mean needs ranks and division, so it does not go through the rules shared with
  // identifiers.
  if (rule != Rule::mean) return read_column(store, column, rule, reading, z);
  fill(store, reading.spread, z,
       [&](Entries entries) { return ranked_mean(store, column, entries); });
}

void KN_VertexAttrStore_Get_M(const KN_VertexAttrStore& store, const KN_VertexReading& reading,
                              KN_GeometryArray<double>& m) {
  // M is at word 1, right after the key, or at word 3 when the two words of Z come before it.
  const GridColumn column{1 + 2 * store.has_z, reading.model.m, reading.model.rounding};
  read_column(store, column, plain_rule(reading.methods.m, reading.spread), reading, m);
}

void KN_VertexAttrStore_Get_ID(const KN_VertexAttrStore& store, const KN_VertexReading& reading,
                               KN_GeometryArray<int32_t>& ids) {
  // The identifier is the last word of an entry: word 5 of 6 with both Z and M, word 1 of 2 with
  // neither.
  const IdColumn column{store.entry_words() - 1};
  read_column(store, column, plain_rule(reading.methods.ids, reading.spread), reading, ids);
}
