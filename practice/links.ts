import type { Accounts } from "./accounts";
import { remember } from "./audio";
import { ADVERT_LINES, ADVERT_SECONDS, drawAdvert } from "./drawing/advert";
import { drawPicture } from "./drawing/picture";
import { type Call, Refusal, type Routes } from "./http";
import { newId } from "./ids";
import type { Ledger } from "./ledger";
import type { Store } from "./store";

interface Options {
  store: Store;
  accounts: Accounts;
  ledger: Ledger;
}

const PICTURES = 3;
const SIZE = { width: 464, height: 832 };

/** Reads no other site: it shows which link was asked for, as a film or, for a note, as pictures. */
export function createLinks({ store, accounts, ledger }: Options): Routes {
  async function drawPictures(call: Call, prompt: string): Promise<string[]> {
    const works = Array.from({ length: PICTURES }, async (_, index) => {
      const file = `${newId("image")}.png`;
      const details = `图文 ${index + 1} / ${PICTURES}`;
      const picture = { ...SIZE, prompt, details, seed: String(index), references: [] };
      store.writeFile(file, await drawPicture(picture));
      return `${call.origin}/files/${file}`;
    });
    return Promise.all(works);
  }

  async function drawFilm(call: Call, prompt: string): Promise<string> {
    const file = `${newId("video")}.mp4`;
    await drawAdvert({ ...SIZE, prompt, details: `分享链接 · ${ADVERT_SECONDS} 秒` }, store.file(file));
    for (const line of ADVERT_LINES) remember(store, line);
    return `${call.origin}/files/${file}`;
  }

  async function extract(call: Call) {
    const key = accounts.keyOf(call);
    const address = String(call.body.url ?? "");
    if (!/^https?:\/\//.test(address)) throw new Refusal(400, "invalid_url", "链接格式不对");
    const { hostname, pathname } = new URL(address);
    const price = { bucket: "tokens", units: 1, credits: 0, model: "extract-video", kind: "link" } as const;
    const bill = ledger.charge(key, price);
    try {
      const prompt = `来自 ${hostname} 的作品 ${pathname}`;
      const isNote = /\/(?:note|explore|discovery)\//.test(pathname);
      const found = isNote
        ? { images: await drawPictures(call, prompt) }
        : { video_url: await drawFilm(call, prompt), duration: ADVERT_SECONDS };
      ledger.settle(bill);
      return { json: { title: prompt, author: "练习作者", ...found } };
    } catch (failure) {
      ledger.refund(bill);
      throw failure;
    }
  }

  return { "POST /v1/extract/video": extract };
}
