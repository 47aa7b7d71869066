/** Idea cards composed from lists of words, each unlike those that the request says were used. */

const words = (list: string) => list.trim().split(/\s+/);

/**
 * Entries are split at whitespace, so none may contain a space. Order matters here and in
 * `PLACES`: cards take the unused words from the front.
 */
const PROPS =
  words(`蒲扇 竹篮 毛巾 铁勺 草帽 板凳 雨靴 水瓢 围巾 算盘 茶缸 布袋 线团 木梳 闹钟 手电 饭盒 扁担 卷尺 铃铛 铅笔 口琴 砂锅 夹子
  袖套 钥匙 风筝 簸箕 花盆 皮球 纸箱 坐垫 漏斗 刷子 瓷碗 麻绳 挂历 火钳 蒸笼 顶针 木尺 陶罐 藤筐 棉帽 拖鞋 枕头 喷壶 抹布`);
const PLACES = words(
  `阳台 玄关 楼道 天台 车库 后厨 书房 门厅 院子 阁楼 走廊 窗边 檐下 桥头 巷口 站台 仓房 水房 灶间 库房 柜台 工位 河堤 操场 渡口 菜园 晒场 茶棚`,
);
const PEOPLE = words(
  "修鞋师傅 夜班司机 菜场大姐 退休教师 快递小哥 面馆老板 独居奶奶 新手爸爸 果园阿叔 裁缝阿姨 守林大伯 实习护士 理发学徒 渡船艄公",
);
const PETS = words(
  "胖橘猫 小柴犬 垂耳兔 老金毛 奶牛猫 短腿柯基 虎皮鹦鹉 银渐层 黑泰迪 荷兰猪 哈士奇 玳瑁猫 小仓鼠 大白鹅",
);
/**
 * These stand before 那个 and the prop in the hook, so each must be able to take an object. `SNAGS`
 * follow after the comma, and `ENDINGS` close the title, as in 夜班司机的蒲扇陪了十年.
 */
const DEEDS = words(
  "低头翻找半天才摸到 踮起脚尖去够高处的 蹲在墙角反复端详 一路小跑着追回 侧过身子悄悄护住 绕了三圈终于靠近 屏住呼吸慢慢推开 从杂物底下拖出 歪着脑袋盯紧 使出全身力气顶起 假装路过顺走 迎着风口稳稳按住 隔着门缝偷看 转身回来重新摆正",
);
const SNAGS = words(
  "偏偏这时起了一阵风 不料脚下打了个滑 身后忽然有人咳嗽 头顶的灯闪了两下 一滴雨正落在鼻尖 远处响起一串车铃 旁边的水壶叫起来 门却自己合上了 影子先一步露了馅 结果带倒一摞东西 半截线头缠了上来 灰尘呛出一个喷嚏 电话恰好震个不停 天色说暗就暗下来",
);
const ENDINGS = words(
  "舍不得换 藏着心事 陪了十年 又派上用场 谁也不许碰 总放在手边 差点弄丢 有段来历 比啥都要紧 今天立了功 旧得发亮 一直没扔 失而复得 成了宝贝",
);

interface Idea {
  title: string;
  hook: string;
}
interface Request {
  role?: string;
  track?: string;
  segmentCount?: number;
  seeds: { seedIndex: number }[];
  recentIdeasToAvoid: Idea[];
  recentTags: { props: string[]; places: string[] };
}

const any = (list: string[]) => list[Math.floor(Math.random() * list.length)];
/**
 * The lookahead takes up no characters, so the pairs overlap: 夜班司机 gives 夜班, 班司 and 司机. The comma
 * is taken out first, so it forms no pairs.
 */
const pairsOf = ({ title, hook }: Idea) =>
  new Set([...(title + hook).replace("，", "").matchAll(/(?=(..))/g)].map(([, pair]) => pair));

