#include "pipeline/gps/gps_reconstruction.h"

#include "base/text.h"
#include "engines/arguments.h"
#include "engines/probe.h"
#include "media/working_files.h"
#include "pipeline/gps/true_scale.h"
#include "pipeline/recovery/database_copy.h"
#include "pipeline/reshoot/frozen_frame.h"
#include "platform/files.h"
#include "reconstruction/colmap/model_reader.h"
#include "reconstruction/colmap/position_priors.h"
#include "reconstruction/colmap/registration.h"
#include "reconstruction/mapping/database_step.h"
#include "reconstruction/mapping/mapper.h"
#include "reconstruction/splats/transform.h"

namespace torvane::pipeline {
namespace {

using engines::add_option;
using reconstruction::CameraCentres;
using reconstruction::Point;
using reconstruction::Similarity;

// From east, north and up to the axes of a sparse model, where y points down. COLMAP's file has the
// same turn as a quaternion.
constexpr Similarity kAxes{.rotation = {{{-1, 0, 0}, {0, 0, -1}, {0, -1, 0}}}};
constexpr std::string_view kAxesFile = "1 0 0 0.7071067811865476 -0.7071067811865476 0 0 0\n";

constexpr size_t kFewestCommonImages = 5;

// Every camera and image of the first model is in the second one, as it was.
Result<bool> sparse_models_identical(const Path& base, const Path& other) {
  const auto cameras = TRY(reconstruction::read_colmap_cameras(other));
  for (const auto& camera : TRY(reconstruction::read_colmap_cameras(base)))
    if (std::ranges::count(cameras, camera) == 0) return false;
  std::vector<std::string> names;
  for (const auto& image : TRY(reconstruction::read_colmap_images(base)))
    names.push_back(image.name);
  return stands_in_same_frame(base, other, names);
}

std::string line_of(const std::string& image, const Point& place) {
  return fmt::format("{} {} {} {}", image, plain_number(place[0]), plain_number(place[1]),
                     plain_number(place[2]));
}

class GpsRun {
 public:
  GpsRun(Run& run, const GpsRequest& request)
      : run_(run), request_(request), step_(run.engine_step("gps.log")) {
    step_.observer = run.context.show_engine(PipelineEngine::kColmap);
  }

  Result<std::optional<GpsReconstruction>> run();

 private:
  using Model = std::optional<Path>;  // nothing when it is not to be used

  const media::GpsFix& origin() const { return *request_.manifest.origin; }
  std::nullopt_t refuse(std::string_view reason) const {
    engines::append_colmap_explanation(step_, reason);
    return std::nullopt;
  }
  Result<> colmap(const std::vector<std::string>& arguments) {
    return engines::run_colmap_command(step_, arguments, run_.paths.colmap_dir, run_.context);
  }

  Result<bool> colmap_knows(const char* command) const;
  Result<> copy_database() const;
  Result<> write_priors(const std::vector<GpsRecord>& records) const;
  Result<> match_neighbours();
  Result<> grow_model();
  Result<Model> restore_input_model(const Path& model);
  Result<> align(const Path& model, const Path& reference, const Path& output, double max_error,
                 const std::optional<Path>& transform = {});
  Result<std::optional<GpsReconstruction>> place(const Path& model, const CameraCentres& cameras);

