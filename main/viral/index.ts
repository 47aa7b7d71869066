/*
 * Connects the workshop's channels to the template store, the builder and the two model tasks.
 * Each operation is wrapped by the same helper, so requests and failures are treated alike on all
 * of them. The library that comes with the program is read once and kept, while the user's own
 * templates are read from disk at each load. Registering reads neither file; that waits for the
 * first request.
 */
import { join } from "node:path";
import { viralStudio as table } from "../../common/channels/viral";
import type { BuildRequest } from "../../common/records/viral";
import { trimmedText } from "../../common/values";
import { enveloped } from "../base/enveloped";
import type { MainChannels } from "../channels";
import { type Failing, failureAs } from "../video/channels";
import { type AdaptOptions, adaptPromptWithAi } from "./adapt";
import { buildTemplateFromDeconstruct } from "./build";
import { enrichTemplateWithAi } from "./enrich";
import { createCustomStore, loadBuiltinLibrary } from "./store";

export interface WorkshopOptions extends AdaptOptions {
  userData: string;
  libraryFile: string;
  openExternal(address: string): Promise<void>;
  log(line: string): void;
}

const FAILING: Failing = { tag: "viralStudio", code: "VIRAL_FAILED", message: "zuve请求失败", anyCode: true };

/** The workshop's templates: those that come with the program, the user's own, and new ones out of films. */
export function registerWorkshopChannels({ handle }: MainChannels, options: WorkshopOptions) {
  const { chat, log } = options;
  // The store keeps nothing in memory, so a save or removal shows at the next loadLibrary without
  // any refreshing.
  const store = createCustomStore(join(options.userData, "viral-studio/custom-templates.json"));
  let library: ReturnType<typeof loadBuiltinLibrary> | undefined;

  // A call without a request gets an empty object, so operations that take fields out of it meet
  // their own checks, such as the one for a missing id, instead of a TypeError.
  const answering = <Request, Data>(operation: (request: Request) => Data | Promise<Data>) =>
    enveloped((request: Request) => operation(request ?? ({} as Request)), failureAs(FAILING, log));

  function loadLibrary() {
    // Whatever the first read returns is kept as long as the program runs; a library file changed
    // later is not noticed.
    library ??= loadBuiltinLibrary(options.libraryFile);
    const { meta, items: builtin } = library;
    const custom = store.load();
    return { meta, builtin, custom, stats: { builtinCount: builtin.length, customCount: custom.length } };
  }

  // The model is asked unless useLlm is exactly false; leaving the field out means yes.
  async function buildTemplate(request: BuildRequest) {
    const template = buildTemplateFromDeconstruct(request);
    return request.useLlm === false ? template : enrichTemplateWithAi(template, chat, log);
  }

  async function openExternal({ url }: { url: string }) {
    // Parsing is checked first so that bad text gives this message and not the one URL would
    // throw. The protocol test is anchored at both ends, so file: and mailto: are refused. What is
    // opened and reported is the parsed href, which can differ in form from the given text.
    if (!URL.canParse(trimmedText(url))) throw new Error("无效的外链地址");
    const { protocol, href } = new URL(trimmedText(url));
    if (!/^https?:$/.test(protocol)) throw new Error("仅支持打开 http/https 链接");
    await options.openExternal(href);
    return { opened: href };
  }

  handle(table.loadLibrary, answering(loadLibrary));
  // The method is handed over loose, which works because the store's methods use their closure and
  // not `this`.
  handle(table.saveCustom, answering(store.save));
  handle(
    table.deleteCustom,
    answering(({ id }) => store.remove(id)),
  );
  handle(
    table.adaptPrompt,
    answering((request) => adaptPromptWithAi(request, options)),
  );
  handle(table.buildTemplate, answering(buildTemplate));
  handle(table.openExternal, answering(openExternal));
}
