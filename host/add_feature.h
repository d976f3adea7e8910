#pragma once

// Adding a feature to a class image: it is numbered in its kind's identifier map, its shape becomes
// geometry records, its attributes attribute records. The tables of its kind must be open.
//
// While features are added the host is asked now and then whether to go on; its refusal is thrown.
// A feature that fails leaves behind what it had written so far.

#include <optional>

#include "host/class_image.h"

struct KN_PartIndex;

// That question by itself, for long work that adds nothing: it is put only when it is time.
void KN_ClassImage_Poll(KN_ClassImage& image);

// The class that a feature comes from.
struct KN_FeatureClass {
  int32_t number;  // in the graph's class list, or beyond it
  int32_t kind;    // of KN_FTYPE
  double weight;
  int32_t xy_rank;
};

// An open class as its graph knows it. Throws the status of a lookup that fails.
KN_FeatureClass KN_Class_Describe(KN_Class& cls);

// The same under a given number, whether or not the graph lists the class.
KN_FeatureClass KN_Class_Describe(KN_Class& cls, int32_t number);

// The class's entry in the graph's list tells point classes from multipoint classes by the shape
// that came last. Adding a point with attributes notes it there, except on a track: tracks
// share the list, and their input was noted when it was fetched.
void KN_ClassImage_Note_Shape_Type(KN_ClassImage& image, const KN_FeatureClass& cls,
                                   const int32_t* shape);

enum class KN_KeptAttributes {
  none,       // the geometry alone counts: neither flat Z values nor shape types are remembered
  first_row,  // in the kind's attribute table, under the feature's number
  all_rows,   // in the attribute-row table
};

// What a write-back does with a feature: the mode of its entry in the identifier map.
enum KN_WRITE_BACK : int32_t {
  KN_WRITE_IF_CHANGED = 1,  // the host has it as the image does
  KN_WRITE_UPDATE = 2,      // the host has an older shape
  KN_WRITE_ADD = 3,         // the host has only given its identifier
};

// The rows that an image keeps of a feature in that mode.
constexpr KN_KeptAttributes KN_Kept_In_Mode(int32_t mode) {
  return mode == KN_WRITE_IF_CHANGED ? KN_KeptAttributes::first_row : KN_KeptAttributes::all_rows;
}

struct KN_AddOptions {
  KN_KeptAttributes attributes = KN_KeptAttributes::first_row;
  int32_t mode = 0;                // kept in the identifier map
  int32_t values[2] = {};          // kept in every record of a line or area
  std::optional<uint16_t> zone{};  // for buffers: in every record; leaves out marked parts
  bool takes_open_rings = false;   // for areas that are no class's; those with a zone always do
};

// Gives the feature's number. A feature that is added twice keeps its number, and its geometry is
// there twice. Error features take no options. Answers 0 and adds nothing for an unknown kind.
int32_t KN_ClassImage_Add_Feature(KN_ClassImage& image, const KN_FeatureClass& cls,
                                  const KN_Feature& feature, const KN_AddOptions& options = {});

// Adds the geometry of an error under a number that the caller has drawn.
void KN_ClassImage_Add_Error(KN_ClassImage& image, int32_t kind, int32_t number,
                             const KN_Feature& feature, double weight);

// For relations, which look at the parts of lines and the points of multipoints one by one. A line
// is numbered as a point too, and that number counts.
int32_t KN_ClassImage_Add_Line_Parts(KN_ClassImage& image, const KN_FeatureClass& cls,
                                     const KN_Feature& feature, KN_PartIndex& index);
int32_t KN_ClassImage_Add_Point_Parts(KN_ClassImage& image, const KN_FeatureClass& cls,
                                      const KN_Feature& feature, KN_PartIndex& index);
