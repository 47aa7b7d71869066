/*
 * Orders keyframe pictures and voice-over takes, and brings each result to the segment that asked
 * for it. An order is stored before its request leaves, and its id then links the request, the
 * stored order and the finished media. Pictures and takes both end in deliver, which forgets an
 * order only once the segment is stored. After a reload, resumePictures fetches open pictures by
 * their ticket, while collectTakes asks the ledger about takes nobody is polling for.
 */
import { failureOf } from "../../../common/values";
import type { Workshop } from "../workshop";
import type { Desk } from "./desk";
import { acknowledge, askLedger, clientOf } from "./ledger";
import { presenterOf } from "./request";
import { buildCopyTextFromShots, newId, type SegmentData } from "./segment";
import type { Shelves } from "./shelves";
import { sharedList, storedList } from "./stored";

/** A keyframe or a take that has been asked for and is not with its segment yet. Its id is its ticket. */
type Order = { id: string; segmentId: string; modelId: string } & (
  | { kind: "image"; prompt: string; inputs: string[] }
  | { kind: "audio"; text: string; name: string }
);

export const IMAGE_SIZE_BY_RATIO: Record<string, string> = {
  "9:16": "1024x1792",
  "16:9": "1792x1024",
  "3:4": "1152x1536",
  "4:3": "1536x1152",
  "1:1": "1024x1024",
};
/**
 * 45 polls with 2000 ms before each make 90 seconds of waiting, plus the time the queries
 * themselves take.
 */
const TAKE_POLLS = 45;
const TAKE_POLL_MS = 2000;

