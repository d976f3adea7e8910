#pragma once

// What the engine derives from the host's graphs and classes. Class numbers are positions in a
// graph's class list, counted from 1.

#include <span>
#include <string_view>

#include "glenvor/host_data.h"
#include "runtime/context.h"

// The text of a fixed-size field, which a host may have filled to its end.
template <std::size_t size>
std::string_view KN_Text(const char (&field)[size]) {
  const std::string_view whole(field, size);
  return whole.substr(0, whole.find('\0'));
}

// The kind that a class's type code names; throws KN_STATUS_NO_FEATURE_KIND when it names none.
KN_FTYPE KN_Class_Kind(int32_t type);

// The graph's class list; empty when the host gave none.
std::span<KN_ClassName* const> KN_Graph_Class_List(const KN_Graph& graph);

// The list's entry of that number, or null: loaded features may carry numbers beyond the list.
KN_ClassName* KN_Graph_Class_Entry(const KN_Graph& graph, int32_t number);

// The rank of a class's values: 1 where the list has none. Throws KN_STATUS_STORED_RANK above 63.
int32_t KN_Graph_Class_Rank(const KN_Graph& graph, int32_t number);

// The number of the first entry with the class's name; KN_STATUS_CLASS_NOT_IN_GRAPH when dataset,
// graph or name do not match. The second form also asks for the class's type code.
KN_Status KN_Graph_Get_Class_Number(const KN_Graph& graph, const KN_Class& cls, int32_t& number);
KN_Status KN_Graph_Get_Class_Number_Of_Kind(const KN_Graph& graph, const KN_Class& cls,
                                            int32_t& number);

// The weight and XY rank that the class's features get, with 0 read as 1. A class that brings a
// rank gives it to its entry in the graph's list, unless that is ranked already. KN_STATUS_WEIGHT
// for a weight and KN_STATUS_RANK for a rank out of range.
KN_Status KN_Class_Get_Weight_And_Rank(const KN_Class& cls, double& weight, int32_t& xy_rank);

// Ranks the class's entry anew and gives its old rank.
KN_Status KN_Graph_Swap_Class_Rank(KN_Graph& graph, const KN_Class& cls, uint32_t rank,
                                   uint32_t& old_rank);

// Writes the numbers of added, updated and deleted features to standard output and the engine log,
// while logging is on and the context wants the report.
void KN_Context_Report_Feature_Counts(const KN_Context& context);
