/** Answers whether the text is on the clipboard now. */
export async function copyPlainText(value: unknown): Promise<boolean> {
  const text = String(value ?? "");
  if (text.trim() === "") return false;
  try {
    // The main process writes without the window needing the focus.
    const reply = await window.kelvoDesktop?.clipboard?.write({ text });
    if (reply?.ok) return true;
  } catch {}
  return navigator.clipboard.writeText(text).then(
    () => true,
    () => false,
  );
}
