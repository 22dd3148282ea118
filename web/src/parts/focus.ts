// Where the keyboard goes on when what it was on is gone. Screen readers follow it.

// To the name of the page that is shown.
export function go_to_page() {
  const page = document.querySelector('main');
  const place = page?.querySelector('h1') ?? page;
  if (place) place.tabIndex = -1;
  place?.focus({ preventScroll: true });
}

// For what lies over a page for a while. The answer is called when it is gone, or only folded.
export function gives_focus_back(folded?: HTMLElement): () => void {
  const before = document.activeElement as HTMLElement | null;
  return () => {
    const now = document.activeElement;
    if (now !== document.body && !folded?.contains(now)) return; // the user is elsewhere by now
    before?.focus();
    if (document.activeElement === document.body) go_to_page(); // that has gone, too
  };
}

// A box whose text can be longer than itself.
export function scrolls_by_keys(box: HTMLElement) {
  box.tabIndex = 0;
}
