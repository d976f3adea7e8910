// The parts of a shape go through the processor as lines, whatever its type. For lines, one run
// makes them planar. For areas, a first run builds the faces between them, and a second dissolves
// those into the result that lie inside.

#include "validate/shape/simplify.h"

#include <algorithm>

#include "request/nesting_map.h"
#include "request/reference_loader.h"
#include "request/runs.h"
#include "runtime/log.h"
#include "validate/shape/faces.h"

namespace {

constexpr int32_t kMostFurtherPasses = 5;  // of the colour map
constexpr KN_VertexMethods kLargestValues{KN_ADJUST_MAXIMUM, KN_ADJUST_MAXIMUM, KN_ADJUST_MAXIMUM};

KN_VertexMethods methods_of(const KN_ContextSettings& settings) {
  const auto method = [](int32_t set) {
    return set == KN_ADJUST_DEFAULT ? KN_ADJUST_MAXIMUM : set;
  };
  // A single shape belongs to no class, so its vertices are all of one rank. Nor does it have the
  // number of a source: its own values count as those of another.
  const int32_t z = settings.z_method <= KN_ADJUST_RANKED_MEAN ? KN_ADJUST_MEAN : settings.z_method;
  return {.z = method(z),
          .m = method(settings.m_method),
          .ids = method(settings.point_id_method),
          .outruns_source = true};
}

// The type of polygons that have the values of a type of lines. That of polygons stays.
uint32_t polygon_type(uint32_t type) {
  constexpr uint32_t kPlain[][2] = {{3, 5}, {10, 19}, {13, 15}, {23, 25}};
  constexpr uint32_t kGeneralLine = 50, kGeneralPolygon = 51, kKind = 0xff, kFlags = 0xff000000;
  for (const auto& [line, polygon] : kPlain)
    if (type == line) return polygon;
  return (type & kKind) == kGeneralLine ? (type & kFlags) | kGeneralPolygon : type;
}

// One shape on its way through the processor. Each of the three ways is taken once.
class Simplification {
 public:
  Simplification(const KN_Context& host, const int32_t* shape, const int32_t* parentage,
                 double tolerance)
      : settings_(host.settings),
        type_(shape[0]),
        place_(host, shape, tolerance),
        image_(place_.image_of(shape, parentage)) {}

  KN_SimplifiedShape as_lines(KN_STYPE kind, bool joined) {
    const auto run = request(KN_Setup::Shape_Simplify, kind);
    run->control.GraphKindFlag = kind == KN_STYPE_LINES && settings_.z_method == KN_ADJUST_SPREAD;
    make_planar(*run);
    return read(*run, methods_of(settings_), [&](KN_ResultWriter& writer) {
      return joined ? KN_ResultWriter_Read_Line_Shape(writer, type_)
                    : KN_ResultWriter_Read_Polygon_Shape(writer, ".rte", type_);
    });
  }

  KN_SimplifiedShape as_areas() {
    const auto faces = request(KN_Setup::Shape_Faces);
    make_planar(*faces);

    KN_Shape_Group_Faces(*KN_New_Writer(*faces, *image_), faces->control.Tolerance);

    const auto inner = request(KN_Setup::Shape_Inner_Faces, 0, faces->control.OutputRoot);
    inner->control.ProcessorOption = KN_FACES_INSIDE;
    const KN_Status status = KN_Request_Run(*inner);
    if (status != KN_Status{KN_KIND_PROCESSOR, OV_GROUP_EMPTY}) KN_Check(status);
    return read(*inner, methods_of(settings_), [&](KN_ResultWriter& writer) {
      return KN_ResultWriter_Read_Polygon_Shape(writer, ".reg", polygon_type(type_));
    });
  }

  KN_SimplifiedShape as_longest_color() {
    KN_NestingMap colors;
    const auto run = request(KN_Setup::Shape_Color_Map);
    run->control.NestingMap = &colors;
    make_planar(*run);
    return read(*run, kLargestValues, [&](KN_ResultWriter& writer) {
      return KN_ResultWriter_Read_Polygon_Shape_Measured(writer, polygon_type(type_));
    });
  }

 private:
  KN_BlockPtr<KN_OverlayRequest> request(KN_Setup setup, int32_t option = 0,
                                         const char* root = nullptr) {
    return place_.request(setup, {.images = {image_.get()}, .option = option, .root = root});
  }

  void make_planar(const KN_OverlayRequest& run) {
    KN_Run_Request(run);
    const OvRunCounts report = KN_Request_Read_Report(run);
    clean_ = !report.split && !report.merged;
  }

