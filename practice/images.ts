import type { Accounts } from "./accounts";
import type { Eyes } from "./chat/eyes";
import { drawPicture } from "./drawing/picture";
import { type Call, Refusal, type Routes } from "./http";
import { newId, randomText } from "./ids";
import type { Ledger } from "./ledger";
import { type Model, modelOf } from "./models";
import { readReferences } from "./references";
import type { Store } from "./store";

interface Options {
  store: Store;
  accounts: Accounts;
  ledger: Ledger;
  eyes: Eyes;
}

export function createImages({ store, accounts, ledger, eyes }: Options) {
  async function generate(call: Call) {
    const { body } = call;
    const key = accounts.keyOf(call);
    const model = modelOf("image", body.model);
    if (!model) throw new Refusal(400, "model_not_found", `未知模型「${body.model}」`);
    const prompt = String(body.prompt ?? "").trim();
    if (!prompt) throw new Refusal(400, "invalid_request", "提示词不能为空");
    const size = sizeOf(body.size);
    const count = Math.min(4, Math.max(1, Math.trunc(Number(body.n)) || 1));
    const references = await readReferences(body.ref_images);

    const credits = priceOf(model, references.length) * count;
    const bill = ledger.charge(key, {
      bucket: "images",
      units: count,
      credits,
      model: model.id,
      kind: "image",
      images: count,
    });
    try {
      const data = await Promise.all(
        Array.from({ length: count }, async (_, index) => {
          const bytes = await drawPicture({
            ...size,
            prompt,
            seed: `${body.seed ?? randomText(8)}-${index}`,
            details: [model.display_name, `${size.width}×${size.height}`, body.quality]
              .filter(Boolean)
              .join(" · "),
            references,
            transparent: body.background === "transparent",
          });
          const name = `${newId("image")}.png`;
          store.writeFile(name, bytes);
          await eyes.remember(bytes, prompt);
          return { url: `${call.origin}/files/${name}`, revised_prompt: prompt };
        }),
      );
      ledger.settle(bill);
      return {
        json: {
          created: Math.floor(Date.now() / 1000),
          data,
          mirabo: { cost_credits: credits, request_id: bill.id },
        },
      };
    } catch (failure) {
      ledger.refund(bill);
      throw failure;
    }
  }

  return { "POST /v1/images/generations": generate } satisfies Routes;
}

function priceOf({ pricing }: Model, references: number): number {
  const extra = Math.max(0, references - (pricing.included_ref_images ?? 0));
  return pricing.credits_per_image + extra * (pricing.extra_ref_credits ?? 0);
}

function sizeOf(value: unknown) {
  const [, width, height] = String(value ?? "1024x1024").match(/^(\d+)\s*[x×*]\s*(\d+)$/) ?? [];
  const fits = (side: string | undefined) => Number(side) >= 64 && Number(side) <= 8192;
  if (!fits(width) || !fits(height)) throw new Refusal(400, "invalid_size", `不支持的尺寸「${value}」`);
  return { width: Number(width), height: Number(height) };
}
