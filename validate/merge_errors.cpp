// Two runs and a walk. The merge run overlays lasting errors, found errors and the window, and its
// records are all that the host shall have afterwards. But it keeps no feature apart from the
// others of its error. So identity runs overlay the loaded features with those records, and say
// which lies on which. The walk then gives each merged feature to the host.

#include "validate/merge_errors.h"

#include <map>
#include <span>
#include <string>
#include <utility>
#include <vector>

#include "host/progress.h"
#include "request/segment_graph.h"
#include "request/shape_changed.h"
#include "runtime/channels.h"
#include "runtime/lent_value.h"
#include "tiling/base/pair_tests.h"
#include "validate/find_errors.h"
#include "writers/delete_features.h"
#include "writers/result_features.h"

namespace {

struct NamedRun {
  const char* name;
  KN_Setup setup;
};

struct Row {
  KN_FTYPE kind;
  KN_ErrorImages KN_Validation::*images;
  NamedRun merge, identity;
  int32_t steps;
};

// By KN_ErrorMerge.
constexpr Row kRows[] = {
    {KN_FTYPE_AREA_ERROR,
     &KN_Validation::cut,
     {"$Overlay10 - Area Sponge", KN_Setup::Validate_Area_Merge},
     {"$Overlay11 - Area Sponge Identity", KN_Setup::Validate_Area_Identity},
     30},
    {KN_FTYPE_LINE_ERROR,
     &KN_Validation::cut,
     {"$Overlay6 - Line Sponge", KN_Setup::Validate_Line_Merge},
     {"$Overlay7 - Line Sponge Identity", KN_Setup::Validate_Line_Identity},
     27},
    {KN_FTYPE_POINT_ERROR,
     &KN_Validation::cut,
     {"$Overlay8 - Point Sponge", KN_Setup::Validate_Point_Merge},
     {"$Overlay9 - PointSponge Identity", KN_Setup::Validate_Point_Identity},
     27},
    {KN_FTYPE_AREA_ERROR,
     &KN_Validation::whole,
     {"$Overlay4 - Area Container", KN_Setup::Validate_Whole_Area_Merge},
     {"$Overlay5 - Area Container Identity", KN_Setup::Validate_Area_Identity},
     30},
};

// What the runs give for errors of a kind.
struct Results {
  const char* records;
  KN_Refs identity_refs;
  std::unique_ptr<KN_RefTable> KN_OverlayRequest::*table;
};

constexpr Results kResults[] = {
    {".reg", KN_Refs::Validate_Polygon, &KN_OverlayRequest::polygon_refs},
    {".rte", KN_Refs::All, &KN_OverlayRequest::arc_refs},
    {".pnt", KN_Refs::Node, &KN_OverlayRequest::node_refs},
};

bool fits_32_bits(int64_t id) {
  return std::in_range<int32_t>(id);
}

// The ends of the current record, which is a line.
void KN_ResultWriter_Add_Error_Line_Ends(const KN_ResultWriter& writer, KN_SegmentGraph& graph,
                                         const KN_ResultHeader& header, int32_t record) {
  const auto vertex = [&](int32_t number) {
    int64_t xy[2];
    constexpr int32_t kWords = sizeof xy / 4, kFirstWord = 1 + sizeof header / 4;
    if (KN_Channel_Read(*writer.context, kFirstWord + kWords * number, kWords, xy) < 1)
      throw KN_STATUS_RESULT_RECORD;
    return KN_SegmentPoint{.x = xy[0], .y = xy[1]};
  };
  KN_SegmentGraph_Add_Piece(graph, record, vertex(0), vertex(header.vertices - 1));
}

class Merge {
 public:
  Merge(KN_Validation& validation, const Row& row)
      : validation_(validation),
        row_(row),
        kind_(row.kind),
        results_(kResults[row.kind - KN_FTYPE_AREA_ERROR]),
        images_(validation.*row.images),
        known_(*images_.known),
        errors_(KN_Errors_Of(known_, row.kind)) {}

