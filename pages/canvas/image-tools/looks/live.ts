/*
 * Turns a still picture into a phone's moving photo in two stages: a paid film made on its own
 * canvas node, then a packing step that joins film and still. The panel edits a draft, and sending
 * it either packs a film that is already there or orders a new one. A landed film is packed
 * through the resultLanded hook, not by the function that ordered it. Film and picture are tied by
 * derivedFor and by the picture's source in the film's first reference, while liveOrder carries
 * the user's choices from one stage to the next.
 */
import type { ImagePromptResult } from "../../../../common/chat";
import { LIVE_CAMERA_MOVES, LIVE_RATIOS } from "../../../../common/image-tools/live-motions";
import { closestVideoRatioFromSize } from "../../../../common/models/image-size";
import type { LivePhotoRequest } from "../../../../common/records/media";
import { isRunning } from "../../../../common/records/node-status";
import { cutTo } from "../../../../common/values";
import { friendlyMessage } from "../../../friendly-message";
import { html, icon, type Markup } from "../../../html";
import type { Canvas } from "../../core/canvas";
import type { CanvasNode } from "../../core/types";
import { mayPay } from "../../generation/access";
import { options } from "../../generation/card/sheet";
import { createPaidLook } from "./paid-look";

/**
 * The choices in the panel for one picture. A prompt that is not blank wins over the motion.
 */
interface LiveDraft {
  motion: string;
  target: NonNullable<LivePhotoRequest["target"]>;
  tier: string;
  /** In place of the camera move's own words. */
  prompt: string;
}

/** The model takes the picture as the first of the film. */
const FILM = { modelId: "video-frames", videoSeconds: 4 };
/**
 * Passed on when packing, so the photo is shorter than the 4 seconds of film it is taken from.
 */
const PHOTO_SECONDS = 3;
/**
 * Limits both what the user can type and what a rewrite may put in its place.
 */
const LONGEST = 160;
/** A shorter rewrite is a refusal in other words. */
const SHORTEST_REWRITE = 20;

/**
 * The first entry is the default, since oneOf falls back to it; reordering the list changes what a
 * new draft starts with.
 */
const TARGETS = [
  { value: "google", label: "安卓动态照片" },
  { value: "apple", label: "Apple 实况" },
  { value: "both", label: "两者都要" },
] as const;
/**
 * Here, too, the first entry is the default.
 */
const TIERS = [
  { value: "768p", label: "768p", title: "推荐 · 六种比例都支持" },
  { value: "1080p", label: "1080p", title: "更清晰 · 同样 4 秒" },
];
const APPLE_NOTE =
  "Apple 实况要两个文件配对导入：数据线 + macOS「照片」App，或用 3uTools。直接用微信/AirDrop 发两个文件，相册里常会变成「一张照片 + 一段视频」。";
const GOOGLE_NOTE =
  "安卓动态照片是单个 jpg，手机相册能直接长按播放；用微信发会剥掉元数据、变成静态图，请用「文件」传输。";

/**
 * Drafts may lack a value or hold one that is no longer offered; the first of the list then stands
 * in.
 */
const oneOf = <Value extends string>(list: readonly { value: Value }[], value: unknown): Value =>
  (list.find((one) => one.value === value) ?? list[0]).value;
const moveOf = (id: unknown) => LIVE_CAMERA_MOVES.find((move) => move.id === id) ?? LIVE_CAMERA_MOVES[0];

/**
 * Lets a picture move for as long as a phone holds it. The film is made on a node of its own, like any other; when it
 * has been packed with the picture, the node steps back.
 */