  Run& run_;
  const GpsRequest& request_;
  engines::EngineStep step_;
  const Path model_ = gps_model_path(run_.paths.colmap_dir), folder_ = model_.parent_path();
  const Path database_ = folder_ / "database.db";
};

Result<bool> GpsRun::colmap_knows(const char* command) const {
  const auto output = TRY(engines::run_probe({.executable = run_.engines.colmap,
                                              .arguments = {command, "-h"},
                                              .time_limit = std::chrono::seconds(15)},
                                             run_.cancel()));
  return output.success();
}

// Another program may hold the database for a while, such as one that makes backups.
Result<> GpsRun::copy_database() const {
  using namespace std::chrono_literals;
  const auto give_up = std::chrono::steady_clock::now() + 30s;
  while (true) {
    TRY(run_.cancel().check());
    auto copied =
        backup_colmap_database(run_.paths.root, run_.database(), database_, run_.cancel());
    if (copied || copied.error().io_kind() != IoKind::kWouldBlock) return copied;
    if (std::chrono::steady_clock::now() > give_up)
      return fail(Error::io(IoKind::kWouldBlock, "GPS database backup remained locked"));
    run_.cancel().wait_for(10ms);
  }
}

Result<> GpsRun::write_priors(const std::vector<GpsRecord>& records) const {
  const std::vector<Point> positions = local_positions(records, origin());
  std::vector<reconstruction::PositionPrior> priors;
  for (size_t i = 0; i < records.size(); ++i)
    priors.push_back({.image = records[i].name,
                      .position = positions[i],
                      .horizontal_std = records[i].fix.horizontal_std,
                      .vertical_std = records[i].fix.vertical_std});
  TRY(reconstruction::write_position_priors(database_, priors));
  return {};
}

Result<> GpsRun::match_neighbours() {
  std::vector<std::string> arguments = {"spatial_matcher"};
  add_option(arguments, "--database_path", database_);
  add_option(arguments, "--SpatialMatching.ignore_z", true);
  add_option(arguments, "--SpatialMatching.max_num_neighbors", 50);
  add_option(arguments, "--SpatialMatching.max_distance", 1'000'000'000);
  add_option(arguments, "--FeatureMatching.use_gpu", false);
  return reconstruction::run_on_colmap_database(database_, arguments, step_, run_.context);
}

Result<> GpsRun::grow_model() {
  reconstruction::MapperCommand command = request_.mapper;
  command.database = database_;
  command.output = folder_ / "native";
  if (!command.input_model) command.input_model = run_.authoritative_model();
  command.gps_pose_priors = request_.true_scale;
  return reconstruction::run_colmap_mapper(command, step_, run_.context);
}

Result<> GpsRun::align(const Path& model, const Path& reference, const Path& output,
                       double max_error, const std::optional<Path>& transform) {
  TRY(platform::create_folders(output));
  std::vector<std::string> arguments = {"model_aligner"};
  add_option(arguments, "--input_path", model);
  add_option(arguments, "--output_path", output);
  add_option(arguments, "--ref_images_path", reference);
  add_option(arguments, "--ref_is_gps", false);
  add_option(arguments, "--alignment_type", "custom");
  add_option(arguments, "--min_common_images", kFewestCommonImages);
  add_option(arguments, "--alignment_max_error", max_error);
  add_option(arguments, "--transform_path", transform);
  return colmap(arguments);
}

// The mapper may have moved the model that it has grown, as a whole: then it is moved back.
Result<GpsRun::Model> GpsRun::restore_input_model(const Path& model) {
  const Path& base = *request_.mapper.input_model;
  if (TRY(sparse_models_identical(base, model))) return model;
  const CameraCentres cameras = TRY(reconstruction::read_camera_centres(base));
  if (cameras.size() < kFewestCommonImages) return refuse("Too few images hold the input model");
  std::vector<std::string> lines;
  for (const auto& [image, centre] : cameras) lines.push_back(line_of(image, centre));
  const Path reference = folder_ / "fixed-reference.txt", restored = folder_ / "restored";
  TRY(media::write_working_file(reference, join(lines, "\n")));
  TRY(align(model, reference, restored, 0.00001));
  if (TRY(sparse_models_identical(base, restored))) return restored;
  return refuse("The images of the input model were moved apart");
}

Result<std::optional<GpsReconstruction>> GpsRun::place(const Path& model,
                                                       const CameraCentres& cameras) {
  std::vector<GpsRecord> registered;
  std::ranges::copy_if(request_.manifest.records, std::back_inserter(registered),
                       [&](const GpsRecord& record) { return cameras.contains(record.name); });
  if (!has_metric_gps_reference(registered, origin()))
    return refuse("The images in the model don't know well enough where they were taken");

  const std::vector<Point> positions = local_positions(registered, origin());
  std::vector<std::string> lines;
  double worst_error = 1;
  for (size_t i = 0; i < registered.size(); ++i) {
    const media::GpsFix& fix = registered[i].fix;
    worst_error = std::max({worst_error, fix.horizontal_std, fix.vertical_std});
    if (fix.altitude) lines.push_back(line_of(registered[i].name, positions[i]));
  }
  const Path reference = folder_ / "reference.txt", enu = folder_ / "enu",
             alignment = folder_ / "alignment.txt", axes = folder_ / "axes.txt";
  TRY(media::write_working_file(reference, join(lines, "\n")));
  TRY(align(model, reference, enu, 3 * worst_error, alignment));
  const CameraCentres aligned = TRY(reconstruction::read_camera_centres(enu));
  if (!gps_alignment_is_consistent(aligned, request_.manifest.records, origin()))
    return refuse("The model doesn't stand where the photos were taken");
  const auto transform = reconstruction::read_similarity_file(alignment);
  if (!transform) return refuse("The alignment can't be read");
  const Similarity whole = compose_similarity(*transform, kAxes);
  if (request_.mapper.input_model && !validate_gaussian_transform(reconstruction::from_file_frame(
                                         whole.rotation, whole.scale, whole.translation)))
    return refuse("A splat model can't be moved so far");

  TRY(media::write_working_file(axes, kAxesFile));
  TRY(platform::create_folders(model_));
  std::vector<std::string> arguments = {"model_transformer"};
  add_option(arguments, "--input_path", enu);
  add_option(arguments, "--output_path", model_);
  add_option(arguments, "--transform_path", axes);
  TRY(colmap(arguments));
  TRY(reconstruction::check_sparse_registration(model_, run_.paths.colmap_frames_dir));
  if (transformed_centres_differ(aligned, TRY(reconstruction::read_camera_centres(model_)), kAxes))
    return refuse("The model was not turned as it should be");
  return GpsReconstruction{.model = model_, .transform = whole};
}

Result<std::optional<GpsReconstruction>> GpsRun::run() {
  for (const char* command : {request_.true_scale ? "pose_prior_mapper" : "mapper",
                              "spatial_matcher", "model_aligner", "model_transformer"})
    if (!TRY(colmap_knows(command))) return refuse(fmt::format("This COLMAP has no {}", command));

  TRY(platform::remove_tree(folder_));
  TRY(platform::create_folders(folder_));
  TRY(copy_database());
  TRY(write_priors(request_.manifest.records));
  TRY(match_neighbours());
  // Height counts from here on.
  std::vector<GpsRecord> records = request_.manifest.records;
  std::erase_if(records, [](const GpsRecord& record) { return !record.fix.altitude; });
  TRY(write_priors(records));
  TRY(grow_model());

  Path model = folder_ / "native";
  if (!platform::path_exists(model / "images.bin")) return refuse("No model came out");
  if (request_.mapper.input_model) {
    const Model restored = TRY(restore_input_model(model));
    if (!restored) return std::nullopt;
    model = *restored;
  }
  const CameraCentres cameras = TRY(reconstruction::read_camera_centres(model));
  const size_t before = TRY(reconstruction::read_colmap_images(run_.authoritative_model())).size();
  if (cameras.size() < before)
    return refuse(fmt::format("Only {} of {} images are left", cameras.size(), before));
  if (request_.true_scale) return place(model, cameras);

  TRY(reconstruction::check_sparse_registration(model, run_.paths.colmap_frames_dir));
  TRY(platform::move_new(model, model_));
  return GpsReconstruction{.model = model_};
}

}  // namespace

Result<std::optional<GpsReconstruction>> run_gps_reconstruction(Run& run,
                                                                const GpsRequest& request) {
  const auto placed = GpsRun(run, request).run();
  // What was computed on the way is as large as all that the run keeps.
  const Path model = gps_model_path(run.paths.colmap_dir), folder = model.parent_path();
  for (const std::string& name : platform::list_folder(folder).value_or(std::vector<std::string>()))
    if (name != model.filename() && !name.ends_with(".txt"))
      (void)platform::remove_tree(folder / name);
  return placed;
}

}  // namespace torvane::pipeline
