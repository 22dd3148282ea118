// Which of the screens stands at the right of the list.

export type View =
  // `addTo` is the finished project that gets more captures; without it a new model is made. `apart` names
  // captures that don't join those which wait there: of a task that is tried again, or from a phone.
  | { screen: 'new'; addTo?: string; apart?: string }
  // A model, or a generation that hasn't become one. `id` is the project's, or the task's.
  | { screen: 'project'; id: string }
  | { screen: 'import' }
  | { screen: 'phone' }
  | { screen: 'settings' };

// Beside a page there is room for the whole list. In a narrower window only its pictures are in sight, and
// the list lies over the page for as long as it is needed.
const wide = matchMedia('(min-width: 1020px)');

export const view = $state<{ now: View; list: boolean; is_wide: boolean }>({
  now: { screen: 'new' },
  list: wide.matches,
  is_wide: wide.matches,
});
wide.addEventListener('change', () => (view.list = view.is_wide = wide.matches));

// Whether the user is still there, also when they have asked for the same place once more.
export function is_shown(place: View) {
  return JSON.stringify(place) === JSON.stringify(view.now);
}

export function show(next: View) {
  view.now = next;
  if (!view.is_wide) view.list = false;
}
