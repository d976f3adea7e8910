#pragma once

// How the options that a host gives become those that an operation runs with.

#include <initializer_list>

#include "runtime/context.h"

// The option itself, or the first accepted one for KN_OPTION_DEFAULT. Throws `refusal` for others.
KN_OPTION KN_Choose_Option(KN_OPTION option, std::initializer_list<KN_OPTION> accepted,
                           KN_STATUS refusal);

// Whether a creation replaces what its class has, or updates it. Throws KN_STATUS_CREATION_MODE.
bool KN_Creation_Replaces(KN_OPTION mode);

struct KN_OverlayOptions {
  KN_OPTION type, planarity, gaps, parts;

  bool planar() const { return planarity == KN_OPTION_PLANAR; }
  bool multi_part() const { return parts == KN_OPTION_PARTS_MULTI; }
};

// Without defaults, and without gaps filled unless the result is planar. Update and merge exist
// only between areas. Throws KN_STATUS_OVERLAY_TYPE, KN_STATUS_PLANARITY, KN_STATUS_GAPS or
// KN_STATUS_PARTS, in that order.
KN_OverlayOptions KN_Choose_Overlay_Options(const KN_OverlayOptions& given, bool between_areas);

// What an overlay does about the Z method KN_ADJUST_SPREAD, which is for results that are not
// planar.
enum class KN_ZRule {
  ignores,     // never runs with it
  resets_z,    // a planar overlay sets the context's Z method to the default
  resets_all,  // and the methods for M and identifiers with it
};

// Whether a run that is not planar uses that Z method. A host that asks for KN_OPTION_PLANAR gives
// the method up, for later operations too; KN_OPTION_DEFAULT changes nothing.
bool KN_Settle_Z_Method(KN_ContextSettings& settings, KN_ZRule rule, KN_OPTION planarity);
