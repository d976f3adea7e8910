#pragma once

// The services that the engine puts into every overlay request, so that a processor run can report
// to the host, ask about its input and leave its mapping for the next run. Prototypes and meaning
// of the arguments: glenvor/hooks.h. Answers are 0 to go on, else the code that ends the run. A
// null context throws KN_STATUS_NULL_CONTEXT, a null image KN_STATUS_NULL_CLASS_IMAGE.

#include "glenvor/request.h"

// The number of steps done; the host's code.
int32_t KN_Service_Steps_Completed(void* context, int32_t steps);

// A switch that one phase of a run sets for a later one.
int32_t KN_Service_Set_Rule_Switch(void* context, int32_t value);
int32_t KN_Service_Get_Rule_Switch(void* context);

// Ends a failed run: throws {3, code}.
[[noreturn]] void KN_Service_Abort(int32_t code);

// Tells the host that memory runs short. Unless the host refuses, the run goes on after a warning
// and ends with OV_OUT_OF_MEMORY when there is no memory left.
int32_t KN_Service_Distress(int32_t code, void* image);

int32_t KN_Service_Interrupt(void* image);
int32_t KN_Service_Step_Progress(void* image, int32_t step, int32_t steps, int32_t processed,
                                 int32_t total);
int32_t KN_Service_Step_Progress_To_Stream(FILE* log, void* image, int32_t step, int32_t steps,
                                           int32_t processed, int32_t total);

// Which host feature stands behind a number of an area, line or point, and the rank of its class.
// OV_NO_SUCH_FEATURE for no such feature, OV_NO_SUCH_KIND for no such kind. Class numbers beyond
// the graph's list have no identity and rank 1.
int32_t KN_Service_Record_Identity(void* image, int32_t record, int32_t kind, int64_t* fid,
                                   int32_t* class_number, const KN_ClassName** class_name,
                                   int32_t* class_type);
int32_t KN_Service_Record_Rank(void* image, int32_t record, int32_t kind, int32_t* rank);

// Scales and origins of the image's graph; an OV_GRAPH_... status when they cannot be used.
int32_t KN_Service_Graph_Precision(void* image, double* xy_scale, double* false_x, double* false_y,
                                   double* z_scale, double* false_z, double* m_scale,
                                   double* false_m);

// The mapping to the grid, from one run to the next.
int32_t KN_Service_Store_Coord_Model(void* context, const OvCoordConversion* model);
void KN_Service_Save_WorkArea(void* context, OvWorkArea* work);
void KN_Service_Load_WorkArea_Defaults(void* context, OvWorkArea* work);

int32_t KN_Service_Count_Processed(void* image, int32_t count);

// 1 for single precision, else 2.
int32_t KN_Service_Precision_Kind(void* context);

// The next of the temporary identifiers, which run downwards.
int32_t KN_Service_Decrement_Counter(void* context);
