/*
 * Turns the heights that a line has at a point into line records of one vertex. The visits of the
 * line at that vertex are read in list order, cut where their sequence jumps, and gathered in
 * visits_ until the stretch ends. A stretch with two or more heights takes the next chain number,
 * and the references to the line and the point then go out under it.
 */
#include "ovproc/output/line_paths.h"

#include <cmath>

#include "ovproc/output/sinks.h"
#include "ovproc/output/store_vertices.h"

namespace {

// Visits of a line that lie farther apart along it do not belong to one path.
constexpr double kLongestStep = 1;

class PathWriter {
 public:
  explicit PathWriter(OvWorkArea& work) : work_(work) {}

  void write_vertex(const OvVertex& vertex) {
    for (const OvClassEntry* point = vertex.classes->first; point; point = point->next) {
      if (!ov_key_is(work_, point->key, OvKind::point)) continue;
      for (int32_t i = 0; i < ov_entry_count(*point); ++i)
        write_point(vertex, ov_key_feature(point->key));
    }
  }

 private:
  void write_point(const OvVertex& vertex, int32_t point) {
    const OvLineRepeats repeats(*vertex.classes);
    OvValueSearch values(vertex);
    for (const OvClassEntry* line = vertex.classes->first; line; line = line->next) {
      if (!ov_key_is(work_, line->key, OvKind::line) || repeats.has(line->key)) continue;
      // The visits are looked up and compared by the key without its sign.
      const OvClassKey key = ov_key_abs(line->key);
      write_line(vertex, point, key, values.find(key));
    }
  }

  void write_line(const OvVertex& vertex, int32_t point, OvClassKey line,
                  const OvVertexAttr* visit) {
    const OvVertexAttr* last = nullptr;
    for (; visit && visit->key == line; visit = visit->next) {
      // The gap is measured from the visit before, even if that one had no height. Sequences 4, 5
      // and 7 make two stretches: 5 follows 4 at a distance of 1, but 7 lies 2 further on.
      if (last && std::fabs(visit->sequence - last->sequence) > kLongestStep)
        end_path(vertex, point, line);
      last = visit;
      if (ov_is_height(*visit)) visits_.push_back(*visit);
    }
    end_path(vertex, point, line);
  }

  void end_path(const OvVertex& vertex, int32_t point, OvClassKey line) {
    if (visits_.size() > 1) write_path(vertex, point, line);
    visits_.clear();
  }

  void write_path(const OvVertex& vertex, int32_t point, OvClassKey line) {
    // The copies still point into the vertex's own list. They are linked only now, as push_back
    // may move them while visits_ grows.
    for (std::size_t i = 1; i < visits_.size(); ++i) visits_[i - 1].next = &visits_[i];
    visits_.back().next = nullptr;
    const OvAttrList values{&visits_.front(), &visits_.back()};
    ov_output_write_path(work_, vertex.at, values, ov_key_feature(line));

    // refer_to reads the number from the run's chain counter, so the path has to be written first.
    refer_to(line);
    for (const OvClassEntry* entry = vertex.classes->first; entry; entry = entry->next)
      if (ov_key_is(work_, entry->key, OvKind::point) && ov_key_feature(entry->key) == point)
        refer_to(entry->key);
  }

  void refer_to(OvClassKey source) {
    if (!ov_output_plan(work_).arc_refs) return;
    ov_output_write_arf(work_, work_.numbers.chains, ov_key_layer(source), ov_key_feature(source));
  }

  OvWorkArea& work_;
  std::vector<OvVertexAttr> visits_;
};

}  // namespace

void ov_output_3d_paths(OvWorkArea& work) {
  if (!ov_output_plan(work).channels) return;
  PathWriter writer(work);
  ov_output_each_vertex(work, ov_yskip_next_node_vertex, [&](const OvVertex& vertex, OvHalves) {
    if (vertex.classes) writer.write_vertex(vertex);
  });
}

void ov_output_write_path(OvWorkArea& work, const OvPoint& at, const OvAttrList& values,
                          int32_t tag) {
  ++work.numbers.chains;
  ov_output_line_add_vertex(work, {.at = at, .values = &values}, tag);
  ov_output_write_record(work, OvSlot::line);
}
