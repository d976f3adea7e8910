/*
 * Turns the rules into errors by one overlay run that integrates the features and up to three more
 * runs over its records. The integration comes first: its result goes back to the host, its
 * regions are sorted into areas and area errors, and its records are stamped for the steps, which
 * read them through the same output root. A run writes some errors itself as records; others are
 * verdicts on whole features, reached by counting their records or the partners that a run has
 * paired with them. Either way the error is numbered in a known image and its geometry lands in
 * the matching found image.
 */
#include "validate/find_errors.h"

#include <initializer_list>
#include <optional>
#include <vector>

#include "host/progress.h"
#include "relate/partners.h"
#include "runtime/channels.h"
#include "validate/rule_checks.h"
#include "writers/delete_features.h"
#include "writers/integrate.h"

namespace {

// Areas have entries only after sort_regions has run, and the tables of lines and points must have
// been loaded into the request, since their pointers are followed here unchecked. A kind that is
// neither area nor line is answered as points.
const KN_RefTable& records_of(const KN_IntegratedGraph& integrated, int32_t kind) {
  return kind == KN_FTYPE_AREA   ? integrated.regions
         : kind == KN_FTYPE_LINE ? *integrated.request->arc_refs
                                 : *integrated.request->node_refs;
}

// ---- Runs

struct CheckedRun {
  const char* name;
  KN_Setup setup;
  uint32_t for_lines, for_points;  // the needs for which it writes such results in any case
};

// With both masks 0, ValidateSwitch2 and ValidateSwitch3 stay off in this run whatever the rules
// need; only ValidateSwitch1 can be on.
constexpr CheckedRun kIntegration{"$Overlay1 - Integrate", KN_Setup::Validate_Integrate, 0, 0};
constexpr CheckedRun kStep1{"$Overlay2 - Second Phase Step 1",
                            KN_Setup::Validate_Second_Phase_Step1, KN_NEEDS_LINE_ERRORS,
                            KN_NEEDS_STEP_1_POINTS};
constexpr CheckedRun kStep2{"$Overlay3 - Second Phase Step 2",
                            KN_Setup::Validate_Second_Phase_Step2, KN_NEEDS_LINE_ERRORS,
                            KN_NEEDS_POINT_ERRORS};
constexpr CheckedRun kStep3{"$Overlay12 - Second Phase Step 3",
                            KN_Setup::Validate_Second_Phase_Step3, KN_NEEDS_STEP_3,
                            KN_NEEDS_POINT_ERRORS};

// A null root is for the integration, which starts from the features. The steps pass the output
// root of the integration, and so read its stamped records.
KN_BlockPtr<KN_OverlayRequest> run_checked(const KN_Validation& validation, const CheckedRun& run,
                                           const char* root = nullptr) {
  const KN_RuleSet& rules = validation.rules;
  // The control block holds only a pointer to this local object, so the hook can use it during the
  // run and not after this function has returned.
  KN_RuleChecks checks{rules, validation.features()};
  const KN_SetupInput input{.images = {&validation.features()},
                            .root = root,
                            .rule_types = rules.types,
                            .class_flags = rules.class_flags};
  return KN_Validate_Run(run.name, run.setup, input, [&](OverlayControlData& control) {
    control.ValidateSwitch1 = (rules.needs & KN_NEEDS_AREA_ERRORS) != 0;
    control.ValidateSwitch2 = (rules.needs & run.for_lines) != 0;
    control.ValidateSwitch3 = (rules.needs & run.for_points) != 0;
    control.GraphKindFlag = validation.context.settings.z_method == KN_ADJUST_SPREAD;
    control.RuleCheckHook = KN_Rule_Check_Dispatch;
    control.ValidationObject = &checks;
  });
}

// ---- Verdicts on whole features

struct WholeFeature {
  // Built anew for each feature while the references are walked, and meant only for the duration
  // of that callback.
  int32_t number;
  const KN_IdEntry& entry;
  // A view of the vector in pass(), which is cleared as soon as the feature has been judged. Copy
  // the numbers to keep them longer.
  std::span<const int32_t> records;  // of the integration
};

// Judges the features of one kind by their references in the integration. Rules are asked first
// and geometry is read only for a feature that fails, so features that pass cost no reading of
// records.
class Verdicts {
 public:
  Verdicts(KN_Validation& validation, const KN_IntegratedGraph& integrated, int32_t kind)
      : validation_(validation),
        references_(records_of(integrated, kind)),
        kind_(kind),
        writer_(KN_Validate_New_Writer(*integrated.request, validation.cut)),
        channel_(KN_ResultWriter_Open_Channel(*writer_, KN_Result_Suffix(kind))) {}

