/** The words by which the prompt of a clip is judged, and the fixed texts that satisfy the judges. */

export const CLEAN_LENS_STATEMENT_EN =
  "Raw unedited live-action vertical drama camera footage with an optically clean full-bleed natural lens frame showing only real physical scene elements, authentic textures, and live actor movements.";
/**
 * Offered as the cure by the cadence checks, so it must match DUANJU_FAST_13X_VOCAL_CUE_RE and
 * stay clear of DUANJU_SLOW_VOCAL_VIDEO_RE. Between "1.3x" and "cadence" stand 19 characters, and
 * the pattern allows 40.
 */
export const CADENCE = "with brisk 1.3x rapid short-drama cadence without mid-sentence pause";
export const FIGURE =
  "tall, well-proportioned silhouette, defined collarbone, slim waist, smooth hip-to-leg line, and fitted tailored wardrobe";

export const FIGURE_WORDS_EN =
  /silhouette|proportion|clavicle|collarbone|waist|hip-to-leg|tailored wardrobe/i;
export const FIGURE_WORDS_CN = /肩|锁骨|腰|臀|比例|身材|身姿|修身/;
export const COSTUME_FIGURE_WORDS =
  /hanfu|robe|gown|palace dress|school uniform|graceful posture|tall slender|身形|体态|修长|汉服|宫装|襦裙|校服/i;
export const BEAUTY_WORDS = /beauty|belle|stunning woman|美女|高颜值|校花|名媛|女主|女一号/i;

// A character who holds the product is no product: the kind stands at the head of the line.
export const PROD_SUBJECT_LINE_RE =
  />\s*[:：]\s*(?:(?:[\w-]{1,20} ){0,2}(?:product|packaging)\b|[^，。；]{0,6}[产商]品)/i;
/**
 * As with products, the kind must come soon after the colon: at most four English words or eight
 * Chinese characters before it. "<Subject 1>: a tall young woman" matches, with three words in
 * between.
 */
export const CHAR_SUBJECT_LINE_RE =
  />\s*[:：]\s*(?:(?:[\w-]{1,20} ){0,4}(?:character|wo?man|man|actor|actress|lead)\b|[^，。；]{0,8}(?:角色|人物|[男女]主))/i;
export const GRID_RE = /storyboard|3[x×]3|grid|nine[\s-]+panel|九宫格/i;
export const ANTI_COLLAGE_RE =
  /(?:without|never|rather than)\s+(?:any\s+)?(?:render(?:ing)?\s+)?(?:grid|collage|panel|split)|grid layout itself is never|(?:不|无|禁止|不得出现)分格/i;
export const CONTINUOUS_FRAME_RE = /continuous\s+(?:full-?|single[\s-]?)(?:frame|screen)|单一(?:连续)?全屏/i;
export const CLEAN_FRAME_RE =
  /画面干净|[没无]有?任何悬浮文字|(?:frame|image)\s+(?:stays|remains)\s+(?:optically\s+)?clean|\ban?\s+optically\s+clean\s+(?:full-bleed\s+)?natural\s+(?:lens\s+)?fram(?:e|ing)|clean\s+visual\s+frame|clean\s+natural\s+framing/i;

/**
 * The only pattern here with the g flag, so a replace can take out each negated clause, while test
 * or exec on it would remember its position. A clause ends at a comma: in "no piano, soft strings"
 * only "no piano" is matched, and the strings still count as music.
 */
export const NEGATED_BGM_CLAUSE_RE = /(?:无|没有|不要|不用|绝不|禁止|\bno\b|\bwithout\b)[^，。；,.;]{0,40}/gi;
export const BANNED_MELODIC_BGM_RE =
  /旋律|钢琴|弦乐|吉他|背景音乐|抒情|\b(?:bgm|melod(?:y|ic)|piano|strings|guitar|orchestral?)\b/i;
export const STINGER_MUSIC_CUE_RE = /重音|鼓点|大鼓|重击|顿音|瞬态|\b(?:sub-bass|stinger|drum|hit)\b/i;
/**
 * The lookahead spares 开光 where it is part of a word about light, as in 打开光源.
 */
export const BANNED_SUPERSTITION_RE =
  /(转发灵验|必灵|包灵|消灾|避灾|改运|开光(?![线影亮源明芒])|暴富|一夜发财|包中奖|不转倒霉)/;
export const BANNED_VOICE_LABEL_RE = /(童声|萝莉音?|正太音|奶音)/;

/**
 * The negation in front is optional: a bare "subtitles" matches too. It is there so that the
 * matched text, which the issue quotes, includes it, with up to three words between.
 */
export const DUANJU_SUBTITLE_NEG_TRIGGER_RE =
  /\b(?:(?:no|without|devoid of|free of) (?:[\w-]{1,20} ){0,3})?(?:subtitles?|captions?|pop-?up fancy text)\b/i;
export const RIJU_NEGATION_RE =
  /\b(?:no|without|avoid)\s+(?:any\s+)?(?:floating\s+)?(?:text|subtitles?|captions?|watermarks?)\b/i;
/**
 * Unlike the English pattern, this one needs the negation: 字幕 by itself passes, 没有任何字幕 does not.
 */
