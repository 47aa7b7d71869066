/*
 * Builds the instructions and the seed entries from which a model writes new cards. The
 * instructions join a brief for the role, numbered rules, the limits of each field and one worked
 * sample; a seed entry gives a single direction taken from a library card. The two are tied by
 * name: the rules speak of seedIndex, scriptTypeGuide, audienceTheme and doNotCopyTitle, which are
 * the keys of an entry, so renaming one means changing both.
 */
import type { BlessingCard } from "./library";

/** What the model is told to write blessing cards. */

const ROLE_BRIEF: Record<string, string> = {
  观音: "画面元素：净瓶与柳枝、莲池水光、海边或山间的观音造像。祝福落在平安、家人健康、被体谅和放下牵挂。观音只用光、水、风和影子回应，不说教，不显神迹。",
  佛: "画面元素：石窟或大殿里的佛像、香烟与长明灯、古树石阶。祝福落在心安、看开、稳稳过好今天。佛只用光、水、风和影子回应，不说教，不显神迹。",
  财神: "画面元素：店堂里的财神像、账本与算盘、红烛灯笼。祝福落在开张、回款、手艺和踏实的收成。祝福只讲稳当和诚信，不许诺横财，不碰赌博与投机。",
};

/** The sample of the form, and an idea that no card may resemble. */
export const EXAMPLES = {
  观音: {
    title: "给总把热饭留给别人的护工阿姨",
    recipient: "五十多岁、常年在病房值夜的护工阿姨",
    setting: "天刚亮的住院楼后门，小院水池边立着一尊白石观音，池面泛着青光",
    hook: "她蹲在池边拧保温桶，盖子卡住了，冻红的手试了两回才拧开一条缝",
    segments: [
      {
        action: "热气从保温桶里冒出来，她抬头看见水光晃上观音的衣褶，终于坐下先给自己盛了一勺粥",
        lines: ["这份祝福送给守了一整夜的你", "别人的冷暖你样样都记在心上", "今天也请你先吃上一口热乎的饭"],
      },
    ],
    closing: "盼她照顾别人的时候也有人问她一句累不累，下了夜班能踏实睡到中午",
    tags: { prop: "保温桶", places: ["住院楼后门小院"], image: "白石立姿观音" },
  },
  佛: {
    title: "写给第三次走进考场的修表匠",
    recipient: "四十岁才开始考技师证的街边修表匠",
    setting: "午后的山寺回廊，窗格把光切成小块，落在一尊旧木佛像的膝前",
    hook: "他把准考证摊在石栏上压平，风一掀，纸角又翘起来，只好摘下手表压住",
    segments: [
      {
        action: "光斑从佛像膝前移到准考证上，他听着秒针走了一圈，把纸折好放进胸前口袋，迈下石阶",
        lines: ["这段话送给不肯认输的老师傅", "考了两回没过你还是天天练手", "明天进场手要稳心也要放得平"],
      },
    ],
    closing: "盼他不管成绩如何都记得，这双手早就修好过许多人舍不得丢的时间",
    tags: { prop: "准考证", places: ["山寺回廊"], image: "旧木坐佛" },
  },
  财神: {
    title: "给凌晨三点磨豆浆的两口子",
    recipient: "在巷口开了八年早点铺的中年夫妻",
    setting: "天没亮的早点铺，蒸汽漫过柜台上方的彩瓷财神，一只灯泡照得满屋发黄",
    hook: "老板娘倒出零钱盒清点，一枚硬币滚到案板底下，丈夫趴下去用擀面杖够",
    segments: [
      {
        action: "硬币回到零钱盒里，蒸汽散开露出财神的笑脸，卷帘门一拉，头一位熟客已经等在门口",
        lines: ["这声祝福送给起早开门的你们", "一块两块攒下的都是干净的钱", "盼今天的豆浆早早卖完早点歇"],
      },
    ],
    closing: "盼他们的小铺一直有熟客惦记，月底对完账还能余下一笔给自己添件新衣",
    tags: { prop: "零钱盒", places: ["巷口早点铺"], image: "彩瓷文财神" },
  },
};
/**
 * A role without a sample falls back to 观音, as the brief does. The samples should keep the hard
 * limits the prompt states, since the model copies their form. The lines of 观音 have 13, 13 and 14
 * characters, 40 in all, within 38 to 55, and the prop 保温桶 does occur in the hook.
 */