  // Each feature becomes an error of every rule of these types for which fails(rule, feature).
  template <class Fails>
  void pass(std::initializer_list<int32_t> types, Fails fails) {
    const KN_RuleSet& rules = validation_.rules;
    // Without a rule of these types the walk over all references is saved.
    if (std::ranges::none_of(types, [&](int32_t type) { return rules.has(type); })) return;
    std::vector<int32_t> records;
    KN_Write_Each_Reference(references_, [&](KN_SourceFeature source, int32_t record, bool last) {
      // References come grouped by source, and `last` closes a group. A feature with records 4 and
      // 9 gives two calls: the first only notes 4, the second notes 9 and judges the feature on
      // {4, 9}.
      records.push_back(record);
      if (!last) return;
      const WholeFeature feature{source.number,
                                 KN_Write_Find_Source(*writer_, kind_, source.number), records};
      // One list serves all features, so it must be emptied before the rules are asked, or a
      // feature would inherit the failures of the one before.
      failed_.clear();
      for (const int32_t type : types)
        for (const KN_RuleRecord* rule : rules.of(feature.entry.class_number, type))
          if (rule->matches1(feature.entry) && fails(*rule, feature)) failed_.push_back(rule);
      if (!failed_.empty()) report(feature);
      records.clear();
    });
  }

 private:
  // False when the feature has no such records.
  bool assemble(const WholeFeature& feature, KN_SHAPE_KIND shape) {
    // report() can call this twice for one feature, with different shapes, so what the first call
    // assembled has to go first.
    KN_ResultWriter_Release_Feature(*writer_);
    for (const int32_t record : feature.records) {
      const KN_ResultHeader header = KN_Write_Read_Record(*writer_, channel_, record);
      // A record with a single vertex is an upright part, which has no length on the ground. Of
      // records with 5, 1 and 3 vertices, a line shape takes those with 5 and 3, and the
      // multipoint takes the one with 1.
      const bool is_upright = header.vertices == 1;
      if (is_upright == (shape == KN_SHAPE_MULTIPOINT))
        KN_ResultWriter_Assemble_Feature(*writer_, header);
    }
    if (writer_->assembly.points() == 0) return false;
    KN_Validate_Make_Error(*writer_, shape);
    return true;
  }

  // Enters one failed rule as an error. The assembled shape stays in the writer, so report() can
  // give the same shape to several rules in turn.
  void give(const KN_RuleRecord& rule, const WholeFeature& feature, int32_t kind) {
    // Only area errors can belong to the whole images, and those exist only when the rules need
    // whole areas. Errors of the other kinds go to the cut images even if their rule has that
    // need.
    const bool stays_whole =
        kind == KN_FTYPE_AREA_ERROR && KN_Rule_Needs(rule.type) & KN_NEEDS_WHOLE_AREAS;
    const KN_ErrorImages& images = stays_whole ? validation_.whole : validation_.cut;
    int32_t number =
        KN_Validate_Add_Error(*images.known, kind, KN_Validate_Error(rule.id, &feature.entry));
    // From here on the number is that of the area entry and no longer that of the error, and the
    // found geometry is filed under it.
    if (stays_whole) number = KN_Validate_Add_Error_Area(*images.known, number);
    KN_ClassImage_Add_Error(*images.found, kind, number, writer_->feature, 1);
  }

  // Upright parts are errors of their own, of which step 1 has seen to its rules.
  void report(const WholeFeature& feature) {
    // A line that consists only of upright parts gives no line error, since assemble() then finds
    // nothing of that shape.
    const int32_t kind = kind_ == KN_FTYPE_AREA ? KN_FTYPE_AREA_ERROR : KN_FTYPE_LINE_ERROR;
    if (assemble(feature, KN_Shape_Kind_Of(kind_)))
      for (const KN_RuleRecord* rule : failed_) give(*rule, feature, kind);
    // The first failed rule can speak for all of them because KN_RULE_LINE_WITHIN_ONE is passed as
    // the only type of its list. If it were mixed with other types, this test would depend on
    // their order.
    if (failed_.front()->type != KN_RULE_LINE_WITHIN_ONE || !assemble(feature, KN_SHAPE_MULTIPOINT))
      return;
    // The need for step 3 demands only a class of line errors when the classes are looked up. That
    // points are needed too shows only here, once a failing line turns out to have upright parts.
    if (!KN_Errors_Of(validation_.features(), KN_FTYPE_POINT_ERROR).cls)
      throw KN_STATUS_NO_POINT_ERRORS;
    for (const KN_RuleRecord* rule : failed_) give(*rule, feature, KN_FTYPE_POINT_ERROR);
  }

