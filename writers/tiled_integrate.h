#pragma once

// The writers of a tiled integration. What lies clear of a tile's borders goes to the host as in
// any integration. Any other feature takes three steps:
//
//   the tile's sink stages all of it, as the tile has integrated it
//   a clip writer reads back what lies in the tile, and leaves that piece in a seam image
//   after the last tile a seam writer gives the source what its pieces make together
//
// Classes are opened and closed one by one, and none stays open. Failures are thrown.

#include <map>

#include "tiling/base/output_store.h"
#include "writers/integrate.h"

// How a loaded feature lies to its tile: KN_IdEntry::part.
enum KN_TileMark : int32_t {
  KN_MARK_CLEAR = 0,      // no other tile loads it
  KN_MARK_CROSSING = 1,   // it meets the tile, and others may load it
  KN_MARK_NEIGHBOUR = 2,  // it only lies near: whether it has vanished is for others to say
};

// The pieces of one kind that all tiles have left.
struct KN_IntegratedPieces {
  KN_ClassImage& seam;  // they are in its first store

  struct Source {
    int32_t class_number;
    int64_t id, second_id, related_id;

    bool operator==(const Source&) const = default;
  };
  std::vector<Source> sources = {};  // of the piece with sequence n at n - 1

  // What all tiles have noted: how often a source has each place, by X and Y.
  std::map<KN_Source, std::map<std::pair<double, double>, int32_t>> places = {};
};

// What one writer of a tile has staged, with all rows. Each arc of a line that is cut is a feature
// of its own.
struct KN_TileStage {
  KN_ClassImage& image;  // has the tables of the kind, maps rows, and has the tile
  KN_FTYPE kind;
  KN_Mbr own, near;  // the tile's ground, and that with what it reaches of its neighbours

  // Whether a line has a vertex so close behind the tile's border that the neighbour may have moved
  // it to this side. Lest each leave the line to the other, what lies there becomes spare pieces.
  bool has_spares = false;

  struct Feature {
    KN_IntegratedPieces::Source source;

    // Near the tile: the ends of a line's parts, or those points of a multipoint that it leaves to
    // its neighbours. Sorted.
    std::vector<KN_CoordPair> places;
  };
  std::vector<Feature> features = {};  // feature n of the image at n - 1
};

// ---- The steps of a tile's sink (KN_IntegrationSink)

void KN_Write_Integrate_Tiled_Update(KN_ResultWriter& writer, KN_Class& cls, int32_t source,
                                     KN_TileStage& stage);
void KN_Write_Integrate_Tiled_Add(KN_ResultWriter& writer, KN_Class& cls, int32_t line,
                                  KN_TileStage& stage);

// A crossing source is only noted in `unwritten`: another tile may have a piece of it.
void KN_Write_Integrate_Tiled_Remove(KN_Graph& graph, KN_IdMap& map, bool keeps_split_lines,
                                     KN_PairSet& unwritten);

// ---- The results of a clip, whose writer has the stage's image first. Lines and points need their
// references, indexed.

void KN_Write_Integrate_Areas_Tiled(KN_ResultWriter& writer, const KN_TileStage& stage,
                                    KN_IntegratedPieces& pieces);
void KN_Write_Integrate_Lines_Tiled(KN_ResultWriter& writer, const KN_TileStage& stage,
                                    bool are_spare, KN_IntegratedPieces& whole,
                                    KN_IntegratedPieces& split);
void KN_Write_Integrate_Points_Tiled(KN_ResultWriter& writer, const KN_TileStage& stage,
                                     KN_IntegratedPieces& pieces);

// ---- The results of a seam run. A source is updated without comparing shapes, and leaves
// `unwritten`. A line whose pieces leave a gap (cut_ends.h) stays as the host has it, and so does a
// multipoint with a point that each tile has moved into another.

void KN_Write_Integrate_Areas_Seams(KN_ResultWriter& writer, KN_IntegratedPieces& pieces,
                                    KN_PairSet& unwritten);
void KN_Write_Integrate_Lines_Seams(KN_ResultWriter& writer, KN_IntegratedPieces& pieces,
                                    KN_PairSet& unwritten);
void KN_Write_Integrate_Points_Seams(KN_ResultWriter& writer, KN_IntegratedPieces& pieces,
                                     KN_PairSet& unwritten);

// The first chain of a source updates it; each further one is added with its row.
void KN_Write_Integrate_Lines_Split_Seams(KN_ResultWriter& writer, KN_IntegratedPieces& pieces,
                                          KN_PairSet& unwritten);
