const LEADING_MARKS = /^(?:(?:✦|★|✨|🔄|🔁|♻)\uFE0F?\s*|[①-⑳]\s*)+/u;
const AGE_GROUP = /^\d{2}\s*后/;
const LEADING_NUMBER = /^\d{1,2}(?:\s*[.、:：)）]\s*|\s+)/;

/** The name of an option that a question offers: without the marks and numbers that the model put before it. */
export function cleanDisplayLabel(label: string): string {
  const unmarked = label.trim().replace(LEADING_MARKS, "").trim();
  if (AGE_GROUP.test(unmarked)) return unmarked;
  const unnumbered = unmarked.replace(LEADING_NUMBER, "").trim();
  return (unnumbered.length >= 3 ? unnumbered : unmarked) || label.trim();
}