export const exampleOf = (role: string) => EXAMPLES[role as keyof typeof EXAMPLES] ?? EXAMPLES.观音;

/**
 * `segments` has to fit `seconds`: 30 seconds go with 2, as each segment is called 15 seconds
 * long. The sample shows just one segment whatever the length, which is why the text beside it
 * says again how many are wanted. The limits for the lines, 8 to 20 characters each and 38 to 55
 * together, also stand in the gate's refusal and in the message for a picked card; a change has to
 * reach them all.
 */
export const systemText = (role: string, seconds: number, segments: number, count: number) =>
  [
    `你是祝福短视频的编剧，请为「${role}」写 ${count} 张全新的创意卡。用户会选一张，拍成 ${seconds} 秒竖屏视频，共 ${segments} 段，每段 15 秒。`,
    "一张卡是一个不用再改就能开拍的故事，加上旁白台词。台词选中后逐字使用，所以现在就要写好。",
    ROLE_BRIEF[role] ?? ROLE_BRIEF.观音,
    "1. 从一个具体的人（年龄、身份、处境）做一件真事、遇到一个生活里的小麻烦写起；故事靠动作和这个麻烦撑住，不靠抒情，不写纯情绪或抽象祝福。",
    "2. 画面里最多两个地点：一个生活场所加造像所在处，或只有造像所在处。造像必须出镜，只用光线、环境和物件回应，不开口，不显神迹，不说教。",
    "3. 种子的 audienceTheme 只是方向，请换成你自己的具体处境。doNotCopyTitle 和 recentIdeasToAvoid 里的内容不得复述、改写或换同义词；recentTags 里的物件、地点和造像样子都要换新的。",
    "4. 每张卡选一个贯穿全片的小物件写进 tags.prop，不超过 8 字，并且必须原样出现在正文里。",
    "5. 节奏按种子的 scriptTypeGuide 来。",
    "6. 同一批卡的人物、地点、物件、情绪和收尾句式都要不同；以「愿」开头的收尾一批最多 2 张。",
    "7. 祝福只是祝愿、感谢和鼓励，不承诺结果。禁止「转发灵验、消灾、改运、开光、暴富、稳赚」之类的话；画面里不出现任何文字（字幕、花字、水印）；不写「8K、超写实、电影感、氛围感、高级感、缓缓、唯美」。",
    "8. 像对朋友说话，不写「岁月静好」「人间值得」这类空话。",
    "台词：每 15 秒 3 句旁白，依次是祝福给谁、这个人正在经历什么、一个具体的祝愿。每句 14–18 字（硬性 8–20），三句合计 42–52 字（硬性 38–55），只数汉字和数字，不数标点；三句互不相同。多段时第一段交代缘由并送出第一份祝福，后面各段用新的动作把同一个祝愿说完。用口语，不用文言和口号。",
    `字段：title 10–24 字，口语，让人想转发，不写时长数字；recipient 12–40 字，身份和处境；setting 20–80 字，场景和光线；hook 25–80 字，前 3 秒看得见的动作；segments 恰好 ${segments} 项，每项有 action（30–100 字，这 15 秒看得见的动作，段与段之间要有新动作或换场）和 lines（恰好 3 句）；closing 25–70 字，落到对方的处境上；tags 含 prop、places（最多 2 个）和 image（造像的具体样子）。`,
    `下面的例子只示范格式和细致程度（只有 1 段），其中的人物、物件和句子都不得复用；这次要写 ${segments} 段。`,
    JSON.stringify({ cards: [{ seedIndex: 0, ...exampleOf(role) }] }, null, 2),
    "只输出一个 JSON 对象，不要 Markdown，不要解释：cards 是列表，每项含 seedIndex、title、recipient、setting、hook、segments、closing、tags。",
  ].join("\n");

/**
 * The index ties a written card back to its seed, so it must be the position in the list of seeds.
 * Setting, hook and development of the library card are left out, and its title is passed only as
 * something to avoid.
 */
export const seedEntry = ({ style, scriptGuide, recipient, title }: BlessingCard, seedIndex: number) => ({
  seedIndex,
  scriptType: style,
  scriptTypeGuide: scriptGuide,
  audienceTheme: recipient,
  doNotCopyTitle: title,
});
