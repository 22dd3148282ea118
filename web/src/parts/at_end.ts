import { scrolls_by_keys } from './focus';

// Keeps a box at its end while it grows, unless the reader has scrolled up.
export function stays_at_end(box: HTMLElement) {
  scrolls_by_keys(box);
  let is_at_end = true;
  const follow = () => {
    if (is_at_end) box.scrollTop = box.scrollHeight;
  };
  const growth = new MutationObserver(follow);
  growth.observe(box, { childList: true, subtree: true, characterData: true });
  box.onscroll = () => (is_at_end = box.scrollTop + box.clientHeight > box.scrollHeight - 8);
  follow();
  return () => growth.disconnect();
}
