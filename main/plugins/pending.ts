/** Questions that wait for another party's answer, each no longer than its limit. */
export function createPending<Owner>(prefix: string) {
  type Waiting = { owner: Owner; resolve(data: unknown): void; reject(error: Error): void };
  const waiting = new Map<string, Waiting>();
  let counter = 0;

  return {
    async ask(owner: Owner, limit: number, late: Error, send: (id: string) => void): Promise<unknown> {
      counter += 1;
      const id = `${prefix}-${counter}`;
      const timer = setTimeout(() => waiting.get(id)?.reject(late), limit);
      try {
        return await new Promise((resolve, reject) => {
          waiting.set(id, { owner, resolve, reject });
          // The entry is stored first because an answer may arrive during this very call. If
          // sending throws, the promise rejects and the entry is still removed below.
          send(id);
        });
      } finally {
        clearTimeout(timer);
        waiting.delete(id);
      }
    },
    // The id comes from a panel and can be of any type; one that matches no open question gives
    // undefined.
    get: (id: unknown) => waiting.get(String(id)),
    rejectWhere(matches: (owner: Owner) => boolean, error: Error) {
      for (const one of waiting.values()) if (matches(one.owner)) one.reject(error);
    },
  };
}
