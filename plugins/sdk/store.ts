export type Store<State> = ReturnType<typeof createStore<State>>;

/** A studio's state. It lies outside the view, so that the agent's methods read what was just set. */
export function createStore<State>(state: State) {
  const listeners = new Set<() => void>();
  return {
    get: () => state,
    set(change: Partial<State>) {
      state = { ...state, ...change };
      for (const listener of listeners) listener();
    },
    subscribe(listener: () => void) {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
  };
}

/** The time in base 36 and six random characters. */
export const newTaskId = () => `${Date.now().toString(36)}-${Math.random().toString(36).slice(2, 8)}`;

export const newestFirst = <Entry extends { createdAt: number }>(entries: Entry[]) =>
  entries.toSorted((a, b) => b.createdAt - a.createdAt);
