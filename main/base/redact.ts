const KEYS: [RegExp, string][] = [
  // "task-…" is no key; a name written into JSON may stand right before one.
  [/(?<![A-Za-z0-9])sk-[\w-]{16,}|(?<!ta)sk-[A-Za-z0-9]{16,}/g, "[REDACTED]"],
  [/Bearer\s+[\w.-]{20,}/g, "Bearer [REDACTED]"],
];
const NAMED_SECRETS: [RegExp, string][] = [
  // In JSON the key's own quote stands before the colon.
  [
    /(api[_-]?key|access[_-]?token|token|password|passwd|secret)["']?\s*[:=]\s*["']?[^\s"',;]{6,}/gi,
    "$1=[REDACTED]",
  ],
];

/** Shorter ones would be found in words that give nothing away. */
const SHORTEST = 12;
/** Each with what finds it in any case. */
const secrets = new Map<string, RegExp>();

/** A credential that this program holds, whatever it looks like; answers it. */
export function noteSecret(text: string): string {
  if (text.length >= SHORTEST && !secrets.has(text)) {
    secrets.set(text, new RegExp(text.replace(/[\\^$.*+?()[\]{}|]/g, "\\$&"), "gi"));
  }
  return text;
}

/** What an address or JSON has written otherwise, as it was before. */
const unescaped = (text: string) =>
  text
    .replace(/(?:%[0-9a-f]{2})+/gi, (bytes) => Buffer.from(bytes.replaceAll("%", ""), "hex").toString())
    .replace(
      /\\(?:u([0-9a-f]{4})|(["\\/]))/gi,
      (_, code, sign) => sign ?? String.fromCharCode(parseInt(code, 16)),
    );

/** Undefined when none of our credentials is in it. A text that holds one escaped is answered without its escapes. */
function withoutSecrets(text: string, deeper = 3): string | undefined {
  const known = [...secrets].sort(([one], [other]) => other.length - one.length);
  const rest = known.reduce((left, [, pattern]) => left.replace(pattern, "[REDACTED]"), text);
  const plain = deeper > 0 ? unescaped(rest) : rest;
  const inner = plain === rest ? undefined : withoutSecrets(plain, deeper - 1);
  return inner ?? (rest === text ? undefined : rest);
}

const replaced = (text: string, rules: [RegExp, string][]) =>
  rules.reduce((left, [pattern, by]) => left.replace(pattern, by), text);

/** Without our own credentials and what has the form of one: whoever refuses may repeat them. */
export const redacted = (text: string): string => replaced(withoutSecrets(text) ?? text, KEYS);

/**
 * What programs print, also without whatever they call a secret: models and logs read along. Sentences for the user are
 * none: "token: expired" gives nothing away.
 */
export const redactedOutput = (text: string): string => replaced(redacted(text), NAMED_SECRETS);

/** The same of our own credentials only, for what others have written: they may name theirs on purpose. */
export function withoutOwnSecrets<Value>(value: Value): Value {
  if (withoutSecrets(JSON.stringify(value) ?? "") === undefined) return value;
  return JSON.parse(JSON.stringify(value), (_, one) =>
    typeof one === "string" ? (withoutSecrets(one) ?? one) : one,
  );
}

/** `redacted` for all texts in what was read from JSON. */
export const redactedWithin = <Value>(value: Value): Value =>
  JSON.parse(JSON.stringify(value ?? null), (_, one) => (typeof one === "string" ? redacted(one) : one));
