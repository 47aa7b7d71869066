/** What a reply says of the work, by its words. */

const MAKING = "(?:画|写|做|改|生成|制作|创建|添加|放|保存|合成|剪|配|绘制|设计|处理|弄)";
const FOR_YOU = "[为给帮替][你您]";

/** "写好的剧本", "画好之后" and "做好了吗" claim nothing. */
const IS_SAID =
  "(?!(?:[好完成了]|[到在进]?画布[上里中]?)*(?:的|之后|以后|后[会再就你我，,]|再|就[能会可]|[吗么没弃明着过得]))";
const NOT_DENIED = "(?<!(?:没|未|无法|不能|不会|才能|等|如果|一旦|只要|是否)[^，。！？,!?\\n]{0,8})";

const KNOWN_CLAIMS =
  "已提交|已生成|已创建|已建好|已写好|已为你写好|为你写好了|已放到画布|已落到画布|已加到画布|已写到画布|任务已创建|已开始生成|正在生成中|已经为你生成|已为你生成|已保存到画布";
const CLAIMS = [
  `已经?(?:${FOR_YOU}|成功|全部|都|重新)*(?:[把将][^，。！？\\n]{1,16}?)?(?:${MAKING}|完成)`,
  `${FOR_YOU}${MAKING}了`,
  `(?:${MAKING}|任务|全部|都)(?:好[了啦]|完[了啦成毕]|成功)`,
  `成功${MAKING}|完成[了啦]`,
  "搞定[了啦]|(?:^|[，。！,!\\s都部已经])搞定",
  "(?:(?<!不)在|[到放加进])画布[上里中]?[了啦]",
].join("|");
const ENGLISH_CLAIMS =
  "\\b(?:Done\\b|done!|has been (?:created|generated|added|saved|placed)\\b)|\\bI(?:['’]ve| have)(?: \\w+ly| just| now)? (?:created|made|placed|put|drawn|painted|generated|added|written|saved|edited|updated|finished|completed)\\b";

const SAYS_DONE = new RegExp(`(?:${KNOWN_CLAIMS})${IS_SAID}`);
const SEEMS_DONE = new RegExp(`${NOT_DENIED}(?:${CLAIMS})${IS_SAID}|${ENGLISH_CLAIMS}`);
/** "写好了：…" brings the text itself. */
const BRINGS_TEXT = /[写改][^。！？\n]{0,16}[：:]\s*[^\s!].{3}/;
const LONG = 300;

/** A long reply may be the work itself; then only what frames it speaks of the work. */
function talkOf(reply: string): string {
  const lines = reply.trim().split("\n");
  return reply.length > LONG ? `${lines[0].slice(0, LONG)}\n${lines.at(-1)!.slice(-LONG)}` : reply;
}

/** Whether the reply says that work was done. */
export function claimsWork(reply: string): boolean {
  if (SAYS_DONE.test(reply)) return true;
  const words = talkOf(reply);
  return SEEMS_DONE.test(words) && (!BRINGS_TEXT.test(words) || words.includes("画布"));
}

const ANNOUNCES = new RegExp(
  [
    `(?:马上|这就|立刻|立即)(?:${FOR_YOU}|${MAKING}|开始|动手|去|来)`,
    "^(?:好的?|收到|没问题|明白了?)[。！!~～\\s]*$",
    `我(?:马上|这就)|稍[等候]|正在${FOR_YOU}|接下来我会`,
    `(?:让我|我(?:先|来|现在|会|将))(?:${FOR_YOU}|先|来|去)*(?:${MAKING}|看|查|读)(?!.{0,3}了)`,
    "\\b(?:I['’]ll|I will|Let me) (?:create|make|draw|paint|generate|write|start|look|check)\\b",
  ].join("|"),
);
/** Then it is the user's turn. */
const ASKS_USER =
  /[?？]|请(?:先|你|您|告诉|提供|上传|选择|确认|把|发|说)|需要[你您]|如果|告诉我|等[你您]|后，?我|[你您](?:可以|先|想)/;

/** Whether the reply only says that the work is about to begin. */
export function promisesWork(reply: string): boolean {
  const words = talkOf(reply);
  return ANNOUNCES.test(words) && !ASKS_USER.test(words);
}

/** Whether a list or a sentence ends before it has said anything: "3." or "如下：". */
export const breaksOff = (reply: string): boolean => /(?:\n\s*\d+[.、)）]|[：:，,、])\s*$/.test(reply);

/** What stands where the name of a called tool would: `paint(…)` or "Action: paint". */
export const callsNamedIn = (reply: string): string[] =>
  [...reply.matchAll(/Action\s*[:：]\s*`?([\w.-]+)|\b([\w.-]{1,60})\s*\(/g)].map(
    ([, one, other]) => one ?? other,
  );

const FILM_BEGUN = /已提交|已开始生成|正在生成中/;
/** Whoever tells of the node, or that it has to be submitted, promises no film. */
const TELLS_OF_NODE =
  /(?:等|待|未|没|请|点|可以|需要?|再|后)[^，。！？\n]{0,8}(?:提交|生成)|(?:建|添加|放|加)[^，。！？\n]{0,10}节点|节点[^，。！？\n]{0,6}(?:建|添加|放|加)/;

/** Whether the reply says that a film is there, or on its way. */
export const claimsFilm = (reply: string): boolean =>
  FILM_BEGUN.test(reply) || (claimsWork(reply) && !TELLS_OF_NODE.test(reply));

/** Whether the reply says that something was left undone. */
export const admitsRefusal = (reply: string): boolean => /没(?!问题|关系)|未|取消|拒绝|不同意/.test(reply);

/** The addresses of all pictures that the reply shows. */
export const picturesIn = (reply: string): string[] =>
  [...reply.matchAll(/!\[[^\]]{0,300}\]\(\s*<?([^\s)>]+)/g)].map(([, address]) => address);
