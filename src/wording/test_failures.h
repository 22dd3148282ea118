// For tests: what people read of a failure, whoever tells it to them. The console, the window and
// agents are held to the same words.
#pragma once

#include "base/engine_failure.h"
#include "base/failure_name.h"

namespace torvane::wording {

struct FailureCase {
  Error error;
  std::string english, chinese;
};

inline std::vector<FailureCase> failure_cases() {
  EngineFailure memory{.engine = PipelineEngine::kBrush, .step = "train", .detail = "a\nb"};
  memory.failure_class = FailureClass::kBrushOutOfMemory;
  return {
      {Error::io(ENOENT, "/card/garden.mp4"),
       "This file or folder can't be found: /card/garden.mp4\nPerhaps it was moved, renamed or "
       "deleted, or its drive isn't connected. Put it back, then try again.",
       "找不到这个文件或文件夹：/card/garden.mp4\n它可能被移动、改名或删除，或者它所在的磁盘没有连"
       "接。请把它放回原处，然后再试一次。"},
      {Error::io(ENOSPC).with_context("io_substep=write").about("/models"),
       "The disk is full: /models\nFree some space, then try again.",
       "磁盘已满：/models\n请腾出一些空间，然后再试一次。"},
      {named(FailureName::kMissingVideo, Error::message("x")).about("/card/garden.mp4"),
       "A part of this video hasn't joined the model. More of its pictures would help, but it "
       "can't be found: /card/garden.mp4\nPut it back or connect its drive, then continue. You "
       "can continue without it, but the model will lack that part.",
       "这个视频的一部分没有加入模型，需要它的更多画面，但现在找不到它："
       "/card/garden.mp4\n"
       "请把它放回原处或连接它所在的磁盘，然后继续。"
       "没有它也可以继续，但模型会缺少这一部分。"},
      {named(FailureName::kDamagedPicture, Error::message("bad")).about("/a/IMG_1.jpg"),
       "This picture is damaged: /a/IMG_1.jpg\nCopy it again or remove it, then try again.",
       "这张图片已损坏：/a/IMG_1.jpg\n请重新复制或移除它，然后再试一次。"},
      {with_cause(Error::io(EACCES), named(FailureName::kUnreadablePicture, Error::message("x")))
           .about("/a/IMG_1.jpg"),
       "You have no permission for this file or folder: /a/IMG_1.jpg\nChange the permissions in "
       "the "
       "file manager, or choose another folder, then try again.",
       "没有读写这个文件或文件夹的权限：/a/"
       "IMG_1.jpg\n请在文件管理器中更改权限，或选择另一个文件夹，"
       "然后再试一次。"},
      {named(FailureName::kNoFolder, Error::io(EACCES, "/media/ann/disk")),
       "This folder isn't there, and you have no permission to make it: /media/ann/disk\nConnect "
       "the "
       "drive that it is on, or choose another folder, then try again.",
       "这个文件夹不存在，也没有权限新建它：/media/ann/"
       "disk\n请连接它所在的磁盘，或选择另一个文件夹，"
       "然后再试一次。"},
      {named(FailureName::kUnreadableName, Error::message("x")).about("/a/caf?"),
       "This name has characters that can't be read: /a/caf?\nRename it, then try again.",
       "这个名称含有无法识别的字符：/a/caf?\n请重命名，然后再试一次。"},
      {Error::io(EROFS, "/a/.photos"),
       "This disk can only be read: /a/.photos\nChoose a folder on another disk.",
       "这个磁盘只能读取：/a/.photos\n请选择另一个磁盘上的文件夹。"},
      {Error::io(EROFS, "/models/.cli-task-records"),
       "This disk can only be read: /models\nChoose a folder on another disk.",
       "这个磁盘只能读取：/models\n请选择另一个磁盘上的文件夹。"},
      // A folder that the user has hidden is no file of the program.
      {Error::io(EROFS, "/a/.my-photos"),
       "This disk can only be read: /a/.my-photos\nChoose a folder on another disk.",
       "这个磁盘只能读取：/a/.my-photos\n请选择另一个磁盘上的文件夹。"},
      {Error::io(EROFS, "/a/.extraction-0b5ad3f4-7e8e-4f4e-8b5c-0d2f0c9d8e11/frames/1.jpg"),
       "This disk can only be read: /a\nChoose a folder on another disk.",
       "这个磁盘只能读取：/a\n请选择另一个磁盘上的文件夹。"},
      {Error::unparsable("missing field `a`").about("/a/phone-link/state.json"),
       "One of the program's own files is damaged: /a/phone-link/state.json\nCorrect it or move it "
       "somewhere "
       "else, then try again. Your models stay as they are.",
       "程序自己的一个文件已损坏：/a/phone-link/"
       "state.json\n请更正它，或把它移到别处，然后再试一次。已有的模型不受影响。"},
      {Error::unparsable("missing field `a`").about("/a/.cli-task-records/tasks.json"),
       "One of the program's own files is damaged: /a/.cli-task-records/tasks.json\nCorrect it or "
       "move it "
       "somewhere else, "
       "then "
       "try again. Your models stay as they are.",
       "程序自己的一个文件已损坏：/a/.cli-task-records/"
       "tasks.json\n请更正它，或把它移到别处，然后再试一次。已有的模型不受影"
       "响。"},
      {named(FailureName::kGenerationRuns, Error::coded("TASK_BUSY", "x"))
           .about("/models/.cli-task-records"),
       "Another model is being made.\nThis one can begin when that has ended.",
       "正在生成另一个模型。\n完成后才能开始这一个。"},
      // Not everything that keeps the program busy is a generation.
      {Error::coded("TASK_BUSY", "已有 Gaussian 导入正在进行，请等待完成后再启动任务"),
       "A model is being imported. This can begin when that has ended.",
       "已有 Gaussian 导入正在进行，请等待完成后再启动任务。"},
      // Its own words say what to do.
      {named(FailureName::kUnusableCaptures, Error::message("图片太不同。请重新拍摄。")),
       "图片太不同。请重新拍摄.", "图片太不同。请重新拍摄。"},
      {named(FailureName::kUnknownLens, named(FailureName::kNoUsableModel, Error::message("x"))),
       "The lens that took these pictures can't be worked out.\nThe wide pictures of action "
       "cameras "
       "are bent too much. Set the camera's field of view to \"linear\" or a narrower one, then "
       "capture again.",
       "无法确定拍摄这些图片的镜头。\n"
       "运动相机的广角画面弯曲得太厉害。请将相机的视野设为“线性”或更窄，然后重新拍摄。"},
      {Error::engine_failed(memory),
       "The graphics card ran out of memory.\nClose other programs that use it, then try again, or "
       "choose a lower quality.",
       "显卡内存不足。\n请关闭使用显卡的其他程序，然后再试一次，或者降低质量。"},
      {Error::engine_start("Brush", "没有响应").about("/engines/brush_app"),
       "A processing engine can't be started: /engines/brush_app\nInstall the program again, or "
       "check the engines in the settings.",
       "处理引擎无法启动：/engines/brush_app\n请重新安装程序，或在设置中检查引擎。"},
      // What has no explanation of its own is at least in the right language.
      {Error::message("项目模型路径无效").about("/a"),
       "The project names a model outside its own folder: /a", "项目模型路径无效：/a"},
      {named(FailureName::kIncompleteHistory, Error::message("x")),
       "What the earlier run has left is incomplete, so it can't be continued safely. All that was "
       "there is unchanged.\nRestore it from a backup, or make the model again.",
       "旧任务的历史参数或初始化数据不完整，无法安全继续。原项目和已有结果保持不变。\n"
       "请从备份中恢复它，或重新生成模型。"},
      {Error::message("something new").with_advice("Do this."), "something new.\nDo this.",
       "something new。\nDo this."},
  };
}

}  // namespace torvane::wording
