#pragma once

// A class of features that lives inside the engine: large operations keep their input and their
// intermediate results in one. Features are added as if they were the host's, lie in the channel
// cache of a slot, and come back one at a time, in the order of their arrival or by identifier.
//
//   knfeaturecache cache(cls, slot);
//   knfeaturecache_Add_Feature(cache, feature);   as often as there are features
//   knfeaturecache_Finish(cache);
//   while (KN_Feature* feature = knfeaturecache_Next_Feature(cache)) ...
//
// Adding and reading name the cache's own channels, whichever slot is current, and leave the
// current one alone. One thread at a time uses a cache. The slot and the host's class must outlive
// it, and so must the memory cache that the context held at the last finish. Failures are thrown.

#include "host/add_feature.h"
#include "ovproc/base/weeding.h"
#include "request/result_writer.h"
#include "runtime/block_cache.h"

struct knfeaturecache {
  KN_Class& cls;  // the host's class whose kind of features this holds
  KN_FeatureClass description;
  bool has_z = false, has_m = false;  // of that class

  // Holds the features and keeps their extent. Once finished it can be the input of a run.
  KN_BlockPtr<KN_ClassImage> image;

  // Of what was added.
  int32_t features = 0;
  int64_t segments = 0;
  int64_t largest_id = 0;
  bool has_parentage = false, has_point_ids = false;

  // Set by a finish.
  KN_BlockPtr<KN_ResultWriter> reader;  // owns the feature that was read last
  bool keeps_parentage = true;
  std::optional<OvWeeding> weeding;  // of lines as they are read, with its counts
  int32_t next_record = 0;
  bool at_end = true;

  // Throws KN_STATUS_NO_SUCH_SLOT for a slot that is not 1 to 5, KN_STATUS_NO_CHANNEL_CACHE for an
  // empty one, KN_STATUS_FEATURE_KIND for a class of errors, and what the host answers about the
  // class. The slot is one of the class's context, or of a private one.
  knfeaturecache(KN_Class& cls, int32_t slot);
  knfeaturecache(KN_Class& cls, KN_Context& context, int32_t slot);
};

// ---- Adding

// What a cache keeps of a feature that has rows. One without comes back without.
constexpr KN_AddOptions KN_CACHE_FIRST_ROW{};
constexpr KN_AddOptions KN_CACHE_ALL_ROWS{.attributes = KN_KeptAttributes::all_rows};
constexpr KN_AddOptions KN_CACHE_BUFFER{.zone = 0};  // the first row, and no marked parts

// The feature stays the caller's. Its identifier must be new to the cache.
void knfeaturecache_Add_Feature(knfeaturecache& cache, const KN_Feature& feature,
                                const KN_AddOptions& kept = KN_CACHE_FIRST_ROW);

// Two numbers that go with a line of the cache; false when it has none. Setting them throws
// KN_STATUS_NOT_CACHED for a line that was not added.
void knfeaturecache_Set_Feature_Values(knfeaturecache& cache, const KN_Feature& line, double a,
                                       double b);
bool knfeaturecache_Get_Feature_Values(knfeaturecache& cache, const KN_Feature& line, double& a,
                                       double& b);

// ---- Reading
//
// A feature comes back with both identifiers and the rows that were kept. It belongs to the cache
// and is valid until the next read, release or finish. A feature without parts never comes back.

// Makes the cache readable from its first feature. May be repeated, also after further adds.
void knfeaturecache_Finish(knfeaturecache& cache, bool keeps_parentage = true);

// The same with parentage, and until the next finish areas come back clipped to the window
// (polygon_clip.h), without parts when nothing is left. Reading one with point identifiers throws
// KN_STATUS_CLIP_POINT_IDS.
void knfeaturecache_Finish_With_Mode(knfeaturecache& cache, const KN_ClipWindow& clip);

// The same without parentage, and until the next finish lines come back weeded, but for the parts
// that have Z, M, identifiers or parentage.
void knfeaturecache_Finish_Geodesic(knfeaturecache& cache, const OvGlobe& globe,
                                    double chord_height);

// Null at the end, and from when any read has reached the last feature until the next finish.
KN_Feature* knfeaturecache_Next_Feature(knfeaturecache& cache);

// The same for areas and lines that are to be written to the cache's class (else
// KN_STATUS_CACHED_KIND). With `asks_host` the context learns anew whether a class of areas has Z
// and M values.
KN_Feature* knfeaturecache_Next_Feature_For_Class(knfeaturecache& cache, bool asks_host);

// The next areas as one, with the rows of all and no identifiers. It takes all that are left,
// unless with `most_segments` or more it would outgrow the memory cache.
// KN_STATUS_EMPTY_CACHED_RING for a ring without vertices.
KN_Feature* knfeaturecache_Next_Area_Batch(knfeaturecache& cache, int32_t most_segments);

// Needs one finish, but finds what was added after it too. Null for a feature without parts;
// KN_STATUS_NOT_CACHED for an identifier that was never added.
KN_Feature* knfeaturecache_Get_Feature(knfeaturecache& cache, int64_t id);

// The same for an area that is to be written to the cache's class; KN_STATUS_CACHE_NOT_AREAS for
// other kinds.
KN_Feature* knfeaturecache_Get_Area_Feature(knfeaturecache& cache, int64_t id);

// Gives back the memory of the feature that was read last, before the next read would.
void knfeaturecache_Release_Feature(knfeaturecache& cache);
