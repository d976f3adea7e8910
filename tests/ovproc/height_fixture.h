#pragma once

#include "tests/ovproc/overlay_fixture.h"

class HeightTest : public OverlayTest {
 protected:
  // Features of one line or of points, whose items give the heights, from 0 to 100.
  void add_layer_with_z(OvKind type, std::vector<TestRecord> records) {
    add_layer(type, {});
    Words header(18);
    const double ranges[9] = {0, 0, 1e5, 1e5, 0, 0, 100, 0, -9999};
    std::memcpy(header.data(), ranges, sizeof ranges);
    write(1, header);
    int32_t number = 1;
    for (TestRecord& record : records) {
      record.feature = number;
      record.flags = kZ;
      write(++number, words_of(OvRecordForm::coordinates, record));
    }
  }
};
