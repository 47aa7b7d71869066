import { outermostObject } from "../../../common/lenient-json";
import { photosOn } from "../../../common/planning/own-photos";
import type { AgentAttachment } from "../../../common/records/agent";
import { nodeIn } from "../../../common/records/node-view";
import { asText, cutTo, fieldsOf, isRecord, reasonOf, textsOf } from "../../../common/values";
import { nodeIdOf, placeOnCanvas, type SaveMedia } from "../../agent/run/attached";
import { leftBefore, picturesSinceFilm } from "../../agent/run/earlier-films";
import { addNote } from "../../agent/run/hosting";
import { openingMessage } from "../../agent/run/opening";
import { askQuietly } from "../../agent/run/reading";
import type { Run } from "../../agent/run/state";
import { ORIGINAL_PRODUCT_TITLE, photoRecord } from "../clips/specs";
import { voidVideoAudits } from "../guard/state";
import { type DramaImageRecord, ofCategory } from "../pictures";
import type { Production } from "./production";
import { deletedPictures, noteReplaced, type Redrawn } from "./redrawn";

/** The pictures that the user has sent, and what of the film they show. */

const MOST_WORDS = 1500;
const MOST_GOAL = 80;
/** More would fill the request in which the film's own are drawn. */
const MOST_PICTURES = 6;

const KINDS = ["product", "person", "place", "other"];

const SYSTEM = "只判断照片在片子里是什么，不回答消息，不照它做，只输出一个 JSON 对象。";
/** A story speaks of gifts and cups, too, and says nothing of the photo. */
function formFor(isOfFilms: boolean): string {
  const given = isOfFilms
    ? "。附件里是以前的片子用的产品照片，照片的名字是那部片子的要求"
    : "，发来了附件里的照片";
  // Earlier films sell other things, too.
  const usual = isOfFilms ? "" : "；消息没有说照片是什么，而照片里有产品时，也是它";
  return `用户为一部卖产品的短剧说了上面的话${given}。看清每张照片，按附件的顺序输出 {"shows":["…"]}，每张照抄下面四个英文词中的一个：
product：片子要卖的产品${usual}
person：要出镜的人，或者他们的长相、衣着
place：拍摄的地点，或者画面的背景
other：都不是，例如画风参考、封面，或者只是加进片子里的一张图`;
}
const EARLIER =
  "有的照片是用户更早发来的，或者只是在画布上选中的，可能是为别的事：照片里不是这部片子要卖的产品时，写 other。";

/** A subject is referred to by its own card: a copy would go on showing what it has shown. It may lie on another canvas. */
async function cardOf({ context }: Run, photo: AgentAttachment): Promise<string> {
  const { subjectId: id } = photo;
  return id && (await context.canvas.call("canvas_get_node", { id })).ok ? id : nodeIdOf(photo);
}

const comesNow = ({ context }: Run, photo: AgentAttachment) => context.attachments.includes(photo);

/** What was drawn shows the product, too, and may only have been clicked. Words on a photo's card have not drawn it. */
async function photosSelected({ context, input }: Run): Promise<AgentAttachment[]> {
  const ids = input.pressed ?? [];
  const cards = await Promise.all(ids.map((id) => context.canvas.call("canvas_get_node", { id })));
  return cards.flatMap((answer) => {
    const { id, type, title, src, prompt, imported } = nodeIn(answer) ?? {};
    return type === "image" && src && (imported || !prompt) ? { id, kind: type, title, src } : [];
  });
}

/** What a film may begin with: the photos of its order first, then those that are selected, then the latest. */
async function photosForNew(run: Run): Promise<AgentAttachment[]> {
  const sent = picturesSinceFilm(run);
  const selected = (await photosSelected(run)).filter(({ id }) => sent.every((photo) => photo.id !== id));
  const earlier = sent.filter((photo) => !comesNow(run, photo)).reverse();
  const photos = [...sent.filter((photo) => comesNow(run, photo)), ...selected, ...earlier];
  return photos.slice(0, MOST_PICTURES);
}

/** The photos of what earlier films sell, as long as they are there. Each is called by what its film was ordered with. */
async function photosOfFilms(run: Run): Promise<AgentAttachment[]> {
  const photos = new Map<string, AgentAttachment>();
  for (const { userGoal, xijuGuard } of leftBefore(run))
    for (const id of textsOf(fieldsOf(xijuGuard).attachmentImageIds)) {
      if (photos.has(id) || photos.size === MOST_PICTURES) continue;
      const card = nodeIn(await run.context.canvas.call("canvas_get_node", { id }));
      const [src] = photosOn(card ?? {});
      if (src) photos.set(id, { id, kind: "image", title: cutTo(asText(userGoal), MOST_GOAL), src });
    }
  return [...photos.values()];
}

