#pragma once

// The order of a table, as a list of the record's fields: OrderedBy<&Row::id, &Row::fid> sorts by
// id, then by fid, each ascending. It is the comparator that skip lists and paged skip lists take.

#include <cstddef>
#include <tuple>
#include <utility>

template <auto... Fields>
struct OrderedBy {
  static constexpr std::tuple fields{Fields...};

  template <class Record>
  constexpr int operator()(const Record& key, const Record& record) const {
    int order = 0;
    static_cast<void>((((order = three_way(key.*Fields, record.*Fields)) != 0) || ...));
    return order;
  }

 private:
  template <class Value>
  static constexpr int three_way(const Value& a, const Value& b) {
    return (b < a) - (a < b);
  }
};

// The first record whose leading key fields have these values, or null. The search starts at 0 in
// the key fields that are not given: records with negative values there lie before it. The list is
// left positioned on what it found.
template <class List, class... Values>
auto* SkipList_Find_Leading(List& list, Values... values) {
  using Order = typename List::Order;
  return [&]<std::size_t... I>(std::index_sequence<I...>) {
    typename List::RecordType key{};
    ((key.*std::get<I>(Order::fields) = values), ...);
    auto* found = list.seek(key);
    return found && ((found->*std::get<I>(Order::fields) == values) && ...) ? found : nullptr;
  }
  (std::index_sequence_for<Values...>{});
}
