// For tests: the options that COLMAP 4.2 names in the help texts of its subcommands, without those
// that tune how features are compared.
#pragma once

#include <map>
#include <string_view>

namespace torvane::reconstruction {

inline const std::map<std::string_view, std::string_view> kColmapOptions = {
    {"feature_extractor",
     "--log_level --database_path --image_path --camera_mode --image_list_path "
     "--descriptor_normalization --ImageReader.mask_path --ImageReader.camera_model "
     "--ImageReader.single_camera --ImageReader.single_camera_per_folder "
     "--ImageReader.single_camera_per_image --ImageReader.existing_camera_id "
     "--ImageReader.camera_params --ImageReader.default_focal_length_factor "
     "--ImageReader.camera_mask_path --FeatureExtraction.type --FeatureExtraction.num_threads "
     "--FeatureExtraction.use_gpu --FeatureExtraction.gpu_index "
     "--FeatureExtraction.max_image_size --SiftExtraction.max_num_features "
     "--SiftExtraction.first_octave --SiftExtraction.num_octaves "
     "--SiftExtraction.octave_resolution --SiftExtraction.peak_threshold "
     "--SiftExtraction.edge_threshold --SiftExtraction.estimate_affine_shape "
     "--SiftExtraction.max_num_orientations --SiftExtraction.upright "
     "--SiftExtraction.domain_size_pooling --SiftExtraction.dsp_min_scale "
     "--SiftExtraction.dsp_max_scale --SiftExtraction.dsp_num_scales"},
    {"exhaustive_matcher",
     "--log_level --database_path --ExhaustiveMatching.block_size --FeatureMatching.use_gpu "
     "--FeatureMatching.gpu_index"},
    {"sequential_matcher",
     "--log_level --database_path --SequentialMatching.overlap "
     "--SequentialMatching.quadratic_overlap --SequentialMatching.expand_rig_images "
     "--SequentialMatching.loop_detection --SequentialMatching.loop_detection_period "
     "--SequentialMatching.loop_detection_num_images "
     "--SequentialMatching.loop_detection_num_nearest_neighbors "
     "--SequentialMatching.loop_detection_num_checks "
     "--SequentialMatching.loop_detection_num_images_after_verification "
     "--SequentialMatching.loop_detection_max_num_features --SequentialMatching.vocab_tree_path "
     "--SequentialMatching.num_threads --FeatureMatching.use_gpu --FeatureMatching.gpu_index"},
    {"matches_importer",
     "--log_level --database_path --match_list_path --match_type --FeatureMatching.use_gpu "
     "--FeatureMatching.gpu_index"},
    {"spatial_matcher",
     "--log_level --database_path --SpatialMatching.ignore_z --SpatialMatching.max_num_neighbors "
     "--SpatialMatching.min_num_neighbors --SpatialMatching.max_distance --FeatureMatching.use_gpu "
     "--FeatureMatching.gpu_index"},
    {"vocab_tree_matcher",
     "--log_level --database_path --VocabTreeMatching.num_images "
     "--VocabTreeMatching.num_nearest_neighbors --VocabTreeMatching.num_checks "
     "--VocabTreeMatching.num_images_after_verification --VocabTreeMatching.max_num_features "
     "--VocabTreeMatching.vocab_tree_path --VocabTreeMatching.match_list_path "
     "--VocabTreeMatching.num_threads --FeatureMatching.use_gpu --FeatureMatching.gpu_index"},
    {"vocab_tree_retriever",
     "--log_level --database_path --vocab_tree_path --database_image_list_path "
     "--query_image_list_path --output_index_path --num_images --num_neighbors --num_checks "
     "--num_threads --num_images_after_verification --max_num_features"},
    {"mapper",
     "--log_level --database_path --image_path --input_path --output_path "
     "--Mapper.min_num_matches --Mapper.ignore_watermarks --Mapper.multiple_models "
     "--Mapper.max_num_models --Mapper.max_model_overlap --Mapper.min_model_size "
     "--Mapper.init_image_id1 --Mapper.init_image_id2 --Mapper.init_num_trials "
     "--Mapper.structure_less_registration_fallback --Mapper.structure_less_registration_only "
     "--Mapper.extract_colors --Mapper.num_threads --Mapper.random_seed "
     "--Mapper.min_focal_length_ratio --Mapper.max_focal_length_ratio --Mapper.max_extra_param "
     "--Mapper.ba_refine_focal_length --Mapper.ba_refine_principal_point "
     "--Mapper.ba_refine_extra_params --Mapper.ba_refine_sensor_from_rig "
     "--Mapper.ba_local_function_tolerance --Mapper.ba_local_max_num_iterations "
     "--Mapper.ba_global_frames_ratio --Mapper.ba_global_points_ratio "
     "--Mapper.ba_global_frames_freq --Mapper.ba_global_points_freq "
     "--Mapper.ba_global_function_tolerance --Mapper.ba_global_max_num_iterations "
     "--Mapper.ba_global_max_refinements --Mapper.ba_global_max_refinement_change "
     "--Mapper.ba_local_max_refinements --Mapper.ba_local_max_refinement_change "
     "--Mapper.ba_use_gpu --Mapper.ba_gpu_index --Mapper.ba_local_backend "
     "--Mapper.ba_global_backend --Mapper.ba_min_num_residuals_for_cpu_multi_threading "
     "--Mapper.snapshot_path --Mapper.snapshot_frames_freq --Mapper.fix_existing_frames "
     "--Mapper.init_min_num_inliers --Mapper.init_max_error --Mapper.init_max_forward_motion "
     "--Mapper.init_min_tri_angle --Mapper.init_max_reg_trials --Mapper.abs_pose_max_error "
     "--Mapper.abs_pose_min_num_inliers --Mapper.abs_pose_min_inlier_ratio "
     "--Mapper.filter_max_reproj_error --Mapper.filter_min_tri_angle --Mapper.max_reg_trials "
     "--Mapper.ba_local_num_images --Mapper.ba_local_min_tri_angle "
     "--Mapper.ba_global_ignore_redundant_points3D "
     "--Mapper.ba_global_ignore_redundant_points3D_min_coverage_gain --Mapper.image_list_path "
     "--Mapper.constant_rig_list_path --Mapper.constant_camera_list_path "
     "--Mapper.max_runtime_seconds --Mapper.tri_max_transitivity "
     "--Mapper.tri_create_max_angle_error --Mapper.tri_continue_max_angle_error "
     "--Mapper.tri_merge_max_reproj_error --Mapper.tri_complete_max_reproj_error "
     "--Mapper.tri_complete_max_transitivity --Mapper.tri_re_max_angle_error "
     "--Mapper.tri_re_min_ratio --Mapper.tri_re_max_trials --Mapper.tri_min_angle "
     "--Mapper.tri_ignore_two_view_tracks"},
    // Has those of the mapper, too.
    {"pose_prior_mapper",
     "--overwrite_priors_covariance --prior_position_std_x --prior_position_std_y "
     "--prior_position_std_z --use_robust_loss_on_prior_position --prior_position_loss_scale"},
    {"model_aligner",
     "--log_level --input_path --output_path --database_path --ref_model_path --ref_images_path "
     "--ref_is_gps --merge_image_and_ref_origins --transform_path --alignment_type "
     "--min_common_images --alignment_max_error"},
    {"model_transformer", "--log_level --input_path --output_path --transform_path --is_inverse"},
};

}  // namespace torvane::reconstruction
