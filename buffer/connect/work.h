#pragma once

// Lines that meet end to end are buffered as one. This is the graph of their ends and the walk that
// finds such chains in it. Only ends make nodes: an end on the middle of another line is free.
//
//   add the arcs, KN_LineConnectWork_Build, KN_LineConnectWork_Next_Chain until there is none
//
// Afterwards any thread may ask how many ends meet at a place.

#include <compare>
#include <vector>

#include "buffer/parameters.h"
#include "runtime/coord_conversion.h"

// Where an arc ends, on the grid. Ends at one (x, y) share a node; they meet when all is equal.
struct KN_ConnectPoint {
  int64_t y, x;
  int64_t m = OV_GRID_NULL;
  int32_t point_id = 0;

  auto operator<=>(const KN_ConnectPoint&) const = default;
};

// A part of a line. Of each pair the first is at its start.
struct KN_ConnectArc {
  int32_t record;  // in the run's results; of equal ways on, the lower one is taken
  int32_t points;
  KN_BufferValues values;
  KN_ConnectPoint ends[2];
  double angles[2];  // in degrees, at which it would run on beyond its ends

  int32_t nodes[2] = {}, entries[2] = {};  // set by the build
};

// An end of an arc at its node.
struct KN_ConnectEntry {
  int32_t arc, end;
  int32_t count;  // of the ends that meet there: 1 at a free end
  bool open = true;
};

struct KN_ConnectNode {
  int64_t y, x;
  int32_t count;  // of its first end
  int32_t first_entry;
  int32_t visited_by = 0;  // the number of the last one-sided chain that has reached it
};

struct KN_LineConnectWork {
  KN_OPTION side;
  bool keeps_parallel_connectors;  // see KN_ConnectChain
  OvCoordConversion mapping{};     // to the grid of the ends
  std::vector<KN_ConnectArc> arcs{};

  std::vector<KN_ConnectNode> nodes{};     // by y and x
  std::vector<KN_ConnectEntry> entries{};  // by node and record

  // The walk sweeps over the nodes twice, and starts chains only at free ends the first time.
  int32_t chains = 0, walk_node = 0, entries_taken = 0;
  bool first_sweep = true;
};

// Makes nodes and entries of the arcs.
void KN_LineConnectWork_Build(KN_LineConnectWork& work);

struct KN_ConnectLink {
  int32_t arc;
  bool reversed = false;
  bool connector = false;
};

// Arcs with equal values that follow each other as straight as can be. Every arc is in one chain.
//
// For one side all arcs keep their direction, and a chain comes to no node twice. It may also begin
// and end with a connector: an arc of another chain, with which its buffer covers the corner
// between the two. The last is left out when it leaves within 0.3 degrees of straight back along
// the direction in which the first arc ends, unless the work keeps such connectors.
struct KN_ConnectChain {
  std::vector<KN_ConnectLink> links;
  KN_BufferValues values;
};

// False when no arc is left.
bool KN_LineConnectWork_Next_Chain(KN_LineConnectWork& work, KN_ConnectChain& chain);

// How many ends meet at a place; 0 where no arc ends.
int32_t KN_LineConnectWork_Count_At(const KN_LineConnectWork& work, double x, double y);
