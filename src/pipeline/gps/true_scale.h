// Are positions good enough to place a model by, and does a model agree with them? A phone errs by
// some metres, and sometimes by kilometres.
#pragma once

#include "pipeline/state/gps_manifest.h"
#include "reconstruction/colmap/camera_centres.h"
#include "reconstruction/colmap/similarity.h"

namespace torvane::pipeline {

// From which all positions are measured: the given fix, else the first with an altitude, else the
// first. One that is far from most others is passed over.
std::optional<media::GpsFix> choose_gps_origin(const std::optional<media::GpsFix>& given,
                                               const std::vector<GpsRecord>& records);

// Metres east, north and up of the origin.
std::vector<reconstruction::Point> local_positions(const std::vector<GpsRecord>& records,
                                                   const media::GpsFix& origin);

// They lie far enough apart to tell which photos are near each other.
bool has_sufficient_gps_geometry(const std::vector<GpsRecord>& records,
                                 const media::GpsFix& origin);

// Those with an altitude also tell scale and direction: there are five places at least, and not all
// on one line.
bool has_metric_gps_reference(const std::vector<GpsRecord>& records, const media::GpsFix& origin);

// The model stands where most positions say, within three times their own errors, and these alone
// would be enough to place it. Its cameras lie as far apart as positions must: around a table these
// differ only by their errors.
bool gps_alignment_is_consistent(const reconstruction::CameraCentres& cameras,
                                 const std::vector<GpsRecord>& records,
                                 const media::GpsFix& origin);

// COLMAP has moved the cameras to another place than the similarity takes them to.
bool transformed_centres_differ(const reconstruction::CameraCentres& before,
                                const reconstruction::CameraCentres& after,
                                const reconstruction::Similarity& similarity);

}  // namespace torvane::pipeline
