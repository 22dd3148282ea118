// What a run's state says once finished work is outdated or can't be trusted any more. No file is
// touched: the folders that are named here for the archive are moved there before the next stage
// begins.
#pragma once

#include "pipeline/state/state_file.h"

namespace torvane::pipeline {

// Names a folder of work/ for the archive, once.
void queue_for_archive(PipelineStateFile& state, const std::string& folder);

// The model was trained from what has changed since.
void forget_trained_model(PipelineStateFile& state);
// All that comes after the prepared pictures; its files stay.
void forget_stages(PipelineStateFile& state);
// All that was made from the prepared pictures, with what is known of it.
void restart_from_features(PipelineStateFile& state);
// The prepared pictures. What is known of the sources is kept to prepare them again.
void discard_preparation(PipelineStateFile& state);
// COLMAP's database and all that was made from it.
void discard_database_work(PipelineStateFile& state);
// The trained model and its dataset.
void discard_training(PipelineStateFile& state);

}  // namespace torvane::pipeline
