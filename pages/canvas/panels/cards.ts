/*
 * Puts the results of panels on the canvas, either directly as finished cards or by way of a card
 * that waits. A card waits while `placeholderFor` is set and `src` is empty; until then an order
 * can write its prompt, size and references onto it, and a failure can mark it. Group inserts,
 * orders and failures go through `landIn` with the project they belong to. `row` is shared by
 * successive `addPlaceholder` calls, so a batch must begin with the call whose `at` is zero or
 * absent.
 */
import { IMAGE_TIERS } from "../../../common/models/catalogue";
import { ratioLabelFromSize } from "../../../common/models/image-size";
import { asText, clamp, cutTo, type Fields, fieldsOf, listOf } from "../../../common/values";
import { html } from "../../html";
import type { Box } from "../core/boxes";
import type { Canvas } from "../core/canvas";
import { GROUP_TIDY_GAP } from "../core/constants";
import { displaySizeOf, measureMedia } from "../core/media-size";
import { freePlace } from "../core/room";
import { setFields } from "../core/set-fields";
import type { CanvasNode } from "../core/types";

/**
 * Thirty minutes in milliseconds, both for following a waiting card and for how long
 * `takePlaceholder` will still fill it.
 */
const PLACEHOLDER_TTL = 30 * 60_000;
const SIZES = { image: { width: 512, height: 512 }, video: { width: 512, height: 288 } };
const MOST_IN_ROW = 12;
const FAILED = "PLUGIN_GENERATE_FAILED";

type Size = Pick<Box, "width" | "height">;

/**
 * Compared with undefined, because a card made without a source holds an empty string here and
 * waits all the same.
 */
const isWaiting = (node: CanvasNode) =>
  node.placeholderFor !== undefined && !node.src && node.status === "generating";

