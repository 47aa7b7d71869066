import type { Accounts } from "./accounts";
import type { Eyes } from "./chat/eyes";
import { boardIn, drawBoard } from "./drawing/board";
import { cutLayer, cutOut, erase, layersIn } from "./drawing/edits";
import { drawPicture } from "./drawing/picture";
import { type Call, Refusal, type Routes } from "./http";
import { newId, randomText } from "./ids";
import type { Ledger } from "./ledger";
import { type Model, modelOf } from "./models";
import { readReference, readReferences } from "./references";
import type { Store } from "./store";

interface Options {
  store: Store;
  accounts: Accounts;
  ledger: Ledger;
  eyes: Eyes;
}

interface Drawn {
  bytes: Buffer;
  name?: string;
  z_index?: number;
  bounding_box?: number[];
}

/** What a request for pictures asked for; `references` is how many it brought. */
export interface PictureOrder {
  prompt: string;
  size: string;
  model: string;
  references: number;
}

const KEPT_ORDERS = 20;

export function createImages({ store, accounts, ledger, eyes }: Options) {
  let orders: PictureOrder[] = [];

  /** Charges for every image, draws them all, and gives the money back when one of them fails. */
  async function sell(call: Call, model: Model, credits: number, works: (() => Promise<Drawn>)[]) {
    const price = { bucket: "images", units: works.length, model: model.id, kind: "image" } as const;
    const bill = ledger.charge(accounts.keyOf(call), { ...price, credits, images: works.length });
    const prompt = String(call.body.prompt).trim();
    try {
      const data = await Promise.all(
        works.map(async (work) => {
          const { bytes, ...facts } = await work();
          const file = `${newId("image")}.png`;
          store.writeFile(file, bytes);
          await eyes.remember(bytes, prompt);
          return { url: `${call.origin}/files/${file}`, revised_prompt: prompt, ...facts };
        }),
      );
      ledger.settle(bill);
      const mirabo = { cost_credits: credits, request_id: bill.id };
      return { json: { created: Math.floor(Date.now() / 1000), data, mirabo } };
    } catch (failure) {
      ledger.refund(bill);
      throw failure;
    }
  }

  async function generate(call: Call) {
    const { body } = call;
    accounts.keyOf(call);
    const model = modelOf("image", body.model);
    if (!model) throw new Refusal(400, "model_not_found", `未知模型「${body.model}」`);
    const prompt = String(body.prompt ?? "").trim();
    if (!prompt) throw new Refusal(400, "invalid_request", "提示词不能为空");
    if (body.layer_decomposition) return separate(call, model, prompt);

    const size = sizeOf(body.size);
    const count = Math.min(4, Math.max(1, Math.trunc(Number(body.n)) || 1));
    const references = await readReferences(body.ref_images);
    const order = {
      prompt,
      size: `${size.width}x${size.height}`,
      model: model.id,
      references: references.length,
    };
    orders = [...orders, order].slice(-KEPT_ORDERS);
    const transparent = body.background === "transparent";
    const details = [model.display_name, `${size.width}×${size.height}`, body.quality]
      .filter(Boolean)
      .join(" · ");
    const draw = async (index: number) => {
      const seed = `${body.seed ?? randomText(8)}-${index}`;
      const [source, mask] = references;
      if (source && mask && /蒙版/.test(prompt)) return { bytes: await erase(source, mask) };
      if (source && transparent) return { bytes: await cutOut(source) };
      const picture = { ...size, prompt, seed, details, references, transparent };
      const board = boardIn(prompt);
      return { bytes: await (board ? drawBoard(picture, board) : drawPicture(picture)) };
    };
    const works = Array.from({ length: count }, (_, index) => () => draw(index));
    return sell(call, model, priceOf(model, references.length) * count, works);
  }

  /** Each layer is an image of its own, and is paid as one. */
  async function separate(call: Call, model: Model, prompt: string) {
    const source = await readReference(call.body.image);
    if (!source) throw new Refusal(400, "invalid_request", "图层拆分需要一张源图");
    const layers = layersIn(prompt);
    const works = layers.map((layer, index) => async () => ({
      bytes: await cutLayer(source, layer),
      name: layer.name,
      z_index: layers.length - index,
      bounding_box: layer.box,
    }));
    return sell(call, model, priceOf(model, 0) * layers.length, works);
  }

  return { routes: { "POST /v1/images/generations": generate } satisfies Routes, lastPictures: () => orders };
}

function priceOf({ pricing }: Model, references: number): number {
  const extra = Math.max(0, references - (pricing.included_ref_images ?? 0));
  return pricing.credits_per_image! + extra * (pricing.extra_ref_credits ?? 0);
}

function sizeOf(value: unknown) {
  const [, width, height] = String(value ?? "1024x1024").match(/^(\d+)\s*[x×*]\s*(\d+)$/) ?? [];
  const fits = (side: string | undefined) => Number(side) >= 64 && Number(side) <= 8192;
  if (!fits(width) || !fits(height)) throw new Refusal(400, "invalid_size", `不支持的尺寸「${value}」`);
  return { width: Number(width), height: Number(height) };
}
