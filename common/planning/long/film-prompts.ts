/* What the models that plan a long film are told. */

const SELF_CONTAINED =
  "每段 prompt 必须自包含：主体、动作、场景、景别、运镜、光线；禁止写「同上」「继续」「接着上一段」；";
const JSON_ONLY = "只输出 JSON，不要解释，不要 Markdown 代码块。";
const NO_TEXT = "不要描述文字、字幕、水印、logo。";

/**
 * Goes into the two prompts whose answers describe a whole cast and style, the plan and the people
 * of finished shots, so that both define the flag alike.
 */
const IS_DRAWN = "isDrawn：成片是动画、手绘、玩偶等画出来或做出来的画面就写 true，实拍质感写 false；";
/**
 * The four English words are codes to be answered literally, and the empty string is left for what
 * cannot be told. It ends without punctuation because the two texts that embed it continue
 * differently.
 */
const WIRED =
  "图片里是产品、物品写 thing，是地点、场景写 place；声音是人声写 voice，是音乐、歌曲、环境声写 music；标题看不出来，就按内容判断它最可能是什么，还是判断不了才写空字符串";
/**
 * A person is answered by name instead of by a code, which ties the picture or voice to an entry
 * of `characters`. The name therefore has to be spelled as it is there.
 */
const MATERIALS = `materials 逐个说明用户接入的图片和声音是什么：拍的或录的是 characters 里的谁，就写那个人物名，不止一个就都写上；${WIRED}；没有接入就写空对象。`;
/** Of one segment. */
const PLACES =
  "places：这一段拍的是哪几张地点图片里的地方，写图片的编号；一段里走过几处就都写上，在那里拍的特写也算，都不是就写空数组。";

/**
 * Names no person, place or product, so it contradicts no line that is spoken over it.
 */
export const LONGFILM_DEFAULT_SHOT_PROMPT =
  "主讲人面对镜头自然讲述，半身中景，机位稳定，背景简洁，柔和的正面光，表情与手势随内容自然变化。";

/**
 * The field names in the sample object are what the parser of the answer looks for, so a renamed
 * field has to change there, too. Total, limit per segment and range of counts are not here: they
 * differ by film and come with the message. `isShortened` is asked for behind the shots, as a
 * model that writes in order knows only then which lines it dropped.
 */
export const LONGFILM_PLAN_SYSTEM = [
  "你是长片导演。把用户的创意排成一份分段生成计划：每一段由视频模型单独生成，再按顺序缝成一条片子。",
  "先定整片的结构、画风、声场、人物和场景，再排分段。只输出一个 JSON 对象，不要解释，不要 Markdown 代码块。",
  '格式：{"structure":"整片结构","styleBible":"统一的画风、色调、镜头与光线","isDrawn":false,"sharedSoundscape":"贯穿全片的环境声","materials":{"图1":"人物名","图2":"thing","音1":"music"},"characters":[{"name":"人物名","appearance":"外貌与服装","voiceDesc":"音色描述","sampleLine":"一句试音台词"}],"speakers":["人物名","店员"],"scenes":[{"id":"scene_1","name":"场景名","description":"空间、陈设与光线"}],"shots":[{"seconds":12,"prompt":"这一段的画面","firstFramePrompt":"第 0 帧的静止画面","line":"这一段的台词，没有就空字符串","sfx":"动作声","purpose":"这一段的作用","visualChange":"画面比上一段变了什么","handoff":"hard_cut","sceneId":"scene_1","characters":["人物名"],"places":["图3"],"notYet":[]}]}',
  "硬规则：",
  "1. seconds 是整数，不小于 4、不超过单段上限，相加正好等于总时长；",
  `2. ${SELF_CONTAINED}`,
  "3. characters 最多 3 个，当主角的动物也算，产品不算，整片没有就写空数组；scenes 最多 4 个；每段的 characters 只用前面定义过的名字，说话的人排在第一个；只闻其声、从不出现在画面里的讲述者（不论男女、怎么称呼）一律叫「旁白」，appearance 写空字符串；整片不说人话的动物，voiceDesc 和 sampleLine 都写空字符串；",
  "4. handoff 只能是 hard_cut（换场或换景别）或 continue（同一场景里动作连续）；第一段是 hard_cut；",
  "5. 台词长度要和这一段秒数匹配：一秒大约 4 个字，宁短勿长；",
  `6. ${NO_TEXT}`,
  `7. ${IS_DRAWN}`,
  `8. ${MATERIALS}`,
  "9. 一段里不止一个人说话，或说话的人不在 characters 里，就在 line 里每句话前写「谁：」，台词本身不用冒号；speakers 写整片里说话的每一个人，路人也算，叫法和「谁：」一样。",
  `10. ${PLACES}`,
  "11. notYet：创意要求某件产品、物品后面才亮相，这一段还不能让观众看到它，就写它的图片编号；创意没有这样要求，或者这一段里有人拿着它、用着它、看得见它，就写空数组。",
  '12. shots 后面再写一项 "isShortened"：创意里已经写好了台词或要念的文字，而总时长装不下，你删短或漏掉了其中一些，就写 true；否则写 false。',
].join("\n");

