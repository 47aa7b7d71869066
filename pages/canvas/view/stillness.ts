const SETTLE_MS = 120;

export interface Stillness {
  /** The view moves: from its next frame on it must be still for a moment. */
  moved(share?: number): void;
  stop(): void;
  /** Between a move and the call. */
  readonly isAwaited: boolean;
}

/**
 * Calls when the view has come to rest. Counted from the end of its last frame: on a slow computer the next step of a
 * gesture comes later than a clock that runs from the last one would allow, and each rest costs a frame of its own.
 */
export function whenStill(call: () => void): Stillness {
  let frame = 0;
  let timer: ReturnType<typeof setTimeout> | undefined;
  let isAwaited = false;
  const stop = () => {
    cancelAnimationFrame(frame);
    clearTimeout(timer);
    isAwaited = false;
  };
  return {
    moved(share = 1) {
      stop();
      isAwaited = true;
      frame = requestAnimationFrame(() => {
        // Behind what this frame still has to paint.
        timer = setTimeout(() => {
          timer = setTimeout(() => {
            isAwaited = false;
            call();
          }, SETTLE_MS * share);
        });
      });
    },
    stop,
    get isAwaited() {
      return isAwaited;
    },
  };
}
