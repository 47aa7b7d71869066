import type { Accounts } from "./accounts";
import { Refusal, type Routes } from "./http";
import { MODELS } from "./models";
import { BUCKETS, type Store } from "./store";

interface Options {
  store: Store;
  accounts: Accounts;
}

/** What a key can ask without paying, and the results that answers point to. */
export function createGateway({ store, accounts }: Options): Routes {
  return {
    "GET /v1/models": (call) => {
      accounts.keyOf(call);
      return { json: { object: "list", data: MODELS } };
    },

    "GET /v1/credits": (call) => {
      const { id, left, total } = accounts.keyOf(call);
      const quota = Object.fromEntries(
        BUCKETS.map((bucket) => [bucket, { left: left[bucket], total: total[bucket] }]),
      );
      const scopes = ["image", "video", "audio", "chat"];
      return { json: { keyId: id, scopes, quota, billingMode: "quota-only" } };
    },

    // There is never a newer version than the one that came with this gateway.
    "GET /downloads/desktop/latest.json": () => ({ json: { version: "0.0.0" } }),

    // The long random name is the permission, as with any signed link.
    "GET /files/:name": ({ params }) => {
      const type = TYPES[params.name.split(".").at(-1) ?? ""];
      if (!type || !/^\w+\.\w+$/.test(params.name)) throw new Refusal(404, "not_found", "文件已过期");
      return { file: store.file(params.name), type, headers: { "access-control-allow-origin": "*" } };
    },
  };
}

const TYPES: Record<string, string> = {
  png: "image/png",
  mp4: "video/mp4",
  wav: "audio/wav",
  mp3: "audio/mpeg",
  pcm: "audio/pcm",
};
