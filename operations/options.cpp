/*
 * Turns what a host asks for into options that an operation can run with, or throws a refusal.
 * Overlay options go one by one through KN_Choose_Option, and then those that depend on each other
 * are settled. KN_Settle_Z_Method alone changes state, namely the context's settings that it is
 * given.
 */
#include "operations/options.h"

#include <algorithm>

KN_OPTION KN_Choose_Option(KN_OPTION option, std::initializer_list<KN_OPTION> accepted,
                           KN_STATUS refusal) {
  // The order in the braces matters, since the first entry is the default; the list must not be
  // empty.
  if (option == KN_OPTION_DEFAULT) return *accepted.begin();
  if (std::ranges::find(accepted, option) == accepted.end()) throw refusal;
  return option;
}

KN_OverlayOptions KN_Choose_Overlay_Options(const KN_OverlayOptions& given, bool between_areas) {
  KN_OverlayOptions chosen = given;
  const bool only_for_areas = given.type == KN_OPTION_UPDATE || given.type == KN_OPTION_MERGE;
  // Between areas, update and merge pass without the list. Elsewhere they meet it and are refused,
  // as neither is in it.
  if (!only_for_areas || !between_areas)
    chosen.type =
        KN_Choose_Option(given.type,
                         {KN_OPTION_UNION, KN_OPTION_INTERSECTION, KN_OPTION_CLIP,
                          KN_OPTION_IDENTITY, KN_OPTION_ERASE, KN_OPTION_SYMMETRIC_DIFFERENCE},
                         KN_STATUS_OVERLAY_TYPE);
  chosen.planarity = KN_Choose_Option(given.planarity, {KN_OPTION_PLANAR, KN_OPTION_NON_PLANAR},
                                      KN_STATUS_PLANARITY);
  chosen.gaps =
      KN_Choose_Option(given.gaps, {KN_OPTION_GAPS_KEEP, KN_OPTION_GAPS_FILL}, KN_STATUS_GAPS);
  // Follows the check, so a wrong gaps option is refused even where the result is not planar and a
  // right one would be dropped.
  if (!chosen.planar()) chosen.gaps = KN_OPTION_GAPS_KEEP;
  chosen.parts = KN_Choose_Option(given.parts, {KN_OPTION_PARTS_MULTI, KN_OPTION_PARTS_SINGLE},
                                  KN_STATUS_PARTS);
  return chosen;
}

bool KN_Settle_Z_Method(KN_ContextSettings& settings, KN_ZRule rule, KN_OPTION planarity) {
  if (rule == KN_ZRule::ignores || settings.z_method != KN_ADJUST_SPREAD) return false;
  // KN_OPTION_DEFAULT also lands here and keeps the method, although the overlay's own choice for
  // it is planar.
  if (planarity != KN_OPTION_PLANAR) return true;
  settings.z_method = KN_ADJUST_DEFAULT;
  if (rule == KN_ZRule::resets_all)
    settings.m_method = settings.point_id_method = KN_ADJUST_DEFAULT;
  return false;
}

bool KN_Creation_Replaces(KN_OPTION mode) {
  // KN_OPTION_DEFAULT is refused like any other value; a creation has to name its mode.
  if (mode != KN_OPTION_MODE_UPDATE && mode != KN_OPTION_MODE_REPLACE)
    throw KN_STATUS_CREATION_MODE;
  return mode == KN_OPTION_MODE_REPLACE;
}
