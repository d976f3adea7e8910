/*
 * Opens an input's channel through the cache of the run's context, and for tables also reads
 * record 1 as the header. Failures on the way surface as OV_CHANNEL_RECORD.
 */
#include "ovproc/input/class_table.h"

#include "runtime/channels.h"
#include "runtime/context.h"

int32_t ov_input_open_channel(const OvWorkArea& work, const char* source) {
  const KN_Context* context = ov_context(work);
  if (!context || !context->channels.current) throw OV_CHANNEL_RECORD;
  const int32_t channel = KN_Channel_Open(*context->channels.current, source);
  if (channel < 1) throw OV_CHANNEL_RECORD;
  return channel;
}

OvOpenTable ov_input_open_table(const OvWorkArea& work, const char* source) {
  OvOpenTable table{.channel = ov_input_open_channel(work, source), .header = {}};
  // Opening the channel has already thrown if the context or its cache is absent.
  KN_ChannelCache& cache = *ov_context(work)->channels.current;
  int32_t words;
  if (KN_Channel_Seek_Record(cache, table.channel, 1, words) != 1 ||
      KN_Channel_Read(cache, 1, kTableHeaderWords, &table.header) != 1)
    throw OV_CHANNEL_RECORD;
  return table;
}
