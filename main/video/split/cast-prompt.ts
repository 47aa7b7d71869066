/*
 * Builds the whole text that goes to the vision model along with the pictures of a film.
 * castPrompt joins four parts in a fixed order: a header saying how the pictures are laid out, the
 * lines of face evidence, the spoken words, and the standing instructions with their example of
 * the answer. The face evidence may be null or without shots; that part then adds no lines at all.
 */
import type { DescribeShotsRequest, ShotFaces } from "../../../common/records/shots";
import { oneLine } from "./cast-answer";
import type { FaceCheck } from "./faces";

/**
 * Turned into JSON inside the instructions, so its keys are the answer format the model is told to
 * follow. A change of key here changes what comes back and has to agree with what the parser
 * reads.
 */
const EXAMPLE = {
  roles: [
    {
      name: "身份·外观特征，18字内",
      tier: "lead",
      duty: "剧情/带货职责，22字内",
      frames: [1, 2, 4],
      bestFrame: 2,
      bestPersonId: "P1",
      bbox: [120, 240, 820, 760],
    },
  ],
  products: [
    {
      name: "商品名，18字内",
      tier: "hero",
      duty: "主推卖点，22字内",
      frames: [4, 6],
      bestFrame: 6,
      bbox: [480, 260, 880, 740],
    },
  ],
  scenes: [{ name: "场所与陈设，14字内", frames: [1, 4], bestFrame: 1 }],
  analysis: {
    hook: "前3秒钩子，24字内",
    rhythm: "节奏曲线，40字内",
    protagonistSummary: "一句话结论，60字内",
    shotRoles: ["第1段职责，12字内"],
    shotVisuals: ["客厅中景三人对峙：左亲家母站立、中婆婆坐沙发、右儿媳站立，茶几有茶杯"],
    shotDialogues: [
      "婆婆：亲家母你说说他败家惯了，往后开销全听我的。\n亲家母：大妹子，省过头了回头招待客人也不体面呀。",
    ],
  },
};

const INSTRUCTIONS = `请严格完成跨帧人物/商品/场景归并与主次判定：
1. roles（真实出镜表演人物）：同一人跨帧合并。区分 tier：
   - "lead"：全片第一主角（主讲/核心叙事人物，通常只能有 1 位）；
   - "co-lead"：重要搭档/对手戏核心角色；
   - "supporting"：短暂露面或边缘配角。
   ★ 硬性约束：任何角色的 frames 与 bestFrame 绝对不能包含「0 张人脸」的段！若某角色有单人特写镜头（faceCount=1），bestFrame 必须选该单人特写段，bestPersonId 填 "P1"；若某角色只出现在多人同框段（如 SHOT #1），bestFrame 填该段编号，bestPersonId 必须准确填对应绿框编号 P1/P2/P3。
2. products（商品与关键道具）：把同一个物体跨帧归并。区分 tier：
   - "hero"：本片核心主推带货商品；
   - "prop"：仅在前段用于制造痛点的普通对比道具/杂物。
   ★ frames 必须覆盖该物体真实出现的所有段（尤其末尾单品特写镜头如 SHOT #6）；bestFrame 优先选商品特写最清晰的段，并给出精确裁切框 bbox=[ymin,xmin,ymax,xmax]（0–1000 整数坐标）。
3. scenes（主要场所）：合并相同场所；bestFrame 必须选全景或多人中景（如 SHOT #1），严禁选单人怼脸特写（如只有1张大脸的镜头）！
4. analysis：给出前3秒钩子(hook)、节奏(rhythm)、一句话结论(protagonistSummary)、每段职责(shotRoles)、每段构图与站位(shotVisuals，每段45字内，只写景别、场所、道具和各角色的左/中/右位置与动作，角色用 roles[].name 中「·」前的简称，严禁复述服装颜色与款式，以免换人换装后冲突)，以及每段补全标点与说话人的台词(shotDialogues：多人同框或称呼变化（如「亲家母/大妹子/妈」）时按话轮分行，每行以角色简称加全角冒号开头，简称须与 roles[].name 中「·」前的部分一致；单人说话保留标点即可)。
只输出纯 JSON 本体，不要解释、不要 Markdown 代码块，严格按下面结构：
${JSON.stringify(EXAMPLE)}
没有人的帧不进 roles，没有商品/道具时 products 返回 []。`;

/**
 * The test on contactSheetDataUrl must stay the same as the one in describeShots that chooses the
 * images; otherwise the text would speak of one grid while separate frames are sent, or the
 * reverse.
 */
const header = (count: number, faces: FaceCheck | null) =>
  faces?.contactSheetDataUrl
    ? `附图是一张将本片 ${count} 个分镜首帧按 ${faces.cols}列×${faces.rows}行 拼合的带编号网格总览图（左上角标有 SHOT #1 到 SHOT #${count}，对应段 1 到段 ${count}；绿框 P1/P2/P3 是本地 ${faces.detector} 检测出的人脸从左到右编号）。`
    : `下面 ${count} 张图是同一条带货/剧情短视频按时间顺序对应的分镜参考帧（第 1 张到第 ${count} 张）。`;

/**
 * Without faces the line forbids the shot for roles and stops there, so persons is not read.
 * Otherwise each face is listed with its share of the frame as a percentage: an area of 0.1234
 * becomes 12.3%.
 */
function facesLine({ shot, faceCount, persons }: ShotFaces, detector: string): string {
  const found = `SHOT #${shot} (段${shot}): ${detector} 检测到 ${faceCount} 张人脸`;
  if (faceCount === 0) return `${found}（纯物体/桌面/特写镜头，严禁归入任何人物角色的 frames 或 bestFrame）`;
  const listed = persons.map(({ id, pos, area }) => `${id}(偏${pos},脸面积${(area * 100).toFixed(1)}%)`);
  return `${found} [${listed.join("、")}]${faceCount === 1 ? " —— 单人近景/特写镜头！" : ""}`;
}

const evidence = (faces: FaceCheck | null) =>
  faces?.shots.length
    ? [
        `【本地 ${faces.detector} 确定性人脸检测证据（100% 物理事实，必须严格遵守）】`,
        ...faces.shots.map((shot) => facesLine(shot, faces.detector)),
      ]
    : [];

/**
 * Without a list of shots the transcript as a whole serves as reference, and a blank one adds
 * nothing. The list is cut to count, so that no line speaks of a shot that has no picture.
 */
function dialogue(count: number, { shots, transcript }: DescribeShotsRequest): string[] {
  if (!Array.isArray(shots) || shots.length === 0) {
    const said = oneLine(transcript, 600);
    return said ? [`原片完整台词参考：${said}`] : [];
  }
  const lines = shots.slice(0, count).map(({ shot, start, end, text }, index) => {
    // A missing or zero shot number falls back to the place in the list. The first entry with shot
    // 3 reads as SHOT #1 on the sheet, matched to SHOT #3 of the film.
    const number = shot || index + 1;
    const timed = typeof start === "number" && typeof end === "number";
    const time = timed ? `，${start.toFixed(1)}–${end.toFixed(1)}s` : "";
    return `SHOT #${index + 1}（对应 SHOT #${number} / 段 ${number}${time}）台词：${oneLine(text) || "（无台词）"}`;
  });
  return ["【各段原片台词，请结合「说话人 + 画面出镜人 + 特写商品」综合判断主次】", ...lines];
}

export const castPrompt = (count: number, faces: FaceCheck | null, said: DescribeShotsRequest) =>
  [header(count, faces), ...evidence(faces), ...dialogue(count, said), INSTRUCTIONS].join("\n");
