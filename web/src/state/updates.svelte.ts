// Which version this is, and whether a newer one can be had. A dot at "Settings" tells of it.
import { check_app_update, get_program_info } from '../program/commands';
import type { UpdateCheckReply } from '../program/records';

export const updates = $state({
  version: '',
  // Without an address nobody can be asked.
  possible: false,
  found: null as UpdateCheckReply | null,
  checking: false,
  // Without a connection nobody knows.
  failed: false,
});

export async function look_for_updates(force = false) {
  const { version, checksForUpdates } = await get_program_info();
  Object.assign(updates, { version, possible: checksForUpdates });
  if (!checksForUpdates) return;
  updates.checking = true;
  try {
    updates.found = await check_app_update({ force });
    updates.failed = false;
  } catch {
    updates.failed = true;
  }
  updates.checking = false;
}
