/*
 * Calls for loading, saving, adapting and building templates, and for opening an address outside.
 * All but the last share one channel prefix and answer in an `Envelope` built by the helper.
 */
import type { Adapted, AdaptRequest, BuildRequest, TemplateLibrary, ViralTemplate } from "../records/viral";
import { call, type Envelope, packing } from "./define";

/**
 * "custom:save" becomes "kelvo:viral:custom:save". `openExternal` spells out its channel because
 * it needs `packing` to wrap a bare string as `{ url }`.
 */
const answering = <Request, Data>(action: string) => call<Request, Envelope<Data>>(`kelvo:viral:${action}`);

/** The workshop's templates. */
export const viralStudio = {
  loadLibrary: answering<void, TemplateLibrary>("library:load"),
  saveCustom: answering<Partial<ViralTemplate>, ViralTemplate>("custom:save"),
  deleteCustom: answering<{ id: string }, { deleted: boolean; id: string }>("custom:delete"),
  /** Paid. */
  adaptPrompt: answering<AdaptRequest, Adapted>("adapt"),
  buildTemplate: answering<BuildRequest, ViralTemplate>("build-template"),
  openExternal: packing<string, { url: string }, Envelope<{ opened: string }>>(
    "kelvo:viral:open-external",
    (url) => ({ url }),
  ),
};
