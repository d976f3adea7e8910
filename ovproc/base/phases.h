#pragma once

// The phases that follow the input stage, for its own small run over the layers' boxes. They belong
// to folders above; the driver hands them down with the work area. They throw their failures.

#include <cstdint>

struct OvWorkArea;

struct OvPhases {
  using Phase = void (*)(OvWorkArea& work);

  Phase open_areas;
  Phase make_planar;  // cracks and clusters without reporting progress, and frees what only that
                      // needs
  Phase classify_areas;
  Phase structure;
  Phase write_areas;
  Phase close_areas;
};
