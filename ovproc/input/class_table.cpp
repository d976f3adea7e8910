#include "ovproc/input/class_table.h"

#include "runtime/channels.h"
#include "runtime/context.h"

int32_t ov_input_open_channel(const OvWorkArea& work, const char* source, int32_t& channel) {
  const KN_Context* context = ov_context(work);
  if (!context || !context->channels.current) return OV_CHANNEL_RECORD;
  channel = KN_Channel_Open(*context->channels.current, source);
  return channel < 1 ? OV_CHANNEL_RECORD : 0;
}

int32_t ov_input_open_table(const OvWorkArea& work, const char* source, int32_t& channel,
                            OvTableHeader& header) {
  if (const int32_t status = ov_input_open_channel(work, source, channel)) return status;
  KN_ChannelCache& cache = *ov_context(work)->channels.current;
  int32_t words;
  if (KN_Channel_Seek_Record(cache, channel, 1, words) != 1) return OV_CHANNEL_RECORD;
  return KN_Channel_Read(cache, 1, kTableHeaderWords, &header) == 1 ? 0 : OV_CHANNEL_RECORD;
}