  bool has_work() const {
    return !errors_.loaded.empty() || images_.found->kind(kind_).geometry.records > 1;
  }

  void run() {
    KN_ClassImage_Finish_Tables(*images_.lasting);
    KN_ClassImage_Finish_Tables(*images_.found);
    merged_ = KN_Validate_Run(row_.merge.name, row_.merge.setup,
                              {.images = {images_.lasting.get(), images_.found.get()}});
    writer_ = KN_Validate_New_Writer(*merged_, images_);
    channel_ = KN_ResultWriter_Open_Channel(*writer_, results_.records);
    stamp_loaded_errors();
    number_merged_records();
    kind_ == KN_FTYPE_AREA_ERROR ? match_areas() : match(known_, merged_->control.OutputRoot);
    std::ranges::sort(matches_);
    matches_.erase(std::unique(matches_.begin(), matches_.end()), matches_.end());
    if (row_.merge.setup == KN_Setup::Validate_Area_Merge) find_collapsed_areas();

    KN_ResultWriter_Release_Feature(*writer_);
    kind_ == KN_FTYPE_LINE_ERROR ? write_chains() : write_records();
    KN_Write_Delete_Error_Features(errors_);
  }

 private:
  // ---- Labels for the identity run

  // The records were written with the number of their error, which several features may share.
  void stamp_loaded_errors() {
    const KN_ImageTable& table = known_.kind(kind_).geometry;
    for (const KN_LoadedError& error : errors_.loaded) {
      for (int32_t i = 1; i <= error.records; ++i) {
        KN_Write_Read_Record(*writer_, table.channel, error.records_before + i);
        KN_Write_Mark_Record(*writer_, error.records_before);
      }
    }
  }

  // Of features without records, several have one label; the last is the one that is meant.
  KN_LoadedError& loaded_error(int32_t label) {
    const auto after =
        std::ranges::upper_bound(errors_.loaded, label, {}, &KN_LoadedError::records_before);
    if (after == errors_.loaded.begin() || after[-1].records_before != label)
      throw KN_STATUS_NO_MERGED_ERROR;
    return after[-1];
  }

  int32_t error_of_region(KN_SourceFeature source) const {
    if (row_.images != &KN_Validation::whole) return source.number;
    return static_cast<int32_t>(KN_Write_Find_Source(*writer_, KN_FTYPE_AREA, source.number).id);
  }

  // A line or point has one reference, whose last word is its source.
  int32_t error_of_record(int32_t references, int32_t record) const {
    int32_t words = 0, source = 0;
    if (KN_Channel_Seek_Record(validation_.context, references, record, words) < 1 ||
        KN_Channel_Read(validation_.context, words, 1, &source) < 1)
      throw KN_STATUS_RESULT_RECORD;
    return std::abs(source);
  }

  void number_merged_records() {
    const bool of_areas = kind_ == KN_FTYPE_AREA_ERROR;
    const auto regions =
        of_areas ? KN_Write_Load_Region_Sources(*writer_) : std::vector<KN_SourceFeature>();
    const int32_t references =
        KN_ResultWriter_Open_Channel(*writer_, kind_ == KN_FTYPE_LINE_ERROR ? ".arf" : ".nrf");
    const auto number = [&](int32_t record, const KN_ResultHeader& header) {
      KN_Write_Mark_Record(*writer_, record);
      numbers_.push_back(of_areas ? error_of_region(KN_Write_Region_Source(regions, header.label))
                                  : error_of_record(references, record));
    };
    KN_Write_Each_Record(*writer_, results_.records, number);
  }

  // ---- Errors that had features

  struct Known {
    std::vector<KN_LoadedError*> features;
    std::vector<int32_t> records;  // merged ones
  };
  using KnownErrors = std::map<int32_t, Known>;  // by number

