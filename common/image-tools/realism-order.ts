import { holdsWord } from "../names-in-text";
import {
  DEAI_BAN,
  DEAI_KEEP,
  DEAI_LEVELS,
  DEAI_SCENE_DEFAULT,
  DEAI_SCENE_RULES,
  DEAI_SCENES,
} from "./realism";

/** What image models are told to do with a picture that looks generated. */

const LEAD = "只对表面质感与光照做物理层面的修复：";
const SKIN =
  "1. 皮肤：在原有肤色上重建真实的微观结构：鼻翼两侧、脸颊内侧和下颌有细小毛孔；肤色略有不均，不是一整片平色；颧骨和鼻尖带一点自然的红；脸颊和下颌边缘的细绒毛受光可见；唇纹清楚，不是湿亮的高光。";
const HAIR =
  "2. 毛发：额头和鬓角有几缕自然松散的碎发，发丝根根分明、略带毛躁，发际线不规则，不要整片成型的发块。";
const EYES =
  "3. 眼睛：眼白不是纯白，略微湿润、带极淡的血丝；虹膜有层次；只有一处清楚但不过分完美的环境反光；上下睫毛自然交错，允许真实妆容的轻微结块与长短不一。";
const LIGHT =
  "4. 光照：保持原有光线方向，但要有明确的方向感：受光侧有清楚的高光衰减，另一侧有柔和的过渡阴影；鼻梁、额头和颧骨是点状的菲涅尔高光，不是整片亮块；白色衣物有真实的褶皱、缝线阴影和薄布透光，不是一片平白。";
const BEARING =
  "5. 神态与气质（按画面里实际是男是女，只写对应那一组，不要两组同时写）：【男性】下颌和颈部放松，不是绷着的摆拍脸；目光平静，越过镜头；胡茬分布不均，剃须后可见毛囊点；鼻子带自然的红，眼下有淡淡的青，眉间有极淡的竖纹；眉毛粗硬，眉尾松散、有杂毛；喉部和颈部有真实的皮肤质感与细横纹。【女性】姿态松弛，目光专注，落在镜头外一两步远；上眼睑放松；嘴角自然、略不对称，不是标准微笑；皮肤有血色和通透感；唇色由中间向边缘变淡，带自然唇纹；颈部和锁骨有柔和的阴影；脸侧或颈边有几缕松散的发丝，逆光边缘纤细。";
const ORDINARY =
  "6. 反模板化：主动降低五官的完美度：眼睛不放大，不加深双眼皮；鼻梁不是完美直线，鼻头更圆钝带肉感；脸型不 V，脸颊有软组织，下颌角可见；下唇略厚，唇线柔和；更接近一个普通人，而不是广告模特。";
const FLAWS = "7. 保留弱瑕疵：眼下的淡阴影或黑眼圈、自然的颈纹、手背和指节的真实纹理与轻微色差都要留着。";
const CLOSING =
  "成片要像用手机在室内随手拍下、没有修过的照片：带极轻微的传感器噪点和真实的色彩偏差，受光处允许轻微的高光溢出。";

const GENERIC =
  "严格保持原图的构图、机位、主体、文字、图案和所有物品的位置不变，只去掉画面的塑料感：还原每种材质真实的纹理、细小瑕疵与使用痕迹；光线有方向、有衰减，明暗之间是自然过渡的阴影；高光贴合材质，不要整片发亮。不要往人脸方向改，不要增加或删除任何内容，不要磨皮、提亮、过度锐化或加 HDR。";

/** The first scene of which a word occurs in a text, if any does. */
export const sceneNamedIn = (text: unknown): string | undefined =>
  DEAI_SCENE_RULES.find(({ words }) => words.some((word) => holdsWord(String(text ?? ""), word)))?.scene;

/** What these make, the user has told in words; of any other tool's picture the prompt is that tool's order. */
const TOLD_BY_USERS = ["redraw", "outpaint"];
export const isMereOrder = (derivedKind = "") => derivedKind !== "" && !TOLD_BY_USERS.includes(derivedKind);

export const detectRealScene = (text: unknown): string => sceneNamedIn(text) ?? DEAI_SCENE_DEFAULT;

const isScene = (scene: string) => Object.hasOwn(DEAI_SCENES, scene);
export const realSceneOf = (scene: string) => DEAI_SCENES[isScene(scene) ? scene : DEAI_SCENE_DEFAULT];

/** The user's choice, or for "auto" what the picture's own prompt speaks of. */
export function resolveRealScene(choice: unknown, prompt: unknown): string {
  const scene = typeof choice === "string" ? choice.trim() : "";
  if (!scene || scene === "auto") return detectRealScene(prompt);
  return isScene(scene) ? scene : DEAI_SCENE_DEFAULT;
}

export const realLevelOf = (level: unknown) => DEAI_LEVELS.find(({ id }) => id === level) ?? DEAI_LEVELS[1];

/** For products, still lifes and drawings: no face is touched. */
export const genericRealismOrder = () => GENERIC;

export function realismOrder(level: string, scene: string): string {
  const { id } = realLevelOf(level);
  const items = [SKIN, HAIR, EYES];
  if (id !== "soft") items.push(LIGHT, BEARING);
  if (id === "strong") items.push(ORDINARY, FLAWS);
  const { name, focus } = realSceneOf(scene);
  const heading =
    id === "soft"
      ? `本场景（${name}）只需在纹理层面体现以下特征，不要改变结构与光向：`
      : `本场景（${name}）必须补齐的真实细节：`;
  const details = focus.map((detail, place) => `${place + 1}）${detail}\n`).join("");
  return [DEAI_KEEP, LEAD, ...items, `${items.length + 1}. ${heading}\n${details}`, CLOSING, DEAI_BAN].join(
    "",
  );
}
