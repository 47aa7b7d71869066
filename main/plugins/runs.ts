/*
 * Takes picture orders from panels and follows each to its end. An order gets its run id at once,
 * while the work goes on through adapter, size and purchase; the outcome is kept in a record and
 * told to the panel if it is open. A placeholder card waits in the idle set until a run takes it,
 * and from then on the run answers for it. Records and idle cards live in memory and are shared by
 * all panels.
 */
import { randomBytes } from "node:crypto";
import { basename } from "node:path";
import { ratioLabelFromSize } from "../../common/models/image-size";
import type { DagEnvelope, PanelName } from "../../common/plugins/records";
import { asText, type Fields, fieldsOf, reasonOf } from "../../common/values";
import type { PaidPictures } from "../agent/generation/paid-pictures";
import type { GeneratedImages } from "../agent/generation/picture-nodes";
import { createPictureSender } from "../agent/generation/picture-request";
import { createPurchases } from "../agent/generation/purchase";
import { sizeFor } from "../agent/images/shape";
import type { RunCanvas } from "../base/tools/record";
import type { Gateway } from "../gateway";
import type { ProjectMoves } from "../stores/project-moves";
import { ADAPTERS, type Adapter, enlargeAdapter } from "./adapters";
import type { PanelCanvas } from "./canvas";
import type { Surface, Surfaces } from "./surfaces";

/**
 * The 61st order pushes out the oldest record. A run whose record is gone still ends and tells its
 * panel, but state no longer finds it.
 */
const MOST_RECORDS = 60;

export interface RunsOptions {
  gateway: Pick<Gateway, "generateImage">;
  paidPictures: Pick<PaidPictures, "expect">;
  projectMoves: Pick<ProjectMoves, "follow">;
  /** The canvas as all who buy pictures know it. */
  canvas: RunCanvas;
  panelCanvas: PanelCanvas;
  surfaces: Surfaces;
  /** The sides of a picture as it is shown; null when it cannot be read. */
  measure(address: string): Promise<{ width: number; height: number } | null>;
  log(line: string): void;
}

/** A placeholder on the canvas, and the project in which it was made. */
interface Card {
  id: string;
  surface: Surface;
  /**
   * Asked anew at each use, since the project may move while the card waits; an empty answer is
   * treated as a deleted project.
   */
  project(): string;
}

/**
 * Compares names, not objects, so a panel that was closed and opened again still finds its runs.
 */
const isSame = (one: PanelName, other: PanelName) => one.id === other.id && one.instance === other.instance;

export type PanelRuns = ReturnType<typeof createPanelRuns>;

