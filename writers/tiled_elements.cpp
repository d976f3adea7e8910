#include "writers/tiled_elements.h"

#include <algorithm>

#include "host/graph.h"
#include "runtime/status.h"
#include "tiling/base/feature_cache.h"
#include "tiling/base/parallel_features.h"
#include "tiling/base/tile_boxes.h"
#include "writers/result_features.h"

namespace {

// The tags of a line record in the order in which it is assembled. One that has none gets 1 at both
// ends, since a seam run passes over pieces without.
KN_PieceEnds KN_End_Tags(const KN_ResultHeader& header, bool reversed) {
  const int32_t first = header.first_tag ? header.first_tag : 1;
  const int32_t last = header.last_tag ? header.last_tag : 1;
  return reversed ? KN_PieceEnds{last, first} : KN_PieceEnds{first, last};
}

class TileSink {
 public:
  TileSink(KN_ResultWriter& writer, const KN_TileOutput& output, KN_TileStatus& tile)
      : writer_(writer),
        output_(output),
        tile_(tile),
        inner_box_(KN_Tile_Inner_Box(tile, *writer.images[0]->graph)),
        asked_(output.kind == KN_FTYPE_LINE ? KN_FTYPE_LINE : output.layers[0]) {
    KN_Check(KN_Graph_Get_Class_Number(*output.cls.graph, output.cls, class_number_));
  }

  void note_part(const KN_ResultHeader& header, bool reversed) {
    reversed_ = reversed;
    if (output_.kind != KN_FTYPE_LINE) return;
    ends_.push_back(KN_End_Tags(header, reversed && output_.turns_tags));
    ends_.back().is_spare = tile_.gives_spares;
  }

  void note_source(const KN_RefRecord& ref) { sources_.push_back(&ref); }

  // What is final has been handed over by the tile's own run, and needs no spare.
  void take() {
    if (is_seam_piece() && (!tile_.gives_spares || keep_long_parts()))
      stage();
    else if (tile_.gives_spares)
      KN_ResultWriter_Release_Feature(writer_);
    else
      output_.add(writer_);
    ends_.clear();
    sources_.clear();
  }

 private:
  // Beside a line, an area's side is part of its layer word.
  static std::size_t image_of(const KN_RefRecord& ref) { return ref.layer == 1 ? 0 : 1; }

  const KN_IdEntry& entry_of(const KN_RefRecord& ref) const {
    const std::size_t image = image_of(ref);
    const KN_IdEntry* entry =
        KN_IdMap_Find_Record(writer_.images[image]->kind(output_.layers[image]).ids, ref.source);
    if (!entry) throw KN_STATUS_NO_SUCH_FEATURE;
    return *entry;
  }

  bool is_seam_piece() const {
    if (tile_.whole_extent) return false;
    if (!output_.multi_part) return KN_Shape_Outside_Mbr(writer_.feature.shape, inner_box_);
    return std::ranges::any_of(sources_, [&](const KN_RefRecord* ref) {
      return output_.layers[image_of(*ref)] == asked_ && entry_of(*ref).part != 0;
    });
  }

  // Leaves out each part that is too short to run along the border: a spare is cut close behind it,
  // where lines that meet on the border may not have parted yet. Answers whether any part is left.
  bool keep_long_parts() {
    const double least = kFlatLength * KN_Tile_Tolerance(*writer_.images[0]->graph);
    for (int32_t part = 0; part < std::ssize(ends_); ++part)
      if (KN_Write_Part_Length(writer_.assembly, part) < least) ends_[part] = {};
    return std::ranges::count(ends_, KN_PieceEnds{}) < std::ssize(ends_);
  }

  void stage() {
    KN_SeamPiece piece{writer_.feature, class_number_, output_.kind, {}, ends_};
    for (const KN_RefRecord* ref : sources_)
      piece.sources.push_back({KN_Layer_As_Written(ref->layer, reversed_), entry_of(*ref).id});
    KN_ClassImage& seam = *writer_.images[2];
    KN_Seam_Add_Piece(seam, *seam.seam_stores[output_.store - 1], tile_, std::move(piece));
    KN_ResultWriter_Release_Feature(writer_);
  }

  KN_ResultWriter& writer_;
  const KN_TileOutput& output_;
  KN_TileStatus& tile_;
  const KN_Mbr inner_box_;
  const KN_FTYPE asked_;  // the kind of the sources that decide for multi parts
  int32_t class_number_ = 0;

  // Of the feature under way.
  bool reversed_ = false;
  std::vector<KN_PieceEnds> ends_;
  std::vector<const KN_RefRecord*> sources_;
};

}  // namespace

void KN_Write_Tile_Elements(KN_ResultWriter& writer, const KN_TileOutput& output,
                            const std::function<void(const KN_ElementSink& sink)>& write) {
  KN_TileStatus* const tile = writer.images[0]->tile_status;
  if (!tile) throw KN_STATUS_NO_CURRENT_TILE;
  if (tile->gives_spares && output.kind != KN_FTYPE_LINE) return;
  KN_Write_Start(writer, output.cls);
  TileSink sink(writer, output, *tile);
  write({.take = [&](KN_ResultWriter&) { sink.take(); },
         .note_part = [&](const KN_ResultHeader& header,
                          bool reversed) { sink.note_part(header, reversed); },
         .note_source = [&](const KN_RefRecord& ref) { sink.note_source(ref); }});
}

KN_FeatureSink KN_Sink_Delay_Points(KN_Class& cls, KN_TileFeatureCache& delayed) {
  return [&delayed, info = KN_Class_Get_Run_Info(cls)](KN_ResultWriter& writer) {
    KN_Tile_Note_Output(*writer.images[0]);
    KN_Track_Add_Point(writer.feature, delayed, info);
    KN_ResultWriter_Release_Feature(writer);
  };
}

KN_FeatureSink KN_Sink_Keep_Points(KN_Class& cls, KN_TileFeatureCache& own) {
  return [&own, described = KN_Class_Describe(cls)](KN_ResultWriter& writer) {
    KN_Tile_Note_Output(*writer.images[0]);
    writer.feature.id = own.features + int64_t{1};
    KN_TileFeatureCache_Add_Point_PRL(own, described, writer.feature);
    KN_ResultWriter_Release_Feature(writer);
  };
}
