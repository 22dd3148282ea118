// The program explains failures and translates what it has said; this knows a few of its answers.
import { text_in } from '../../text/text';
import type { Failure as Explanation, FailureAction, FailureFacts } from '../records';

interface Words {
  zh: [string, string];
  en: [string, string];
  actions: FailureAction[];
}

const known: Record<string, Words> = {
  brush_out_of_memory: {
    zh: ['显卡内存不足。', '请关闭使用显卡的其他程序，然后再试一次，或者降低质量。'],
    en: [
      'The graphics card ran out of memory.',
      'Close other programs that use it, then try again, or choose a lower quality.',
    ],
    actions: ['continue', 'otherCard', 'showLog'],
  },
  GPU_SELECTION_UNAVAILABLE: {
    zh: ['所选的显卡不可用。', '请选择另一块显卡。'],
    en: ["The chosen graphics card isn't available.", 'Choose another one.'],
    actions: ['otherCard'],
  },
  mapper_source: {
    zh: ['能连接在一起的图片太少。', '请在光线充足时绕着场景慢慢走，让每张图片都包含前一张的大部分内容。'],
    en: [
      'Too few pictures fit together.',
      'Walk around the place slowly in good light, so that each picture shows most of the one before.',
    ],
    actions: ['newCapture'],
  },
  INPUT_CHANGED: {
    zh: ['素材文件已发生变化。', '请重新查看素材，然后再次生成。'],
    en: ['The files have changed.', 'Look at them again, then generate.'],
    actions: ['lookAgain'],
  },
  changed_source_project: {
    zh: ['要添加素材的项目已发生变化。', '请重新查看素材，然后再次添加。'],
    en: ['The model that captures are added to has changed.', 'Look at the captures again, then add them again.'],
    actions: ['lookAgain'],
  },
  generation_runs: {
    zh: ['正在生成另一个模型。', '请等它完成，然后再开始。'],
    en: ['Another model is being made.', 'Wait until it is done, then start.'],
    actions: ['showRunning'],
  },
  no_file_manager: {
    zh: ['没有可以打开这个文件夹的程序。', ''],
    en: ['No program here can open this folder.', ''],
    actions: [],
  },
  missing_engine: {
    zh: ['缺少处理引擎。', '请重新安装程序，或在设置中检查引擎。'],
    en: ['A processing engine is missing.', 'Install the program again, or check the engines in the settings.'],
    actions: ['settings'],
  },
  'No space left on device': {
    zh: ['磁盘已满。', '请腾出一些空间，然后再试一次。'],
    en: ['The disk is full.', 'Free some space, then try again.'],
    actions: ['showFolder', 'continue'],
  },
  'No such file or directory': {
    zh: ['找不到这个文件或文件夹。', '它可能被移动、改名或删除，或者它所在的磁盘没有连接。'],
    en: ["This file or folder can't be found.", 'Perhaps it was moved or deleted, or its drive is not connected.'],
    actions: ['lookAgain', 'continue'],
  },
  视频无效: {
    zh: ['无法读取这个视频。', '请重新复制它，然后再试一次。'],
    en: ["This video can't be read.", 'Copy it again, then try again.'],
    actions: ['lookAgain'],
  },
};

// The program knows again whatever it has put into a sentence; this, what the scenes do.
const put_in =
  /\d+×\d+(、\d+×\d+)*|meadow\.mp4|\/usr\/\S+|GeForce 4070|580\.65|8\.9|Radeon RX 580|Mesa [\d.]+|它的计算结果与处理器不同|Gaussian 编辑位图校验失败/g;

function translated(text: string, language: 'zh-CN' | 'en'): string {
  if (language === 'zh-CN') return text;
  const values = text.match(put_in) ?? [];
  return text_in('en', text.replace(put_in, '{}')).replace(/\{\}/g, () => text_in('en', values.shift()!));
}

export const translate = ({ texts, language }: { texts: string[]; language: 'zh-CN' | 'en' }) =>
  texts.map((text) => translated(text, language));

export function explain(asked: {
  code: string;
  message: string;
  facts?: FailureFacts;
  language: 'zh-CN' | 'en';
}): Explanation {
  const { code, message } = asked;
  const language = asked.language === 'en' ? 'en' : 'zh';
  const names = asked.facts?.names ?? [];
  const found = Object.entries(known).find(
    ([key]) => names.includes(key) || key === code || message.includes(key),
  )?.[1];
  const plain = translated(message.split('\n')[0]!.replace('外部进程执行失败：', ''), asked.language);
  const [sentence, nextStep] = found?.[language] ?? [plain, ''];
  const file = message.includes('No space') ? '/home/ann/Documents/Torvane' : null;
  return { code, sentence, nextStep, actions: found?.actions ?? [], file, details: found ? message : '' };
}
