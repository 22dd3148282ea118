#include "reconstruction/mapping/mapper_command.h"

#include "engines/arguments.h"
#include "platform/files.h"

namespace torvane::reconstruction {
namespace {

using engines::add_option;

// Links resolved as far as the path exists.
Result<Path> resolved(const Path& path) {
  const Path absolute = TRY(platform::absolute_path(path));
  std::error_code error;
  Path result = std::filesystem::weakly_canonical(absolute, error);
  if (error) return fail(Error::io(error.value(), path));
  return result;
}

}  // namespace

std::vector<std::string> mapper_args(const MapperCommand& command) {
  std::vector<std::string> arguments = {command.gps_pose_priors ? "pose_prior_mapper" : "mapper"};
  add_option(arguments, "--database_path", command.database);
  add_option(arguments, "--image_path", command.images);
  if (command.input_model) {
    add_option(arguments, "--input_path", command.input_model);
    add_option(arguments, "--Mapper.multiple_models", false);
  }
  add_option(arguments, "--output_path", command.output);
  if (command.keep_two_view_tracks)
    add_option(arguments, "--Mapper.tri_ignore_two_view_tracks", false);
  add_option(arguments, "--Mapper.image_list_path", command.image_list);
  if (command.image_list || command.fix_existing_frames)
    add_option(arguments, "--Mapper.fix_existing_frames", command.fix_existing_frames);
  if (command.image_list || command.gps_pose_priors)
    add_option(arguments, "--Mapper.ba_refine_principal_point", false);
  add_option(arguments, "--Mapper.constant_camera_list_path", command.constant_cameras);
  if (command.gps_pose_priors) {
    // A few positions can be far off. The scale is that of 95 % certainty in three dimensions.
    add_option(arguments, "--use_robust_loss_on_prior_position", true);
    add_option(arguments, "--prior_position_loss_scale", 7.815);
  }
  if (command.panorama) {
    add_option(arguments, "--Mapper.init_min_tri_angle", 1);
    add_option(arguments, "--Mapper.init_max_forward_motion", 1);
  }
  if (command.first_image) {
    add_option(arguments, "--Mapper.init_image_id1", command.first_image);
    add_option(arguments, "--Mapper.random_seed", 0);
  }
  return arguments;
}

Result<> check_mapper_output(const MapperCommand& command) {
  const Path output = TRY(resolved(command.output));
  if (output == TRY(resolved(command.database.parent_path())))
    return fail("Mapper output must be a separate attempt directory");
  const auto overlaps = [&](const Path& path, bool is_folder) -> Result<bool> {
    const Path other = TRY(resolved(path));
    return is_inside(other, output) || (is_folder && is_inside(output, other));
  };
  bool overlap = TRY(overlaps(command.database, false)) || TRY(overlaps(command.images, true));
  if (command.input_model) overlap |= TRY(overlaps(*command.input_model, true));
  for (const auto& list : {command.image_list, command.constant_cameras})
    if (list) overlap |= TRY(overlaps(*list, false));
  if (overlap) return fail("Mapper output overlaps its database, source images or input model");
  return {};
}

}  // namespace torvane::reconstruction