export function installLiveTool(canvas: Canvas) {
  const packing = new Set<string>();

  // Packing hides a film, so this finds the ones still running or not yet packed. That lets a user
  // order another film once the last one is done.
  const filmsOf = ({ id }: CanvasNode) =>
    canvas.state.nodes.filter(
      (node) => node.derivedFor === id && node.derivedKind === "live" && !node.hidden,
    );
  /** The picture may have been drawn anew since. */
  const isOf = ({ references }: CanvasNode, { src }: CanvasNode) => references[0]?.src === src;
  /** It is paid for: whatever kept it from being packed, it is not bought again. Who wants another one gets that. */
  const unpacked = (node: CanvasNode, draft: LiveDraft) => {
    // The target is left out on purpose: the same film can be packed for either kind of phone.
    // Once words are written the motion no longer matters, so two drafts with the same words match
    // even if their moves differ. Without words the motion must be the same.
    const isAsked = ({ liveOrder = {} }: CanvasNode) => {
      const { motion, prompt = draft.prompt.trim(), tier = draft.tier } = liveOrder;
      return tier === draft.tier && prompt === draft.prompt.trim() && (prompt || motion === draft.motion);
    };
    return filmsOf(node).find((film) => film.src && !isRunning(film) && isOf(film, node) && isAsked(film));
  };

  // The draft is read when asking and written when the answer lands, not kept from when the panel
  // was drawn. An empty or very short answer leaves the user's words untouched; what land returns
  // is the message about the outcome.
  const rewrite = createPaidLook<ImagePromptResult>(canvas, "live-prompt", {
    ask: (node) =>
      canvas.bridge!.mirabo.optimizeLive({
        image: node.src ?? "",
        prompt: canvas.toolDraft<LiveDraft>(node, "live").prompt.trim(),
      }),
    land(node, answer) {
      const text = answer.prompt.trim();
      if (!text) return "这次没写出来，先用上面的预设";
      if (text.length < SHORTEST_REWRITE) return "这次改写被模型拦下，已用预设运镜";
      canvas.toolDraft<LiveDraft>(node, "live").prompt = cutTo(text, LONGEST);
      return "已按画面改写";
    },
  });

  /** What the film's node asks for. */
  function orderFor(node: CanvasNode, { motion, target, tier, prompt }: LiveDraft): Partial<CanvasNode> {
    // The film's own prompt falls back to the words of the camera move, while liveOrder keeps the
    // prompt as typed, even if empty. Unpacked needs that difference to tell a preset from written
    // words. The first reference matters later, too: it is the still that gets packed.
    const { src = "", title, mediaWidth, mediaHeight, width, height } = node;
    return {
      ...FILM,
      title: `${title || "图片"} · Live 实况`,
      prompt: prompt.trim() || moveOf(motion).prompt,
      videoTier: tier,
      videoRatio: closestVideoRatioFromSize(mediaWidth ?? width, mediaHeight ?? height, LIVE_RATIOS) || "1:1",
      references: [{ id: "ref-source", name: title || "图片", src, kind: "image" }],
      derivedFrom: node.id,
      derivedFor: node.id,
      derivedKind: "live",
      liveOrder: { motion, target, prompt: prompt.trim(), tier },
    };
  }

  async function make({ id }: CanvasNode, draft: LiveDraft) {
    // The project is noted before anything is awaited, so that the film lands there even if the
    // user has moved on.
    const project = canvas.projectMark();
    const source = canvas.nodeById(id);
    if (!source?.src) return;
    if (filmsOf(source).some(isRunning)) throw new Error("这张图正在生成，等它跑完");
    // A finished film that fits the draft is packed without asking for payment again.
    const left = unpacked(source, draft);
    if (left) {
      // Pack reads the target from liveOrder, so the current choice has to be written there first.
      left.liveOrder = { ...left.liveOrder, target: draft.target };
      await pack(left);
      return;
    }
    // Built before the wait for payment, so later changes to the draft do not alter what is
    // ordered.
    const order = orderFor(source, draft);
    if (!(await mayPay(canvas, "video", project))) return;
    const film = await canvas.workIn(project, () => {
      // The picture is looked up afresh, as it may have been removed during the wait; without it
      // no film is made.
      const now = canvas.nodeById(id);
      if (!now) return undefined;
      canvas.pushHistory();
      const place = canvas.derivedPlacement(now, now.width, now.height);
      const added = canvas.addNode("video", { ...place, ...order, within: true }) as CanvasNode;
      canvas.ensureGeneration(added);
      canvas.showMade(added);
      return added;
    });
    if (!film) return;
    canvas.toast(`正在生成 ${FILM.videoSeconds} 秒微动…`);
    // This does not pack anything. The resultLanded hook at the end does so when the film arrives.
    canvas.submitMade(film, project);
  }

  /** Makes the photo of a film and the picture that it begins with. */
  async function pack({ id, src = "", prompt, derivedFor, references, liveOrder }: CanvasNode) {
    // The still comes from the film's reference, not from the picture's node, which may show
    // something else by now.
    const stillSrc = references[0]?.src;
    // A film can be sent here by the hook and by the user at once; the second call returns while
    // the first is at work.
    if (packing.has(id) || !stillSrc) return;
    packing.add(id);
    const project = canvas.ownerProject();
    const { motion, target } = liveOrder as Pick<LiveDraft, "motion" | "target">;
    try {
      const name = `live-${derivedFor}`;
      const order = { still: stillSrc, video: src, target, seconds: PHOTO_SECONDS, name };
      const answer = await canvas.bridge!.media.livePhoto(order);
      // Thrown to reach the catch below, so a refused packing and a failed call end in the same
      // message. The film stays visible and can be packed later for free.
      if (!answer.ok) throw answer.error;
      const { outputs } = answer.data;
      await canvas.landIn(project, "live-photo", () => {
        // Both nodes are looked up again, because either may have gone while the photo was made.
        const film = canvas.nodeById(id);
        if (!film) return;
        const live = { stillSrc, videoSrc: src, motion, prompt, target, outputs, at: Date.now() };
        const source = canvas.nodeById(derivedFor);
        // Without its picture the film stays, and is the photo.
        const still = source && isOf(film, source) ? source : undefined;
        // The photo goes to the picture if it still has the source the film began with, otherwise
        // to the film itself.
        (still ?? film).live = live;
        if (!still) return;
        film.hidden = true;
        // A selected film hands its selection to the picture, or a hidden node would stay
        // selected.
        if (canvas.state.selected.delete(id)) canvas.state.selected.add(still.id);
      });
      canvas.toast(`实况已生成：${outputs.map((file) => file.name).join("、")}（已保存到媒体库）`);
    } catch (error) {
      canvas.toast(`微动视频已完成，还没封装成实况照片：${friendlyMessage(error)}`, "alert");
    } finally {
      packing.delete(id);
    }
  }

  function body(node: CanvasNode, draft: LiveDraft): Markup {
    const { motion, target, tier, prompt } = draft;
    const moves = LIVE_CAMERA_MOVES.map(({ id, label, hint }) => ({ value: id, label, title: hint }));
    const { isBusy, error } = rewrite.of(node);
    const note = isBusy ? "正在按画面改写…" : error || "使用文本额度 · 会看图写一句更贴合这张照片的运镜";
    const words = html`<textarea class="input" data-live-wish rows="2" maxlength="${LONGEST}" aria-label="微动描述，留空则用上面的预设" placeholder="${moveOf(motion).prompt}">${prompt}</textarea>`;
    const writing = html`<div class="tool-line"><button type="button" class="button small" data-live-rewrite ${isBusy ? "disabled" : ""}>${icon(isBusy ? "loader" : "sparkles", isBusy ? "spinner" : "")}按画面改写</button><span${error && !isBusy ? html` class="field-error" role="alert"` : ""}>${note}</span></div>`;
    const format = html`<div class="tool-line">${options("输出格式", "data-live-target", target, [...TARGETS])}${options("清晰度", "data-live-tier", tier, TIERS)}</div>`;
    // With words written no camera move is marked as chosen, because the words replace it.
    const current = prompt.trim() ? "" : motion;
    const about = html`<p class="tool-hint">生成 ${FILM.videoSeconds} 秒微动（成片裁到 ${PHOTO_SECONDS} 秒）· 静音 · 第一帧就是这张图</p>`;
    // The Apple note is shown for both formats together, too, since those also include the Apple
    // files.
    return html`${about}${options("运镜", "data-live-motion", current, moves)}${words}${writing}${format}<p class="tool-hint">${target === "google" ? GOOGLE_NOTE : APPLE_NOTE}</p>`;
  }

  canvas.toolbarTools.add({
    id: "live",
    label: "Live 实况",
    desc: "让这张照片动起来，手机长按就能播放",
    icon: "live",
    place: "more",
    order: 90,
    // Rebuilds a full draft from whatever was kept, so the code above can rely on each field.
    draft: ({ motion, target, tier, prompt }: Partial<LiveDraft>): LiveDraft => ({
      motion: moveOf(motion).id,
      target: oneOf(TARGETS, target),
      tier: oneOf(TIERS, tier),
      prompt: prompt ?? "",
    }),
    panel: {
      body,
      note: () => `${FILM.videoSeconds}s 微动 → ${PHOTO_SECONDS}s 成片 · 静音`,
      send: { label: "生成实况照片", isReady: (node) => !filmsOf(node).some(isRunning) },
      controls: [
        {
          on: "click",
          control: "[data-live-motion]",
          // Choosing a move clears the words, which would otherwise go on overriding it.
          run: ({ draft, value }) => Object.assign(draft, { motion: value, prompt: "" }),
        },
        {
          on: "click",
          control: "[data-live-target]",
          run: ({ draft, value }) => void (draft.target = value),
        },
        { on: "click", control: "[data-live-tier]", run: ({ draft, value }) => void (draft.tier = value) },
        { on: "input", control: "[data-live-wish]", run: ({ draft, value }) => void (draft.prompt = value) },
        { on: "click", control: "[data-live-rewrite]", run: ({ node }) => void rewrite.run(node) },
      ],
    },
    price(node, draft: LiveDraft) {
      // The same test as in make, so the price shown and what sending does agree.
      if (unpacked(node, draft)) return "微动视频已有，封装免费";
      // A throwaway node without an id, never added to the canvas, made just to ask what such a
      // film costs.
      const film = canvas.ensureGeneration({ id: "", type: "video", ...FILM, videoTier: draft.tier });
      return canvas.quotaLabelForNode(film);
    },
    send: make,
  });

  canvas.hooks.mediaBadge.add((node) =>
    node.type === "image" && node.live
      ? html`<span class="badge" title="实况照片：指针移上去会动">LIVE</span>`
      : undefined,
  );
  canvas.hooks.resultLanded.add((node) => {
    // Imported films and ones without a picture to return to are passed over. Nothing waits for
    // the packing here; pack reports its own failure.
    if (node.derivedKind === "live" && node.derivedFor && node.src && !node.imported) void pack({ ...node });
  });
}
