// A phone link with two phones and what they have sent.
import type { CaptureView, PhoneLinkStatus } from '../records';
import { id, world } from './world';

function capture(number: number, title: string, more: Partial<CaptureView> = {}): CaptureView {
  const folder = `/home/ann/Documents/Torvane/Phone captures/${title}`;
  return {
    sessionId: id(number),
    title,
    mode: 'turntable',
    deviceName: 'Blue phone',
    createdAt: Math.floor(Date.now() / 1000) - number * 3600,
    fileCount: 36,
    totalBytes: 148_000_000,
    folder,
    inputPaths: [folder],
    photoCount: 36,
    cutoutFolder: null,
    ...more,
  };
}

// Stripes in place of a code: no camera looks at it.
const stripes = Array.from({ length: 13 }, (_, at) => `M20 ${20 + at * 17}h220v8h-220z`).join('');
const picture =
  `<svg xmlns="http://www.w3.org/2000/svg" width="260" height="260"><rect width="260" height="260" fill="#fff"/>` +
  `<path d="${stripes}"/></svg>`;

export const phone_link: PhoneLinkStatus = {
  running: false,
  port: null,
  pcName: 'studio',
  hosts: ['192.168.1.20'],
  qrSvg: null,
  codeSecondsLeft: 0,
  devices: [],
  captures: [],
  capturesFolder: '/home/ann/Documents/Torvane/Phone captures',
  removesBackgrounds: true,
};

export function send_captures() {
  phone_link.devices = ['Blue phone', 'Ben’s old phone'].map((name, at) => ({ deviceId: `${at}`, name, pairedAt: 0 }));
  phone_link.captures = [
    capture(1, 'Teapot', { inputPaths: ['/home/ann/Teapot/photos-of-teapot'] }),
    capture(30, 'Courtyard', { fileCount: 3, photoCount: 0, totalBytes: 2_140_000_000, inputPaths: ['/home/ann/courtyard-walk.mp4'] }),
  ];
}

function show_code() {
  const is_shown = phone_link.running && phone_link.hosts.length > 0;
  return Object.assign(phone_link, { qrSvg: is_shown ? picture : null, codeSecondsLeft: is_shown ? 272 : 0 });
}

let cancelled = false;

async function cut_out({ sessionId }: { sessionId: string }) {
  const { photoCount, folder } = phone_link.captures.find((each) => each.sessionId === sessionId)!;
  const tell = (phase: string, done: number, total: number) =>
    dispatchEvent(new CustomEvent('phone-link://cutout', { detail: { sessionId, phase, done, total, message: null } }));
  cancelled = false;
  for (let done = 1; done <= photoCount; done += world.holds_work ? 0 : 1) {
    await new Promise((next) => setTimeout(next, 100));
    if (cancelled) return void tell('cancelled', 0, 0);
    tell('photos', done, photoCount);
  }
  phone_link.captures = phone_link.captures.map((each) =>
    each.sessionId === sessionId ? { ...each, cutoutFolder: `${folder}/cutout` } : each,
  );
  tell('done', 1, 1);
}

export const phone_answers = {
  phone_link_cutout: cut_out,
  phone_link_cutout_cancel: () => void (cancelled = true),
  phone_link_status: () => phone_link,
  phone_link_new_code: show_code,
  phone_link_start() {
    Object.assign(phone_link, { running: true, port: 47820 });
    return show_code();
  },
  phone_link_stop() {
    Object.assign(phone_link, { running: false, port: null });
    return show_code();
  },
  phone_link_remove_device({ deviceId }: { deviceId: string }) {
    phone_link.devices = phone_link.devices.filter((device) => device.deviceId !== deviceId);
    return phone_link;
  },
};
