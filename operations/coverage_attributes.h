#pragma once

// The host's attributes in the tables of a coverage that is being built. Failures are thrown as a
// KN_STATUS; the caller commits.

#include "platform/coverage_library.h"
#include "request/result_writer.h"

// What the type of a class means to a coverage.
enum class KN_CoverageRole : int32_t {
  regions = KN_CLASS_AREAS,
  polygons = KN_CLASS_POLYGONS,
  routes = KN_CLASS_LINES,
  arcs = KN_CLASS_ARCS,
  labels = KN_CLASS_POINTS,
  nodes = KN_CLASS_NODES,
};

inline KN_CoverageRole KN_Coverage_Role(const KN_ClassName& cls) {
  return KN_CoverageRole{cls.type};
}

// The coverage, and whether it has neither lines nor areas: its nodes are then points.
struct KN_CoverageTarget {
  Coverage& coverage;
  bool of_points;
};

// Gives the class's table an item for each attribute of the feature's first row that has a use for
// one. A name that is taken gets the class's name in front, and then a digit behind.
void KN_Coverage_Define_Items(const KN_CoverageTarget& target, const KN_ClassName& cls,
                              const KN_Feature& feature);

// Gives the elements that came from the classes of a role the attributes of their sources, which
// lie in the writer's first image. Routes are those of the second pass, all others those of the
// first, whose parentage must still be there.
void KN_Coverage_Set_Attributes(const KN_CoverageTarget& target, KN_ResultWriter& writer,
                                KN_CoverageRole role);
