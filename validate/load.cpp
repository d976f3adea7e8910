// Rules about whole areas judge also what lies outside the area of interest. So their areas come
// first; then, within a frame around all of those, their points and their errors; then the rest.

#include "validate/load.h"

#include <initializer_list>

#include "glenvor/shapes.h"
#include "host/graph.h"
#include "host/mbr.h"
#include "request/polygon_clip.h"
#include "writers/graph_class.h"

namespace {

// The order matters: the distance of a kind from KN_FTYPE_AREA_ERROR is its index in
// KN_ErrorClasses.
constexpr KN_FTYPE kErrorKinds[] = {KN_FTYPE_AREA_ERROR, KN_FTYPE_LINE_ERROR, KN_FTYPE_POINT_ERROR};

int32_t class_count(const KN_Graph& graph) {
  return static_cast<int32_t>(KN_Graph_Class_List(graph).size());
}

// Makes one set of images, for the cut or the whole areas. Implied rules are not entered among the
// known errors' rules, and a missing error class leaves its number at 0.
KN_ErrorImages new_images(const KN_Validation& validation, const KN_ErrorClasses& classes) {
  KN_Context& context = validation.context;
  KN_ErrorImages images{KN_New_Image(context), KN_New_Image(context), KN_New_Image(context)};
  KN_ClassImage_Init_Error_Maps(*images.known);
  for (const KN_RuleRecord& rule : validation.rules.rules)
    if (!rule.is_implied)
      images.known->errors->rules[rule.id] = {rule.type, rule.class1, rule.class2};
  for (const KN_FTYPE kind : kErrorKinds) {
    KN_Errors_Of(*images.known, kind).class_number = classes[kind - KN_FTYPE_AREA_ERROR];
    for (const auto* image : {&images.known, &images.found, &images.lasting})
      KN_ClassImage_Open_Tables(**image, validation.graph, kind);
  }
  // These two take only errors and the window, so the setting can stay. The known image also takes
  // features, and load_class sets it there for each one.
  images.found->plain_xy = images.lasting->plain_xy = true;
  return images;
}

// No error lies beyond the graph's extent, and the grid may end there.
void add_window(const KN_Validation& validation, KN_ClassImage& found, int32_t* shape) {
  // The window is filed as an area, a kind for which new_images has opened no tables, so they are
  // opened here. The shape is only borrowed, and is replaced by a clipped one where it leaves the
  // extent.
  KN_Feature window;
  window.id = 1;
  window.shape = shape;
  KN_FeatureClipper clipper;
  const KN_Mbr& extent = validation.graph.params.extent;
  if (KN_Shape_Outside_Mbr(shape, extent)) window = clipper.clip(window, {extent});
  KN_ClassImage_Open_Tables(found, validation.graph, KN_FTYPE_AREA);
  KN_ClassImage_Add_Feature(found, {0, KN_FTYPE_AREA, 1, 1}, window,
                            {.attributes = KN_KeptAttributes::none});
}

// The rectangle that a polygon is; empty for any other shape.
KN_Mbr as_rectangle(const int32_t* polygon) {
  // The polygon is compared with one built from its own envelope. An L-shape fills less than its
  // envelope, so it differs and gives the empty rectangle.
  const KN_Mbr box = KN_Shape_Get_Envelope(polygon);
  bool differ = true;
  KN_Check(KN_Shape_Geometry_Compare(KN_Search_In(box).get(), polygon, &differ));
  return differ ? KN_EMPTY_MBR : box;
}

// Reads the classes one at a time through a single open handle and sends each feature to the image
// that should hold it.
class Loader {
 public:
  // The host's callbacks do not write into the shapes that they are given.
  Loader(KN_Validation& validation, const int32_t* area)
      : validation_(validation),
        image_(validation.features()),
        area_(const_cast<int32_t*>(area)),
        rectangle_(as_rectangle(area)),
        open_(validation.graph) {}