  KnownErrors known_errors() {
    KnownErrors known;
    for (KN_LoadedError& error : errors_.loaded) known[error.number].features.push_back(&error);
    for (std::size_t i = 0; i < numbers_.size(); ++i)
      if (const auto found = known.find(numbers_[i]); found != known.end())
        found->second.records.push_back(static_cast<int32_t>(i) + 1);
    return known;
  }

  // A run cuts all that it reads with each other, and names all that lies on each piece. Where
  // hundreds of errors lie over each other, that is far more than they are themselves. So each run
  // gets a few errors, and none that is gone, new, or as it was.
  void match_areas() {
    KnownErrors open = known_errors();
    std::erase_if(open, [this](const auto& error) {
      return error.second.records.empty() || stays_unchanged(error.second);
    });
    auto next = open.cbegin();
    match_few(next, open.cend());
    // The host was promised the steps of one run.
    const KN_LentValue quiet(validation_.context.progress.suppressed, true);
    while (next != open.cend()) match_few(next, open.cend());
  }

  // In a cache of their own, so that what the runs leave does not pile up.
  void match_few(KnownErrors::const_iterator& next, KnownErrors::const_iterator end) {
    constexpr int32_t kFew = 8;
    constexpr char kRoot[] = "merged";
    KN_Context& context = validation_.context;
    const KN_OperationSlot slot(context, KN_ChannelCache_First_Free_Slot(context));
    const auto image = KN_New_Image(context);
    KN_ClassImage_Open_Tables(*image, validation_.graph, kind_);
    KN_ClassImage_Finish_Tables(*image);
    KN_ImageTable& features = image->kind(kind_).geometry;
    const int32_t merged =
        KN_Channel_Open(*context.channels.current, (std::string(kRoot) + results_.records).c_str());
    if (merged < 0) throw KN_STATUS_CHANNEL_OPEN;
    for (int32_t i = 0, records = 0; i < kFew && next != end; ++i, ++next) {
      for (const KN_LoadedError* error : next->second.features)
        for (int32_t k = 1; k <= error->records; ++k)
          copy_record(known_.kind(kind_).geometry.channel, error->records_before + k,
                      features.channel, ++features.records);
      for (const int32_t record : next->second.records)
        copy_record(channel_, record, merged, ++records);
    }
    match(*image, kRoot);
  }

  bool stays_unchanged(const Known& error) {
    if (error.features.size() != 1 || error.records.size() != 1) return false;
    const int32_t record = error.records.front();
    KN_ResultWriter_Assemble_Feature(*writer_, KN_Write_Read_Record(*writer_, channel_, record));
    KN_Validate_Make_Error(*writer_, KN_SHAPE_POLYGON);
    KN_LoadedError& feature = *error.features.front();
    feature.stays = !KN_ResultWriter_Shape_Changed(*writer_, *errors_.cls, feature.records_before,
                                                   known_, false);
    KN_ResultWriter_Release_Feature(*writer_);
    if (feature.stays) numbers_[record - 1] = 0;
    return feature.stays;
  }

  // From the cache of the validation to the one that is current.
  void copy_record(int32_t from, int32_t record, int32_t to, int64_t copy) const {
    KN_ChannelCache& source = *known_.kind(kind_).geometry.cache;
    KN_ChannelCache& target = *validation_.context.channels.current;
    int32_t words = 0;
    KN_Channel_Check(KN_Channel_Seek_Record(source, from, record, words));
    std::vector<int32_t> content(words);
    KN_Channel_Check(KN_Channel_Read(source, 1, words, content.data()));
    KN_Channel_Check(KN_Channel_Begin_Record(target, to, copy, words));
    KN_Channel_Check(KN_Channel_Write(target, 1, words, content.data()));
  }

  int32_t error_number(int32_t record) const {
    if (record < 1 || record > std::ssize(numbers_)) throw KN_STATUS_NO_MERGED_ERROR;
    return numbers_[record - 1];
  }

