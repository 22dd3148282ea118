#include "commands.h"

namespace colmap {
namespace {

// One option a line: NAME=DEFAULT, then what becomes of it where 3.8 does not know the name:
//   | NAME   3.8 calls it that
//   | idle   it changes nothing here: logs, graphics cards, rigs of several cameras
//   | fixed  3.8 can only do what the default says

constexpr std::string_view kGeneral = R"(
project_path= | fixed
default_random_seed=0 | random_seed
log_target=stderr_and_file | idle
log_path= | idle
log_level=0 | idle
log_severity=0 | idle
log_color=1 | idle
)";

constexpr std::string_view kExtraction = R"(
database_path=
image_path=
camera_mode=-1
image_list_path=
descriptor_normalization=l1_root
ImageReader.mask_path=
ImageReader.camera_model=SIMPLE_RADIAL
ImageReader.single_camera=0
ImageReader.single_camera_per_folder=0
ImageReader.single_camera_per_image=0
ImageReader.existing_camera_id=-1
ImageReader.camera_params=
ImageReader.default_focal_length_factor=1.2
ImageReader.camera_mask_path=
FeatureExtraction.type=SIFT | fixed
FeatureExtraction.num_threads=-1 | SiftExtraction.num_threads
FeatureExtraction.use_gpu=0 | fixed
FeatureExtraction.gpu_index=-1 | idle
FeatureExtraction.max_image_size=-1 | SiftExtraction.max_image_size
SiftExtraction.max_num_features=8192
SiftExtraction.first_octave=-1
SiftExtraction.num_octaves=4
SiftExtraction.octave_resolution=3
SiftExtraction.peak_threshold=0.00667
SiftExtraction.edge_threshold=10
SiftExtraction.estimate_affine_shape=0
SiftExtraction.max_num_orientations=2
SiftExtraction.upright=0
SiftExtraction.domain_size_pooling=0
SiftExtraction.dsp_min_scale=0.167
SiftExtraction.dsp_max_scale=3
SiftExtraction.dsp_num_scales=10
AlikedExtraction.max_num_features=2048 | idle
AlikedExtraction.min_score=0.2 | idle
AlikedExtraction.n16rot_model_path= | idle
AlikedExtraction.n32_model_path= | idle
)";

constexpr std::string_view kMatching = R"(
FeatureMatching.type=SIFT_BRUTEFORCE | fixed
FeatureMatching.num_threads=-1 | SiftMatching.num_threads
FeatureMatching.use_gpu=0 | fixed
FeatureMatching.gpu_index=-1 | idle
FeatureMatching.guided_matching=0 | SiftMatching.guided_matching
FeatureMatching.skip_geometric_verification=0 | fixed
FeatureMatching.rig_verification=0 | fixed
FeatureMatching.skip_image_pairs_in_same_frame=0 | idle
FeatureMatching.max_num_matches=32768 | SiftMatching.max_num_matches
SiftMatching.max_ratio=0.8
SiftMatching.max_distance=0.7
SiftMatching.cross_check=1
SiftMatching.cpu_brute_force_matcher=0 | fixed
SiftMatching.lightglue_min_score=0.1 | fixed
SiftMatching.lightglue_model_path= | fixed
AlikedMatching.brute_force_min_cossim=0.85 | idle
AlikedMatching.brute_force_max_ratio=1 | idle
AlikedMatching.brute_force_cross_check=1 | idle
AlikedMatching.bruteforce_model_path= | idle
AlikedMatching.lightglue_min_score=0.1 | idle
AlikedMatching.lightglue_model_path= | idle
TwoViewGeometry.min_num_inliers=15 | SiftMatching.min_num_inliers
TwoViewGeometry.multiple_models=0 | SiftMatching.multiple_models
TwoViewGeometry.compute_relative_pose=0 | SiftMatching.compute_relative_pose
TwoViewGeometry.detect_watermark=1 | fixed
TwoViewGeometry.multiple_ignore_watermark=1 | fixed
TwoViewGeometry.watermark_detection_max_error=4 | fixed
TwoViewGeometry.filter_stationary_matches=0 | fixed
TwoViewGeometry.stationary_matches_max_error=4 | fixed
TwoViewGeometry.use_degensac=0 | fixed
TwoViewGeometry.max_error=4 | SiftMatching.max_error
TwoViewGeometry.confidence=0.999 | SiftMatching.confidence
TwoViewGeometry.max_num_trials=10000 | SiftMatching.max_num_trials
TwoViewGeometry.min_inlier_ratio=0.25 | SiftMatching.min_inlier_ratio
TwoViewGeometry.random_seed=-1 | random_seed
)";

