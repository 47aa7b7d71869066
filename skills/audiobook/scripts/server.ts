// Serves the page and the samples that the data name, until it has taken one answer.
import { readFileSync } from "node:fs";
import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import { dirname, resolve } from "node:path";
import { text } from "node:stream/consumers";
import { fieldsIn, isFile, readJson, replaceFile } from "../../_shared/files";
import { CommandError, messageOf } from "../../_shared/front";
import { scriptJson } from "../../_shared/in-page";
import { isOwnHost, listenFrom, sendFile, sendText } from "../../_shared/loopback";
import { mediaTypeOf } from "../../_shared/media-types";
import type { PreviewData } from "../page/data";

const LIFETIME_MS = 30 * 60_000;

export const answerFileOf = (dataFile: string) => `${dataFile.replace(/\.json$/i, "")}.feedback.json`;

/** The data with an address for each local sample, and the files behind these addresses. */
export function readPreview(dataFile: string) {
  if (!isFile(dataFile)) throw new CommandError(`there is no ${dataFile}; write the preview's data first`);
  const data = readJson<PreviewData | null>(dataFile);
  const items = [data?.narrator ?? [], data?.characters ?? []].flat();
  if (items.length === 0) throw new CommandError(`${dataFile} names no narrator and no characters`);
  const samples = new Map<string, string>();
  for (const candidate of items.flatMap((item) => item.candidates ?? [])) {
    if (!candidate.sampleUrl || /^(?:https?|data):/i.test(candidate.sampleUrl)) continue;
    const file = resolve(dirname(dataFile), candidate.sampleUrl);
    if (!isFile(file) || !mediaTypeOf(file)?.startsWith("audio/"))
      throw new CommandError(`no audio sample at ${file}`);
    candidate.sampleUrl = `/samples/${samples.size}`;
    samples.set(candidate.sampleUrl, file);
  }
  return { data, samples };
}

export async function servePreview(dataFile: string, template: URL): Promise<string> {
  const { data, samples } = readPreview(dataFile);
  const values: Record<string, string> = { TYPE: "voice", DATA: JSON.stringify(data) };
  const page = readFileSync(template, "utf8").replace(
    /null;\s*\/\*\s*__PREVIEW_(TYPE|DATA)__\s*\*\//g,
    (_, name) => `${scriptJson(values[name])};`,
  );
  const end = () => server.close().closeAllConnections();
  let isAnswered = false;

  async function takeAnswer(request: IncomingMessage, response: ServerResponse) {
    if (request.headers.origin !== `http://${request.headers.host}`)
      return sendText(response, 403, "Forbidden");
    const { feedback, settings } = fieldsIn(await text(request));
    if (isAnswered || typeof feedback !== "string" || !settings) return sendText(response, 400, "Not taken");
    replaceFile(answerFileOf(dataFile), JSON.stringify({ feedback, settings }, null, 2));
    isAnswered = true;
    response.once("close", end);
    sendText(response, 200, JSON.stringify({ ok: true }), "application/json");
  }

  async function answer(request: IncomingMessage, response: ServerResponse) {
    if (!isOwnHost(request)) return sendText(response, 403, "Forbidden");
    if (request.method === "POST" && request.url === "/feedback") return takeAnswer(request, response);
    const sample = samples.get(request.url ?? "");
    if (sample) return sendFile(request, response, sample, mediaTypeOf(sample) ?? "");
    return request.url === "/"
      ? sendText(response, 200, page, "text/html")
      : sendText(response, 404, "Not found");
  }

  const server = createServer((request, response) =>
    answer(request, response).catch((error) => sendText(response, 500, messageOf(error))),
  );
  setTimeout(end, LIFETIME_MS).unref();
  return listenFrom(server);
}
