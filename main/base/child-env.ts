/** What the program itself was given to sign in with; no outside program has any use for it. */
const OWN_SECRETS =
  /^(?:KELVO_MIRABO_KEYS?|MIRABO_API_KEY|MOSS_API_KEYS?|TIKHUB_API_KEY|KELVO_PRACTICE_TOKEN)$/i;

/** Our own environment as an outside program gets it. */
export const inheritedEnv = (env: NodeJS.ProcessEnv = process.env): Record<string, string> =>
  Object.fromEntries(
    Object.entries(env).filter((entry): entry is [string, string] => {
      const [name, value] = entry;
      return value !== undefined && !OWN_SECRETS.test(name);
    }),
  );