/**
 * Shared pairs divided by all distinct pairs, from 0 for nothing in common to 1 for the same
 * pairs. Two ideas of four pairs each with two in common get 2 / 6, about 0.33.
 */
function likeness(one: Idea, other: Idea): number {
  const [first, second] = [pairsOf(one), pairsOf(other)];
  return [...first].filter((pair) => second.has(pair)).length / new Set([...first, ...second]).size;
}

/** The least familiar of a few dozen tries. */
function compose(heroes: string[], prop: string, known: Idea[]) {
  const tries = Array.from({ length: 60 }, () => {
    const hero = any(heroes);
    const idea = {
      title: `${hero}的${prop}${any(ENDINGS)}`,
      hook: `${hero}${any(DEEDS)}那个${prop}，${any(SNAGS)}`,
    };
    // What counts is the closest known idea, not the average, so one near copy is enough to spoil
    // a try. The 0 stands in when nothing is known yet, where the maximum would be minus infinity.
    return { hero, idea, likeness: Math.max(0, ...known.map((other) => likeness(idea, other))) };
  });
  return tries.sort((one, other) => one.likeness - other.likeness)[0];
}

/**
 * There are three segments to cut from, so a larger `segmentCount` gives no more, and a missing
 * one keeps all three. The tags hold `places` as a list, while `growth` has a single `place`.
 */
const blessing = ({ role, segmentCount }: Request, hero: string, prop: string, place: string) => ({
  recipient: `每天忙到很晚、很少顾得上自己的${hero}`,
  setting: `清早的${place}，一尊${role}像立在斜照进来的光里`,
  segments: [
    [`这份祝福送给忙碌的${hero}`, `手边的${prop}陪你熬过许多日子`, "盼你今天顺顺当当早点回家"],
    ["别人看见的是你总在笑着忙着", "没看见你咬牙撑过的那些早晚", "盼你累的时候也有人来搭把手"],
    ["日子都是一天一天过踏实的", "你走过的每一步都不会白走的", "盼你和家里人年年都平平安安"],
  ]
    .slice(0, segmentCount)
    .map((lines, index) => ({
      action: `${hero}第 ${index + 1} 次放下${prop}，抬起头，看见光移过${role}像的衣褶`,
      lines,
    })),
  closing: `盼这位${hero}忙完手里的活，也能坐下来好好歇一歇`,
  tags: { prop, places: [place], image: `旧木${role}像` },
});

const growth = (hero: string, prop: string, place: string) => ({
  subject: `${place}里的${hero}，守着一件用旧了的${prop}，旁边搁着一只透明玻璃杯`,
  light: `从${place}一侧斜照进来的上午自然光`,
  voiceTimbre: "35 岁男声，平稳，胸腔共鸣",
  voiceLine: `别小看这个${prop}，它有用得很。`,
  tags: { prop, place },
});

/**
 * The whole text must be JSON. A `role` makes blessing cards and its absence growth cards; `track`
 * decides only whether the hero is a pet or a person.
 */
export function ideaCards(text: string): object {
  const request: Request = JSON.parse(text);
  // A copy, so the cards made below can be added without changing the request.
  const known = [...request.recentIdeasToAvoid];
  const unused = (list: string[], used: string[]) => list.filter((word) => !used.includes(word));
  const [props, places] = [
    unused(PROPS, request.recentTags.props),
    unused(PLACES, request.recentTags.places),
  ];
  const cards = request.seeds.map(({ seedIndex }, index) => {
    // Taking both words by the card's index keeps cards of one round from sharing a prop or a
    // place. It needs at least as many unused words as there are seeds.
    const [prop, place] = [props[index], places[index]];
    const { hero, idea } = compose(request.track === "萌娃萌宠" ? PETS : PEOPLE, prop, known);
    // Later cards are measured against this one too.
    known.push(idea);
    return {
      seedIndex,
      ...idea,
      ...(request.role ? blessing(request, hero, prop, place) : growth(hero, prop, place)),
    };
  });
  return { cards };
}
