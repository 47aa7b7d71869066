import type { AgentAttachment } from "../../../common/records/agent";
import { cleanText } from "../../../common/values";
import { nodeIdOf, placeOnCanvas, type SaveMedia } from "../../agent/run/attached";
import { picturesSinceFilm } from "../../agent/run/earlier-films";
import { addNote } from "../../agent/run/hosting";
import { openingMessage } from "../../agent/run/opening";
import { ROLES } from "../appearance";
import { ORIGINAL_PRODUCT_TITLE } from "../clips/specs";
import { voidVideoAudits } from "../guard/state";
import {
  analyzeXijuImageCall,
  extractRoleNameFromCharTitle,
  type ImageCategory,
  ofCategory,
} from "../pictures";
import type { Production } from "./production";

/** The pictures that the user has sent, and what of the film they show. */

/** More would fill the request in which the film's own are drawn. */
const MOST_PICTURES = 6;
const COUNT = "一二三四五六七八九";
const SPEAKS_OF_PICTURE = /照片|图片|[这那][张个]|[照图]里/;
const OTHER = "other";

const PERSON = /[个位里的]人(?!家)|本人|[他她]/;
/** Where somebody may be named beside what the picture shows: it stands as § there. */
const PICTURE = /[这那]?[张幅个]?(?:照片|图片|[照图](?=里))[里上中]?/g;
const IS_HELD = /[拿穿戴捧端喝吃][着了的]?[^§的]{0,4}§|[着了]§/;
const SHOWS_THING = /^[^换演当扮]*§的(?![^，]{0,4}[人男女孩她他])/;
const SCENE = /背景|地点|地方|风格|画风|色调/;
const PART = /片[头尾]|开头|结尾/;

function kindOf(text: string, people: readonly string[]): ImageCategory {
  const { category } = analyzeXijuImageCall({ title: text }, [], new Set());
  if (category === "keyframe") return category;
  if (/产品|商品/.test(text)) return "base_product";
  const marked = text.replace(PICTURE, "§");
  if (IS_HELD.test(marked)) return OTHER;
  if (category === "base_scene" || SCENE.test(text)) return "base_scene";
  if (SHOWS_THING.test(marked)) return OTHER;
  if (category !== OTHER) return category;
  if (PERSON.test(text) || people.some((name) => text.includes(name))) return "base_character";
  return PART.test(text) ? "base_scene" : OTHER;
}

/** What the message says of the picture, or else its title. */
export function shownIn(
  { title, name }: AgentAttachment,
  index: number,
  message: string,
  people: readonly string[] = ROLES,
): ImageCategory {
  const called = cleanText(title || name);
  // The composer ends a name with a blank, which is no end of a clause.
  const mention = message.includes(`@${called} `) ? `@${called} ` : `@${called}`;
  const told = called ? message.replaceAll(mention, "§") : message;
  const clauses = told.replace(/(@[^\s，,。；;、]+)\s/g, "$1").split(/[\s，,。；;、！!？?]+/);
  const place = `\\s*(?:${index + 1}|${COUNT[index] ?? index + 1})`;
  const numbered = new RegExp(`第${place}\\s*[张个幅]|(?<!@)图片?${place}(?!\\d)`);
  const own = clauses.filter((clause) => numbered.test(clause) || clause.includes("§"));
  const about =
    own.length > 0
      ? own
      : clauses.filter(
          (clause) => SPEAKS_OF_PICTURE.test(clause) && !/第.[张个幅]|图片?\s*\d|@/.test(clause),
        );
  const said = kindOf(about.join(" "), people);
  return said === OTHER ? kindOf(called, people) : said;
}

/** Pictures and clips refer to nodes, and a pasted photo is none yet. What shows no product is a reference like any other. */
export async function placeProductPhotos(
  production: Production,
  saveMedia: SaveMedia,
  message = production.run.input.message,
) {
  const { run, guard, isChange } = production;
  const { canvas, attachments } = run.context;
  const { attachmentImageIds: known, generatedImages: images } = guard.state;
  if (!guard.active || guard.isBaokuan) return;
  const fresh = attachments.slice(production.placedPhotos);
  production.placedPhotos = attachments.length;
  const given = fresh.filter(({ kind, src, url }) => kind === "image" && (src || url));
  const cast = ofCategory(images, "base_character").map(({ title }) => extractRoleNameFromCharTitle(title));
  const people = [...ROLES, ...cast.filter(Boolean)];
  const kinds = given.map((photo, index) => shownIn(photo, index, message, people));
  // A finished film has its product; what comes then may be for anything.
  const wanted = isChange ? ["base_product"] : ["base_product", OTHER];
  const photos = given.filter((photo, index) => {
    const id = nodeIdOf(photo);
    const isKnown = known.has(id) || images.some(({ node_id }) => node_id === id);
    return !isKnown && wanted.includes(kinds[index]!);
  });
  const placed: string[] = [];
  for (const photo of photos) {
    const title = ORIGINAL_PRODUCT_TITLE.replace("1", `${known.size + placed.length + 1}`);
    placed.push(nodeIdOf(photo) || (await placeOnCanvas(canvas, saveMedia, photo, title)));
  }
  if (placed.length === 0) return;
  const drawn = ofCategory(images, "base_product").map(({ node_id }) => node_id);
  if (!isChange) production.changedPictures.push(...known, ...drawn);
  // The newest is the one that the clips show.
  guard.state.attachmentImageIds = new Set([...placed, ...known]);
  const isBetter = photos.some((photo) => kinds[given.indexOf(photo)] === "base_product") && !isChange;
  if (isBetter && images.some(({ category }) => category === "base_product")) {
    guard.state.generatedImages = images.filter(({ category }) => category !== "base_product");
    voidVideoAudits(guard.state);
  }
  const older = known.size > 0 ? `，不再用 ${[...known].join(", ")}` : "";
  addNote(run, `用户的产品照片已在画布上，node_id：${placed.join(", ")}。含产品的画面直接引用它${older}。`);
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
