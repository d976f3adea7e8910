#pragma once

// The driver over features written by hand, with what it leaves in the result channels. A host's
// request comes filled with the engine's defaults; the grid has one unit for each coordinate unit,
// so that the smallest tolerance is 2.687 of them.

#include <algorithm>
#include <cstdio>

#include "ovproc/run/run.h"
#include "runtime/unaligned.h"
#include "tests/ovproc/reader_fixture.h"

using Path = std::vector<OvCoord>;

// Clockwise, as outer rings run.
inline Path square(double x, double y, double size) {
  return {{x, y}, {x, y + size}, {x + size, y + size}, {x + size, y}, {x, y}};
}

// Above 0 for rings that run clockwise.
template <class Points>
double ring_area(const Points& ring) {
  double twice = 0;
  for (std::size_t i = 1; i < ring.size(); ++i) {
    const auto &a = ring[i - 1], &b = ring[i], &o = ring[0];
    twice += static_cast<double>(b.x - o.x) * static_cast<double>(a.y - o.y) -
             static_cast<double>(a.x - o.x) * static_cast<double>(b.y - o.y);
  }
  return twice / 2;
}

class OverlayTest : public ReaderTest {
 protected:
  using Words = std::vector<int32_t>;
  using Ring = std::vector<OvPoint>;
  using Feature = std::vector<Ring>;

  OverlayTest() {
    request.DangleDistance = -1;
    request.ChannelOutput = request.ArcRefsOutput = request.NodeRefsOutput = 1;
    request.LogSwitch = request.CrackRetryMode = request.PointPreference = 1;
    request.ProcessorOption = -1;
    request.HookContext = &context;
    std::fill(std::begin(request.FeatureType), std::end(request.FeatureType), 8);
    request.GraphPrecisionHook = [](void*, double* xy, double* x, double* y, double* z, double* z0,
                                    double* m, double* m0) {
      *xy = *z = *m = 1;
      *x = *y = *z0 = *m0 = 0;
      return 0;
    };
  }

  // The features' rings, lines or points. They are numbered from 1.
  void add_layer(OvKind type, const std::vector<std::vector<Path>>& features, int32_t rank = 1) {
    const int32_t layer = request.LayerCount++;
    std::snprintf(request.InputFile[layer], KN_NAME_SIZE, "layer%d.reg", ++names_);
    request.LayerType[layer] = static_cast<int32_t>(type);
    request.Weight[layer] = 1;
    request.Rank[layer] = rank;
    channel = KN_Channel_Open(*context.channels.current, request.InputFile[layer]);

    std::vector<TestRecord> records;
    KN_Mbr extent = KN_EMPTY_MBR;
    for (std::size_t k = 0; k < features.size(); ++k) {
      for (const Path& path : features[k]) {
        records.push_back({.feature = static_cast<int32_t>(k + 1), .vertices = path});
        for (const auto& [x, y] : path)
          extent = {std::min(extent.xmin, x), std::min(extent.ymin, y), std::max(extent.xmax, x),
                    std::max(extent.ymax, y)};
      }
    }
    Words header(18);
    store<KN_Mbr>(header.data(), extent);
    store<KN_Mbr>(header.data() + 8, KN_EMPTY_MBR);  // no Z, no M
    write(1, header);
    int32_t number = 1;
    for (const TestRecord& record : records)
      write(++number, words_of(OvRecordForm::coordinates, record));
  }

  void prepare(int32_t code, const char* selection) {
    request.OperationCode = code;
    std::snprintf(request.OutputRoot, KN_NAME_SIZE, "run%d", ++names_);
    std::snprintf(request.CodeFile, KN_NAME_SIZE, "%s", selection);
  }
  int32_t overlay(int32_t code, const char* selection) {
    prepare(code, selection);
    return Ovproc_Run(request).code;
  }

  // Of a channel of the last run, by its suffix.
  std::vector<Words> records(const char* suffix) {
    KN_ChannelCache& cache = *context.channels.current;
    const int32_t result =
        KN_Channel_Open(cache, (request.OutputRoot + std::string(suffix)).c_str());
    std::vector<Words> found;
    for (int32_t number = 1, count = 0; KN_Channel_Seek_Record(cache, result, number, count) == 1;
         ++number) {
      found.emplace_back(count);
      KN_Channel_Read(cache, 1, count, found.back().data());
    }
    return found;
  }

  // Each record's parts.
  std::vector<Feature> features(const char* suffix) {
    std::vector<Feature> found;
    for (const Words& words : records(suffix)) {
      Feature feature(1);
      for (int32_t i = 0; i < words[1]; ++i) {
        const OvPoint at = load<OvPoint>(&words[10 + 4 * i]);
        if (at == OV_SEPARATOR) {
          feature.emplace_back();
        } else {
          feature.back().push_back(at);
        }
      }
      found.push_back(feature);
    }
    return found;
  }

  OverlayControlData request{};

 private:
  int32_t names_ = 0;  // given to channels
};
