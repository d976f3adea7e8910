// The nodes of the result and the source features that own them; the arcs between them.

#include "ovproc/base/exchange.h"
#include "ovproc/output/results.h"
#include "ovproc/output/sinks.h"
#include "ovproc/output/text_tables.h"
#include "ovproc/output/writers.h"

// Numbers a vertex the first time a chain ends there, and then writes its references. The negative
// number marks it as done, so further chains share the node and do not repeat its rows. With 7
// nodes so far, the vertex gets -8 and the references name node 8.
void ov_output_number_node(OvWorkArea& work, OvVertex& vertex) {
  if (vertex.number < 0) return;
  const int32_t node = ++work.numbers.nodes;
  vertex.number = -node;
  ov_output_node_references(work, node, vertex);
}

void ov_output_node_references(OvWorkArea& work, int32_t node, const OvVertex& vertex) {
  const OvSinkPlan& plan = ov_output_plan(work);
  if (!plan.node_references || !vertex.classes) return;
  const OvParamBlock& params = *work.params;
  const bool skips_points = params.has_labels();
  for (const OvClassEntry* entry = vertex.classes->first; entry; entry = entry->next) {
    const int32_t layer = ov_key_layer(entry->key);
    const int32_t feature = ov_key_feature(entry->key);
    // The key is tested before the layer serves as an index, as an entry with key 0 names no
    // source.
    if (!entry->key || (skips_points && params.layers[layer - 1].type == OvKind::point)) continue;
    ov_table_npr(work, node, layer, feature);
    if (!plan.node_refs) continue;
    // Channels take precedence: with both sinks open, the coverage gets no references from here.
    if (plan.channels) {
      // Runs that write regions alone open no channel of node references.
      if (!plan.region_mode) ov_output_write_nrf(work, node, layer, feature);
    } else if (plan.coverage) {
      ov_exchange.Coverage_Write_Node_Parentage(work, node, layer, feature);
    }
  }
}

void ov_output_write_coverage_arc(OvWorkArea& work, const OvArc& arc) {
  const OvSinkPlan& plan = ov_output_plan(work);
  ov_exchange.Coverage_Write_Arc(work, arc);
  if (plan.coverage_arcs) ov_exchange.Coverage_Write_Arc_Attributes(work, arc);
  if (plan.coverage_nodes) ov_exchange.Coverage_Write_Node_Attributes(work, arc);
}
