const LEADING_MARKS = /^(?:(?:✦|★|✨|🔄|🔁|♻)\uFE0F?\s*|[①-⑳]\s*)+/u;
const AGE_GROUP = /^\d{2}\s*后/;
/** "03 人间烟火", "1、3D 卡通" and "5.古装" are numbered; "9:16", "07:30", "1.5 倍", "30 秒短片" and "2 男 1 女" are not. */
const LEADING_NUMBER =
  /^(?:0\d(?:\s+|\s*\.\s*)|\d{1,2}(?:\s*[、)）]\s*|\s*[.:：]\s*(?!\d)|\s+(?![秒分个张条段集镜天岁年月倍元小款种人格帧页句字次组幅版件套只位]|\D\s+\d)))/;

/** The name of an option that a question offers: without the marks and numbers that the model put before it. */
export function cleanDisplayLabel(label: string): string {
  const unmarked = label.trim().replace(LEADING_MARKS, "").trim();
  if (AGE_GROUP.test(unmarked)) return unmarked;
  const unnumbered = unmarked.replace(LEADING_NUMBER, "").trim();
  return (unnumbered.length >= 3 ? unnumbered : unmarked) || label.trim();
}