constexpr std::string_view kExhaustive = R"(
database_path=
ExhaustiveMatching.block_size=50
)";

constexpr std::string_view kSequential = R"(
database_path=
SequentialMatching.overlap=10
SequentialMatching.quadratic_overlap=1
SequentialMatching.expand_rig_images=1 | idle
SequentialMatching.loop_detection=0
SequentialMatching.loop_detection_period=10
SequentialMatching.loop_detection_num_images=50
SequentialMatching.loop_detection_num_nearest_neighbors=1
SequentialMatching.loop_detection_num_checks=64
SequentialMatching.loop_detection_num_images_after_verification=0
SequentialMatching.loop_detection_max_num_features=-1
SequentialMatching.vocab_tree_path=
SequentialMatching.num_threads=-1 | idle
)";

constexpr std::string_view kImport = R"(
database_path=
match_list_path=
match_type=pairs
)";

constexpr std::string_view kVocabulary = R"(
database_path=
VocabTreeMatching.num_images=100
VocabTreeMatching.num_nearest_neighbors=5
VocabTreeMatching.num_checks=64
VocabTreeMatching.num_images_after_verification=0
VocabTreeMatching.max_num_features=-1
VocabTreeMatching.vocab_tree_path=
VocabTreeMatching.match_list_path=
VocabTreeMatching.num_threads=-1 | idle
)";

constexpr std::string_view kRetrieval = R"(
database_path=
vocab_tree_path=
database_image_list_path=
query_image_list_path=
output_index_path=
num_images=-1
num_neighbors=5
num_checks=64
num_threads=-1 | idle
num_images_after_verification=0
max_num_features=-1
)";

constexpr std::string_view kTree = R"(
database_path=
vocab_tree_path=
num_visual_words=65536
num_iterations=11
num_checks=256
num_threads=-1 | idle
num_rounds=1 | idle
)";

constexpr std::string_view kMapper = R"(
database_path=
image_path=
input_path=
output_path=
Mapper.min_num_matches=15
Mapper.ignore_watermarks=0
Mapper.multiple_models=1
Mapper.max_num_models=50
Mapper.max_model_overlap=20
Mapper.min_model_size=10
Mapper.init_image_id1=-1
Mapper.init_image_id2=-1
Mapper.init_num_trials=200
Mapper.structure_less_registration_fallback=1 | fixed
Mapper.structure_less_registration_only=0 | fixed
Mapper.extract_colors=1
Mapper.num_threads=-1
Mapper.random_seed=-1 | random_seed
Mapper.min_focal_length_ratio=0.1
Mapper.max_focal_length_ratio=10
Mapper.max_extra_param=1
Mapper.ba_refine_focal_length=1
Mapper.ba_refine_principal_point=0
Mapper.ba_refine_extra_params=1
Mapper.ba_refine_sensor_from_rig=1 | idle
Mapper.ba_local_function_tolerance=0
Mapper.ba_local_max_num_iterations=-1
Mapper.ba_global_frames_ratio=1.1 | Mapper.ba_global_images_ratio
Mapper.ba_global_points_ratio=1.1
Mapper.ba_global_frames_freq=500 | Mapper.ba_global_images_freq
Mapper.ba_global_points_freq=250000
Mapper.ba_global_function_tolerance=0
Mapper.ba_global_max_num_iterations=-1
Mapper.ba_global_max_refinements=5
Mapper.ba_global_max_refinement_change=0.0005
Mapper.ba_local_max_refinements=2
Mapper.ba_local_max_refinement_change=0.001
Mapper.ba_use_gpu=0 | fixed
Mapper.ba_gpu_index=-1 | idle
Mapper.ba_local_backend=CERES | fixed
Mapper.ba_global_backend=CERES | fixed
Mapper.ba_min_num_residuals_for_cpu_multi_threading=50000 | Mapper.ba_min_num_residuals_for_multi_threading
Mapper.snapshot_path=
Mapper.snapshot_frames_freq=0 | Mapper.snapshot_images_freq
Mapper.fix_existing_frames=0 | Mapper.fix_existing_images
Mapper.init_min_num_inliers=100
Mapper.init_max_error=4
Mapper.init_max_forward_motion=0.95
Mapper.init_min_tri_angle=16
Mapper.init_max_reg_trials=2
Mapper.abs_pose_max_error=12
Mapper.abs_pose_min_num_inliers=30
Mapper.abs_pose_min_inlier_ratio=0.25
Mapper.filter_max_reproj_error=4
Mapper.filter_min_tri_angle=1.5
Mapper.max_reg_trials=3
Mapper.ba_local_num_images=6
Mapper.ba_local_min_tri_angle=6 | Mapper.local_ba_min_tri_angle
Mapper.ba_global_ignore_redundant_points3D=0 | fixed
Mapper.ba_global_ignore_redundant_points3D_min_coverage_gain=0.05 | fixed
Mapper.image_list_path= | image_list_path
Mapper.constant_rig_list_path= | fixed
Mapper.constant_camera_list_path= | fixed
Mapper.max_runtime_seconds=-1 | fixed
Mapper.tri_max_transitivity=1
Mapper.tri_create_max_angle_error=2
Mapper.tri_continue_max_angle_error=2
Mapper.tri_merge_max_reproj_error=4
Mapper.tri_complete_max_reproj_error=4
Mapper.tri_complete_max_transitivity=5
Mapper.tri_re_max_angle_error=5
Mapper.tri_re_min_ratio=0.2
Mapper.tri_re_max_trials=1
Mapper.tri_min_angle=1.5
Mapper.tri_ignore_two_view_tracks=1
)";

