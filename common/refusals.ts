import { withoutQuoted } from "./names-in-text";

/** A model's own words in place of what it was asked for. */
const REFUSAL = new RegExp(
  [
    "(?:(?:非常|很)?(?:抱歉|对不起|遗憾)|作为(?:一个)?\\s*(?:AI|人工智能|语言模型)).{0,12}(?:无法|不能|没办法|不便).{0,20}(?:完成|提供|协助|满足|生成|改写|处理|帮|回答|继续)",
    "我(?:无法|不能)(?:为[你您])?(?:生成|提供|协助|满足)",
    "(?:I['’]m |I am )?sorry.{0,10}(?:can['’]t|cannot|unable)",
    "I (?:can['’]t|cannot|am unable to) (?:assist|generate|provide|fulfil|comply)",
  ]
    .map((words) => `^${words}`)
    .join("|"),
  "i",
);

export const isRefusal = (text: string) => REFUSAL.test(text);

/** Whether a model refused to write a picture. An actor may begin with an apology, a picture never does. */
export const isNoPicture = (prompt: string) =>
  isRefusal(prompt) ||
  /^(?:(?:非常|十分|很)?抱歉|(?:I['’]m |I am )?(?:very |so )?sorry)\s*[,，.。!！]/i.test(prompt);

const FIELD = /(?:integrated_multimodal_description|subject_definitions|detailed_description)\s*[:：]/;
const META =
  /(?:没有|没|未)(?:收到|拿到|看到)|附件|占位符|需要[你您](?:补|确认|提供)|请[你您]?(?:补充|提供|重新上传|上传)|无法(?:直接)?(?:产出|完成|识别|改写)|先(?:说明|确认)/;
/** An empty form is handed to the user; on a cover or beside a headline that asks something, these are drawn. */
const FORM = /模板|骨架|方括号/;
const HANDED = /^ {0,3}#{1,6}\s|(?:[你您]|请问|[[【])(?=[\s\S]*[?？])/m;
/** An attachment may well be drawn: it counts where it is asked for or missing. */
const LACKS = "(?:没有?|未能?|无法|缺少?|请|需要|重新)";
const HANDING = "(?:[^，。\\n]{0,4}(?:收到|看到|找到|打开|读取|查看|识别|上传|提供|补充|发)[^，。\\n]{0,8})";
const ASKING = new RegExp(
  `[?？]|^ {0,3}#{1,6}\\s|${LACKS}${HANDING}?附件|附件[^，。\\n]{0,4}${LACKS}${HANDING}|重新上传`,
  "m",
);

/** Whether a rewrite is no prompt at all but a question, a request for material or an empty form. */
export function looksLikeMetaReply(text: string, kind?: string): boolean {
  if (!text.trim() || isNoPicture(text)) return true;
  if (kind === "video" && FIELD.test(text)) return false;
  const said = withoutQuoted(text);
  return (META.test(said) && ASKING.test(said)) || (FORM.test(said) && HANDED.test(said));
}
