// Builds lines from lines or areas, and areas from lines, labels or areas, in the host's own
// classes.
//
// Everything is loaded into one image and a first run builds the new features. In replace mode they
// are added and what was read of their class is deleted. In update mode they are staged beside it,
// and a second run over old and new is written back.

#include "glenvor/operations.h"
#include "host/progress.h"
#include "operations/frame.h"
#include "operations/options.h"
#include "runtime/log.h"
#include "writers/arcs.h"
#include "writers/created_areas.h"
#include "writers/delete_features.h"
#include "writers/dissolve.h"
#include "writers/labels.h"

namespace {

// The whole creation from areas, of which loading the class completes the first step.
constexpr int32_t kStepsFromAreas = 16;

void require_creation(bool is_known) {
  if (!is_known) throw KN_STATUS_CREATION_KIND;
}

// Boxes and the attribute channel are set up before any feature is added. Used for the main image
// of a creation and for the labels staged beside it, both of which feed a second run.
KN_BlockPtr<KN_ClassImage> new_staging_image(KN_Context& context) {
  auto image = KN_New_Image(context);
  image->keeps_boxes = true;
  KN_ClassImage_Open_Attribute_Channel(*image, true);
  return image;
}

// The image of a creation, and its latest run.
class Creation {
 public:
  // Takes the slot before it makes the image, and the members are destroyed in reverse, so writer,
  // request and image are gone before the slot is given up. Without an area, the search covers the
  // extent of the graph.
  Creation(const KN_Mbr* area, KN_Graph& graph)
      : slot_(*graph.context),
        image_(new_staging_image(*graph.context)),
        area_(KN_Search_In(area, graph)) {}

  KN_ClassImage& image() { return *image_; }
  // Null until the first run, and replaced by each later one.
  KN_OverlayRequest& request() { return *request_; }

  // Answers where new features of the class are staged.
  KN_Staging load(KN_Class& cls) {
    // The class number in this description is what the replace mode later uses to tell which of
    // the loaded features to delete. Points take the label loader, which refuses features that
    // have more than one point.
    const KN_FeatureClass description = KN_Class_Describe(cls);
    if (description.kind == KN_FTYPE_POINT)
      KN_Load_Labels(*image_, cls, description, area_);
    else
      KN_Load_Class(*image_, cls, description, area_);
    return {*image_, description};
  }

  // The writer's first image is that of the run. It lives until the next run.
  KN_ResultWriter& run(KN_Setup setup) { return run(setup, {.images = {image_.get()}}); }
  KN_ResultWriter& run(KN_Setup setup, const KN_SetupInput& input) {
    // The writer works on the request, so it goes first, and both go before the next run begins.
    // References to the former writer or request must not be used after this call.
    writer_.reset();
    request_.reset();
    // Features may have been staged since the last run, so the tables are finished before every
    // run. Later entries of the input may be null, but the first image is required.
    for (KN_ClassImage* image : input.images)
      if (image) KN_ClassImage_Finish_Tables(*image);
    request_ = KN_Run_Setup(setup, input);
    writer_ = KN_New_Writer(*request_, *input.images[0]);
    return *writer_;
  }

