/*
 * Gives the runs for one shape surroundings of their own and brings the result back to the host.
 * KN_Shape_Graph_Params chooses extent, grid and tolerance, and the constructor puts them into a
 * private graph and context. Shapes then become images through image_of(), and request() sets up a
 * run on these. KN_Shape_Hand_Out is the last step and the one that works on the host's context,
 * where it lists the copies.
 */
#include "validate/shape/workplace.h"

#include <algorithm>

#include "glenvor/shapes.h"
#include "host/mbr.h"
#include "host/shape_converters.h"
#include "host/true_header.h"
#include "runtime/out_of_memory.h"

namespace {

constexpr int32_t kShapeSite = 1113, kParentageSite = 1063;

// Copies the words into a cell of the list and answers the copy. Without words there is no cell,
// and the answer is null.
int32_t* listed_copy(KN_PtrList<KN_ShapeCell>& list, const KN_ShapeWords& words, int32_t site) {
  if (words.empty()) return nullptr;
  return KN_Insert_At_Site(site, [&] {
    auto cell = std::make_unique<KN_ShapeCell>();
    cell->words = static_cast<int32_t*>(std::malloc(words.size() * sizeof(int32_t)));
    if (!cell->words) throw std::bad_alloc();
    std::ranges::copy(words, cell->words);
    // The cell stays owned here until the list has taken it. Released earlier, it would leak if
    // appending threw.
    KN_PtrList_Append(list, cell.get());
    return cell.release()->words;
  });
}

}  // namespace

KN_GraphParams KN_Shape_Graph_Params(const KN_Context& host, const int32_t* shape,
                                     double tolerance) {
  const KN_ContextParams& given = host.settings.params;
  const KN_Mbr box = KN_Shape_Get_Envelope(shape);
  KN_GraphParams params{};
  // The context's extent serves if it holds the whole box. Otherwise the box replaces it; the two
  // are not united.
  params.extent = KN_Mbr_Contains(given.extent, box) ? given.extent : box;
  params.xy_tolerance = tolerance > 0 ? tolerance : given.xy_tolerance;
  // Must precede the test below: `params` starts out zeroed, and with a scale of 0 no tolerance
  // would be too large.
  KN_Copy_Grid(given, params);
  // The run measures it by the frame, but a shape in one place has none.
  if (params.xy_tolerance * params.xy_scale > static_cast<double>(OV_GRID_LIMIT))
    throw KN_Status{KN_KIND_PROCESSOR, OV_TOLERANCE_TOO_LARGE};
  return params;
}

KN_ShapeWorkplace::KN_ShapeWorkplace(const KN_Context& host, const int32_t* shape,
                                     double tolerance) {
  context_.callbacks.Interrupt_Call = host.callbacks.Interrupt_Call;
  context_.callbacks.Interrupt_Call_Ex = host.callbacks.Interrupt_Call_Ex;
  context_.callbacks.Distress_Report = host.callbacks.Distress_Report;
  context_.callbacks.Distress_Report_Ex = host.callbacks.Distress_Report_Ex;
  context_.user = host.user;
  context_.progress.suppressed = true;
  context_.settings = host.settings;
  context_.memory.allocation_limit = host.memory.allocation_limit;

  // Points to a member, so a copied or moved workplace would have a graph that still refers to the
  // old one's context.
  graph_.context = &context_;
  graph_.params = KN_Shape_Graph_Params(host, shape, tolerance);
}

KN_BlockPtr<KN_ClassImage> KN_ShapeWorkplace::image_of(const int32_t* shape,
                                                       const int32_t* parentage) {
  auto image = KN_New_Image(context_);
  KN_ClassImage_Open_Tables(*image, graph_, KN_FTYPE_LINE);
  // Comes last, after the shape has been added to the open tables; callers get a finished image.
  KN_Feature given;
  given.shape = const_cast<int32_t*>(shape);
  KN_TrueHeader header;
  KN_ClassImage_Add_Shape(*image, header.of(given).shape, parentage);
  KN_ClassImage_Finish_Tables(*image);
  return image;
}

KN_BlockPtr<KN_OverlayRequest> KN_ShapeWorkplace::request(KN_Setup setup,
                                                          const KN_SetupInput& input) {
  auto request = KN_New_Request(context_);
  KN_Request_Setup(*request, setup, input);
  return request;
}

void KN_Shape_Hand_Out(KN_Context& context, const KN_SimplifiedShape& result, int32_t*& shape,
                       int32_t** parentage) {
  shape = listed_copy(context.shapes, result.shape, kShapeSite);
  // Null means that the host does not want the parentage. If it does and there is none,
  // listed_copy gives it null.
  if (!parentage) return;
  try {
    *parentage = listed_copy(context.parentage_blocks, result.parentage, kParentageSite);
  } catch (...) {
    // Takes the shape back, so that the host gets both or neither. The status is ignored in favour
    // of the failure that led here.
    KN_Ignore(KN_Shape_Free(&context, &shape, nullptr));
    throw;
  }
}
