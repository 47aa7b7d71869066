/*
 * Connects the request channels for media, clipboard and documents to the tools that do the work.
 * Each operation is wrapped before it is registered, so that failures go through toPlainError and
 * reach the caller as a plain answer. The two exports get a second wrapper, because their tools
 * report a closed dialog as null.
 */
import { channels as table } from "../../common/channels";
import { enveloped } from "../base/enveloped";
import type { MainChannels } from "../channels";
import { toPlainError } from "./errors";
import type { MediaTools } from "./index";

const { media, clipboard, doc } = table;

const answering = <Request, Data>(operation: (request: Request) => Data | Promise<Data>) =>
  enveloped(operation, toPlainError);

/** The user thought better of it: neither a result nor a failure. */
const orCancelled =
  <Request, Data>(operation: (request: Request) => Promise<Data | null>) =>
  async (request: Request) => {
    // A failure goes on unchanged; only a successful null becomes the cancelled answer, which has
    // ok false but carries no error.
    const answer = await answering(operation)(request);
    if (!answer.ok) return answer;
    const { data } = answer;
    return data === null ? { ok: false as const, canceled: true as const } : { ok: true as const, data };
  };

/**
 * Most tools are handed over as bare functions, detached from their object, so they must not rely
 * on "this".
 */
export function registerMediaChannels({ handle }: MainChannels, tools: MediaTools) {
  handle(media.save, answering(tools.save));
  handle(media.pickFiles, answering(tools.pickFiles));
  handle(media.importFiles, answering(tools.importFiles));
  handle(media.importPaths, answering(tools.importPaths));
  handle(media.discard, answering(tools.discard));
  handle(media.export, orCancelled(tools.exportMedia));
  handle(media.exportLive, orCancelled(tools.exportLive));
  handle(media.livePhoto, answering(tools.encodeLivePhoto));
  // The arrow lets exactly one argument through, the request.
  handle(
    media.muxRefAudio,
    answering((request) => tools.muxReferenceAudio(request)),
  );
  handle(media.probe, answering(tools.probe));
  handle(
    media.download,
    answering((request) => tools.download(request)),
  );
  handle(media.ytdlpInstall, answering(tools.installYtdlp));
  handle(media.tikhubStatus, answering(tools.linkServiceStatus));
  handle(media.tikhubSave, answering(tools.saveLinkService));
  handle(media.tikhubCheck, answering(tools.checkLinkService));
  handle(clipboard.read, answering(tools.clipboard.read));
  handle(clipboard.write, answering(tools.clipboard.write));
  handle(doc.extract, answering(tools.extractDocumentText));
}
