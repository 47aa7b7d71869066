import type { Canvas } from "../core/canvas";

/** Whether the user is signed in and has a key; whoever lacks one has been led to it. */
export async function hasModelAccess(canvas: Canvas): Promise<boolean> {
  const { ui } = canvas;
  if ((await ui.requireModelLogin?.()) === false) return false;
  // Its keys may have changed since the last time.
  const config = await canvas.syncGenerationLimit();
  if (config?.hasKey) return true;
  canvas.toast("还没有配置 mirabo API Key，先在模型中心填入", "alert");
  void ui.openModelCenter?.(true);
  return false;
}

const BUCKETS = { image: "images", video: "videoSeconds", audio: "tokens" } as const;

/** Signed in, with a key and enough quota; whoever is not has been told. */
export async function mayPay(canvas: Canvas, type: keyof typeof BUCKETS): Promise<boolean> {
  if (!(await hasModelAccess(canvas))) return false;
  return (await canvas.ui.requireQuota?.(BUCKETS[type])) !== false;
}
