#pragma once

// Keeps host features in record channels, so that tracks and chunks can read them again and again
// without the host, and so that tracks can leave output points for the caller's thread.
//
// A feature is known by its class's number in the graph and its identifier. Nothing here depends on
// or changes the context's current channel cache. Tracks read through views of their own, or add
// points, never both to one cache; one that they share for adding needs KN_HostLock.

#include <vector>

#include "host/add_feature.h"
#include "request/result_writer.h"
#include "runtime/channels.h"

constexpr int32_t kMostCachedClasses = 100;

// Follows features that come one after the other and look alike: the same number of segments and
// the same lower left corner. A run counts once a different feature has ended it.
struct KN_AlikeRuns {
  int32_t longest = 0;

  int32_t current = 0;
  int32_t segments = 0;
  double xmin = DBL_MAX, ymin = DBL_MAX;
};

void KN_AlikeRuns_Add(KN_AlikeRuns& runs, int32_t segments, const KN_Mbr& envelope);

struct KN_TileFeatureCache {
  KN_ClassImage image;     // its graph numbers the classes
  KN_ResultWriter reader;  // owns the feature that was read last

  // Of all adds, repeated ones too.
  int32_t features = 0;
  int64_t segments = 0;
  KN_AlikeRuns alike;
  int64_t highest_ids[kMostCachedClasses + 1] = {};  // by class number; never below 0

  std::vector<bool> added_twice[3];  // areas, lines and points, by their numbers in the image
  int32_t next_point_record = 0;

  // An empty cache in the channel cache of a slot, which must outlive it. Throws
  // KN_STATUS_NO_SUCH_SLOT for no such slot, KN_STATUS_NO_CHANNEL_CACHE for an empty one, and what
  // opening a class image's tables throws.
  KN_TileFeatureCache(KN_Graph& graph, int32_t slot);
  KN_TileFeatureCache(KN_Graph& graph, KN_ChannelCache& channels);  // the same outside the slots
};

// ---- Adding. Failures are those of a class image (host/add_feature.h).

enum KN_CacheAdd : int32_t {
  KN_CACHE_ADDED = 1,     // the first add of its key
  KN_CACHE_REPLACED = 2,  // the second: the shape is the new one, the attributes stay
  KN_CACHE_IGNORED = 3,   // any later one
};

// Keeps shape, parentage and first attribute row of an area, line or point. Throws
// KN_STATUS_TOO_MANY_CLASSES for a class number above the limit and KN_STATUS_CACHED_KIND for
// another kind.
KN_CacheAdd KN_TileFeatureCache_Add_Feature(KN_TileFeatureCache& cache, const KN_FeatureClass& cls,
                                            const KN_Feature& feature);

// Keeps a point or multipoint with all its rows, and never calls the host. Further points under a
// key that is there already share its rows.
void KN_TileFeatureCache_Add_Point_PRL(KN_TileFeatureCache& cache, const KN_FeatureClass& cls,
                                       const KN_Feature& feature);

// ---- Reading. A feature belongs to the cache and is valid until the next read or release; the
// caller may change its fields. Adds may come in between. Throws KN_STATUS_RESULT_RECORD or
// KN_STATUS_ATTRIBUTE_READ when a record cannot be read.

// A class as the graph's list describes it, without asking the host. Throws
// KN_STATUS_CLASS_NOT_IN_GRAPH for no such number, KN_STATUS_NO_FEATURE_KIND for a type code that
// names no kind, and KN_STATUS_WEIGHT or KN_STATUS_RANK for weight and rank.
KN_FeatureClass KN_Graph_Describe_Class(const KN_Graph& graph, int32_t class_number);

// Of a class as it was added, which the graph's list need not know. Null for a key that is not
// there and for a feature without parts. Points come back as multipoints. Repeated vertices of a
// shape that has M or identifiers but no Z stay out. Throws KN_STATUS_CACHED_KIND for a class of
// errors.
KN_Feature* KN_TileFeatureCache_Get_Feature(KN_TileFeatureCache& cache, const KN_FeatureClass& cls,
                                            int64_t id);

// Lets KN_TileFeatureCache_Next_Point begin at the first point again.
void KN_TileFeatureCache_Start_Read(KN_TileFeatureCache& cache);

// The points in the order in which they were added; null at the end. With KN_OPTION_PARTS_SINGLE a
// feature is its first point, else a multipoint.
KN_Feature* KN_TileFeatureCache_Next_Point(KN_TileFeatureCache& cache, KN_OPTION parts);

// Gives back the room that the feature read last takes.
void KN_TileFeatureCache_Release_Feature(KN_TileFeatureCache& cache);

// Lets a track read what KN_TileFeatureCache_Add_Feature has kept, without waiting for other
// tracks. Nothing is added to the cache while a view lives.
class KN_TileFeatureView {
 public:
  // Takes KN_InputLock for a moment. Throws as KN_ChannelCache_View does.
  KN_TileFeatureView(KN_TileFeatureCache& cache, KN_Context& track);

  // As KN_TileFeatureCache_Get_Feature; the feature belongs to the view.
  const KN_Feature* get(const KN_FeatureClass& cls, int64_t id);

 private:
  KN_TileFeatureCache& cache_;
  KN_ChannelCache channels_;
  KN_ClassImage tables_;  // those of the cache's image, in `channels_`
  KN_ResultWriter reader_;
};
