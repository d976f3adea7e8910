#pragma once

// The points and lines that overlays of lines with lines and of points with anything leave, and
// those of the generators.
//
// An element is drawn like the source of its first reference, and one without a reference is not
// written: a clip leaves those of the overlay class so. A feature has a row for each source in
// layer 1 or 2, whose images are the writer's first two; references to a tile's layer are passed
// over. Lines carry parentage, points none.

#include <array>
#include <functional>
#include <optional>

#include "writers/write_back.h"

struct KN_ElementOutput {
  KN_FTYPE kind;    // points from the request's node references, or lines from those of its arcs
  bool multi_part;  // one feature of all elements with the same sources, which must be indexed
  KN_VertexMethods methods;
  std::optional<std::array<KN_FTYPE, 2>> layers{};  // the kinds of their features; without, no rows
};

// Where the features go. Only `take` is required.
struct KN_ElementSink {
  KN_FeatureSink take;

  // Before that: each record that it is made of, and each source, in the order of its rows.
  std::function<void(const KN_ResultHeader& header, bool reversed)> note_part{};
  std::function<void(const KN_RefRecord& source)> note_source{};
};

// Follows KN_Write_Start for the output class.
void KN_Write_Elements(KN_ResultWriter& writer, const KN_ElementOutput& output,
                       const KN_ElementSink& sink);

// Under the Z method KN_ADJUST_SPREAD the record of a single point may hold several vertices, one
// above the other. Makes the writer's feature a line of them if so, and says whether it did.
bool KN_Write_Point_As_Upright_Line(KN_ResultWriter& writer);

// Add every record of a run to the class, without rows; the references are loaded. Points from an
// image of plain XY get neither Z nor M, and the host is not asked for them.
void KN_Write_Generate_Points(KN_ResultWriter& writer, KN_Class& output);
void KN_Write_Generated_Lines(KN_ResultWriter& writer, KN_Class& output);