export const DUANJU_CN_NEG_SUBTITLE_RE =
  /(?:不出现|不要|不带|禁止|严禁|没有|无)(?:任何)?(?:字幕|花字|促销贴纸)/;
/**
 * English allows both orders, "knocks over the teapot" and "knocks the teapot over".
 */
export const DUANJU_TEAPOT_SPILL_RE =
  /(?:[打撞碰]翻|碰倒)[^，。；\n]{0,6}[茶水]壶|\b(?:knock|tip|toppl)\w{0,4} (?:over (?:[\w-]{1,20} ){0,3}(?:teapot|kettle)\b|(?:[\w-]{1,20} ){0,3}(?:teapot|kettle) over\b)/i;
export const DUANJU_LAZY_ACTION_RE =
  /同上|此处省略|以此类推|待补充|（略）|\b(?:same as (?:above|before)|and so on|placeholder|tbd|etc)\b/i;
export const DUANJU_SLOW_CAMERA_VIDEO_RE =
  /缓缓[推拉摇移]|缓慢[推拉摇横]|\b(?:slow(?:ly)?|gentl[ey]) (?:push(?:es)?[ -](?:in|out|closer|towards?)|pans?|doll(?:y|ies)|zooms?|tracking)\b|\bcamera (?:slow|gent)ly drifts\b/i;
/** 轻声, 女声 and 她的声音 tell how somebody speaks, and 影响 is not heard; characters like 叮 write nothing but sounds. */
export const SHOT_AUDIO_CUE_RE =
  /(?<!影)响(?!应)|(?<![大小轻低高无出男女])声(?!音)|(?<![他她>] ?)的声音|[叮咚咔嚓哗砰啪嗡嗒噼咕嘶]|破风|拟音|倒吸|音效|\b(?:foley|sound)/i;
/**
 * The matches are counted, so a phrase must be taken whole: "sub-bass boom" is one hit, not a
 * phrase and a boom.
 */
export const DUANJU_HEAVY_SFX_RE =
  /\b(?:sub-bass (?:hit|drop|boom)|whoosh(?:es)?|stingers?|thumps?|booms?|heavy impact)\b|破风|重击|轰鸣/i;
export const DUANJU_NEG_LINT_VISUAL_RE =
  /\b(?:no|without|zero|free of|devoid of) (?:[\w-]{1,20} ){0,2}(?:lint|shreds?|fuzz|paper dust)\b|(?:没有|不掉|不留|无)(?:任何)?(?:毛屑|纸渣|碎屑)/i;
/**
 * 洒 and 泼 need a companion that makes them a spill, so 泼辣, said of a person's temper, does not
 * match.
 */
export const DUANJU_SPILL_VISUAL_RE =
  /[洒泼][汤出了]|汤[^，。]{0,4}[洒泼]|碗[^，。]{0,4}[倾翻]|\b(?:spill(?:s|ed|ing)?|slosh\w{0,3}|bowl (?:tips|tilts))\b/i;
export const DUANJU_SPILL_ALARM_LINE_RE = /别洒了|慢点|要洒了|当心/;
/**
 * Any match clears the spill, so a wider pattern here means fewer issues. "clips" and "clipped"
 * need a space after them, and a plain "clip" is no collision.
 */
export const DUANJU_SPILL_CAUSE_RE =
  /[撞碰][到上翻了]|起身|\b(?:bump|collid|knock|jostl|clip(?:s|ped) )\w{0,4}|\brises\b/i;
export const DUANJU_PRODUCT_VISUAL_CUE_RE =
  /[产商]品|包装|抽纸|抽出一张|\b(?:product|packag(?:e|ing)|tissues?)\b/i;
export const DUANJU_STATIC_CAM_RE = /固定机位|\bsingle static shot\b/i;
export const DUANJU_SLOW_VOCAL_VIDEO_RE =
  /\b(?:(?:natural|measured|unhurried|slow) pacing|speaks slowly|drawn-out)\b|慢条斯理|一字一顿/i;
export const DUANJU_FAST_13X_VOCAL_CUE_RE = /1\.3x[^.\n]{0,40}cadence/i;
/**
 * The pronoun must open the text or follow a comma, stop or space, and only a listed manner may
 * stand before the verb: 她低声说 matches, 对她说 does not.
 */
export const BARE_PRONOUN_RE =
  /(?:^|[，。；,\s])[她他](?:冷笑|低声|惊|平静|咬牙|皱眉|嘴硬|笑眼|冷着脸|脸沉下)?[说喊叫问骂道]/;

/**
 * Several roles share one English word, as 小姑子 and 大姑姐 do, so the map cannot be turned round to
 * find the Chinese role from an English match.
 */
export const ROLE_ALIAS_EN_RE_MAP: ReadonlyMap<string, RegExp> = new Map([
  ["婆婆", /\bmother-in-law\b/i],
  ["儿媳", /\bdaughter-in-law\b/i],
  ["小姑子", /\bsister-in-law\b/i],
  ["大姑姐", /\bsister-in-law\b/i],
  ["丈夫", /\bhusband\b/i],
  ["老公", /\bhusband\b/i],
  ["老板", /\bboss\b/i],
  ["掌柜", /\bshopkeeper\b/i],
  ["室友", /\broommate\b/i],
]);
