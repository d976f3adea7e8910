#pragma once

// What the operations on single shapes stand on.

#include "operations/frame.h"
#include "writers/shape_readback.h"

// Origins and scales, from a graph's parameters to a context's or back.
template <class From, class To>
void KN_Copy_Grid(const From& from, To& to) {
  to.x_origin = from.x_origin;
  to.y_origin = from.y_origin;
  to.xy_scale = from.xy_scale;
  to.z_origin = from.z_origin;
  to.z_scale = from.z_scale;
  to.m_origin = from.m_origin;
  to.m_scale = from.m_scale;
}

// Extent, grid and tolerance of the runs for a line or polygon. A tolerance that is not above 0
// stands for that of the host's context. Throws OV_TOLERANCE_TOO_LARGE for one that does not fit on
// the grid.
KN_GraphParams KN_Shape_Graph_Params(const KN_Context& host, const int32_t* shape,
                                     double tolerance);

// Where the runs for one shape take place: a context, a graph and a channel cache of their own. So
// nothing of the host's context changes, and an operation that is under way there, even on several
// threads, notices nothing. Of the host's callbacks only interrupt and distress are called.
class KN_ShapeWorkplace {
 public:
  // Throws what KN_Shape_Graph_Params does.
  KN_ShapeWorkplace(const KN_Context& host, const int32_t* shape, double tolerance);

  // A finished image with the parts of a shape as lines. It must not outlive the workplace.
  KN_BlockPtr<KN_ClassImage> image_of(const int32_t* shape, const int32_t* parentage = nullptr);

  // A request that is set up and ready to run.
  KN_BlockPtr<KN_OverlayRequest> request(KN_Setup setup, const KN_SetupInput& input);

 private:
  KN_Context context_;
  KN_Graph graph_{};
  const KN_OperationSlot slot_{context_, 1};
};

// A shape that the engine has made.
struct KN_SimplifiedShape {
  KN_ShapeWords shape;
  KN_ShapeWords parentage = {};  // empty without any
  bool clean = true;             // no segment was cut and no vertices were merged

  int32_t parts() const { return KN_Shape_Read_Layout(shape.data()).parts; }
  int32_t* parentage_or_null() { return parentage.empty() ? nullptr : parentage.data(); }
};

// Gives the host copies that it frees with KN_Shape_Free: both or, with
// KN_STATUS_BOOKKEEPING_MEMORY, neither. `parentage` may be null.
void KN_Shape_Hand_Out(KN_Context& context, const KN_SimplifiedShape& result, int32_t*& shape,
                       int32_t** parentage);
