// Mouse, fingers and keys move the eye: dragging turns, the right button moves, the wheel comes nearer,
// a double click makes a place the centre. While a tool has the left button, the right one turns.
import type { Stage } from './stage';

type Movement = 'turn' | 'pan';

export function steer(stage: Stage, tool_has_button: () => boolean): () => void {
  const { canvas, camera } = stage;
  const fingers = new Map<number, { x: number; y: number }>();
  let movement: Movement | null = null;

  const movement_of = ({ button, shiftKey, pointerType }: PointerEvent): Movement | null => {
    const busy = tool_has_button();
    if (button === 0) return busy ? null : shiftKey ? 'pan' : 'turn';
    if (pointerType !== 'mouse') return null;
    return button === 2 && busy ? 'turn' : 'pan';
  };

  const down = (event: PointerEvent) => {
    fingers.set(event.pointerId, { x: event.clientX, y: event.clientY });
    movement = fingers.size > 1 ? 'pan' : movement_of(event);
    if (movement) canvas.setPointerCapture(event.pointerId);
  };
  const move = (event: PointerEvent) => {
    const before = fingers.get(event.pointerId);
    if (!before || !movement) return;
    const now = { x: event.clientX, y: event.clientY };
    const share = 1 / canvas.clientHeight / fingers.size;
    camera[movement]((now.x - before.x) * share, (now.y - before.y) * share);
    const other = [...fingers].find(([id]) => id !== event.pointerId)?.[1];
    if (other) {
      const apart = ({ x, y }: typeof now) => Math.max(20, Math.hypot(x - other.x, y - other.y));
      camera.zoom(apart(before) / apart(now));
    }
    fingers.set(event.pointerId, now);
    stage.draw();
  };
  const up = (event: PointerEvent) => {
    fingers.delete(event.pointerId);
    if (fingers.size === 0) movement = null;
  };
  const wheel = (event: WheelEvent) => {
    event.preventDefault();
    const lines = event.deltaMode === WheelEvent.DOM_DELTA_LINE ? 30 : 1;
    const way = Math.max(-200, Math.min(200, event.deltaY * lines));
    const { left, top, width, height } = canvas.getBoundingClientRect();
    const right = (event.clientX - left - width / 2) / height;
    camera.zoom(Math.exp(way / 700), right, (event.clientY - top - height / 2) / height);
    stage.draw();
  };
  const centre = async (event: MouseEvent) => {
    if (tool_has_button()) return;
    const place = await stage.place_at(event.offsetX, event.offsetY);
    if (!place) return;
    camera.turn_to(place);
    stage.draw();
  };
  const steps: Record<string, [number, number]> = {
    ArrowLeft: [-0.05, 0], ArrowRight: [0.05, 0], ArrowUp: [0, -0.05], ArrowDown: [0, 0.05],
  };
  const key = (event: KeyboardEvent) => {
    const step = steps[event.key];
    if (step) camera[event.shiftKey ? 'pan' : 'turn'](...step);
    else if (event.key === '+' || event.key === '-') camera.zoom(event.key === '+' ? 0.9 : 1 / 0.9);
    else return;
    event.preventDefault();
    stage.draw();
  };

  const listeners = {
    pointerdown: down, pointermove: move, pointerup: up, pointercancel: up, wheel, dblclick: centre, keydown: key,
    contextmenu: (event: Event) => event.preventDefault(),
  };
  for (const [name, heard] of Object.entries(listeners))
    canvas.addEventListener(name, heard as EventListener, { passive: false });
  return () => {
    for (const [name, heard] of Object.entries(listeners)) canvas.removeEventListener(name, heard as EventListener);
  };
}
