#pragma once

// The runs that find errors: the integration, which checks faces and gives the host its features
// back, and up to three steps over its results. They enter the errors in the images of the known
// ones, and their geometry in those of the found ones. Failures are thrown.

#include "validate/validation.h"

// What the steps read. Records carry the number of their feature and the flags of its class.
struct KN_IntegratedGraph {
  KN_BlockPtr<KN_OverlayRequest> request;  // with the references of lines and points, by source
  KN_RefTable regions{};                   // the same for the records of areas
};

// The features' image is finished. Without rules, the errors of lines and points that were loaded
// are deleted here.
void KN_Validate_Integrate(KN_Validation& validation, KN_IntegratedGraph& integrated);

// Makes the steps that the rules need.
void KN_Validate_Second_Phase(KN_Validation& validation, const KN_IntegratedGraph& integrated);

// Turns what a run wrote as lines or points (kind 11 or 12) into geometry found. Its references are
// loaded by source; `number_of` gives the error that a source stands for.
void KN_Validate_Collect_Errors(KN_ResultWriter& writer, KN_ClassImage& found, int32_t kind,
                                const std::function<int32_t(int32_t source)>& number_of = {});