  template <class ReadShape>
  KN_SimplifiedShape read(KN_OverlayRequest& run, const KN_VertexMethods& methods,
                          ReadShape read_shape) {
    const auto writer = KN_New_Writer(run, *image_);
    writer->methods = methods;
    KN_SimplifiedShape result{.shape = read_shape(*writer), .clean = clean_};
    KN_ResultWriter_Copy_Segment_Parentage(*writer);
    if (const int32_t* block = writer->feature.parentage)
      result.parentage.assign(block, block + KN_Parentage_Words(*block));
    return result;
  }

  const KN_ContextSettings& settings_;
  const uint32_t type_;
  KN_ShapeWorkplace place_;
  const KN_BlockPtr<KN_ClassImage> image_;
  bool clean_ = true;
};

// Dropping the other colours makes new faces, which the next pass colours again.
KN_SimplifiedShape repeat_color_map(const KN_Context& context, const int32_t* shape,
                                    const int32_t* parentage, double tolerance) {
  KN_SimplifiedShape result =
      Simplification(context, shape, parentage, tolerance).as_longest_color();
  if (result.parts() < 2) return result;
  int32_t parts_before = KN_Shape_Read_Layout(shape).parts;
  for (int32_t passes = 0; result.parts() != parts_before && result.parts() > 0; ++passes) {
    if (passes == kMostFurtherPasses) throw KN_STATUS_COLORS_UNSETTLED;
    parts_before = result.parts();
    result = Simplification(context, result.shape.data(), result.parentage_or_null(), tolerance)
                 .as_longest_color();
  }
  return result;
}

// With the type and the box of a shape, and every block that the type calls for.
KN_SimplifiedShape empty_like(const int32_t* shape) {
  const KN_ShapeLayout layout = KN_Shape_Layout(shape[0], 0, 0);
  KN_ShapeWords empty(layout.words);
  empty[0] = shape[0];
  store<KN_Mbr>(&empty[layout.box], KN_Shape_Get_Envelope(shape));
  for (const int64_t range : {layout.z_range, layout.m_range})
    if (range) store<KN_Range>(&empty[range], {OV_NO_VALUE, OV_NO_VALUE});
  return {std::move(empty)};
}

// What both exported forms do around their work on a shape that has parts.
template <class Work>
KN_Status simplify_for_host(void* context, const int32_t* shape, int32_t** out_shape,
                            int32_t** out_parentage, Work work) {
  const KN_Status status = KN_Run_Operation([&] {
    KN_Log_Operation_Banner("KN_Shape_Simplify");
    KN_Context& host = KN_Required_Context(context);
    if (!out_shape) throw KN_STATUS_NULL_ITEM;
    const KN_ShapeLayout layout = KN_Shape_Read_Layout(shape);
    if (!layout.has_parts()) throw KN_STATUS_SHAPE_WITHOUT_PARTS;
    if (KN_Shape_Has_Curves(shape, layout)) throw KN_STATUS_SHAPE_CURVES;
    if (layout.parts == 0) return KN_Shape_Hand_Out(host, empty_like(shape), *out_shape, nullptr);
    KN_Shape_Hand_Out(host, work(host), *out_shape, out_parentage);
  });
  for (int32_t** out : {out_shape, out_parentage})
    if (out && !status.ok()) *out = nullptr;
  return status;
}

}  // namespace

KN_SimplifiedShape KN_Shape_Simplify_Run(const KN_Context& context, const int32_t* shape,
                                         const int32_t* parentage, KN_STYPE kind, KN_OPTION option,
                                         double tolerance) {
  if (kind < KN_STYPE_AREAS || kind > KN_STYPE_PLANAR_LINES) throw KN_STATUS_SIMPLIFY_KIND;
  Simplification work(context, shape, parentage, tolerance);
  return kind == KN_STYPE_AREAS ? work.as_areas()
                                : work.as_lines(kind, option == KN_OPTION_JOIN_PARTS);
}

KN_Status KN_Shape_Simplify(void* context, const int32_t* shape, const int32_t* parentage,
                            KN_STYPE kind, KN_OPTION option, double tolerance, int32_t** out_shape,
                            int32_t** out_parentage) {
  const KN_CountedOperation silence[2];  // hosts call this for every feature: it never logs
  return simplify_for_host(context, shape, out_shape, out_parentage, [&](KN_Context& host) {
    return KN_Shape_Simplify_Run(host, shape, parentage, kind, option, tolerance);
  });
}

KN_Status KN_Shape_ColorMap_Simplify(void* context, const int32_t* shape, const int32_t* parentage,
                                     KN_STYPE kind, KN_OPTION option, double tolerance,
                                     int32_t** out_shape, int32_t** out_parentage) {
  return simplify_for_host(context, shape, out_shape, out_parentage, [&](KN_Context& host) {
    const KN_BusyContext busy(host);
    return kind == KN_STYPE_AREAS
               ? repeat_color_map(host, shape, parentage, tolerance)
               : KN_Shape_Simplify_Run(host, shape, parentage, kind, option, tolerance);
  });
}