constexpr std::string_view kAdjustment = R"(
input_path=
output_path=
BundleAdjustment.refine_focal_length=1
BundleAdjustment.refine_principal_point=0
BundleAdjustment.refine_extra_params=1
BundleAdjustment.refine_rig_from_world=1 | BundleAdjustment.refine_extrinsics
BundleAdjustment.refine_sensor_from_rig=1 | idle
BundleAdjustment.refine_points3D=1 | fixed
BundleAdjustment.constant_rig_from_world_rotation=0 | fixed
BundleAdjustment.min_track_length=0 | fixed
BundleAdjustment.backend=CERES | fixed
BundleAdjustmentCeres.max_num_iterations=100 | BundleAdjustment.max_num_iterations
BundleAdjustmentCeres.max_linear_solver_iterations=200 | BundleAdjustment.max_linear_solver_iterations
BundleAdjustmentCeres.function_tolerance=0 | BundleAdjustment.function_tolerance
BundleAdjustmentCeres.gradient_tolerance=0.0001 | BundleAdjustment.gradient_tolerance
BundleAdjustmentCeres.parameter_tolerance=0 | BundleAdjustment.parameter_tolerance
BundleAdjustmentCeres.use_gpu=0 | fixed
BundleAdjustmentCeres.gpu_index=-1 | idle
BundleAdjustmentCeres.min_num_images_gpu_solver=50 | idle
BundleAdjustmentCeres.min_num_residuals_for_cpu_multi_threading=50000 | idle
BundleAdjustmentCeres.max_num_images_direct_dense_cpu_solver=50 | idle
BundleAdjustmentCeres.max_num_images_direct_sparse_cpu_solver=1000 | idle
BundleAdjustmentCeres.max_num_images_direct_dense_gpu_solver=200 | idle
BundleAdjustmentCeres.max_num_images_direct_sparse_gpu_solver=4000 | idle
)";

constexpr std::string_view kUndistortion = R"(
image_path=
input_path=
output_path=
output_type=COLMAP
image_list_path=
copy_policy=copy
blank_pixels=0
min_scale=0.2
max_scale=2
max_image_size=-1
roi_min_x=0
roi_min_y=0
roi_max_x=1
roi_max_y=1
num_patch_match_src_images=20
jpeg_quality=-1 | fixed
num_threads=-1 | idle
)";

constexpr std::string_view kExtractionGpu = "SiftExtraction.use_gpu";
constexpr std::string_view kMatchingGpu = "SiftMatching.use_gpu";

constexpr Command kCommands[] = {
    {"feature_extractor", Files::kDatabase, {kGeneral, kExtraction}, kExtractionGpu},
    {"exhaustive_matcher", Files::kDatabase, {kGeneral, kMatching, kExhaustive}, kMatchingGpu},
    {"sequential_matcher", Files::kDatabase, {kGeneral, kMatching, kSequential}, kMatchingGpu},
    {"matches_importer", Files::kDatabase, {kGeneral, kMatching, kImport}, kMatchingGpu},
    {"vocab_tree_matcher", Files::kDatabase, {kGeneral, kMatching, kVocabulary}, kMatchingGpu},
    {"vocab_tree_retriever", Files::kDatabase, {kGeneral, kRetrieval}, ""},
    {"vocab_tree_builder", Files::kDatabase, {kGeneral, kTree}, ""},
    {"mapper", Files::kModels, {kGeneral, kMapper}, ""},
    {"bundle_adjuster", Files::kModels, {kGeneral, kAdjustment}, ""},
    {"image_undistorter", Files::kModels, {kGeneral, kUndistortion}, ""},
};

}  // namespace

std::span<const Command> commands() { return kCommands; }

}  // namespace colmap