/** What panels put on the canvas: results, and cards for those that are still being made. */
export function createPanelCards(canvas: Canvas) {
  const { state } = canvas;
  let row: Box[] = [];

  /** Free places for what comes together, in reading order: beside its source, else in the middle of the view. */
  function block(sourceNodeId: unknown, { width, height }: Size, count = 1, columns = count): Box[] {
    // Each step is a card plus one gap, and the last gap is taken off the whole. Five cards in
    // three columns need three steps across and two down; the card at index 4 lands in column 1,
    // row 1.
    const [right, down] = [width + GROUP_TIDY_GAP, height + GROUP_TIDY_GAP];
    const whole = {
      width: right * Math.min(count, columns) - GROUP_TIDY_GAP,
      height: down * Math.ceil(count / columns) - GROUP_TIDY_GAP,
    };
    const source = canvas.nodeById(asText(sourceNodeId));
    const { x, y } = canvas.viewportCenter();
    const centred = { ...whole, x: Math.round(x - whole.width / 2), y: Math.round(y - whole.height / 2) };
    // Hidden nodes take up no room when a free place is sought.
    const shown = state.nodes.filter((node) => !node.hidden);
    const place = source
      ? canvas.derivedPlacement(source, whole.width, whole.height)
      : freePlace(centred, shown);
    return Array.from({ length: count }, (_, at) => ({
      x: place.x + right * (at % columns),
      y: place.y + down * Math.floor(at / columns),
      width,
      height,
    }));
  }

  function add(
    type: "image" | "video",
    sourceNodeId: unknown,
    fields: Partial<CanvasNode>,
    places: Box[] = [],
  ) {
    // `shift` takes the place out of the caller's own array, which is how the cards of a group or
    // row get different places. When the array is empty, a single new place is found.
    const place = places.shift() ?? block(sourceNodeId, SIZES[type])[0];
    const source = canvas.nodeById(asText(sourceNodeId));
    const origin = source && { derivedFrom: source.id, derivedKind: "plugin" };
    return canvas.addNode(type, { ...place, ...origin, ...fields, mediaKind: type, within: true })?.id ?? "";
  }

  /** As large as the canvas will show the largest of them. */
  async function frameSize(addresses: string[]): Promise<Size> {
    // A picture that cannot be measured counts as 512 by 512, so one failure does not stop the
    // whole group.
    const sizes = await Promise.all(
      addresses.map((src) =>
        measureMedia(canvas.mediaAddress(src), false).then(
          ({ width, height }) => displaySizeOf(width, height),
          () => SIZES.image,
        ),
      ),
    );
    // Each side is taken by itself: 512x288 and 288x512 together give 512x512. The leading 0 keeps
    // an empty list from giving -Infinity.
    const largest = (side: keyof Size) => Math.max(0, ...sizes.map((size) => size[side]));
    return { width: largest("width"), height: largest("height") };
  }

  /** The oldest card of a source that no run is going to fill. */
  const takePlaceholder = ({ sourceNodeId, reserved }: Fields) =>
    state.nodes
      .filter((node) => isWaiting(node) && sourceNodeId && node.placeholderFor === sourceNodeId)
      .filter(
        ({ id, createdAt = 0 }) => Date.now() - createdAt < PLACEHOLDER_TTL && !listOf(reserved).includes(id),
      )
      .sort((a, b) => (a.createdAt ?? 0) - (b.createdAt ?? 0))[0];

  // Looser than `isWaiting`, as the status does not count: a card that has failed can still be
  // ordered for, but one with a `src` cannot.
  function waiting(id: unknown): CanvasNode | undefined {
    const node = canvas.nodeById(asText(id));
    return node?.placeholderFor === undefined || node.src ? undefined : node;
  }

  /** One undo step and one redraw for all that an operation adds. */
  function inOneStep<Result>(work: (beforeAdding: () => void) => Result): Result {
    // History is recorded just before the first addition, so a run that only reuses cards leaves
    // no undo step. `work` must be synchronous, or the redraw would come before its changes.
    let isRecorded = false;
    const result = work(() => {
      if (!isRecorded) canvas.pushHistory();
      isRecorded = true;
    });
    canvas.renderAll();
    return result;
  }

  const sourceOf = (source: unknown) => (typeof source === "string" ? { url: source } : fieldsOf(source));

  function insert(type: "image" | "video", payload: Fields, beforeAdding: () => void, places?: Box[]) {
    const source = sourceOf(payload.source);
    const src = asText(source.url);
    if (!src) return { id: "", reused: false, error: type === "video" ? "缺少视频地址" : "缺少图片地址" };
    // The same address on a node of the same type is answered with that node's id, unless the
    // caller wants cards of its own.
    const known = !payload.ownCards && state.nodes.find((node) => node.type === type && node.src === src);
    if (known) return { id: known.id, reused: true };
    const name = asText(payload.name || source.name);
    const ready = { src, status: "ready", reveal: true } as const;
    const card = type === "image" ? takePlaceholder(payload) : undefined;
    if (card) {
      // The mark goes before the medium arrives, so that the `resultLanded` hook below passes over
      // this card and leaves the title chosen here.
      delete card.placeholderFor;
      const title = name || card.title || "生成结果";
      canvas.putMedium(card, { ...ready, error: "", progress: 100, title });
      return { id: card.id, reused: true };
    }
    beforeAdding();
    const title = name || (type === "video" ? "面板导出视频" : "面板生成结果");
    return { id: add(type, payload.sourceNodeId, { ...ready, title }, places), reused: false };
  }

  // The host fills a card as it does every node that waits for a bought picture.
  canvas.hooks.resultLanded.add((node) => {
    if (node.placeholderFor === undefined || !node.src) return;
    delete node.placeholderFor;
    if (node.imported) return;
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
    async insertGroup(payload: Fields) {
      // Marked before the pictures are measured, because the user may change projects during that
      // wait.
      const project = canvas.projectMark();
      const sources = listOf(payload.sources).map(sourceOf);
      const size = await frameSize(sources.map(({ url }) => asText(url)));
      const insertAll = (before: () => void) => {
        // Without a given number the grid is nearly square: five pictures get three columns. At
        // least one column is kept, since `block` divides by it.
        const columns = Math.max(1, Number(payload.columns) || Math.ceil(Math.sqrt(sources.length)));
        const places = block(payload.sourceNodeId, size, sources.length, columns);
        return sources
          .map((source) => insert("image", { ...payload, source, name: payload.label }, before, places).id)
          .filter(Boolean);
      };
      const ids = (await canvas.landIn(project, "edit", () => inOneStep(insertAll))) ?? [];
      return { ids, count: ids.length };
    },

    addPlaceholder: ({ prompt, model, sourceNodeId, at, of }: Fields) =>
      inOneStep((before) => {
        before();
        // The places of those that are ordered together are chosen with the first.
        if (!at) row = block(sourceNodeId, SIZES.image, clamp(Number(of) || 1, 1, MOST_IN_ROW));
        const card = {
          title: cutTo(asText(prompt), 28) || "生成中",
          prompt: asText(prompt),
          modelId: asText(model),
          src: "",
          status: "generating",
          progress: 0,
          placeholderFor: asText(sourceNodeId),
          createdAt: Date.now(),
        } as const;
        // With `of` at 4, the first call reserves four places and each call uses one up. A batch
        // larger than `MOST_IN_ROW` runs out of them, and `add` then finds a place for each
        // further card.
        const id = add("image", sourceNodeId, card, row);
        canvas.followElsewhere(id, PLACEHOLDER_TTL);
        // The project goes back with the id so that a later order or failure can name where the
        // card lives.
        return { id, project: state.projectName };
      }),

    /** What is ordered for a card: its picture can be made anew by that, and not by the panel's name. */
    async orderPlaceholder({ placeholderId, prompt, model, size, references, project }: Fields) {
      const ok = await canvas.landIn(asText(project), "generation", () => {
        const node = waiting(placeholderId);
        if (!node) return false;
        const [width, height] = asText(size).split("x").map(Number);
        const pictures = listOf(references).map(asText);
        // Stays in step with `pictures`, with undefined where no image node has that address; such
        // a reference gets a numbered name.
        const shown = pictures.map((src) =>
          state.nodes.find((one) => one.type === "image" && one.src === src),
        );
        setFields(node, {
          prompt: asText(prompt),
          modelId: asText(model),
          imageRatio: ratioLabelFromSize(width, height) || node.imageRatio,
          imageTier: Math.max(width, height) > 1.1 * IMAGE_TIERS[0].long ? "2k" : "1k",
          references: pictures.map((src, at) => ({
            id: `panel-ref-${at + 1}`,
            kind: "image",
            name: shown[at]?.title || `参考图 ${at + 1}`,
            src,
          })),
          derivedFrom: node.derivedFrom ?? shown[0]?.id,
          derivedKind: "plugin",
        });
        return true;
      });
      return { ok: ok === true };
    },

    async failPlaceholder({ placeholderId, message, project }: Fields) {
      const ok = await canvas.landIn(asText(project), "generation-error", () => {
        const node = waiting(placeholderId);
        if (!node) return false;
        const error = asText(message) || "生成失败";
        setFields(node, { status: "error", error, errorCode: FAILED, progress: 0, resumePending: false });
        // Ends the following that `addPlaceholder` began, since this card has its outcome.
        canvas.endFollow(node.id);
        canvas.renderAll();
        return true;
      });
      return { ok: ok === true };
    },
  };
}
