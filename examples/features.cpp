// Puts a few features into a host's class through the engine and reads them back.

#include <cstdio>
#include <cstdlib>

#include "scene.h"

using namespace example;

namespace {

void add_parcel(void* context, KN_Class* parcels, double x, double y, double size) {
  const double right = x + size, top = y + size;
  // The ring climbs from the lower left corner, so it runs clockwise, and its last vertex repeats
  // the first to close it: x = y = 10 with size 5 gives (10, 10), (10, 15), (15, 15), (15, 10),
  // (10, 10).
  std::vector<int32_t> shape =
      write_shape({Geometry::polygon, {{{x, y}, {x, top}, {right, top}, {right, y}, {x, y}}}});
  KN_Feature parcel;
  // The feature only points into the vector, which must therefore live until the adding is done.
  // The host stores its own copy.
  parcel.shape = shape.data();
  check(KN_Fid_Get_New(context, parcels, &parcel.id));
  check(KN_Class_Add_Feature(parcels, &parcel));
}

void print_parcels(void* context, KN_Class* parcels, const KN_Mbr& window) {
  int32_t* rectangle = nullptr;
  check(KN_Shape_Generate_Rectangle(window, &rectangle));
  void* iterator = nullptr;
  // The handle is the host's own, not the engine's record: the host's callback casts it straight
  // to its Class.
  check(KN_Area_Get_Feature_Iterator(context, rectangle, parcels->handle, KN_RETRIEVAL_ENVELOPE,
                                     &iterator));
  std::free(rectangle);

  KN_Feature* feature = nullptr;
  for (;;) {
    check(KN_Get_Next_Feature(context, iterator, &feature));
    // A null feature marks the end. The host drops an iterator that is read this far.
    if (!feature) break;
    std::printf("Parcel %lld:", static_cast<long long>(feature->id));
    const Shape shape = read_shape(feature->shape);
    for (const Vertex& corner : shape.parts[0]) std::printf(" (%g, %g)", corner.x, corner.y);
    std::printf("\n");
    check(KN_Feature_Free(context, feature));
  }
}

void add_and_read(const Arguments&) {
  MemoryHost host({0, 0, 100, 100});
  const KN_ClassName parcels_name = host.add_class("parcels", KN_CLASS_AREAS).name;

  void* context = nullptr;
  check(host.open_context(&context));
  KN_Graph* graph = nullptr;
  check(KN_Graph_Open(context, host.name, &graph));
  KN_Class* parcels = nullptr;
  check(KN_Class_Open(graph, parcels_name, &parcels));

  add_parcel(context, parcels, 10, 10, 5);
  add_parcel(context, parcels, 15, 10, 5);
  add_parcel(context, parcels, 60, 60, 20);
  // The first two parcels lie in this window; the third starts at 60 and stays out.
  print_parcels(context, parcels, {0, 0, 50, 50});

  check(KN_Class_Close(parcels));
  check(KN_Graph_Close(graph));
  check(KN_Context_Close(context));
}

}  // namespace

int main(int count, char** arguments) {
  return run(count, arguments, {"features", {}}, add_and_read);
}