/** The pictures that panels order. A run needs its panel only to begin: it ends on the canvas whatever is open. */
export function createPanelRuns(options: RunsOptions) {
  const { gateway, paidPictures, projectMoves, canvas, panelCanvas, surfaces, measure, log } = options;
  const purchase = createPurchases({ paidPictures });
  const send = createPictureSender(gateway);
  /** Cards that no run has taken yet. */
  const idle = new Set<Card>();
  // A record without an envelope belongs to a run that has not ended.
  let records: { runId: string; panel: PanelName; envelope?: DagEnvelope }[] = [];

  // Finding a card also removes it, so no two runs get the same one. The surface must be the same
  // object, which keeps a panel from taking another's card.
  function take(surface: Surface, id: unknown): Card | undefined {
    const card = [...idle].find((one) => one.surface === surface && one.id === id);
    if (card) idle.delete(card);
    return card;
  }

  // A failure to mark the card is logged and goes no further, so it cannot hide the error that led
  // here.
  const fail = ({ id, surface, project }: Card, message: string) =>
    panelCanvas
      .ask("failPlaceholder", { placeholderId: id, message, project: project() }, surface, { lasting: true })
      .catch((error) => log(`[plugins] 占位卡没能标成失败：${reasonOf(error)}`));

  const note = ({ id, surface, project }: Card, order: Fields) =>
    panelCanvas
      .ask("orderPlaceholder", { ...order, placeholderId: id, project: project() }, surface, {
        lasting: true,
      })
      .catch((error) => log(`[plugins] 占位卡没能记下订单：${reasonOf(error)}`));

  // Cards still idle would wait for a run that can no longer come. A card that a run has taken is
  // not in the set, and its run goes on.
  surfaces.onClosed((surface) => {
    for (const card of idle) {
      if (take(surface, card.id)) void fail(card, "面板已关闭，这张图没有提交");
    }
  });

  /** A redrawn picture keeps its frame: another would cut it or make something up. */
  async function sizeLike(address: string): Promise<string> {
    // A picture of 2000 by 1500 gives a 4:3 size such as 1536x1152. If it cannot be measured or
    // its ratio has no label, the size is square.
    const sides = await measure(address).catch(() => null);
    return sizeFor((sides && ratioLabelFromSize(sides.width, sides.height)) || "1:1");
  }

  async function buy(
    surface: Surface,
    adapter: Adapter,
    inputs: Fields,
    card: Card | undefined,
    bought: (images: GeneratedImages) => void,
  ) {
    // Comes first, so that unusable inputs throw before the canvas is asked or anything is bought.
    const request = adapter.request(inputs);
    const shown = async () => asText(await panelCanvas.ask("shownProject", {}, surface, { lasting: true }));
    // An order with a card belongs to the project where the card was made, even if another is
    // shown now.
    const workspace = card ? card.project() : await shown();
    if (!workspace) throw new Error("项目已被删除");
    const page = panelCanvas.pageFor(surface);
    const size = request.size ?? (await sizeLike(request.refImages[0]));
    const { prompt, model: modelId } = request;
    // Nobody waits for it: it is there long before the picture.
    if (card) void note(card, { prompt, model: modelId, size, references: request.refImages });
    return purchase({
      order: { title: adapter.title, prompt, modelId, ratio: "", reference_node_ids: [], estimate: null },
      workspace,
      canvas: { call: (tool, args, more) => canvas.call(tool, args, { ...more, page }) },
      nodeId: card?.id,
      async request(ticket) {
        const tell = (_: string, line: string) => log(`[plugins] ${line}`);
        const images = await send({ ...request, size, ticket }, { attempts: 2 }, tell);
        // Reported as soon as the pictures exist, before the purchase goes on, so a later failure
        // on the canvas cannot lose them.
        bought(images);
        return images;
      },
      answer(images) {
        bought(images);
        return { ok: true };
      },
    });
  }

  async function run(surface: Surface, adapter: Adapter, inputs: Fields, card?: Card) {
    // Filled by the callback, apart from the result, so that a picture that was made but not
    // placed can be told from no picture at all.
    let images: GeneratedImages | undefined;
    const result = await buy(surface, adapter, inputs, card, (bought) => (images = bought)).catch(
      (error) => ({ ok: false, error: reasonOf(error), code: "" }),
    );
    // Whoever has paid is shown the picture, also when the canvas gets it later or never.
    if (images && !result.ok) panelCanvas.notify(surface, asText(result.error), "warning");
    // The run counts as a success with a picture in hand; the canvas error goes along as missing.
    if (images) return { images, missing: result.ok ? undefined : result.error };
    const reason = result.error || "生成失败";
    // What is under way still needs its card.
    if (card && result.code !== "UNDER_WAY") await fail(card, `${adapter.failure}：${reason}`);
    throw new Error(reason);
  }

  const outputsOf = ({ files }: GeneratedImages): DagEnvelope["asset_outputs"] =>
    files.map(({ mediaUrl: url, filePath: path }, index) => {
      const name = basename(path);
      return { status: "finished", url, path, name, index, assetId: name };
    });

  function adapterOf({ id }: Surface): Adapter {
    const adapter = ADAPTERS.get(id);
    if (!adapter) throw new Error(`插件 ${id} 没有可用的生成适配器`);
    return adapter;
  }

  /** Answers at once; the panel hears of the end, also when its page has been away in between. */
  function start(surface: Surface, adapter: Adapter, inputs: Fields, placeholderId: unknown) {
    // The random part, four hex digits, tells apart orders made within the same millisecond.
    const runId = `run-${Date.now().toString(36)}-${randomBytes(2).toString("hex")}`;
    const record: (typeof records)[number] = { runId, panel: surface };
    records = [...records, record].slice(-MOST_RECORDS);
    const end = (envelope: Omit<DagEnvelope, "run_id">) => {
      record.envelope = { ...envelope, run_id: runId };
      // The panel must have the run's id before it hears of its end.
      setImmediate(() => {
        // The panel is looked up by name at this moment, so one opened again meanwhile is told. If
        // none is open, the envelope waits in the record for state.
        const shown = surfaces.all().find((one) => isSame(one, surface));
        if (shown) surfaces.tell(shown, "dag:done", { runId, envelope: record.envelope });
      });
    };
    // The card is taken before start returns, so closing the panel right afterwards does not fail
    // it. Both outcomes lead to end, and a rejected run becomes a failed envelope.
    run(surface, adapter, inputs, take(surface, placeholderId)).then(
      ({ images, missing }) =>
        end({
          status: "succeeded",
          credits: images.credits,
          error: missing,
          asset_outputs: outputsOf(images),
        }),
      (error) => end({ status: "failed", error: reasonOf(error), asset_outputs: [] }),
    );
    return { run_id: runId };
  }

  return {
    async addPlaceholder(surface: Surface, payload: Fields) {
      const made = fieldsOf(await panelCanvas.ask("addPlaceholder", payload, surface, { lasting: true }));
      const card = { id: asText(made.id), surface, project: projectMoves.follow(asText(made.project)) };
      if (!card.id) return "";
      // The panel may have closed while the canvas made the card. Its closing has then already
      // been handled, and an added card would stay idle for good.
      if (surfaces.all().includes(surface)) idle.add(card);
      else await fail(card, "面板已关闭，这张图没有提交");
      return card.id;
    },

    async failPlaceholder(surface: Surface, { placeholderId, message }: Fields) {
      const card = take(surface, placeholderId);
      // Gives { ok: false } when the card is unknown or already taken, and also when marking it
      // failed and was only logged.
      return (card && (await fail(card, asText(message)))) ?? { ok: false };
    },

    submit: (surface: Surface, { inputs, placeholderId }: Fields) =>
      start(surface, adapterOf(surface), fieldsOf(inputs), placeholderId),

    superResolution(surface: Surface, payload: Fields) {
      // Called for its error alone: a plugin without an adapter may not enlarge either, although
      // the enlarging adapter does the work.
      adapterOf(surface);
      return start(surface, enlargeAdapter, payload, payload.placeholderId);
    },

    // Answers pending until the run has ended, and undefined for an unknown run or one that
    // another panel ordered.
    state(surface: Surface, { runId }: Fields) {
      const record = records.find((one) => isSame(one.panel, surface) && one.runId === runId);
      return record && { runId, status: record.envelope?.status ?? "pending", envelope: record.envelope };
    },
  };
}
