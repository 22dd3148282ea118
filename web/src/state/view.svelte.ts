// Which of the screens stands at the right of the list.

export type View =
  // `addTo` is the finished project that gets more captures; without it a new model is made.
  | { screen: 'new'; addTo?: string }
  // A model, or a generation that hasn't become one. `id` is the project's, or the task's.
  | { screen: 'project'; id: string }
  | { screen: 'import' }
  | { screen: 'phone' }
  | { screen: 'settings' };

export const view = $state<{ now: View; list: boolean }>({ now: { screen: 'new' }, list: true });

export function show(next: View) {
  view.now = next;
}