  KN_Validation& validation_;
  const KN_RefTable& references_;
  const int32_t kind_;
  const KN_BlockPtr<KN_ResultWriter> writer_;
  // Opened through writer_ in the initializer list, so it must stay declared after it.
  const int32_t channel_;
  std::vector<const KN_RuleRecord*> failed_;
};

// With whom the checks of a run have paired the features.
class Partners {
 public:
  Partners(KN_ValidatePartners which, const KN_OverlayRequest& run,
           const KN_Validation& validation) {
    KN_RelateContext_Load_Validate_Partners(which, run, validation.features(), table_);
  }

  // 0 when the feature has none on the rule's second side.
  int32_t count(const KN_RuleRecord& rule, const WholeFeature& feature) {
    // A rule without a second subtype counts partners of any subtype in class2.
    return KN_RelateContext_Count_Partners(
        table_, feature.number, rule.class2,
        rule.uses_subtype2 ? std::optional(rule.subtype2) : std::nullopt);
  }

 private:
  SkipListHandle table_;
};

// Areas or lines that no single area holds.
void judge_within_one(KN_Validation& validation, const KN_IntegratedGraph& integrated,
                      const KN_OverlayRequest& run, int32_t kind,
                      std::initializer_list<int32_t> types) {
  // The holders come from `run`, but the geometry of an error from the integration. For areas the
  // two are the same request; for lines `run` is that of step 3.
  Partners holders(KN_ValidatePartners::holding_areas, run, validation);
  Verdicts(validation, integrated, kind).pass(types, [&](const auto& rule, const auto& feature) {
    return holders.count(rule, feature) == 0;
  });
}

// ---- The integration

void update_always(KN_ResultWriter& writer, KN_Class& cls, int32_t kind, int32_t source) {
  // Stands in for the sink's own update when the settings force it. The id leaves the map only
  // after the host has accepted the update, because a failed check throws before that.
  const KN_IdEntry& entry = KN_Write_Find_Source(writer, kind, source);
  writer.feature.id = entry.id;
  KN_Check(KN_Class_Update_Feature(&cls, &writer.feature));
  KN_IdMap_Remove(writer.images[0]->kind(kind).ids, entry.class_number, entry.id);
  KN_ResultWriter_Release_Feature(writer);
}

void write_back(const KN_Validation& validation, KN_OverlayRequest& request) {
  KN_Graph& graph = validation.graph;
  KN_ClassImage& image = validation.features();
  const auto writer = KN_New_Writer(request, image);
  // Only area sinks heed force_region_update, and only those of lines and points get their own
  // removal when there are no rules. In the other cases the host sink keeps its own functions.
  const auto sink_for = [&](int32_t error_kind) {
    KN_IntegrationSink sink = KN_Integration_Host_Sink();
    sink.validates = true;
    if (error_kind == KN_FTYPE_AREA_ERROR) {
      if (validation.context.settings.force_region_update) sink.update = update_always;
    } else if (validation.rules.rules.empty()) {
      // The kind is captured by value because the sink is used after sink_for has returned. The
      // image belongs to the validation, so a reference to it is enough.
      sink.remove = [&image, error_kind](KN_Graph& of, KN_IdMap& unwritten, bool) {
        KN_Write_Delete_Error_Features(KN_Errors_Of(image, error_kind));
        KN_Write_Delete_Unwritten_Features(of, unwritten);
      };
    }
    return sink;
  };
  KN_Write_Integrate_Areas(*writer, graph, false, sink_for(KN_FTYPE_AREA_ERROR));
  KN_Write_Integrate_Lines(*writer, graph, false, sink_for(KN_FTYPE_LINE_ERROR));
  KN_Write_Integrate_Points(*writer, graph, false, sink_for(KN_FTYPE_POINT_ERROR));
}

// The regions of the run are the graph's areas and, behind them, the errors that it found.
void sort_regions(const KN_Validation& validation, KN_IntegratedGraph& integrated,
                  KN_ResultWriter& writer) {
  const int32_t error_class = KN_Errors_Of(validation.features(), KN_FTYPE_AREA_ERROR).class_number;
  const std::vector<KN_SourceFeature> sources = KN_Write_Load_Region_Sources(writer);
  KN_Write_Each_Record(writer, ".reg", [&](int32_t record, const KN_ResultHeader& header) {
    // Here the label still leads to a region's source. stamp_records overwrites it with the
    // feature's number, so the sorting has to come first.
    const KN_SourceFeature source = KN_Write_Region_Source(sources, header.label);
    const KN_IdEntry& area = KN_Write_Find_Source(writer, KN_FTYPE_AREA, source.number);
    if (area.class_number == error_class) {
      KN_ResultWriter_Assemble_Feature(writer, header);
      // For an entry of the error class the id is the number of its error, which is why it is
      // narrowed to 32 bits here.
      KN_Validate_Keep_Error(writer, *validation.cut.found, KN_FTYPE_AREA_ERROR,
                             static_cast<int32_t>(area.id));
    } else {
      integrated.regions.insert({source.number, source.layer, record});
    }
  });
}

// A step reads the records whose flags name it, and knows them by their labels.
void stamp_records(const KN_Validation& validation, const KN_IntegratedGraph& integrated,
                   const KN_ResultWriter& writer, int32_t kind) {
  const int32_t channel = KN_ResultWriter_Open_Channel(writer, KN_Result_Suffix(kind));
  const auto stamp = [&](KN_SourceFeature source, int32_t record, bool) {
    const int32_t class_number = KN_Write_Find_Source(writer, kind, source.number).class_number;
    // Class numbers start at 1 and the flags at 0, so class 3 reads class_flags[2]. Records of a
    // class that no step reads keep their header as it was.
    const int32_t steps = validation.rules.class_flags[class_number - 1];
    if (!steps) return;
    KN_ResultHeader header = KN_Write_Read_Record(writer, channel, record);
    header.label = source.number;
    header.set_uses(steps);
    // The header goes back to the first word of the record that was just read, at which the
    // channel still stands. Reading another record in between would send it to the wrong place.
    if (KN_Channel_Write(*writer.context->channels.current, 1, sizeof header / 4, &header) < 1)
      throw KN_STATUS_RESULT_WRITE;
  };
  KN_Write_Each_Reference(records_of(integrated, kind), stamp);
}

// ---- The steps

KN_BlockPtr<KN_OverlayRequest> run_step(const KN_Validation& validation,
                                        const KN_IntegratedGraph& integrated,
                                        const CheckedRun& step) {
  return run_checked(validation, step, integrated.request->control.OutputRoot);
}

// The references must be loaded by source before the errors are collected, since each error is put
// together from the references of one source.
void collect(const KN_Validation& validation, KN_OverlayRequest& run) {
  KN_Request_Load_Refs(run, KN_Refs::Validate_Arc_Node);
  const auto writer = KN_Validate_New_Writer(run, validation.cut);
  for (const int32_t kind : {KN_FTYPE_LINE_ERROR, KN_FTYPE_POINT_ERROR})
    KN_Validate_Collect_Errors(*writer, *validation.cut.found, kind);
}

void check_lines(KN_Validation& validation, const KN_IntegratedGraph& integrated) {
  const auto run = run_step(validation, integrated, kStep1);
  collect(validation, *run);
  // Both tables come from the same run. A line fails as soon as it has one partner in the table of
  // its rule, the opposite of judge_within_one, where having none is the failure.
  Partners joined(KN_ValidatePartners::joined_lines, *run, validation);
  Partners closed(KN_ValidatePartners::closed_lines, *run, validation);
  Verdicts(validation, integrated, KN_FTYPE_LINE)
      .pass({KN_RULE_LINES_JOIN_ONCE, KN_RULE_LINES_OPEN}, [&](const auto& rule, const auto& line) {
        return (rule.type == KN_RULE_LINES_OPEN ? closed : joined).count(rule, line) != 0;
      });
  KN_Progress_Steps_Completed(validation.context, 1);
}

void check_points(KN_Validation& validation, const KN_IntegratedGraph& integrated) {
  const auto run = run_step(validation, integrated, kStep2);
  collect(validation, *run);
  Partners points(KN_ValidatePartners::inner_points, *run, validation);
  Verdicts(validation, integrated, KN_FTYPE_AREA)
      .pass({KN_RULE_AREA_HOLDS_ONE_POINT, KN_RULE_AREA_HOLDS_POINTS},
            [&](const auto& rule, const auto& area) {
              // With 0 points both rules fail, with 1 neither does, and with 2 only
              // KN_RULE_AREA_HOLDS_ONE_POINT fails.
              const int32_t held = points.count(rule, area);
              return rule.type == KN_RULE_AREA_HOLDS_ONE_POINT ? held != 1 : held == 0;
            });
  KN_Progress_Steps_Completed(validation.context, 1);
}

// It counts as a step for lines and one for points.
void check_lines_in_areas(KN_Validation& validation, const KN_IntegratedGraph& integrated) {
  const auto run = run_step(validation, integrated, kStep3);
  judge_within_one(validation, integrated, *run, KN_FTYPE_LINE, {KN_RULE_LINE_WITHIN_ONE});
  KN_Progress_Steps_Completed(validation.context, 1);
  KN_Progress_Steps_Completed(validation.context, 1);
}

}  // namespace

