#pragma once

// Which features the runs of a relate read.
//
// A run cuts everything that it reads with each other. So it gets only what is still open. And
// where points or lines are related to areas, nobody asks how these lie to each other: where they
// lie a hundred deep, cutting them takes most of the time and gigabytes of memory. So they are
// shared out to several runs.
//
// Features keep their numbers in all these images. Making them throws what opening tables and
// channel records do.

#include <vector>

#include "relate/plain_pairs.h"

class KN_OpenFeatures {
 public:
  KN_OpenFeatures(const KN_RelateCall& call, const KN_RelateInputs& inputs,
                  const KN_PlainPairs& plain);

  // The open features of one of the inputs, or all of them where nothing is decided.
  KN_ClassImage* image_of(const KN_RelateInput& input) const;

 private:
  const KN_RelateInputs& inputs_;
  KN_BlockPtr<KN_ClassImage> first_, second_;
};

// The open areas of the second input in shares. None when one run over all of them is better.
std::vector<KN_BlockPtr<KN_ClassImage>> KN_Relate_Share_Areas(const KN_RelateCall& call,
                                                              const KN_RelateInputs& inputs,
                                                              const KN_PlainPairs& plain);
