// What the stand-in asks about captures, in the words of the program.
import type { CaptureQuestion, CaptureFiles } from '../records';

const which_kind: CaptureQuestion = {
  key: 'input_projection',
  title: 'source.chooseType',
  description: 'panorama.ambiguous',
  count: 0,
  options: [
    { label: 'panorama.ordinaryDetected', answer: { projection: 'perspective' } },
    { label: 'source.fullPanorama', answer: { projection: 'equirectangular' } },
  ],
};

const which_camera: CaptureQuestion = {
  key: 'camera_relation',
  title: 'reshoot.cameraTitle',
  description: 'reshoot.cameraDescription',
  count: 0,
  options: [
    { label: 'reshoot.camera.same', answer: { cameraRelation: 'same' } },
    { label: 'reshoot.camera.different', answer: { cameraRelation: 'different' } },
    { label: 'reshoot.camera.unsure', answer: { cameraRelation: 'unsure' } },
  ],
  onlyWith: 'perspective',
};

const few_photos = (count: number): CaptureQuestion => ({
  key: 'small_images',
  title: 'dialog.smallSequenceTitle',
  description: 'dialog.smallSequence',
  count,
  options: [{ label: 'preflight.acceptWarning', answer: { confirmedSmallImages: true } }],
});

const in_order = (count: number): CaptureQuestion => ({
  key: 'image_order',
  title: 'preflight.imageOrderTitle',
  description: 'preflight.imageOrderDescription',
  count,
  options: [
    { label: 'preflight.ordered', answer: { imageMatchingStrategy: 'sequential', confirmedImageOrder: true } },
    { label: 'preflight.unordered', answer: { imageMatchingStrategy: 'exhaustive', confirmedImageOrder: true } },
  ],
});

const by_name: Record<string, CaptureQuestion> = {
  'detail-photos': in_order(214),
  'few-photos': few_photos(12),
  'insta.mp4': which_kind,
};

export function questions_about(source: CaptureFiles, is_added: boolean): CaptureQuestion[] {
  const asked = source.kind === 'images' ? few_photos(source.paths.length) : by_name[source.path.split('/').at(-1)!];
  const own = asked ? [asked] : [];
  return is_added ? [...own.filter(({ key }) => key !== 'small_images'), which_camera] : own;
}
