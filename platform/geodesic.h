#pragma once

// The shortest ways on an ellipsoid of revolution with the semi-major axis `a` and the squared
// eccentricity `e2`; 0 is a sphere. Angles are radians, lengths are in the unit of `a`, and
// azimuths run clockwise from north. At a pole they count from the meridian given: from the north
// pole at longitude L the azimuth A leads down the meridian L + pi - A.
//
// A latitude beyond a pole is taken as the pole. An `a` not above 0, an `e2` outside [0, 1) and any
// input that is not finite give NaN in all outputs. Null outputs are passed over. Nothing throws,
// and all threads may call at once.

// `azimuth21` is the direction at point 2 back to point 1. Both lie in [-pi, pi], and are finite
// also for equal points.
void gq_geodesic_distance(double a, double e2, double lon1, double lat1, double lon2, double lat2,
                          double* distance, double* azimuth12, double* azimuth21);

// Where a geodesic arrives. Any azimuth is allowed; `lon2` lies in [-pi, pi].
void gq_geodesic_coordinate(double a, double e2, double lon, double lat, double distance,
                            double azimuth, double* lon2, double* lat2);

// The longitude moved by whole turns to within half a turn of the meridian; unchanged if it is.
double gq_delta_center(double lon, double central_meridian);
