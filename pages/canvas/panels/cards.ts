import { asText, cutTo, type Fields, fieldsOf, listOf } from "../../../common/values";
import { html } from "../../html";
import type { Canvas } from "../core/canvas";
import { freePlace } from "../core/room";
import { setFields } from "../core/set-fields";
import type { CanvasNode } from "../core/types";

const PLACEHOLDER_TTL = 30 * 60_000;
const SIDE = 512;
const FAILED = "PLUGIN_GENERATE_FAILED";

const isWaiting = (node: CanvasNode) =>
  node.placeholderFor !== undefined && !node.src && node.status === "generating";

/** What panels put on the canvas: results, and cards for those that are still being made. */
export function createPanelCards(canvas: Canvas) {
  const { state } = canvas;

  function add(type: "image" | "video", sourceNodeId: unknown, fields: Partial<CanvasNode>) {
    const size = { width: SIDE, height: type === "video" ? 288 : SIDE };
    const source = canvas.nodeById(asText(sourceNodeId));
    const { x, y } = canvas.viewportCenter();
    const centred = { ...size, x: Math.round(x - size.width / 2), y: Math.round(y - size.height / 2) };
    const shown = state.nodes.filter((node) => !node.hidden);
    const place = source
      ? canvas.derivedPlacement(source, size.width, size.height)
      : freePlace(centred, shown);
    const origin = source && { derivedFrom: source.id, derivedKind: "plugin" };
    return canvas.addNode(type, { ...place, ...origin, ...fields, mediaKind: type, within: true })?.id ?? "";
  }

  /** The oldest card of a source that no run is going to fill. */
  const takePlaceholder = ({ sourceNodeId, reserved }: Fields) =>
    state.nodes
      .filter((node) => isWaiting(node) && sourceNodeId && node.placeholderFor === sourceNodeId)
      .filter(
        ({ id, createdAt = 0 }) => Date.now() - createdAt < PLACEHOLDER_TTL && !listOf(reserved).includes(id),
      )
      .sort((a, b) => (a.createdAt ?? 0) - (b.createdAt ?? 0))[0];

  /** One undo step and one redraw for all that an operation adds. */
  function inOneStep<Result>(work: (beforeAdding: () => void) => Result): Result {
    let isRecorded = false;
    const result = work(() => {
      if (!isRecorded) canvas.pushHistory();
      isRecorded = true;
    });
    canvas.renderAll();
    return result;
  }

  function insert(type: "image" | "video", payload: Fields, beforeAdding: () => void) {
    const source = typeof payload.source === "string" ? { url: payload.source } : fieldsOf(payload.source);
    const src = asText(source.url);
    if (!src) return { id: "", reused: false, error: type === "video" ? "缺少视频地址" : "缺少图片地址" };
    const known = state.nodes.find((node) => node.type === type && node.src === src);
    if (known) return { id: known.id, reused: true };
    const name = asText(payload.name || source.name);
    const ready = { src, status: "ready", reveal: true } as const;
    const card = type === "image" ? takePlaceholder(payload) : undefined;
    if (card) {
      setFields(card, { ...ready, error: "", progress: 100, title: name || card.title || "生成结果" });
      delete card.placeholderFor;
      canvas.syncMediaNodeDimensions(card);
      return { id: card.id, reused: true };
    }
    beforeAdding();
    const title = name || (type === "video" ? "面板导出视频" : "面板生成结果");
    return { id: add(type, payload.sourceNodeId, { ...ready, title }), reused: false };
  }

  // The host fills a card as it does every node that waits for a bought picture.
  canvas.hooks.resultLanded.add((node) => {
    if (node.placeholderFor === undefined || !node.src) return;
    delete node.placeholderFor;
    node.title = decodeURIComponent(node.src.split("/").at(-1) ?? "") || node.title || "生成结果";
  });
  // The usual button would buy the card's label as a prompt.
  canvas.hooks.errorActions.add((node) =>
    node.errorCode === FAILED || node.placeholderFor !== undefined
      ? html`<small>回到面板可以再生成一次</small>`
      : undefined,
  );

  return {
    insertImage: (payload: Fields) => inOneStep((before) => insert("image", payload, before)),
    insertVideo: (payload: Fields) => inOneStep((before) => insert("video", payload, before)),
    insertGroup: (payload: Fields) =>
      inOneStep((before) => {
        const ids = listOf(payload.sources)
          .map((source) => insert("image", { ...payload, source, name: payload.label }, before).id)
          .filter(Boolean);
        return { ids, count: ids.length };
      }),

    addPlaceholder: ({ prompt, model, sourceNodeId }: Fields) =>
      inOneStep((before) => {
        before();
        const id = add("image", sourceNodeId, {
          title: cutTo(asText(prompt), 28) || "生成中",
          prompt: asText(prompt),
          modelId: asText(model),
          src: "",
          status: "generating",
          progress: 0,
          placeholderFor: asText(sourceNodeId),
          createdAt: Date.now(),
        });
        canvas.followElsewhere(id, PLACEHOLDER_TTL);
        return { id, project: state.projectName };
      }),

    async failPlaceholder({ placeholderId, message, project }: Fields) {
      const ok = await canvas.landIn(asText(project), "generation-error", () => {
        const node = canvas.nodeById(asText(placeholderId));
        if (!node || node.placeholderFor === undefined || node.src) return false;
        const error = asText(message) || "生成失败";
        setFields(node, { status: "error", error, errorCode: FAILED, progress: 0, resumePending: false });
        canvas.endFollow(node.id);
        canvas.renderAll();
        return true;
      });
      return { ok: ok === true };
    },
  };
}
