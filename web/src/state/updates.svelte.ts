// Whether a newer version of the program can be had. A dot at "Settings" tells of it.
import { check_app_update, type UpdateCheckReply } from '../program/by_hand';

export const updates = $state({
  found: null as UpdateCheckReply | null,
  checking: false,
  // Without a connection nobody knows.
  failed: false,
});

export async function look_for_updates(force = false) {
  updates.checking = true;
  try {
    updates.found = await check_app_update({ force });
    updates.failed = false;
  } catch {
    updates.failed = true;
  }
  updates.checking = false;
}
