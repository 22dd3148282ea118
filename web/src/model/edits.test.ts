import { Mat4, Vec3 } from 'playcanvas';
import { describe, expect, test } from 'vitest';
import { all_bits, count_bits, has_bit, no_bits, type Bits } from './bits';
import { change_crop, edges_of, kept_splats, type Crop } from './crop';
import cases from './crop_cases.json';
import { Edits } from './edits';
import { exact_placing, placing, unplaced, type Placement } from './place';
import { inverted, splats_in, with_found } from './select';

const text = (bits: Bits, count: number) => Array.from({ length: count }, (_, i) => has_bit(bits, i)).join('');

// The program has computed what it would export.
test('a crop keeps the splats that the program keeps', () => {
  const centres = Float32Array.from(cases.centres);
  const none = no_bits(40);
  const deleted = Uint8Array.from([0x11, 0x42, 0, 0xf0, 1]);
  for (const { placement, crop, deletes, kept } of cases.cases) {
    const found = kept_splats(centres, deletes ? deleted : none, crop as Crop, placement as Placement);
    expect(text(found, 40)).toBe(kept);
  }
});

test('a model is shown where the program places it', () => {
  const place = new Float64Array(3);
  for (const { placement } of cases.cases) {
    exact_placing(placement as Placement)(0.5, -1.5, 2, place);
    const shown = placing(placement as Placement).transformPoint(new Vec3(0.5, -1.5, 2));
    expect(shown.distance(new Vec3([...place]))).toBeLessThan(1e-5);
  }
});

describe('a crop', () => {
  const box: Crop = { kind: 'box', center: [0, 0, 0], size: [2, 2, 2], inverted: false };
  test('grows to one side only, and never inside out', () => {
    expect(change_crop(box, 1, -1, 0.5)).toMatchObject({ center: [0, -0.25, 0], size: [2, 2.5, 2] });
    expect(change_crop(box, 0, 1, -9)).toMatchObject({ size: [1e-3, 2, 2] });
    expect(edges_of(box as never).length).toBe(12);
  });
});

describe('selecting', () => {
  // In a picture of 100 x 100 pixels these stand at (50, 50), (75, 50) and (50, 25); the last one is
  // behind the eye.
  const centres = Float32Array.from([0, 0, -2, 1, 0, -2, 0, 1, -2, 0, 0, 2]);
  const eye = new Mat4().setPerspective(90, 1, 0.1, 100);
  const all = all_bits(4);
  const found = (shape: Parameters<typeof splats_in>[0]) => text(splats_in(shape, centres, all, eye, 100, 100), 4);

  test('finds what lies under a stroke or in a rectangle', () => {
    expect(found({ kind: 'brush', from: [50, 50], to: [50, 50], radius: 3 })).toBe('1000');
    expect(found({ kind: 'brush', from: [40, 50], to: [90, 50], radius: 3 })).toBe('1100');
    expect(found({ kind: 'rectangle', from: [60, 60], to: [45, 20] })).toBe('1010');
  });
  test('adds, takes away and turns round', () => {
    const [a, b] = [Uint8Array.of(0b0011), Uint8Array.of(0b0110)];
    expect(with_found(a, b, 'instead')).toEqual(b);
    expect(with_found(a, b, 'add')).toEqual(Uint8Array.of(0b0111));
    expect(with_found(a, b, 'remove')).toEqual(Uint8Array.of(0b0001));
    expect(inverted(a, Uint8Array.of(0b0111))).toEqual(Uint8Array.of(0b0100));
  });
});

describe('edits', () => {
  const centres = Float32Array.from(cases.centres);
  const select = (...splats: number[]) => {
    const selected = no_bits(40);
    for (const i of splats) selected[i >> 3]! |= 1 << (i & 7);
    return { selected };
  };

  test('are undone and done again, with the selection', () => {
    const edits = new Edits(centres);
    edits.change(select(1, 2, 39));
    edits.delete_selected();
    expect([edits.kept_count, count_bits(edits.now.selected)]).toEqual([37, 0]);
    edits.undo();
    expect([edits.kept_count, count_bits(edits.now.selected)]).toEqual([40, 3]);
    edits.keep_selected();
    expect([edits.kept_count, edits.can_redo]).toEqual([3, false]);
    edits.undo();
    edits.undo();
    expect([edits.can_undo, count_bits(edits.now.selected)]).toEqual([false, 0]);
    edits.redo();
    edits.redo();
    expect(edits.kept_count).toBe(3);
  });

  test('of one movement are one step', () => {
    const edits = new Edits(centres);
    for (let i = 0; i < 9; ++i) edits.change(select(i), i > 0);
    edits.undo();
    expect([edits.can_undo, edits.now.selected]).toEqual([false, no_bits(40)]);
  });

  test('keep their crop when the model is moved, grown or turned', () => {
    const crops: Crop[] = [
      { kind: 'sphere', center: [0.3, 0.2, 0], radius: 2.5, inverted: false },
      { kind: 'box', center: [0.3, 0.2, 0], size: [4, 3, 5], inverted: true },
    ];
    for (const crop of crops) {
      const edits = new Edits(centres);
      edits.change({ crop });
      const { kept } = edits;
      edits.place({ ...unplaced, position: [1, 2, 3], scale: 1.7 });
      expect(edits.kept).toEqual(kept);
      edits.place({ position: [1, 2, 3], rotation: [10, 20, 30], scale: 1.7 });
      expect(edits.kept).toEqual(kept);
      edits.undo();
      expect(edits.now.crop?.kind).toBe(crop.kind);
    }
  });
});