  // Where the merge run has closed a thin error, its two sides are an error of lines.
  void find_collapsed_areas() {
    if (!KN_Errors_Of(known_, KN_FTYPE_LINE_ERROR).cls) return;
    KN_Request_Load_Refs(*merged_, KN_Refs::Validate_Arc);
    KN_Validate_Collect_Errors(*writer_, *images_.found, KN_FTYPE_LINE_ERROR, [&](int32_t area) {
      return KN_Validate_Add_Error(
          known_, KN_FTYPE_LINE_ERROR,
          KN_Validate_Find_Error(known_, kind_, area, KN_STATUS_NO_SUCH_AREA_ERROR));
    });
  }

  // ---- Which merged record lies on which loaded feature of its error

  using Match = std::pair<int32_t, KN_LoadedError*>;

  // Many errors can lie on one element, so they are joined by their numbers. The references of the
  // loaded features come first.
  void match(KN_ClassImage& features, const char* merged_root) {
    const auto identity = KN_Validate_Run(row_.identity.name, row_.identity.setup,
                                          {.images = {&features}, .root = merged_root});
    KN_Request_Load_Refs(*identity, results_.identity_refs);
    const KN_RefTable& references = *((*identity).*results_.table);
    std::vector<KN_LoadedError*> here;
    bool sorted = false;
    const KN_RefRecord* last = nullptr;
    for (auto* ref = KN_RefTable::Cursor(references).next(); ref; ref = KN_RefTable::after(ref)) {
      if (last && !last->same_lead(*ref)) here.clear();
      last = ref;
      if (ref->layer == 1) {
        here.push_back(&loaded_error(ref->source));
        sorted = false;
        continue;
      }
      if (!std::exchange(sorted, true)) std::ranges::sort(here, {}, &KN_LoadedError::number);
      for (KN_LoadedError* error :
           std::ranges::equal_range(here, error_number(ref->source), {}, &KN_LoadedError::number)) {
        if (!fits_32_bits(error->id) || !fits_32_bits(error->second_id))
          throw KN_STATUS_ID_TOO_LARGE;
        matches_.emplace_back(ref->source, error);
      }
    }
  }

  // ---- Writing

  void take_record(int32_t record) {
    number_ = error_number(record);
    for (const Match& found : std::ranges::equal_range(matches_, record, {}, &Match::first))
      candidates_.push_back(found.second);
  }

  void write_records() {
    const auto write = [&](int32_t record, const KN_ResultHeader& header) {
      if (!error_number(record)) return;
      KN_ResultWriter_Assemble_Feature(*writer_, header);
      take_record(record);
      write_feature(kind_ == KN_FTYPE_AREA_ERROR ? KN_SHAPE_POLYGON : KN_SHAPE_POINT);
    };
    KN_Write_Each_Record(*writer_, results_.records, write);
  }

  void write_chains() {
    KN_Request_Load_Refs(*merged_, KN_Refs::Validate_Arc);
    KN_SegmentGraph graph;
    KN_Write_Each_Reference(*merged_->arc_refs, [&](KN_SourceFeature, int32_t record, bool last) {
      KN_ResultWriter_Add_Error_Line_Ends(*writer_, graph,
                                          KN_Write_Read_Record(*writer_, channel_, record), record);
      if (!last) return;
      write_chains_of_error(graph);
      KN_SegmentGraph_Clear(graph);
    });
  }

  void write_chains_of_error(KN_SegmentGraph& graph) {
    KN_SegmentGraph_Build_Chains(graph, KN_SegmentMerge::exactly_two);
    for (KN_ChainPiece piece; KN_SegmentGraph_Next_Chain(graph, piece);) {
      if (!piece.continues && writer_->assembly.points()) write_feature(KN_SHAPE_POLYLINE);
      const auto record = static_cast<int32_t>(piece.piece);
      KN_ResultWriter_Assemble_Line(*writer_, KN_Write_Read_Record(*writer_, channel_, record),
                                    piece.reversed, piece.continues);
      take_record(record);
    }
    write_feature(KN_SHAPE_POLYLINE);
  }

