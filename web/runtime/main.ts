// The viewer inside exported web pages. Such a page is one file that opens from the disk, in any browser,
// without a network: it holds the model's PLY in pieces of Base64, the first view, and this program.
import logo from '../public/icon.svg?raw';
import { all_bits } from '../src/model/bits';
import type { View } from '../src/model/camera';
import { frame, shape_of } from '../src/model/frame';
import type { Photo } from '../src/model/photos';
import { Stage } from '../src/model/stage';
import { steer } from '../src/model/steer';
import { plan_tour, tour_seconds, type Tour } from '../src/model/tour';

const texts = {
  en: {
    loading: 'Loading the model', play: 'Play', pause: 'Pause', replay: 'Play from the start', reset: 'First view',
    no_webgl: 'This browser can’t show 3D models. Please try another one, or switch on WebGL.',
    damaged: 'This page is not complete. Please copy it again.',
    mouse: 'Drag to turn · the wheel comes nearer · double-click a place to look at it',
    touch: 'One finger turns · two fingers move and come nearer',
  },
  'zh-CN': {
    loading: '正在加载模型', play: '播放', pause: '暂停', replay: '从头播放', reset: '回到最初的视角',
    no_webgl: '这个浏览器无法显示三维模型。请换一个浏览器，或启用 WebGL。',
    damaged: '页面文件不完整，请重新复制。',
    mouse: '拖动旋转 · 滚轮缩放 · 双击某处将其作为中心',
    touch: '单指旋转 · 双指移动和缩放',
  },
};

interface Config {
  locale: keyof typeof texts;
  splatCount: number;
  view: View;
}

const element = <Kind extends HTMLElement>(id: string) => document.getElementById(id) as Kind;
const { locale, view }: Config = JSON.parse(element('viewer-config').textContent!);
const photos: Photo[] = JSON.parse(document.getElementById('viewer-photos')?.textContent ?? '[]');
const text = texts[locale] ?? texts.en;

const icons = {
  play: '<path d="M7 4v16l13-8z"/>',
  pause: '<path d="M8 5v14M16 5v14"/>',
  replay: '<path d="M3 12a9 9 0 1 0 3-6.7L3 8M3 3v5h5"/>',
  reset: '<path d="M3 11 12 4l9 7M6 9v11h12V9"/>',
};

function draw_button(id: 'play' | 'replay' | 'reset', icon: keyof typeof icons) {
  const button = element<HTMLButtonElement>(id);
  button.innerHTML = `<svg viewBox="0 0 24 24">${icons[icon]}</svg>`;
  button.title = button.ariaLabel = text[icon];
  return button;
}

// Each piece leaves the page when it has been read: the model isn't held twice.
async function* pieces() {
  let shown = performance.now();
  for (const script of document.querySelectorAll('script[data-ply-chunk]')) {
    const binary = atob(script.textContent!);
    script.remove();
    const bytes = new Uint8Array(binary.length);
    for (let i = 0; i < binary.length; ++i) bytes[i] = binary.charCodeAt(i);
    yield bytes;
    if (performance.now() - shown < 50) continue;
    await new Promise((drawn) => setTimeout(drawn)); // so that the progress is seen
    shown = performance.now();
  }
}

function show_first_view(stage: Stage) {
  const { camera } = stage;
  camera.show(view);
  if (camera.side) return fit(stage);
  plan_tour(stage, all_bits(stage.model!.count))(0);
  camera.update(0);
}
function fit(stage: Stage) {
  frame(stage, all_bits(stage.model!.count), shape_of(stage.canvas));
}

function offer_tour(stage: Stage) {
  const play = draw_button('play', 'play');
  const replay = draw_button('replay', 'replay');
  const reset = draw_button('reset', 'reset');
  let tour: Tour | null = null;
  let part = 0;
  let last = 0;
  let frame = 0;

  const step = (now: number) => {
    if (!tour) return;
    part = (part + (now - last) / 1000 / tour_seconds) % 1;
    last = now;
    tour(part);
    stage.draw();
    frame = requestAnimationFrame(step);
  };
  const pause = () => {
    tour = null;
    cancelAnimationFrame(frame);
    draw_button('play', 'play');
  };
  const start = () => {
    tour = plan_tour(stage, all_bits(stage.model!.count));
    part = 0;
    last = performance.now();
    draw_button('play', 'pause');
    frame = requestAnimationFrame(step);
  };
  const go_back = () => {
    pause();
    show_first_view(stage);
    stage.draw();
  };

  play.onclick = () => (tour ? pause() : start());
  replay.onclick = () => {
    go_back();
    start();
  };
  reset.onclick = go_back;
  // Whoever takes hold of the model wants to look for themselves, also where the page begins with a view
  // from one side, which doesn't turn.
  const take_hold = () => {
    pause();
    stage.camera.look_from(null);
  };
  for (const name of ['pointerdown', 'wheel', 'keydown']) stage.canvas.addEventListener(name, take_hold);
  for (const button of [play, replay, reset]) button.disabled = false;
}

async function open() {
  const loading = element('loading');
  const status = element('status');
  const canvas = element<HTMLCanvasElement>('scene');
  element<HTMLImageElement>('logo').src = `data:image/svg+xml,${encodeURIComponent(logo)}`;
  element('loading-title').textContent = text.loading;
  canvas.tabIndex = 0;
  let stage: Stage;
  try {
    stage = await Stage.open(canvas);
  } catch {
    loading.remove();
    status.textContent = text.no_webgl;
    return;
  }
  try {
    await stage.load(pieces(), (part) => {
      element('loading-detail').textContent = `${Math.round(part * 100)} %`;
      loading.style.setProperty('--part', String(part));
    });
  } catch (failure) {
    console.error(failure);
    loading.remove();
    status.textContent = text.damaged;
    return;
  }
  stage.photos = photos;
  show_first_view(stage);
  steer(stage, () => false);
  offer_tour(stage);
  loading.remove();
  status.textContent = matchMedia('(pointer: coarse)').matches ? text.touch : text.mouse;
  addEventListener('pointerdown', () => (status.textContent = ''), { once: true });
  // Somebody has turned their telephone.
  matchMedia('(orientation: portrait)').addEventListener('change', () => fit(stage));
  // A card that has forgotten the model gets it from the page again.
  stage.on_lost = () => location.reload();
}

void open();