void KN_Validate_Integrate(KN_Validation& validation, KN_IntegratedGraph& integrated) {
  integrated.request = run_checked(validation, kIntegration);
  KN_OverlayRequest& run = *integrated.request;
  // write_back and records_of rely on these references, so they are loaded before anything else is
  // done with the run.
  KN_Request_Load_Refs(run, KN_Refs::Arc_Node);
  write_back(validation, run);

  const auto writer = KN_Validate_New_Writer(run, validation.cut);
  // This order is binding: sorting fills the table of areas, and stamping then walks that table
  // and replaces the labels that sorting has read.
  sort_regions(validation, integrated, *writer);
  for (const int32_t kind : {KN_FTYPE_AREA, KN_FTYPE_LINE, KN_FTYPE_POINT})
    stamp_records(validation, integrated, *writer, kind);

  judge_within_one(validation, integrated, run, KN_FTYPE_AREA,
                   {KN_RULE_AREAS_SUBDIVIDE, KN_RULE_AREA_WITHIN_ONE});
  // A line fails when the integration has left it in two or more records; a single record passes.
  Verdicts(validation, integrated, KN_FTYPE_LINE)
      .pass({KN_RULE_LINE_IN_ONE_PIECE},
            [](const auto&, const WholeFeature& line) { return line.records.size() > 1; });
  KN_Progress_Steps_Completed(validation.context, 1);
  KN_Interrupt_Allow(validation.context);  // the graph is integrated; what follows are errors
}

