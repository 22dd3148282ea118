// Captures by their file names: what the stand-in finds in them.
import type {
  FramePlan,
  GenerationPolicy,
  CaptureFiles,
  CaptureAnalysis,
  CaptureInput,
  Quality,
  RuntimeEstimate,
} from '../records';
import { preview_of } from './pictures';

type Facts = Partial<CaptureAnalysis> | string;

const nothing_special = {
  sourceIdentity: '',
  unsupported: false,
  confirmedErp: false,
  requiresChoice: false,
  supportedErp: false,
  reason: '',
  previewJpeg: [],
};

function video(duration: number, width = 3840, height = 2160, rotation = 0): Partial<CaptureAnalysis> {
  const totalFrames = Math.round(duration * 30);
  return { video: { duration, width, height, fps: 30, totalFrames, codec: 'hevc', rotation, pixelFormat: '', hasAlpha: false } };
}

function photos(imageCount: number, width = 4032, height = 3024): Partial<CaptureAnalysis> {
  const requiresLargeSequenceConfirmation = imageCount > 100;
  return {
    imageSequence: { imageCount, width, height, hasAlpha: false, requiresLargeSequenceConfirmation },
    dimensions: [[width, height]],
  };
}

const shaped_like_panorama = { ...nothing_special, requiresChoice: true, supportedErp: true };

const known: Record<string, Facts> = {
  'courtyard-walk.mp4': video(134),
  'upright.mp4': video(40, 1920, 1080, -90),
  'detail-photos': photos(214),
  'upright-photos': { ...photos(40, 3024, 4032), dimensions: [[4032, 3024]] },
  'few-photos': photos(12),
  'harbour.mp4': { ...video(95, 5760, 2880), projectionDetection: { ...shaped_like_panorama, confirmedErp: true } },
  'insta.mp4': { ...video(61, 5760, 2880), projectionDetection: shaped_like_panorama },
  'broken.mp4': '视频无效：无法读取视频时长',
  'gone.mp4': '文件读写失败：No such file or directory',
  'mixed-sizes': '图片序列分辨率不一致：4032×3024、1920×1080。请把每种尺寸的图片放入各自的文件夹，再一起选择。',
};

function name_of(source: CaptureFiles) {
  const path = 'path' in source ? source.path : source.paths[0]!;
  return path.split('/').at(-1)!;
}

function facts_of(source: CaptureFiles): Facts {
  const found = known[name_of(source)];
  if (found) return found;
  if (source.kind === 'video') return video(60);
  return photos(source.kind === 'images' ? source.paths.length : 60);
}

let next_id = 0;

export function classify(paths: string[]): CaptureInput[] {
  const is_picture = (path: string) => /\.(jpe?g|png)$/i.test(path);
  const pictures = paths.filter(is_picture);
  const items: CaptureFiles[] = paths
    .filter((path) => !is_picture(path))
    .map((path) => {
      if (/\.(mp4|mov)$/i.test(path)) return { kind: 'video', path };
      if (!/\.\w+$/.test(path)) return { kind: 'imageFolder', path };
      throw {
        code: 'UNSUPPORTED_INPUT',
        reason: 'unsupported_input',
        message: '不支持所选文件或文件夹，请选择当前入口支持的文件类型。',
      };
    });
  if (pictures.length) items.push({ kind: 'images', paths: pictures });
  return items.map((source) => ({ id: `capture-${++next_id}`, source }) as CaptureInput);
}

const rates: Record<Quality, number> = { fast: 2, balanced: 3, high: 4 };

export async function analyse({ id, source }: CaptureInput, quality: Quality, policy?: GenerationPolicy) {
  const facts = facts_of(source);
  if (typeof facts === 'string') return facts;
  const samplingFps = policy?.frameSamplingFps ?? rates[quality];
  const estimatedFrames = facts.video ? Math.round(facts.video.duration * samplingFps) : 0;
  const projectionDetection = facts.projectionDetection ?? nothing_special;
  return {
    id,
    identity: `identity of ${name_of(source)}`,
    legacyIdentity: null,
    video: null,
    imageSequence: null,
    dimensions: [],
    plan: facts.video ? ({ retentionRatio: samplingFps / 30, samplingFps, estimatedFrames } as FramePlan) : null,
    ...facts,
    projectionDetection: { ...projectionDetection, previewJpeg: await preview_of(name_of(source)) },
  } satisfies CaptureAnalysis;
}

export function estimate(quality: Quality): RuntimeEstimate {
  const minutes = { fast: 12, balanced: 35, high: 110 }[quality];
  return {
    estimatedMs: minutes * 60_000,
    lowerBoundMs: minutes * 45_000,
    upperBoundMs: minutes * 80_000,
    confidence: 'medium',
    sampleCount: 4,
    basis: '',
  };
}
