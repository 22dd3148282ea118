// Films a model on its way round: as MP4 with H.264, which plays everywhere, and with VP9 where the
// machine has no encoder for that.
import { BufferTarget, Mp4OutputFormat, Output, Quality, VideoSample, VideoSampleSource, getFirstEncodableVideoCodec } from 'mediabunny';
import type { Stage } from './stage';
import { tour_seconds, type Tour } from './tour';

const rate = 30;

export async function film(
  stage: Stage,
  tour: Tour,
  size: { width: number; height: number },
  tell: (share: number) => void,
  signal: AbortSignal,
): Promise<ArrayBuffer> {
  // WebKit's process ends when its encoders are used before its players have been asked anything.
  document.createElement('video').canPlayType('video/mp4');
  const codec = await getFirstEncodableVideoCodec(['avc', 'vp9'], size);
  if (!codec) throw new Error('这台电脑没有可用的视频编码器。');
  // The program encodes VP9 anew. WebKit's key frames are blurred: the first less so at a high rate, and the
  // others are best left out.
  const encoding =
    codec === 'avc'
      ? { quality: new Quality('high') }
      : { quality: new Quality({ bitrate: 60_000_000 }), keyFrameInterval: tour_seconds };

  const target = new BufferTarget();
  const output = new Output({ format: new Mp4OutputFormat({ fastStart: 'in-memory' }), target });
  const source = new VideoSampleSource({ codec, ...encoding });
  output.addVideoTrack(source, { frameRate: rate });
  const release = stage.hold();
  try {
    await output.start();
    const frames = tour_seconds * rate;
    // Through a 2D canvas: frames that are taken from WebGL itself stand on their heads.
    const picture = document.createElement('canvas');
    for (let frame = 0; frame < frames; ++frame) {
      signal.throwIfAborted();
      tour(frame / frames);
      stage.camera.update(0);
      await stage.capture(size.width, size.height, picture);
      const sample = new VideoSample(picture, { timestamp: frame / rate, duration: 1 / rate });
      await source.add(sample);
      sample.close();
      tell((frame + 1) / frames);
    }
    await output.finalize();
  } catch (failure) {
    await output.cancel();
    throw failure;
  } finally {
    tour(null);
    release();
  }
  return target.buffer!;
}