 private:
  const KN_OperationSlot slot_;
  const KN_BlockPtr<KN_ClassImage> image_;
  const KN_SearchArea area_;
  KN_BlockPtr<KN_OverlayRequest> request_;
  KN_BlockPtr<KN_ResultWriter> writer_;
};

// ---- Lines

// From the outlines of `areas` or, without, from the lines themselves.
void create_lines(const KN_Mbr* area, KN_Class* areas, KN_Class& lines, KN_OPTION kind,
                  KN_OPTION mode) {
  // All arguments are checked before the Creation is made, so a wrong kind or mode is refused
  // before anything is loaded or written.
  KN_Require_Kind(lines, KN_FTYPE_LINE);
  if (areas) KN_Require_Kind(*areas, KN_FTYPE_AREA);
  const bool replacing = KN_Creation_Replaces(mode);
  require_creation(kind == KN_OPTION_CREATE_LINES);

  Creation creation(area, *lines.graph);
  // The lines are loaded even when the outlines of areas are the source: the replace mode deletes
  // what was read of them, and the update mode runs over them together with the new ones.
  if (areas) creation.load(*areas);
  const KN_Staging staging = creation.load(lines);
  KN_ResultWriter& writer =
      creation.run(areas ? KN_Setup::Lines_From_Areas : KN_Setup::Lines_From_Lines);
  KN_Request_Load_Refs(creation.request(), KN_Refs::All);
  // The sink decides where a new line goes: straight into the class, or into the image that the
  // second run reads.
  KN_Write_Lines_Create(writer, lines,
                        replacing ? KN_Sink_Add(lines) : KN_Sink_Stage(lines, staging));
  // Deletes only after the new lines have been added, so a failure while adding them leaves the
  // old ones in place. The class number keeps the areas, which lie in the same image, out of it.
  if (replacing) return KN_Write_Delete_Class_Features(writer, lines, staging.cls.number);

  // Ends the life of `writer`; the staged lines stay, as they belong to the image.
  KN_ResultWriter& second = creation.run(KN_Setup::Lines_Create);
  KN_Request_Load_Refs(creation.request(), KN_Refs::Arc_Node);
  KN_Write_Lines_Update(second, lines);
}

// ---- Areas from lines

// Answers whether the mode is that of replacing.
bool check_areas_from_lines(KN_Class& areas, KN_Class& lines, KN_Class* labels, KN_OPTION kind,
                            KN_OPTION mode) {
  KN_Require_Kind(lines, KN_FTYPE_LINE);
  KN_Require_Kind(areas, KN_FTYPE_AREA);
  // Labels have a refusal of their own, so the caller can tell them from other wrong classes.
  if (labels) KN_Require_Kind(*labels, KN_FTYPE_POINT, KN_STATUS_NOT_LABEL_POINTS);
  const bool replacing = KN_Creation_Replaces(mode);
  require_creation(kind == KN_OPTION_CREATE_AREAS);
  return replacing;
}

// Labels must know their polygon's identifier, so all are drawn before any polygon is written.
void number_polygons(KN_OverlayRequest& request, KN_Class& areas) {
  // Needs the polygon references, so they must be loaded first. Every polygon gets its identifier
  // here, in both modes.
  for (KN_RefRecord* ref = request.polygon_refs->first(); ref; ref = KN_RefTable::after(ref)) {
    ref->source_id = KN_NO_IDENTIFIER;
    KN_Check(KN_Fid_Get_New(request.context, &areas, &ref->output_id));
  }
}

// The second run over the staged polygons and the labels that lie in them. The other labels are
// deleted only when it has succeeded.
void update_labeled_areas(Creation& creation, KN_ResultWriter& first, KN_Class& areas,
                          KN_Class& labels, const KN_FeatureClass& label_description) {
  // The placed labels get an image of their own. The creation's image still holds all labels as
  // they were read, and only by that can those without a polygon be found later.
  const auto placed = new_staging_image(*first.context);
  KN_ClassImage_Open_Tables(*placed, *labels.graph, KN_FTYPE_POINT);
  // Has to happen before the second run, which frees the writer `first`.
  KN_Write_Labels_Stage(first, labels, {*placed, label_description});

  // The areas come from the first image, old and staged ones together, and the labels from the
  // second.
  KN_ResultWriter& second =
      creation.run(KN_Setup::Labeled_Areas_Update, {.images = {&creation.image(), placed.get()}});
  KN_Request_Load_Refs(creation.request(), KN_Refs::Arc_Node);
  // Goes by the labels as they were loaded, not by the staged ones.
  KN_Write_Delete_Unwritten_Features(labels, creation.image().kind(KN_FTYPE_POINT).ids);
  KN_Write_Areas_Update(second, areas);
  // The run's own writer belongs to the first image, so the labels need one for theirs. This
  // temporary one lives until the call returns.
  KN_Write_Labels_Update(*KN_New_Writer(creation.request(), *placed), labels);
}

// ---- Areas from areas

// The old areas are deleted only when the second run has succeeded.
void dissolve_into_one(Creation& creation, KN_ResultWriter& first, KN_Class& areas,
                       const KN_FeatureClass& description) {
  // A separate image, so that the second run sees only the pieces that the first one made and not
  // the areas they came from. The creation's image keeps the old areas for the deletion.
  const auto alone = KN_New_Image(*first.context);
  KN_ClassImage_Open_Tables(*alone, *areas.graph, KN_FTYPE_AREA);
  // Fills the new image from the first run, and so must come before the next run frees `first`.
  KN_Write_Areas_Create_From_Areas_Reload(first, areas, {*alone, description});

  KN_ResultWriter& second =
      creation.run(KN_Setup::Areas_Dissolve_Planar, {.images = {alone.get()}});
  KN_Request_Load_Refs(creation.request(), KN_Refs::All);
  KN_Write_Delete_Unwritten_Features(areas, creation.image().kind(KN_FTYPE_AREA).ids);
  // The old areas are already deleted here, and the dissolved area is added as a new feature.
  KN_Write_Areas_Dissolve_Into_Feature(second, areas, KN_Sink_Add(areas));
}

}  // namespace

