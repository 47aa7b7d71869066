const REDACT_RULES: [RegExp, string][] = [
  // "task-…" is no key; a name written into JSON may stand right before one.
  [/(?<![A-Za-z0-9])sk-[\w-]{16,}|sk-[A-Za-z0-9]{16,}/g, "[REDACTED]"],
  [/Bearer\s+[\w.-]{20,}/g, "Bearer [REDACTED]"],
  // In JSON the key's own quote stands before the colon.
  [
    /(api[_-]?key|access[_-]?token|token|password|passwd|secret)["']?\s*[:=]\s*["']?[^\s"',;]{6,}/gi,
    "$1=[REDACTED]",
  ],
];

/** Without what looks like a credential: outside programs print theirs, and models and logs read along. */
export const redacted = (text: string) =>
  REDACT_RULES.reduce((rest, [pattern, by]) => rest.replace(pattern, by), text);
