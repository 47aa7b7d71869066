export type PaidAnswers = ReturnType<typeof createPaidAnswers>;

/** Keeps what was paid for under its name, also while it is still awaited. A failure is asked again. */
export function createPaidAnswers() {
  const answers = new Map<string, Promise<unknown>>();
  return {
    once<Made>(name: string | undefined, ask: () => Promise<Made>): Promise<Made> {
      if (!name) return ask();
      const known = answers.get(name) as Promise<Made> | undefined;
      if (known) return known;
      const asked = ask();
      answers.set(name, asked);
      asked.catch(() => answers.delete(name));
      return asked;
    },
    forget: (name: string) => void answers.delete(name),
  };
}