KN_Status KN_Lines_Create_From_Lines(const KN_Mbr* area, KN_Class* lines, KN_OPTION kind,
                                     KN_OPTION mode) {
  return KN_Run_Operation([&] {
    // A null class is refused before the banner is logged or anything else is touched.
    KN_Class& line_class = KN_Required(lines);
    KN_Log_Operation_Banner("KN_Lines_Create_From_Lines");
    create_lines(area, nullptr, line_class, kind, mode);
  });
}

KN_Status KN_Lines_Create_From_Areas(const KN_Mbr* area, KN_Class* areas, KN_Class* lines,
                                     KN_OPTION kind, KN_OPTION mode) {
  return KN_Run_Operation([&] {
    KN_Class& area_class = KN_Required(areas);
    KN_Class& line_class = KN_Required(lines);
    KN_Log_Operation_Banner("KN_Lines_Create_From_Areas");
    // With areas given, their outlines are the source, and `lines` only receives the result.
    create_lines(area, &area_class, line_class, kind, mode);
  });
}

KN_Status KN_Areas_Create_From_Lines(const KN_Mbr* area, KN_Class* areas, KN_Class* lines,
                                     KN_OPTION kind, KN_OPTION mode) {
  return KN_Run_Operation([&] {
    KN_Class& area_class = KN_Required(areas);
    KN_Class& line_class = KN_Required(lines);
    KN_Log_Operation_Banner("KN_Areas_Create_From_Lines");
    const bool replacing = check_areas_from_lines(area_class, line_class, nullptr, kind, mode);

    Creation creation(area, *line_class.graph);
    // The areas are loaded although the lines are the source: they are the ones to delete in
    // replace mode and to compare with in update mode.
    const KN_Staging staging = creation.load(area_class);
    creation.load(line_class);
    KN_ResultWriter& writer = creation.run(KN_Setup::Areas_From_Lines);
    KN_Write_Areas_Create_From_Lines(
        writer, area_class,
        replacing ? KN_Sink_Add(area_class) : KN_Sink_Stage(area_class, staging));
    // As with lines, the old areas go only after the new ones are in. In update mode the second
    // run starts from the same image, which by then holds old and staged areas.
    if (replacing)
      KN_Write_Delete_Class_Features(writer, area_class, staging.cls.number);
    else
      KN_Write_Areas_Update(creation.run(KN_Setup::Areas_Self_NonPlanar), area_class);
  });
}

