/*
 * Assembles the system text that asks a model for a batch of idea cards as one JSON object. It
 * joins a track's brief, the writing rules, the field lengths and a sample card of the same track.
 * growthWriting also counts that sample among the ideas a new card may not repeat, so editing a
 * sample changes both the instruction and the check.
 */
import type { GrowthTrack } from "./tracks";

/** What the model is told to write growth cards. */

const TRACK_BRIEF: Record<string, string> = {
  cute: "手机随手偷拍的质感。拟人要写成具体部位（肉垫、鼻尖、尾巴尖）的物理接触，不写抽象的拟人。画面里如有孩子，必须是穿整齐日常服或校服、在书桌前学习的学龄儿童。配音是成年人的声音，不用孩子的声音。",
  inspire:
    "写实的生活抓拍。用看得见的东西代替口号：冷暖空间并置、日光灯频闪、推门后过曝再回稳、冷空气里的白气。男声低沉克制。",
  tips: "手机架在桌面支架上俯拍实操。所有瓶罐容器都是透明、无字、无商标的家用器皿；不用假的 3D 动画，不露品牌。只写步骤和前后对比，不编造测试数字、夸张效果或绝对化承诺。",
};

/** The sample of the form, and an idea that no card may resemble. */
export const EXAMPLES = {
  cute: {
    title: "它把遥控器藏好才肯让我出门",
    subject: "一只十岁的玳瑁猫趴在起球的灰色沙发上，左耳缺了个小口，肚皮底下露出半截遥控器",
    light: "早上八点的东窗斜光，照出沙发扶手上的浮毛",
    hook: "主人的手刚伸过去，它用后腿把露出的那一截又往里蹬了蹬，镜头贴着坐垫急推",
    voiceTimbre: "48 岁男声，慢条斯理，胸腔共鸣",
    voiceLine: "什么东西？我一上午都没动过。",
    tags: { prop: "遥控器", place: "客厅沙发" },
  },
  inspire: {
    title: "四十岁重新学开叉车的那个冬天",
    subject: "一个剃着平头的下岗仓管员，棉手套的食指磨穿了，站在冷库月台的旧叉车旁",
    light: "冷库门里的青白灯光和月台外的橙色路灯各占一半",
    hook: "他摘下棉手套哈了口气，把第五次碰倒的路锥扶正，镜头从路锥后低角度推近",
    voiceTimbre: "44 岁男声，低哑克制，胸腔共鸣",
    voiceLine: "丢人就丢这一阵，饭碗是一辈子的。",
    tags: { prop: "棉手套", place: "冷库月台" },
  },
  tips: {
    title: "砧板上的黑点先别急着用刀刮",
    subject: "一块用了三年、边缘发黑的竹砧板平放在水槽边，旁边是透明玻璃碗里的粗盐和半个柠檬",
    light: "水槽上方小窗的阴天柔光，板面的刀痕很清楚",
    hook: "一把粗盐撒上板面，半个柠檬压着盐粒转出第一圈灰水，固定俯拍慢推",
    voiceTimbre: "36 岁女声，利落家常，口腔共鸣",
    voiceLine: "表面的能擦掉，霉进去的就该换了。",
    tags: { prop: "粗盐", place: "厨房水槽边" },
  },
};
/**
 * A key without a sample gets the cute one, so callers need not handle a missing example.
 */
export const exampleOf = (trackKey: string) => EXAMPLES[trackKey as keyof typeof EXAMPLES] ?? EXAMPLES.cute;

/**
 * `count` has to equal the number of seeds in the user message; growthWriting takes both from the
 * same pending list. A track without a brief is described by its note. The lengths asked for here
 * are a little narrower than those validateCard accepts, for example 10–24 against 8–26 for a
 * title, so a slight miscount does not cost a card; keep the first range inside the second. The
 * sample is wrapped in a cards list with a seedIndex to show the very shape that the last
 * paragraph demands.
 */
export const systemText = ({ key, name, note }: GrowthTrack, count: number) =>
  [
    `你是短视频创意编剧，请为【${name}】赛道写 ${count} 张全新的创意卡。每张卡属于指定的子标签，用户会选一张去拍。`,
    `【赛道定位】\n${TRACK_BRIEF[key] ?? note}`,
    [
      "【写作规则】",
      "1. 一张卡是一个能直接开拍的创意：主体载体（谁或什么、什么材质、什么状态）、环境光影（光从哪来、什么质感）、开屏钩子（开头看得见的一个动作和运镜）、声线加一句台词示范。",
      "2. 子标签与时长完全分开：任何字段都不写多少秒或镜头时间点，时长下一步才选。钩子只写画面里发生什么、镜头怎么动（急推、甩镜、前景擦过、固定俯拍慢推等），一个钩子一种主运镜。",
      "3. 要具体：具体的人或物、材质的磨损、光的方向，再加一处真实生活的小瑕疵。不堆「高级感、氛围感、电影感」这类形容词，不喊口号。",
      "4. 种子的 seedSubject、seedLight、seedHook 只是方向，请换成你自己的、不同的具体画面。doNotCopyTitle 和 recentIdeasToAvoid 里的内容不得复述、改写或换同义词；recentTags 里的物件、场所和主体身份都要换新的。",
      "5. 每张卡选一个贯穿的小物件写进 tags.prop（不超过 8 字，必须原样出现在正文里），再选一个场所写进 tags.place（不超过 14 字，不能是 recentTags.places 里的）。",
      "6. 同一批卡要真正不同：动物品种或人物职业、场所、物件、光线、运镜和情绪。",
      "7. 画面里不出现任何文字（字幕、花字、落款、水印），也不要谈论它们。禁止「改运、必灵、暴富、稳赚」之类的承诺。禁用词：8K、4K、超写实、电影级、缓缓、慢动作、唯美、童声、萝莉。",
      "8. 声线写成年龄（用数字）、性别加音色或胸腔共鸣，一律是成年人。台词示范是一句 6–30 字的口语（只数汉字和数字，不数标点），像真人对朋友说话，不写套话。",
    ].join("\n"),
    "【字段规则】\ntitle 10–24 字，口语，让人想点开，不写时长数字；subject 30–130 字；light 14–80 字；hook 25–110 字，不写时间戳；voiceTimbre 10–70 字；voiceLine 见第 8 条；tags 含 prop 和 place。",
    `下面的例子只示范格式和细致程度，其中的人物、物件和句子都不得复用：\n${JSON.stringify({ cards: [{ seedIndex: 0, ...exampleOf(key) }] }, null, 2)}`,
    "只输出一个 JSON 对象，不要 Markdown，不要解释：cards 是列表，每项含 seedIndex、title、subject、light、hook、voiceTimbre、voiceLine、tags。",
  ].join("\n\n");