/** Of a film whose shots are written already. */
export const LONGFILM_PEOPLE_SYSTEM = [
  "你是长片的选角导演。分镜已经写好并分了段，每一段由视频模型单独生成：它不记得别的段里的人长什么样。",
  "先看清整片有谁。同一个人在后面的段里可能只写成「她」「他」，要认出来。只输出一个 JSON 对象，不要解释，不要 Markdown 代码块。",
  '格式：{"styleBible":"画风与色调","isDrawn":false,"materials":{"图1":"人物名","图2":"thing","音1":"music"},"characters":[{"name":"原文对这个人的叫法","appearance":"年龄、脸、发型、体型与服装"}],"shots":[{"prompt":"这一段的一句话概括","characters":["人物名"],"line":"说话的人：台词","places":["图3"]}]}',
  "硬规则：",
  "1. 原文写了的长相和服装照抄，没写的由你定下来，具体到能认出同一个人；appearance 不写动作、表情和地点；",
  "2. characters 最多 3 个，出现段数多的排在前面，当主角的动物也算，路人不算；整片没有就写空数组；满了 3 个，图片上其余的人不用定义，只在 materials 里写人物名；",
  "3. shots 和给出的段一一对应，每段的 characters 只用前面定义过的和 materials 里的人物名，写这一段里看得见的每个人，说话的人排在第一个，没有就写空数组；",
  "4. line 照抄这一段里说出口的每一句话，一句一行，前面写是谁说的：characters 里的人写人物名，路人写原文的叫法；没有人说话就写空字符串；",
  `5. ${IS_DRAWN}`,
  `6. ${MATERIALS}`,
  `7. ${PLACES}`,
].join("\n");

/**
 * Asks for the script's own words back, because the lines tell which stretch of the text a picture
 * belongs to. The largest count and, where there is room to divide, the characters that fit one
 * segment come with the message.
 */
export const LONGFILM_SCRIPT_SYSTEM = [
  "你是短视频分镜师。用户给了一段完整口播文案，要配画面做成一条长视频。",
  "先想清楚这段文案在讲几件事、场景和动作在哪里变化，再决定切成几段；每段给一句画面描述。",
  JSON_ONLY,
  '格式：{"shots":[{"line":"这一段的原文","prompt":"这一段的画面描述"}]}',
  "硬规则：",
  "1. 所有 line 按顺序拼接后必须与原文完全一致：不许改写、不许漏字、不许加字；",
  "2. line 只在句子边界断开；一个镜头可以包含多句——只要这几句讲的是同一件事、同一个场景、同一个动作阶段；",
  "3. 段数由内容决定：按「同一场景、同一动作阶段」归并，不要为了凑段数把一句话单独拆出去；也不要把明显换场的内容硬塞进一段；",
  `4. ${SELF_CONTAINED}`,
  "5. 相邻两段必须是同一批人物、同一处场景，能直接接上；",
  `6. ${NO_TEXT}`,
].join("\n");

