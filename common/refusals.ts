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
