const two = (value: number) => String(value).padStart(2, "0");

/** "今天 14:05", "昨天 09:30", "3月7日 09:05", "2025年3月7日": only as much as tells the time apart. */
export function formatDate(iso: string, now = new Date()): string {
  const time = new Date(iso);
  if (Number.isNaN(time.getTime())) return "";
  const clock = `${two(time.getHours())}:${two(time.getMinutes())}`;
  const midnight = (date: Date) => new Date(date.getFullYear(), date.getMonth(), date.getDate()).getTime();
  const days = Math.round((midnight(now) - midnight(time)) / 86_400_000);
  if (days === 0) return `今天 ${clock}`;
  if (days === 1) return `昨天 ${clock}`;
  const date = `${time.getMonth() + 1}月${time.getDate()}日`;
  return time.getFullYear() === now.getFullYear() ? `${date} ${clock}` : `${time.getFullYear()}年${date}`;
}

/** One project keeps one colour. */
export function projectHue(id: string): number {
  let hash = 0;
  for (const character of id) hash = (hash * 31 + character.codePointAt(0)!) >>> 0;
  // Ids that differ little still get colours far apart.
  return Math.round(hash * 137.508) % 360;
}

/** "640 B", "12 KB", "3.4 MB". */
export function formatFileBytes(bytes: number): string {
  const units = ["B", "KB", "MB", "GB"];
  const step = Math.min(units.length - 1, Math.floor(Math.log2(Math.max(1, bytes)) / 10));
  const value = bytes / 1024 ** step;
  return `${step > 0 && value < 10 ? value.toFixed(1) : Math.round(value)} ${units[step]}`;
}