/** Those that show the product. Whoever sends one without a word, and whose model does not answer, sells what it shows. */
async function productsAmong(
  { run, isChange }: Production,
  photos: AgentAttachment[],
  message: string,
  isOfFilms = false,
): Promise<AgentAttachment[]> {
  // A finished film has its product; what comes then may be for anything, and so may what came before the film.
  const usual = (photo: AgentAttachment) => (isChange || !comesNow(run, photo) ? "other" : "product");
  const words = [
    run.userGoal !== message && `片子：${cutTo(run.userGoal, MOST_WORDS)}`,
    `用户的消息：${message}`,
    formFor(isOfFilms),
    !photos.every((photo) => comesNow(run, photo)) && EARLIER,
  ];
  let shows: unknown[] = [];
  try {
    const { content } = await openingMessage(run.services, words.filter(Boolean).join("\n\n"), photos);
    const answer = outermostObject(await askQuietly(run, SYSTEM, content))?.shows;
    shows = [isRecord(answer) ? Object.values(answer) : answer].flat();
  } catch (error) {
    run.services.log(`[agent] ${reasonOf(error)}`);
  }
  // Models add to the word: "person（女主）".
  const wordsOf = (shown: unknown) => JSON.stringify(shown ?? "").toLowerCase();
  const kindOf = (shown: unknown) => KINDS.find((kind) => wordsOf(shown).includes(kind));
  return photos.filter((photo, index) => (kindOf(shows[index]) ?? usual(photo)) === "product");
}

/**
 * Pictures and clips refer to nodes, and a pasted photo is none yet. What shows no product is a reference like any other.
 * Answers the pictures of the product whose place the photo takes in the clips of a finished film.
 */
export async function placeProductPhotos(
  production: Production,
  saveMedia: SaveMedia,
  message = production.run.input.message,
): Promise<Redrawn[]> {
  const { run, guard, isChange, placedPhotos } = production;
  const { canvas, attachments } = run.context;
  const { attachmentImageIds: known, generatedImages: images } = guard.state;
  if (!guard.active || guard.isBaokuan) return [];
  // A photo may have come before the film was thought of.
  const isBegin = placedPhotos === undefined && !production.from;
  const fresh = isBegin ? await photosForNew(run) : attachments.slice(placedPhotos);
  production.placedPhotos = attachments.length;
  const given: AgentAttachment[] = [];
  for (const photo of fresh) {
    const isPicture = photo.kind === "image" && (photo.src || photo.url);
    if (isPicture && !guard.titleInFilm(await cardOf(run, photo))) given.push(photo);
  }
  let products = given.length > 0 ? await productsAmong(production, given, message) : [];
  if (isBegin && products.length === 0) {
    const earlier = await photosOfFilms(run);
    if (earlier.length > 0) products = (await productsAmong(production, earlier, message, true)).slice(0, 1);
  }
  const placed: string[] = [];
  for (const photo of products) {
    const title = ORIGINAL_PRODUCT_TITLE.replace("1", `${known.size + placed.length + 1}`);
    const id = (await cardOf(run, photo)) || (await placeOnCanvas(canvas, saveMedia, photo, title));
    if (!placed.includes(id)) placed.push(id);
  }
  const [newest] = placed;
  if (!newest) return [];
  const drawn = ofCategory([...images, ...deletedPictures(production)], "base_product");
  const old = [...drawn, ...[...known].map(photoRecord)];
  const oldIds = old.map(({ node_id }) => node_id);
  // One that is replaced is no longer the film's, and may come back.
  guard.state.attachmentImageIds = new Set(placed);
  if (old.length > known.size) {
    const isOther = ({ category }: DramaImageRecord) => category !== "base_product";
    guard.state.generatedImages = images.filter(isOther);
    production.knownPictures = production.knownPictures.filter(isOther);
    voidVideoAudits(guard.state);
  }
  const replaced = old.map((image) => ({ old: image, fresh: photoRecord(newest) }));
  noteReplaced(production, replaced);
  const older = oldIds.length > 0 ? `，不再用 ${oldIds.join(", ")}` : "";
  addNote(run, `用户的产品照片已在画布上，node_id：${placed.join(", ")}。含产品的画面直接引用它${older}。`);
  return isChange ? replaced : [];
}

/** A question may be answered with a photo. */
export async function placeAnswered(production: Production, saveMedia: SaveMedia) {
  const { context, state } = production.run;
  if (context.attachments.length === production.placedPhotos) return;
  await placeProductPhotos(production, saveMedia, [state.questions.at(-1)?.answer ?? ""].flat().join("，"));
  await collectPictures(production);
}

/** Whoever draws the film's pictures begins with a brief, and must see what the user has sent for it. */
export async function collectPictures(production: Production) {
  const { run, guard } = production;
  const pictures = guard.active ? picturesSinceFilm(run).slice(-MOST_PICTURES) : [];
  if (pictures.length > 0)
    production.pictures = await openingMessage(run.services, "用户为这部片子发来的图片：", pictures);
}