void KN_Validate_Second_Phase(KN_Validation& validation, const KN_IntegratedGraph& integrated) {
  const uint32_t needs = validation.rules.needs;
  // Each step reads the integration's records and not those of another step, so one can be left
  // out without harm to the rest.
  if (needs & KN_NEEDS_STEP_1) check_lines(validation, integrated);
  if (needs & KN_NEEDS_STEP_2) check_points(validation, integrated);
  if (needs & KN_NEEDS_STEP_3) check_lines_in_areas(validation, integrated);
}

// The writer should hold no unfinished feature on entry, since nothing is released here before the
// first record is assembled.
void KN_Validate_Collect_Errors(KN_ResultWriter& writer, KN_ClassImage& found, int32_t kind,
                                const std::function<int32_t(int32_t source)>& number_of) {
  const bool of_lines = kind == KN_FTYPE_LINE_ERROR;
  const int32_t channel = KN_ResultWriter_Open_Channel(writer, of_lines ? ".rte" : ".pnt");
  const auto take = [&](KN_SourceFeature source, int32_t record, bool last) {
    KN_ResultWriter_Assemble_Feature(writer, KN_Write_Read_Record(writer, channel, record));
    // An error with records 2 and 5 is assembled from both and kept once, at the second. Without
    // `number_of`, the source itself is the number of the error.
    if (last)
      KN_Validate_Keep_Error(writer, found, kind,
                             number_of ? number_of(source.number) : source.number);
  };
  KN_Write_Each_Reference(of_lines ? *writer.request->arc_refs : *writer.request->node_refs, take);
}
