import type { Canvas } from "../core/canvas";

const NO_KEY = "还没有配置 mirabo API Key，先在模型中心填入";

/** Whether the user is signed in and has a key; whoever lacks one has been led to it. */
export async function hasModelAccess(canvas: Canvas, noKey = NO_KEY): Promise<boolean> {
  const { ui } = canvas;
  if (!(await ui.requireModelLogin())) return false;
  // Its keys may have changed since the last time.
  if ((await canvas.syncGenerationLimit())?.hasKey) return true;
  // Whoever has just signed in may be faster than the account's key.
  await canvas.bridge?.points.ensureKey().catch(() => undefined);
  if ((await canvas.syncGenerationLimit())?.hasKey) return true;
  canvas.toast(noKey, "alert");
  void ui.openModelCenter(true);
  return false;
}

const BUCKETS = { image: "images", video: "videoSeconds", audio: "tokens" } as const;

/** Signed in, with a key and enough quota; whoever is not has been told. */
export async function mayPay(canvas: Canvas, type: keyof typeof BUCKETS, noKey?: string): Promise<boolean> {
  if (!(await hasModelAccess(canvas, noKey))) return false;
  return canvas.ui.requireQuota(BUCKETS[type]);
}
