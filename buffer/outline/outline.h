#pragma once

// The raw outline of a buffer: one closed line on the grid that runs clockwise around a line or a
// point. It may cross itself. The buffer is what it runs around at least once; a dissolve finds
// that.
//
// An outline is collected here, vertex by vertex, may be rid of loops (deloop.h), and is then
// handed to the run's output as one line record. Whatever draws outlines throws the OvprocStatEnum
// of a failure.

#include <span>
#include <vector>

#include "ovproc/input/feature_record.h"

// What is buffered. Values and sources are empty, or have an entry, maybe null, for each point.
struct OvBufferLine {
  std::span<const OvCoord> points;
  std::span<OvAttrList* const> values = {};
  std::span<const OvClassList* const> sources = {};  // of the segment that leaves the point

  int32_t last() const { return static_cast<int32_t>(points.size()) - 1; }
  bool closed() const { return points.front() == points.back(); }

  // The first source of a segment, or 0.
  OvClassKey key(int32_t segment) const {
    const OvClassList* list = sources.empty() ? nullptr : sources[segment];
    return list && !list->empty() ? list->first->key : 0;
  }
};

struct OvOutlineVertex {
  OvPoint at;
  int32_t label;     // of the segment that leaves it: a source, the negative number of an arc, or 0
  int32_t from = 0;  // the point of the line that gave it
  int32_t values_from = from;  // and the one whose values it has
  bool on_line = false;  // it belongs to the side along which a one-sided outline follows the line
};

// About the distance that doubles still resolve within an extent.
double ov_buffer_precision_tolerance(const KN_Mbr& extent);

class OvOutline {
 public:
  // The run must have its mapping to the grid. Points nearer than ten times `precision` are one.
  OvOutline(OvWorkArea& work, double precision) : work(work), precision(precision) {}

  OvPoint to_grid(const OvCoord& at) const;
  OvCoord from_grid(const OvPoint& at) const;

  // Appends a vertex. One that repeats the last is dropped, and leaves that its label.
  void emit_vertex(const OvCoord& at, int32_t from, int32_t label = 0);

  // The same without that test.
  void emit_point(const OvCoord& at, int32_t from, int32_t label = 0, bool on_line = false);

  // Returns to the very first vertex.
  void close();

  // Labels for arcs. The first kind counts down from -100 in every run. The second is taken from
  // the request's counter, which all runs of an operation share.
  int32_t next_own_label() { return --label_; }
  int32_t next_shared_label();
  int32_t current_label() const { return label_; }

  // Writes the vertices as the next line record, and starts anew. With `labels_are_sources` the
  // labels become its parentage. Its two tags are the first and last vertex that are on the line.
  void write(const OvBufferLine& line, bool labels_are_sources);

  OvWorkArea& work;
  const double precision;
  std::vector<OvOutlineVertex> vertices;

  // An arc that has another label besides, which was taken before.
  struct {
    int32_t label = 0, other = 0;
  } double_arc;

 private:
  bool repeats_last(const OvCoord& at) const;

  OvCoord first_{}, last_{};  // as they were emitted
  int32_t label_ = -99;
};
