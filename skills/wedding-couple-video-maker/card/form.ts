// What the card asks. Every text is a key of `EN`.

export interface Question {
  id: string;
  label: string;
  /** With these it is a choice; option i has the id `<id>_<i>`. */
  options?: string[];
  /** A last option with a text of its own: its label, its id and the id of the text. */
  other?: [label: string, option: string, text: string];
  hint?: string;
  isLong?: boolean;
  isRequired?: boolean;
}

export interface Section {
  title: string;
  /** An act needs at least one answer. */
  isAct?: boolean;
  questions: Question[];
}

const choice = (id: string, label: string, options: string): Question => ({
  id,
  label,
  options: options.split(" "),
  other: ["其他", `${id}_x`, `${id}_other`],
});
const story = (id: string, label: string, hint: string): Question => ({ id, label, hint, isLong: true });
const act = (title: string, ...questions: Question[]): Section => ({ title, isAct: true, questions });

export const FORM: Section[] = [
  {
    title: "你们和这支片子",
    questions: [
      { id: "groom", label: "新郎", hint: "片中的称呼", isRequired: true },
      { id: "bride", label: "新娘", hint: "片中的称呼", isRequired: true },
      choice("occasion", "用在哪里", "婚礼现场 电子请柬 求婚 纪念日"),
      choice("style", "画风", "电影写实 手绘动画 水彩绘本 立体卡通"),
      { id: "styleMode", label: "画风变化", options: ["全片统一", "每幕不同"] },
    ],
  },
  act(
    "第一幕 相遇",
    choice("a1_pick", "怎么认识的", "同学 同事 朋友介绍 网上 旅途中"),
    story("a1_fill", "第一次见面", "哪一年，在哪里，发生了什么"),
    { id: "a1_extra", label: "第一印象", hint: "一件衣服、一句话都可以" },
  ),
  act(
    "第二幕 心动",
    choice("a2_pick", "心动的时刻", "一起吃饭 深夜长谈 雨中同行 看电影 生病时的照顾 一次旅行 一份礼物"),
    story("a2_fill", "那一天", "谁先开的口，说了什么"),
  ),
  act(
    "第三幕 相伴",
    choice("a3_pick", "一起经历的", "异地 搬家 养宠物 一起打拼"),
    story("a3_fill", "最难忘的事", "难关或日常的小事"),
  ),
  act(
    "第四幕 求婚",
    choice("a4_pick", "怎么决定的", "精心准备的惊喜 旅行途中 平常的一天"),
    story("a4_fill", "当时的情形", "在哪里，谁在场"),
  ),
  act(
    "第五幕 婚礼",
    choice("a5_venue", "场地", "酒店 草坪 海边 中式庭院"),
    choice("a5_pick", "最后一个画面", "交换戒指 亲友合影 牵手走远"),
    story("a5_fill", "想对彼此说", "会成为片尾的话"),
  ),
  {
    title: "还有",
    questions: [
      {
        id: "music",
        label: "音乐",
        options: ["温柔钢琴", "轻快吉他", "大气弦乐"],
        other: ["自己指定", "music_own", "music_own_t"],
      },
      { id: "add_thing_t", label: "想加入的东西", hint: "宠物、信物、一个地方" },
      { id: "avoid", label: "不要出现的", hint: "人、事或画面" },
      { id: "swap", label: "想换掉的情节", hint: "哪一幕，换成什么" },
      story("notes", "备注", "还想告诉我们的"),
    ],
  },
];