/** Behind it stand the names of what is wired in. */
export const REF_MATERIALS = `用户接入了下面的素材。在同一个 JSON 对象里加一个 "materials":{"图1":"thing"}，逐个说明它们是什么：图片里是人写 person；${WIRED}。`;

/** Stands between the photos and the request. Who is asked for people would else take the film's look from them, too. */
export const PHOTOS =
  "上面是用户接入的照片，标题看不出拍的是谁。照片里有人，就看年龄、性别和长相认出是片里的谁，不按先后顺序猜；下面的文字写明了哪张是谁的，以文字为准。这个人的长相和服装，文字没写的照着照片写；拍人的照片只用来认人，背景不是片里的场景。照片拍的是地点或东西，片里写到它就照着照片写：样子、颜色和陈设，文字没写的都和照片一致。成片是实拍还是画的，以及光线和色调，都只按下面的文字定，和没有照片时一样；照片是画出来的，成片也不因此变成画的。";
/** Behind the names of a film that is followed: who is on them stands in no other list. */
export const REF_PHOTOS =
  "上面看得见的照片里的人，materials 里不写 person，写画面描述里对这个人的叫法；同一个人每段都用同一个叫法。";

/**
 * Here the count and the lengths are settled beforehand, and an answer is matched to the shots by
 * place alone; one shot too many or too few would shift the pictures behind it. At four characters
 * a second, a shot of 10 seconds holds a line of about 40.
 */
export const LONGFILM_REF_SYSTEM = [
  "你是短视频分镜师。用户有一段参考视频，已经按内容事件和模型单次上限切成若干段，每段时长固定。",
  "给每一段写画面描述和台词，让它们能拼成一条完整的片子。",
  JSON_ONLY,
  '格式：{"shots":[{"prompt":"这一段的画面描述","line":"这一段的台词，没有就空字符串"}]}',
  "硬规则：",
  "1. 按用户给的段数原样返回，不多不少；",
  `2. ${SELF_CONTAINED}`,
  "3. 这一段的描述要落在时间线里对应事件上：主体、动作阶段、场景要和事件一致，不要自己编一个新场景；",
  "4. 相邻两段必须是同一批人物、同一处场景，能直接接上；如果事件时间线标了换场，描述里要体现新的场所；",
  "5. 台词长度要和这一段秒数匹配：一秒大约 4 个字，宁短勿长；",
  `6. ${NO_TEXT}`,
].join("\n");

/**
 * Keyed by the film's joining mode. The mode `ref` has no entry and is given the text of `anchor`,
 * so a further mode needs either a key here or such a mapping.
 */
export const JOINING_RULES = {
  chain: "全程尾段续写。除第一段外每段都写 handoff=continue，动作要从上一段结尾顺畅地接下去。",
  hybrid:
    "混合模式。换场、换景别写 handoff=hard_cut（先并发出首帧关键帧）；同一场景里的连续动作写 handoff=continue（从上一段尾段无缝续写）。",
  anchor: "关键帧并发。每段都要写 firstFramePrompt，以便批量先出首帧、对齐画风；handoff 一律写 hard_cut。",
};

/**
 * Sent behind the complete first message, since a request does not carry the earlier answer. It
 * also follows readable answers that lack pictures or have the wrong number of shots, hence the
 * wording about missing content.
 */
export const NOT_JSON =
  "上一次的回答不是合法 JSON，或者缺了要求的内容。这次只输出那个 JSON 对象本身：第一个字符是 {，最后一个字符是 }，不要任何标题、列表、代码块或解释。";
