/** Words with numbers between them: so many characters of the same sentence may stand there. */
const near = (...parts: (string | number)[]) =>
  parts.map((part) => (typeof part === "number" ? `[^。；\\n]{0,${part}}?` : `(?:${part})`)).join("");

const claim = (reason: string, ...ways: string[]) =>
  Object.freeze({ re: new RegExp(ways.join("|")), reason });

/** What no household tissue can do. */
const FAKE_EFFICACY_PATTERNS = Object.freeze([
  claim(
    "普通干纸巾/抽纸无法擦净渗入衣物纤维的油渍/油汤并让衣袖干爽不留印（属跨品类伪功效）",
    near("油渍|油汤|老鸭汤|红油|火锅油", 28, "不留印|毫无痕迹|擦净|干爽"),
    near("袖口|裙摆|衣袖|新裙|礼服", 28, "油渍|油汤|老鸭汤", 28, "擦净|不留印|干爽"),
    "衣袖擦净毫无痕迹",
  ),
  claim(
    "纸质单据/合同已被泼湿后会立刻洇墨起皱，干纸巾压吸无法让字迹不模糊（若要护单据，只能写水刚洒在桌面、赶在漫到单据前吸干拦住）",
    near("溅湿|泼湿|浸湿", 18, "过户单|单据|合同|账本|原件|字画", 24, "压吸|字迹?不(?:模糊|糊|晕)|毫无痕迹"),
    near("吸[干掉]?纸上的水", 16, "字不模?糊"),
  ),
  claim(
    "浓蜂蜜水/糖水含高糖粘性，干纸巾擦拭后仍会黏腻，无法做到吸净糖水不粘",
    near("蜂蜜水|浓蜂蜜|糖浆|浓糖水", 24, `${near("吸净", 10, "不[粘沾]")}|不[粘沾][絮手]`),
    "吸净糖水不[粘沾]",
  ),
  claim(
    "普通抽纸不具备隔热防烫能力，不能拿“湿水不破”当作挡滚烫茶水护手的功效",
    near("滚茶|滚烫|太烫", 20, "湿水不破护手|护手折服|隔热护手"),
    "湿水不破护手",
  ),
  claim(
    "抽纸不是防水塑料袋，湿水后可演示捏角提起不碎不掉渣，严禁写成“兜起整杯茶水/水囊鼓胀/滴水未漏”",
    near("湿水|吸饱|吸满|湿透", 24, "兜住|兜起|装起|盛住", 16, "整杯|一杯|茶水|水"),
    "水囊鼓胀",
    "滴水未漏",
  ),
  claim(
    "微湿纸巾擦拭湿衣袖无法让面料瞬间干爽无印，属违背物理常识的虚假效果",
    near("微湿|湿润|吸满|吸饱|湿透", 16, "纸|巾", 28, "擦|拭", 28, "瞬间干爽|干爽无印|立刻干爽|干爽如初"),
    near("袖口|衣袖|西装|衣服|裤腿", 20, "瞬间干爽|干爽无印"),
  ),
  claim(
    "家用抽纸不能用于抢救古籍孤本/文物等悬浮荒诞桥段，请改回餐桌、办公桌、茶几等真实生活用纸场景",
    near("抽纸|纸巾|餐巾纸|面巾纸", 40, "古籍|孤本|文物|字画|明代|传家宝"),
    near("古籍|孤本|明代茶盏|百万文物", 60, "抽纸|纸巾|吸干|擦干|救下"),
  ),
  claim(
    "单张抽纸吸水量有限，严禁夸张写成“一张纸瞬间吸干整壶/一整滩/整杯 200ml 水”",
    near(
      "一张|单张|一整张",
      16,
      "纸|抽纸",
      24,
      "瞬间吸饱|瞬间吸干|秒吸",
      20,
      "一大滩|整杯|一整杯|整壶|200ml",
    ),
  ),
]);

export function detectFakeEfficacyClaim(text: string): { matched: string; reason: string } | undefined {
  for (const { re, reason } of FAKE_EFFICACY_PATTERNS) {
    const matched = re.exec(text)?.[0];
    if (matched) return { matched, reason };
  }
  return undefined;
}

const PRODUCT_NAME = /产品\s*(?:[:：]|[换改]成)\s*([^，。；,;\n]{1,60})/g;
const TISSUE = /(?:[抽面卷]纸|纸抽|(?:厨房|卫生|擦手|餐巾|面巾)纸|纸巾)(?!盒|架|机|筒|收纳)/;

/** Whether the film sells such goods, by what its user has said: where they name the product, only its newest name tells. */
export function sells(goods: RegExp, said = ""): boolean {
  const [, name = said] = [...said.matchAll(PRODUCT_NAME)].at(-1) ?? [];
  return goods.test(name);
}

/** What a spray really does is no lie, though no tissue could do it. */
export const falseClaim = (text: string, said?: string) =>
  sells(TISSUE, said) ? detectFakeEfficacyClaim(text) : undefined;
