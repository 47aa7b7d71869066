/*
 * Carries what the studio has made over to other screens. A film's way leads past the clipboard to
 * the canvas and then the publishing panel, and ends early when the canvas yields no node. A daily
 * task is filled in from the desk's state and opened as a form. Neither changes the desk.
 */
import type { PublishCopy } from "../../../common/records/viral";
import { copyPlainText } from "../../shell/clipboard";
import { placeOnCanvas } from "../to-canvas";
import type { Workshop } from "../workshop";
import type { Desk } from "./desk";
import type { VideoJob } from "./jobs";
import { clipSeconds } from "./request";

/** A finished film goes to the canvas and the publishing view, and its words to the clipboard. */
export async function openPublishWithJob(workshop: Workshop, job: VideoJob, copy?: PublishCopy | null) {
  const { title, caption, hashtags = [] } = copy ?? {};
  const name = job.title || "爆款带货成片";
  // Missing parts drop out before joining, so a title and hashtags without a caption are still
  // just one blank line apart.
  const words = [title, caption, hashtags.join(" ")].filter(Boolean).join("\n\n");
  const isCopied = await copyPlainText(words);
  if (
    !placeOnCanvas(workshop, "video", {
      title: name,
      src: job.videoUrl,
      status: "ready",
    })
  )
    return;
  try {
    const pane = window.kelvoBrowserPane!;
    await pane.open();
    pane.handToPublish({
      title: title || name,
      content: caption,
      tags: hashtags,
      selectedNodes: [{ src: job.videoUrl, kind: "video" }],
    });
  } catch (error) {
    // The film is on the canvas by now, so the message says which half worked. A missing panel
    // ends here too, as the call on undefined throws inside the try.
    return void workshop.fail(error, "成片已放到画布，但发布面板没有打开");
  }
  if (isCopied) workshop.toast("已将成片与文案带入发布面板（文案已写入剪贴板）");
  else if (words) workshop.warn("已将成片带入发布面板，但文案没能写入剪贴板");
  else workshop.toast("已将成片带入发布面板");
}

/** The user looks the task over and saves it there. It is about the whole film, of which the edited segment may be a part. */
export function createDailyScheduleFromStudio({ shell }: Workshop, desk: Desk) {
  const { data } = desk.state.current;
  const group = desk.group().map((segment) => segment.data);
  // The group holds saved segments that share a source, so it is empty for a film that was not
  // split; the edited segment then counts alone. Three clips of 10 seconds make 30.
  const seconds = (group.length > 0 ? group : [data]).reduce((sum, one) => sum + clipSeconds(one), 0);
  const { productName, sellingPoints, marketMode, language, imageModelId, videoModelId } = data;
  const strategy =
    marketMode === "cn_douyin" ? "国内抖音/小红书高转化口播风" : `海外 TikTok 本土 UGC (${language})`;
  shell.navigate("schedules");
  // The name is spread into characters before it is cut at 18, so a character made of two code
  // units is not split.
  window.kelvoSchedulesPage!.openTaskModal({
    isTemplate: true,
    kind: "agent",
    model: data.adaptModelId,
    imageModelId,
    videoModelId,
    name: `每日爆款复刻 · ${[...(data.template?.categoryLabel || productName || "我的热卖品")].slice(0, 18).join("")}`,
    prompt: [
      "执行每日爆款素材准备任务（来自zuve）：",
      `商品名称：${productName || "（请补充商品）"}；核心卖点：${sellingPoints || "以实拍图为准"}`,
      `策略模式：${strategy}，目标时长 ${seconds} 秒。`,
      "请先对照爆款结构生成今日新脚本和首帧图草稿，控制语速与合规词，等待我确认后再使用视频额度生成成片，不要自动发布。",
    ].join("\n"),
    schedule: { mode: "daily", time: "09:30" },
  });
}