  void load() {
    add_window(validation_, *validation_.cut.found, area_);
    if (validation_.whole.known) load_for_whole_areas();
    for (int32_t number = 1; number <= class_count(validation_.graph); ++number) {
      // Classes with another role are left to load_for_whole_areas. Classes of errors always count
      // as other, so area errors that the frame has already gone through come by here again.
      if (role(number) != KN_ClassRole::other) continue;
      load_class(number, area_, KN_RETRIEVAL_TILE, [&](const KN_Feature& error) {
        if (!is_of_whole_area(error)) return &image_;
        KN_ClassImage& whole = *validation_.whole.known;
        // The earlier pass through the frame may have taken this error already. A null image skips
        // it, so that it is not entered twice.
        const bool loaded = KN_IdMap_Find_Key(whole.errors->area_geometries, number, error.id);
        return loaded ? nullptr : &whole;
      });
    }
  }

 private:
  // No rule gives a class of errors a role.
  KN_ClassRole role(int32_t number) const {
    const bool of_errors = type_of(number) >= KN_CLASS_AREA_ERRORS;
    return of_errors ? KN_ClassRole::other : KN_RuleSet_Class_Role(validation_.rules, number);
  }

  int32_t type_of(int32_t number) const {
    return KN_Graph_Class_Entry(validation_.graph, number)->type;
  }

  void load_for_whole_areas() {
    const int32_t classes = class_count(validation_.graph);
    // Only the containers may widen the extent. If it stayed on, the contained features would go
    // on stretching it, though the frame is meant to fit the areas.
    image_.widens_extent = true;
    for (int32_t number = 1; number <= classes; ++number)
      if (role(number) == KN_ClassRole::container) load_class(number, area_, KN_RETRIEVAL_TILE);
    image_.widens_extent = false;

    // If the area of interest spans 0 to 100 and a container selected by it reaches to 140, the
    // frame goes to 140, and so contained features between 100 and 140 are loaded too. The frame
    // owns the shape lent out below, and must outlive those loads.
    const KN_SearchArea frame =
        KN_Search_In(KN_Mbr_Union(KN_Shape_Get_Envelope(area_), image_.extent));
    add_window(validation_, *validation_.whole.found, frame.get());
    const int32_t area_errors = KN_Errors_Of(image_, KN_FTYPE_AREA_ERROR).class_number;
    for (int32_t number = 1; number <= classes; ++number) {
      if (role(number) != KN_ClassRole::contained && number != area_errors) continue;
      // Taken here are only errors whose first side names an area that is already loaded, which is
      // why the containers are read before. Other area errors are left to the pass over the area
      // of interest.
      load_class(number, frame.get(), KN_RETRIEVAL_VALIDATION, [&](const KN_Feature& error) {
        KN_Tuple named;
        const bool of_loaded_area =
            is_of_whole_area(error, &named) &&
            KN_IdMap_Find_Key(image_.kind(KN_FTYPE_AREA).ids, named.class_a, named.fid_a);
        return of_loaded_area ? validation_.whole.known.get() : nullptr;
      });
    }
  }

  bool is_of_whole_area(const KN_Feature& error, KN_Tuple* named = nullptr) const {
    // Without whole images the answer is no for every error, and `named` is left untouched. The
    // search further down needs of_whole_areas in ascending order.
    if (!validation_.whole.known) return false;
    int32_t flag = 0;
    const KN_Tuple info = KN_ClassImage_Ask_Error_Info(image_, error, KN_FTYPE_AREA_ERROR, flag);
    if (named) *named = info;
    return std::ranges::binary_search(validation_.rules.of_whole_areas, info.rule);
  }

  // The image that takes an area error, or null.
  using Route = std::function<KN_ClassImage*(const KN_Feature& error)>;

