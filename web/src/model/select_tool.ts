// Selecting with the left button: a round brush or a rectangle. Shift adds, Ctrl takes away.
import type { Edits } from './edits';
import { placing } from './place';
import { splats_in, with_found, type Adding, type Shape } from './select';
import type { Stage } from './stage';

export interface SelectOptions {
  kind: Shape['kind'];
  radius: number; // of the brush, in pixels
}

// `svg` covers the canvas and shows the brush or the rectangle. Works until the answer is called.
export function select_with(stage: Stage, edits: Edits, svg: SVGSVGElement, options: () => SelectOptions): () => void {
  const { canvas } = stage;
  const outline = document.createElementNS('http://www.w3.org/2000/svg', 'path');
  svg.replaceChildren(outline);
  let from: [number, number] | null = null;
  let adding: Adding = 'instead';
  let before = edits.now.selected;
  let begun = false;

  const show = (x: number, y: number) => {
    const { kind, radius: r } = options();
    const brush = `M${x - r} ${y}a${r} ${r} 0 1 0 ${2 * r} 0a${r} ${r} 0 1 0 ${-2 * r} 0`;
    const rectangle = from ? `M${from}H${x}V${y}H${from[0]}Z` : '';
    outline.setAttribute('d', kind === 'brush' ? brush : rectangle);
  };

  const take = (to: [number, number]) => {
    const { kind, radius } = options();
    const shape: Shape = { kind, from: from!, to, radius };
    const to_picture = stage.to_picture().mul(placing(edits.now.placement));
    const found = splats_in(shape, stage.centres, edits.kept, to_picture, canvas.clientWidth, canvas.clientHeight);
    // A stroke goes on from what it has found; a rectangle is taken anew.
    const goes_on = kind === 'brush' && begun;
    const selected = with_found(goes_on ? edits.now.selected : before, found, goes_on && adding === 'instead' ? 'add' : adding);
    const is_nothing = !begun && selected.every((byte, i) => byte === before[i]);
    if (is_nothing) return;
    stage.hurry();
    edits.change({ selected }, begun);
    begun = true;
    if (kind === 'brush') from = to;
  };

  const down = (event: PointerEvent) => {
    if (event.button !== 0) return;
    canvas.setPointerCapture(event.pointerId);
    adding = event.shiftKey ? 'add' : event.ctrlKey ? 'remove' : 'instead';
    from = [event.offsetX, event.offsetY];
    before = edits.now.selected;
    begun = false;
    if (options().kind === 'brush') take(from);
  };
  const move = (event: PointerEvent) => {
    if (from) take([event.offsetX, event.offsetY]);
    show(event.offsetX, event.offsetY);
  };
  const up = (event: PointerEvent) => {
    from = null;
    show(event.offsetX, event.offsetY);
  };
  const leave = () => outline.setAttribute('d', '');

  const listeners = { pointerdown: down, pointermove: move, pointerup: up, pointercancel: up, pointerleave: leave };
  for (const [name, heard] of Object.entries(listeners)) canvas.addEventListener(name, heard as EventListener);
  return () => {
    for (const [name, heard] of Object.entries(listeners)) canvas.removeEventListener(name, heard as EventListener);
    svg.replaceChildren();
  };
}
