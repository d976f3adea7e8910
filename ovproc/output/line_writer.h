#pragma once

// Writes lines into the open sinks. A line becomes one record or row; in a coverage, whose arcs
// hold only so many vertices, it may become several arcs, each with a chain number of its own.

#include <span>

#include "ovproc/output/sinks.h"

// The halves at which a line enters its segments, one after the other.
using OvLine = std::span<OvHalfSegment* const>;

class OvLineWriter {
 public:
  explicit OvLineWriter(OvWorkArea& work);

  // Passes over a line of which no more than a point would reach the channels.
  void write(OvLine line);

  // Writes what is complete only after the last line, and logs what has been written.
  void finish();

 private:
  void start_chain(const OvHalfSegment& from);
  bool add_vertex(const OvHalfSegment& from, bool is_last);
  void end_chain(const OvHalfSegment& to);
  void end_line(const OvHalfSegment& to);
  void add_to_shape(const OvPoint& at);
  void write_shape();
  void write_areas_beside(const OvClassList& left, const OvClassList& right);
  void refer_to_areas(const OvClassList& areas, int32_t side);
  using Refer = void (*)(OvWorkArea& work, int32_t chain, int32_t layer, int32_t feature);
  void refer_to_sources(Refer refer);

  OvWorkArea& work_;
  const OvSinkPlan& plan_;
  const bool joins_shapes_;  // all lines are parts of one shape

  OvArc chain_{};
  const OvHalfSegment* chain_start_ = nullptr;  // its segment names the chain's sources
  bool starts_part_ = false;                    // of the shape, with the next vertex
  int32_t shapes_ = 0;
};