/** Keyframes and voice-over takes. What is paid for reaches the segment that asked, whatever happens meanwhile. */
export function createOrders({ shell, bridge, toast, warn, fail }: Workshop, desk: Desk, shelves: Shelves) {
  const { mirabo } = bridge;
  const { state } = desk;
  const kept = sharedList("orders", () => storedList<Order>("orders"));
  let orders = kept.read();
  /** This page is still waiting for their replies. */
  const awaited = new Set<Order>();

  // Orders are compared by identity, so this needs the very object held in the list; an equal copy
  // would remove nothing.
  function forget(order: Order) {
    orders = orders.filter((other) => other !== order);
    kept.write(orders);
  }

  /** The segment and the order are stored first, so that a reloaded page knows where the result belongs. */
  function place(order: Order): boolean {
    // Both ways out come before any request: a segment that can't be saved returns false, and an
    // order that can't be stored throws. The order joins the list in memory only after its write
    // succeeded.
    if (!desk.saveCurrentSegment()) return false;
    if (!kept.write([...orders, order])) throw new Error("本机存储空间不足，请先删除不再需要的视频段。");
    orders.push(order);
    return true;
  }

  function keyframeInputs(data: SegmentData) {
    const models = shelves.models("image");
    const { maxRefImages = 4 } = models.find(({ id }) => id === data.imageModelId) ?? models[0] ?? {};
    const inputs = [
      { src: presenterOf(data)?.src, use: "固定主播的外貌和服装" },
      { src: data.sceneImage?.src, use: "固定背景的空间布局、陈设和光线" },
      ...data.productImages.map(({ src }) => ({ src, use: "同一商品的外观与原有标识" })),
    ];
    return inputs.flatMap(({ src, use }) => (src ? { src, use } : [])).slice(0, maxRefImages);
  }

  function deliver(order: Order, src: string) {
    // An order that is no longer listed was delivered or given up already, so a second result for
    // it is ignored.
    if (!orders.includes(order)) return;
    const { id, modelId } = order;
    let news = "";
    const isStored = desk.changeSegment(order.segmentId, ({ data, submittedSignature }) => {
      // The media may already be in the segment while its order is still listed. Nothing is added
      // twice then, and the order is still forgotten below, without a message.
      if ([...data.generatedImages, ...data.generatedAudios].some((one) => one.id === id)) return;
      if (order.kind === "image") {
        // The sources are compared as joined strings, order included. If A and B were sent and the
        // segment now has A and C, the picture is kept but not ticked.
        const checked = String(keyframeInputs(data).map((input) => input.src)) === String(order.inputs);
        data.generatedImages.unshift({ id, src, modelId, prompt: order.prompt, checked });
        news = checked ? "首帧锚点图已生成并勾选入视频参考" : "首帧已生成；素材在这期间换过，所以没有勾选。";
        return;
      }
      const { name, text } = order;
      // A take that comes late must not make a segment that has been sent into another version.
      const isFirst = !data.voiceReference && (awaited.has(order) || !submittedSignature);
      data.generatedAudios.unshift({ id, src, modelId, name, text });
      // The reference can enter the submission's signature, which the list of takes does not, so
      // only this assignment could make a sent segment count as changed.
      if (isFirst) data.voiceReference = { src, name };
      news = isFirst ? "配音已生成，后续视频段会沿用这个音色。" : "配音已生成，可以试听并选为新的固定音色。";
    });
    // The order stays listed and nothing is confirmed, so the result can still be fetched and
    // delivered later.
    if (!isStored) return;
    forget(order);
    if (order.kind === "image") void mirabo.imagesLanded(id).catch(() => undefined);
    else acknowledge(bridge, id);
    if (news) toast(order.segmentId === state.current.id ? news : "之前那一段的素材已生成，保存在那一段里。");
  }

  async function receivePicture(order: Order, request: ReturnType<typeof mirabo.image>) {
    try {
      const src = (await request).files[0]?.mediaUrl;
      // The code makes this count as an answered failure, so the catch below forgets the order.
      if (!src) throw { message: "未返回生成图片", code: "EMPTY_RESULT" };
      deliver(order, src);
    } catch (error) {
      const { code, recoveryId, message } = failureOf(error);
      // The order is kept here, so the next click finds it and recovers the picture instead of
      // ordering a new one.
      if (recoveryId) return warn(`${message}。首帧已经生成，再点一次只会重新下载，不会再扣费。`);
      // A failure without a code leaves it open whether the picture was made, so the order stays
      // and can be recovered.
      if (code) forget(order);
      fail(error, "首帧生图失败");
    }
  }

  async function generateStudioKeyframe() {
    const paid = orders.find((order) => order.kind === "image" && order.segmentId === state.current.id);
    if (paid) return receivePicture(paid, mirabo.recoverImage(paid.id));
    if (!state.current.data.keyframePrompt.trim()) return warn("请先填写或 AI 生成首帧提示词");
    if (!(await shell.requireModelLogin())) return;
    // Read only after the login, because another segment may have become current meanwhile. The id
    // and the data are taken together, so the order names the segment its inputs came from.
    const { id: segmentId, data } = state.current;
    const given = keyframeInputs(data);
    const prompt = [
      data.keyframePrompt.trim(),
      ...given.map(({ use }, at) => `@图${at + 1} 提供${use}。`),
    ].join("\n");
    const inputs = given.map(({ src }) => src);
    const order: Order = {
      kind: "image",
      id: newId("vf"),
      segmentId,
      modelId: data.imageModelId,
      prompt,
      inputs,
    };
    if (!place(order)) return;
    const size = IMAGE_SIZE_BY_RATIO[data.imageRatio] ?? IMAGE_SIZE_BY_RATIO["9:16"];
    const request = {
      prompt,
      size,
      model: order.modelId,
      quality: data.imageQuality,
      n: 1,
      refImages: inputs,
    };
    // The ticket is the order's id, the same value that recoverImage is given later.
    await receivePicture(order, mirabo.image({ ...request, ticket: order.id }));
  }

  async function awaitTake(order: Order, pollUrl: string) {
    for (let poll = 0; poll < TAKE_POLLS && orders.includes(order); poll += 1) {
      await new Promise((next) => setTimeout(next, TAKE_POLL_MS));
      // A query that fails counts as one poll without news and doesn't end the waiting.
      const task = await mirabo.audioTask(pollUrl).catch(() => undefined);
      if (task?.files[0]) return deliver(order, task.files[0].mediaUrl);
      if (/^(?:fail(?:ed)?|error|cancell?ed)$/.test(task?.state ?? "")) {
        throw { message: task?.error?.message, code: "TASK_FAILED" };
      }
    }
    // Running out of polls is no failure: the order stays listed, and once it leaves awaited,
    // collectTakes can pick it up.
    if (orders.includes(order)) warn("配音任务超时或未返回音频。它仍在后台生成，完成后会自动带入这一段。");
  }

  async function generateStudioAudio() {
    const scriptOf = ({ audioScript, shots }: SegmentData) =>
      audioScript.trim() || buildCopyTextFromShots(shots);
    if (!scriptOf(state.current.data)) return warn("请先填写配音台词，或点击同步分镜台词");
    if (!(await shell.requireModelLogin())) return;
    const { id: segmentId, data } = state.current;
    const text = scriptOf(data);
    data.audioScript = text;
    const name = shelves.voices().find(({ id }) => id === data.audioVoiceId)?.name ?? "配音试听";
    const order: Order = {
      kind: "audio",
      id: newId("va"),
      segmentId,
      modelId: data.audioModelId,
      text,
      name,
    };
    if (!place(order)) return;
    // While the order is in this set, collectTakes leaves it alone, so polling and ledger don't
    // both handle it.
    awaited.add(order);
    try {
      const voice = {
        voiceDesc: data.audioVoiceDesc,
        pitch: Number(data.audioPitch) || 0,
        voiceId: data.audioVoiceId,
      };
      const { pollUrl } = await mirabo.audio({
        model: order.modelId,
        prompt: text,
        ...voice,
        format: "mp3",
        client: clientOf(order.id),
      });
      // Awaited inside the try, so that a failed task reaches the catch and the order stays in
      // awaited until polling ends.
      await awaitTake(order, pollUrl);
    } catch (error) {
      // Without an answer it may have been ordered, and then it comes through the ledger.
      if (failureOf(error).code) forget(order);
      fail(error, "配音生成失败");
    } finally {
      awaited.delete(order);
    }
  }

  /** Takes that nobody waits for any more come through the ledger. */
  async function collectTakes() {
    const late = orders.filter((order) => order.kind === "audio" && !awaited.has(order));
    if (late.length === 0) return;
    const known = await askLedger(bridge);
    for (const order of late) {
      const job = known(order.id);
      // These have not ended yet and are left for a later call. An id the ledger doesn't know
      // passes on and is given up below as interrupted.
      if (job === "sending" || job?.state === "pending" || job?.unreached) continue;
      const src = job?.result?.files[0]?.mediaUrl;
      if (src) deliver(order, src);
      else {
        forget(order);
        warn(`之前的配音没有完成：${job?.error?.message || "提交过程中断了"}`);
      }
    }
  }

  // A further click while the same kind is busy does nothing, so it can't place a second order.
  const started = (kind: "image" | "audio", work: () => Promise<unknown>) => () =>
    !desk.isBusy(kind) && desk.during(kind, () => work().catch((error) => fail(error, "生成失败")));

  return {
    generateStudioKeyframe: started("image", generateStudioKeyframe),
    generateStudioAudio: started("audio", generateStudioAudio),
    collectTakes,
    isAwaitedBy: (segmentId: string) => orders.some((order) => order.segmentId === segmentId),
    /** Pictures that were asked for before a reload are waited for, never asked for again. */
    async resumePictures() {
      const open = orders.filter(({ kind }) => kind === "image");
      // All open pictures are fetched side by side within one busy period. receivePicture handles
      // each failure itself, so one that fails doesn't cut off the others.
      const receiving = () =>
        Promise.all(open.map((order) => receivePicture(order, mirabo.recoverImage(order.id))));
      if (open.length > 0) await desk.during("image", receiving);
    },
  };
}
