// A few hidden players, so that a cut to the next clip loads nothing.
import { clamp } from "../../../common/values";
import { absSrc, element, make } from "../state";

export interface Slot {
  src: string;
  video: HTMLVideoElement;
  lastUsed: number;
  /** When the seek that is under way began. */
  seekStartedAt?: number;
  /** The newest target that waits for it. */
  pendingTime?: number;
}

interface Events {
  /** It has learnt its size, can play, or has arrived. */
  onReady(slot: Slot): void;
  onEnded(slot: Slot): void;
}

/** The shown clip and both neighbours need one each. */
const POOL_SIZE = 4;
const STUCK_MS = 700;

export function requestVideoSeek(slot: Slot, time: number): void {
  const { video, seekStartedAt = -Infinity } = slot;
  const target = clamp(time, 0, video.duration || 1e6);
  const mustWait = video.readyState < 1 || performance.now() - seekStartedAt <= STUCK_MS;
  slot.pendingTime = mustWait ? target : undefined;
  if (mustWait || Math.abs(video.currentTime - target) <= 0.025) return;
  slot.seekStartedAt = performance.now();
  video.currentTime = target;
}

export function createPool({ onReady, onEnded }: Events) {
  const slots: Slot[] = [];
  let active: Slot | undefined;
  let tick = 0;

  function createPoolSlot(): Slot {
    const video = element("players").appendChild(
      make("video", { playsInline: true, preload: "auto", hidden: true }),
    );
    const slot: Slot = { src: "", video, lastUsed: 0 };
    function goOn() {
      const { pendingTime } = slot;
      slot.seekStartedAt = slot.pendingTime = undefined;
      if (pendingTime !== undefined && Math.abs(pendingTime - video.currentTime) > 0.035)
        requestVideoSeek(slot, pendingTime);
      onReady(slot);
    }
    video.onloadedmetadata = video.onseeked = goOn;
    video.oncanplay = () => onReady(slot);
    video.onended = () => onEnded(slot);
    video.onerror = () => (slot.seekStartedAt = slot.pendingTime = undefined);
    slots.push(slot);
    return slot;
  }

  function acquireVideoSlot(src: string): Slot {
    const oldest = () => slots.filter((one) => one !== active).sort((a, b) => a.lastUsed - b.lastUsed)[0];
    const slot =
      slots.find((one) => one.src === src) ?? (slots.length < POOL_SIZE ? createPoolSlot() : oldest());
    slot.lastUsed = ++tick;
    if (slot.src !== src) {
      Object.assign(slot, { src, seekStartedAt: undefined, pendingTime: undefined });
      slot.video.src = absSrc(src, `player-${slots.indexOf(slot)}`);
    }
    return slot;
  }

  /** Only this one is seen and may play. */
  function activate(slot?: Slot) {
    if (slot === active) return;
    active?.video.pause();
    active = slot;
    for (const one of slots) one.video.hidden = one !== slot;
  }

  return { acquireVideoSlot, activate, active: () => active };
}
