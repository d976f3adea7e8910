/*
 * Drives a table of result codes and tile states through five status classifiers with one
 * signature, so that a single loop can check them all. Each takes a code and an image, reads the
 * tile status hung on that image and gives back the same code, 0 or another such as 227. Some
 * answers also reset the tile's segment count, which the loop checks after each call.
 */
#include "host/run_status.h"

#include <gtest/gtest.h>

#include "host/class_image.h"

namespace {

using Classifier = int32_t (*)(int32_t code, void* image);

TEST(RunStatus, FailuresBecomeWishesToSplit) {
  // Both locked and bottom are locked; they differ in levels_left, 3 in one and the default in the
  // other. Code 288 becomes 227 on the first and stays 288 on the second.
  const KN_TileStatus high{.level = 3, .levels_left = 5}, deep{.level = 7, .levels_left = 2};
  const KN_TileStatus last{.level = 3, .levels_left = 1}, bottom{.locked = true};
  const KN_TileStatus locked{.levels_left = 3, .locked = true}, below{.levels_left = -1};
  const Classifier classifiers[] = {KN_Service_Chunk_Status, KN_Service_Batch_Status,
                                    KN_Service_Subdivide_Status, KN_Service_Tiled_Status,
                                    KN_Service_Track_Status};
  const struct {
    int32_t code;
    const KN_TileStatus* tile;
    std::vector<int32_t> answers;  // by classifier; a track always has a tile
  } cases[] = {{150, nullptr, {150, 150, 150, 150}},
               {206, nullptr, {0, 227, 0, 0}},
               {287, nullptr, {0, 0, 0, 0}},
               {288, nullptr, {288, 288, 288, 288}},
               {149, &high, {149, 149, 149, 149, 149}},
               {155, &high, {155, 155, 155, 155, 155}},
               {150, &high, {227, 227, 227, 227, 227}},
               {154, &locked, {227, 227, 227, 227, 227}},
               {151, &below, {227, 227, 227, 227, 227}},
               {150, &bottom, {150, 150, 150, 150, 150}},
               {206, &high, {227, 227, 0, 227, 227}},
               {206, &locked, {0, 0, 0, 0, 0}},
               {287, &high, {227, 227, 0, 286, 286}},
               {287, &deep, {227, 227, 0, 227, 286}},
               {287, &last, {227, 227, 0, 227, 286}},
               {287, &locked, {0, 0, 0, 0, 0}},
               {288, &locked, {227, 227, 227, 227, 227}},
               {288, &bottom, {288, 288, 288, 288, 288}}};

  KN_Context context;
  KN_ClassImage image(context);
  for (const auto& c : cases) {
    for (std::size_t i = 0; i < c.answers.size(); ++i) {
      // Classifiers may write to the tile, so each call gets its own copy starting at 9 segments.
      KN_TileStatus tile = c.tile ? *c.tile : KN_TileStatus{};
      tile.segments = 9;
      image.tile_status = c.tile ? &tile : nullptr;
      SCOPED_TRACE(testing::Message()
                   << "code " << c.code << ", classifier " << i << ", " << tile.levels_left
                   << " levels left" << (tile.locked ? ", locked" : "")
                   << (c.tile ? "" : ", no tile"));
      EXPECT_EQ(classifiers[i](c.code, &image), c.answers[i]);

      const bool warning = c.code == 206 || c.code == 287;
      const bool keeps_count = c.code == 288 && classifiers[i] == KN_Service_Subdivide_Status;
      // An answer of 227 to code 150 clears the count, but the same answer to 206 or 287 leaves it
      // at 9.
      const bool cleared = c.answers[i] == 227 && !warning && !keeps_count;
      EXPECT_EQ(tile.segments, cleared ? 0 : 9);
    }
  }
  image.tile_status = nullptr;
  EXPECT_THROW(KN_Service_Track_Status(150, &image), KN_Status);
}

}  // namespace