  // The route is asked only for classes of area errors. The load of containers can omit it,
  // because no class of errors is ever a container.
  void load_class(int32_t number, int32_t* shape, KN_RETRIEVAL_TYPE retrieval,
                  const Route& route = {}) {
    const int32_t type = type_of(number);
    const bool of_errors = std::ranges::count(kErrorKinds, type);
    // Where the graph has several classes of one error kind, only the one whose number the images
    // carry is read.
    if (of_errors && KN_Errors_Of(image_, type).class_number != number) return;
    open_.open(number);
    const KN_FeatureClass cls = KN_Class_Describe(*open_, number);
    KN_ClassImage_Open_Tables(image_, validation_.graph, cls.kind);
    // Asking for an error's info goes through the class lent here, so it must be in place before
    // the first feature arrives.
    if (of_errors) KN_Validate_Lend_Error_Class(validation_, cls.kind, &*open_);
    KN_Read_Class_While(*open_, shape, retrieval, [&](const KN_Feature& feature) {
      // A null image means that this feature is passed over; returning true lets the reading go on
      // to the next.
      KN_ClassImage* image = cls.kind == KN_FTYPE_AREA_ERROR ? route(feature) : &image_;
      if (!image) return true;
      // Features and errors share image_, so this is set again for each feature and nothing is
      // carried over from the class before.
      image->plain_xy = of_errors;
      const int32_t added =
          KN_ClassImage_Add_Feature(*image, cls, feature, {.mode = KN_WRITE_IF_CHANGED});
      // An error that reaches out of the area of interest has to survive the merge, so it is also
      // kept as lasting. With a rectangle from 0 to 100, one from 90 to 110 is kept and one from
      // 10 to 20 is not.
      if (of_errors && image == &image_ &&
          !KN_Mbr_Contains(rectangle_, KN_Shape_Box(feature.shape)))
        KN_ClassImage_Add_Error(*validation_.cut.lasting, cls.kind, added, feature, 1);
      return true;
    });
    // The lent pointer leads into open_, so it is withdrawn before the class is closed.
    if (of_errors) KN_Validate_Lend_Error_Class(validation_, cls.kind, nullptr);
    open_.close();
  }

  KN_Validation& validation_;
  KN_ClassImage& image_;
  int32_t* const area_;
  const KN_Mbr rectangle_;
  KN_GraphClass open_;
};

}  // namespace

KN_ErrorClasses KN_Validate_Find_Error_Classes(const KN_Validation& validation) {
  KN_ErrorClasses classes{};
  for (int32_t number = 1; number <= class_count(validation.graph); ++number) {
    const int32_t type = KN_Graph_Class_Entry(validation.graph, number)->type;
    // A class of point errors, kind 12, goes to index 2. A later class of the same kind overwrites
    // an earlier one.
    if (std::ranges::count(kErrorKinds, type)) classes[type - KN_FTYPE_AREA_ERROR] = number;
  }
  const auto [of_areas, of_lines, of_points] = classes;
  const uint32_t needs = validation.rules.needs;
  if (needs & KN_NEEDS_AREA_ERRORS && !of_areas) throw KN_STATUS_NO_AREA_ERRORS;
  // Step 3 judges lines, so it calls for a class of line errors even when KN_NEEDS_LINE_ERRORS is
  // not set.
  if (needs & (KN_NEEDS_LINE_ERRORS | KN_NEEDS_STEP_3) && !of_lines) throw KN_STATUS_NO_LINE_ERRORS;
  if (needs & KN_NEEDS_POINT_ERRORS && !of_points) throw KN_STATUS_NO_POINT_ERRORS;
  return classes;
}

void KN_Validate_Load(KN_Validation& validation, const int32_t* area,
                      const KN_ErrorClasses& error_classes) {
  if (class_count(validation.graph) == 0) throw KN_STATUS_NO_CLASSES;
  validation.cut = new_images(validation, error_classes);
  // Whether whole.known is set is what the loader and the lending of classes go by later, so these
  // images must be made before the loader starts.
  if (validation.rules.needs & KN_NEEDS_WHOLE_AREAS)
    validation.whole = new_images(validation, error_classes);
  Loader(validation, area).load();
  // Only the known images are finished. The found ones still receive geometry from the runs, and
  // the merge finishes them together with the lasting ones.
  for (const KN_ErrorImages* images : {&validation.cut, &validation.whole})
    if (images->known) KN_ClassImage_Finish_Tables(*images->known);
}

void KN_Validate_Lend_Error_Class(const KN_Validation& validation, int32_t kind, KN_Class* cls) {
  // The whole images are missing when no rule needs them, so each set is tested first.
  for (const KN_ErrorImages* images : {&validation.cut, &validation.whole})
    if (images->known) KN_Errors_Of(*images->known, kind).cls = cls;
}