KN_Status KN_Labeled_Areas_Create_From_Lines(const KN_Mbr* area, KN_Class* areas, KN_Class* lines,
                                             KN_Class* labels, KN_OPTION kind, KN_OPTION mode) {
  return KN_Run_Operation([&] {
    KN_Class& area_class = KN_Required(areas);
    KN_Class& line_class = KN_Required(lines);
    KN_Class& label_class = KN_Required(labels);
    KN_Log_Operation_Banner("KN_Labeled_Areas_Create_From_Lines");
    const bool replacing = check_areas_from_lines(area_class, line_class, &label_class, kind, mode);

    Creation creation(area, *line_class.graph);
    const KN_Staging staging = creation.load(area_class);
    creation.load(line_class);
    // Kept because the update mode stages the labels under the same description in another image.
    const KN_FeatureClass label_description = creation.load(label_class).cls;
    KN_ResultWriter& writer = creation.run(KN_Setup::Labeled_Areas_From_Lines);
    KN_Request_Load_Refs(creation.request(), KN_Refs::Labeled);
    // Stands between loading the references, which it walks, and writing the polygons, which use
    // the numbers.
    number_polygons(creation.request(), area_class);
    // The sink adds a feature under the identifier drawn above instead of drawing another one, or
    // stages it for the second run.
    KN_Write_Labeled_Areas_Polygons(writer, area_class, [&](KN_ResultWriter&) {
      replacing ? KN_Write_Add_Numbered_Feature(writer, area_class)
                : KN_Write_Stage_Feature(writer, staging, KN_WRITE_ADD);
    });
    if (!replacing)
      return update_labeled_areas(creation, writer, area_class, label_class, label_description);
    // The new areas are in the class by now. The labels come last, when the polygons they refer to
    // have been written.
    KN_Write_Delete_Class_Features(writer, area_class, staging.cls.number);
    KN_Write_Labels_Replace(writer, label_class);
  });
}

KN_Status KN_Areas_Create_From_Areas(const KN_Mbr* area, KN_Class* areas, KN_OPTION kind,
                                     KN_OPTION mode) {
  const auto body = [&] {
    KN_Class& cls = KN_Required(areas);
    KN_Log_Operation_Banner("KN_Areas_Create_From_Areas");
    KN_Require_Kind(cls, KN_FTYPE_AREA);
    require_creation(kind == KN_OPTION_CREATE_OVERLAPS || kind == KN_OPTION_CREATE_ONE_AREA);
    // Checked for both kinds, although it makes no difference for a single area: there the old
    // areas are deleted in either mode.
    const bool replacing = KN_Creation_Replaces(mode);

    Creation creation(area, *cls.graph);
    KN_Progress_Set_Steps(*cls.graph->context, cls.graph, kStepsFromAreas);
    const KN_Staging staging = creation.load(cls);
    KN_Progress_Steps_Completed(*cls.graph->context, 1);
    KN_ResultWriter& writer =
        creation.run(kind == KN_OPTION_CREATE_ONE_AREA ? KN_Setup::Areas_Self_Alone
                                                       : KN_Setup::Areas_Self_Planar);
    // The index is built over the polygon references, so they are loaded first.
    KN_Request_Load_Refs(creation.request(), KN_Refs::Overlay);
    KN_Request_Index_Polygon_Refs(creation.request());

    if (kind == KN_OPTION_CREATE_ONE_AREA)
      return dissolve_into_one(creation, writer, cls, staging.cls);
    if (replacing) return KN_Write_Areas_Create_From_Areas_Replace(writer, cls);
    KN_Write_Areas_Create_From_Areas_Stage(writer, cls, staging);
    KN_Write_Areas_Update(creation.run(KN_Setup::Areas_Self_NonPlanar), cls);
  };
  // Unlike the other creations, this one hands its class over along with the body.
  return KN_Run_Operation(body, {areas});
}
