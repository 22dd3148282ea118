// What this computer has to make models with.
import { check_engines, get_gpu_settings, set_gpu_settings } from '../program/commands';
import type {
  EngineCheck,
  GpuSelection,
  GpuSettings,
  HardwareSettings,
  TrainerGpuDevice,
} from '../program/records';
import { failure_of, type Failure } from '../program/failures';

export const machine = $state({
  // Null until the first answer.
  gpu: null as GpuSettings | null,
  engines: null as EngineCheck[] | null,
  checking: false,
  failure: null as Failure | null,
});

export async function look_at_machine(refresh = false) {
  if (machine.checking || (machine.gpu && machine.engines && !refresh)) return;
  machine.checking = true;
  machine.failure = null;
  const looks = [
    get_gpu_settings({ refresh }).then((gpu) => {
      machine.gpu = gpu;
    }),
    check_engines().then((engines) => {
      machine.engines = engines;
    }),
  ];
  for (const answer of await Promise.allSettled(looks))
    if (answer.status === 'rejected') machine.failure = failure_of(answer.reason);
  machine.checking = false;
}

export async function choose_hardware(hardware: HardwareSettings) {
  machine.gpu = await set_gpu_settings({ hardware });
}

// The trainer lists it after the cards that are faster.
export function is_processor(card: TrainerGpuDevice) {
  return card.driver === 'cpu';
}

// Where there are several, the user may want to be asked.
export function graphics_cards() {
  return machine.gpu?.inventory.devices.filter((card) => !is_processor(card)) ?? [];
}

export function selection_of(card: TrainerGpuDevice): GpuSelection {
  const { localDeviceId, deviceKind, selectionConfidence } = card;
  return { localDeviceId, deviceKind, selectionConfidence };
}

// What a generation trains on: the wanted card, else the usual one. A card that was wanted earlier may
// be gone.
export function card_for(wanted?: GpuSelection | null): GpuSelection | undefined {
  if (!machine.gpu) return wanted ?? undefined;
  const { inventory, usualCard } = machine.gpu;
  const card = inventory.devices.find((card) => card.localDeviceId === wanted?.localDeviceId);
  return card ? selection_of(card) : usualCard;
}

export function broken_engines() {
  return machine.engines?.filter((engine) => !engine.exists || !engine.canStart) ?? [];
}
