#pragma once

// A coast may have hundreds of vertices where its buffer has one. Most of them lie in inlets that
// any buffer fills, so these are closed before anything is outlined.
//
// A straight way across an inlet takes the place of the boundary behind it. That never loses land,
// and it moves the rim of the buffer outwards only, by as much as a chord of the mouth's width
// would rise above a circle of the distance.

#include "buffer/frame.h"

// The widest mouth that moves the rim of an operation's buffers by a tenth of a chord height at
// most. 0 when inlets have to stay: where areas do not all grow by one distance in the plane, where
// they have Z or M values, and where the segments are so long that it would not pay.
double KN_Buffer_Inlet_Mouth(const KN_BufferOperation& op);

// The areas of a cache, whose rings run around their inside as those of a dissolve do, without
// their inlets of that mouth, and without the holes that are nothing else. The new rings may cross
// each other and themselves.
std::unique_ptr<knfeaturecache> KN_Buffer_Close_Inlets(KN_BufferOperation& op,
                                                       knfeaturecache& areas, double mouth);

// The areas of a cache without most of the holes that their buffers close. Only for those that all
// grow by one distance in the plane.
std::unique_ptr<knfeaturecache> KN_Buffer_Close_Holes(KN_BufferOperation& op,
                                                      knfeaturecache& areas);
