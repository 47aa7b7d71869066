export type ProjectMoves = ReturnType<typeof createProjectMoves>;

/** What becomes of projects' names while something is made for them: an old name may be another project's by then. */
export function createProjectMoves() {
  const moves: (readonly [from: string, to: string])[] = [];
  const listeners: ((from: string, to: string) => void)[] = [];
  return {
    /** A project has another name now; an empty one when it was deleted. */
    moved(from: string, to: string) {
      moves.push([from, to]);
      for (const listener of listeners) listener(from, to);
    },
    onMoved: (listener: (from: string, to: string) => void) => void listeners.push(listener),
    /** Answers what the project that has this name now is called later. */
    follow(name: string): () => string {
      const since = moves.length;
      return () => moves.slice(since).reduce((now, [from, to]) => (now === from ? to : now), name);
    },
  };
}