  // With the host's flag only the ground counts. The run that tells so reads one record of each.
  bool differs(const KN_LoadedError& error) {
    const bool is_point = kind_ == KN_FTYPE_POINT_ERROR;
    if (is_point && error.records != 1) return true;
    if (!KN_ResultWriter_Shape_Changed(*writer_, *errors_.cls, error.records_before, known_,
                                       is_point))
      return false;
    KN_Feature plain;
    plain.shape = writer_->feature.shape;
    if (!error.flag || error.records != 1 || KN_Shape_Read_Layout(plain.shape).parts != 1)
      return true;
    const auto coincides = kind_ == KN_FTYPE_AREA_ERROR ? KN_Validate_Test_Area_Error_Coincides
                                                        : KN_Validate_Test_Line_Error_Coincides;
    // That run lays a grid of its own, and all records lie on the grid of the integration.
    const OvCoordConversion model = validation_.context.model;
    const bool same_ground = coincides(plain, known_, error.records_before);
    validation_.context.model = model;
    return !same_ground;
  }

  // Features of one error can lie on each other. Then one that is as it was goes before the first.
  void write_feature(KN_SHAPE_KIND shape) {
    KN_Validate_Make_Error(*writer_, shape);
    std::ranges::sort(candidates_);
    candidates_.erase(std::unique(candidates_.begin(), candidates_.end()), candidates_.end());
    std::erase_if(candidates_, [](const KN_LoadedError* error) { return error->stays; });
    const auto same =
        std::ranges::find_if(candidates_, [&](const KN_LoadedError* e) { return !differs(*e); });
    if (same != candidates_.end())
      (*same)->stays = true;
    else if (candidates_.empty())
      add();
    else
      update(*candidates_.front());
    candidates_.clear();
    KN_ResultWriter_Release_Feature(*writer_);
  }

  void add() {
    KN_ResultWriter_Poll(*writer_);
    KN_Feature& feature = writer_->feature;
    const KN_Tuple& error = KN_Validate_Find_Error(known_, kind_, number_, KN_STATUS_NO_SUCH_ERROR);
    KN_Check(KN_ErrorFid_Get(&validation_.context, errors_.cls, error.class_a, error.fid_a,
                             error.class_b, error.fid_b, error.rule, &feature.id,
                             &feature.second_id));
    KN_Check(KN_Class_Add_Feature(errors_.cls, &feature));
  }

  void update(KN_LoadedError& error) {
    error.stays = true;
    writer_->feature.id = error.id;
    writer_->feature.second_id = error.second_id;
    KN_Check(KN_Class_Update_Feature(errors_.cls, &writer_->feature));
  }

  KN_Validation& validation_;
  const Row& row_;
  const KN_FTYPE kind_;
  const Results& results_;
  const KN_ErrorImages& images_;
  KN_ClassImage& known_;
  KN_ErrorKind& errors_;

  KN_BlockPtr<KN_OverlayRequest> merged_;
  KN_BlockPtr<KN_ResultWriter> writer_;
  int32_t channel_ = 0;           // of the merged records
  std::vector<int32_t> numbers_;  // their errors; 0 for one that stays as it was
  std::vector<Match> matches_;    // by record

  // Of the feature under assembly: its error, and the loaded features that it lies on.
  int32_t number_ = 0;
  std::vector<KN_LoadedError*> candidates_;
};

}  // namespace

void KN_Validate_Merge_Errors(KN_Validation& validation, KN_ErrorMerge which) {
  const Row& row = kRows[static_cast<int32_t>(which)];
  Merge merge(validation, row);
  if (!merge.has_work()) return KN_Progress_Steps_Completed(validation.context, row.steps);
  merge.run();
  KN_Progress_Steps_Completed(validation.context, 1);
}

int32_t KN_Validate_Merge_Steps(KN_ErrorMerge which) {
  return kRows[static_cast<int32_t>(which)].steps;
}
