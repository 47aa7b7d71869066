/**
 * Holds the fixed wording for the vision model and a sample object that shows how its answer
 * should look. The system text sets the rules of observation, and buildVlmUserPrompt prints
 * ANSWER_SHAPE as JSON at the end of its message. The two are tied by name: the rules mention
 * firstFrameImagePrompt and packagingAndEffects, so a field renamed in the shape has to be renamed
 * here as well. Words separated by bars in the shape are the choices offered for a field. All of
 * this is text that the model reads, so even a small rewording can change its answers.
 */
export const VIDEO_REVERSE_SYSTEM = `你是资深短视频导演、剪辑指导、摄影指导与 AI 视频生成提示词工程师（精通 MiniMax H3、Seedance 2.0、可灵、Sora、Veo）。
你的任务是：根据提供给你的「高密度带时间码视频关键帧拼图」、（可选）「剪辑·运镜·轨迹视觉叠画图（Motion Overlay）」、本地切镜/转场/光流运镜与前景轨迹遥测数据、音频台词转写，彻底看懂这条视频的**剪辑转场、相机运镜、主体运动轨迹**和音画制作手法，并反推出高度还原、可直接拿去复刻的中间结构 JSON。

## 分析纪律（硬性）
1. 只能写从关键帧、叠画箭头图、切点/光流遥测、台词中**真实观察到的画面、动作、运镜、转场与声音**；看不清的细节不编造品牌、地名或真人名。
2. 剪辑与转场要写准：结合时间码拼图与实测切点，指明切镜类型（硬切 / 跳切 / 卡点快切 / 匹配剪辑）及入画转场方式（闪白 / 甩镜 / 叠化 / 缩放转场 / 擦除 / 淡入淡出及方向），绝不漏掉 0.3s–1.5s 的快切碎镜。
3. 运镜与轨迹要写清物理机制与方向：
   - 若附图含「视觉叠画图」，图中**边缘青色粗箭头**为计算出的相机主运镜方向，**橙红/紫/绿折线箭头 T1/T2**为扣除相机运动后的纯前景物体真实位移路径；请结合数值遥测（如 dolly_in vs zoom_in、pan_left vs truck_left、orbit_arc、shake_level）判断是**物理推进/横移（有近大远小视差）**还是**光学/平面变焦**，并写明每条前景轨迹的主体名称、起点→终点位置、弧线/直线/往返形态与缓急节奏。
   - 同时写明景别（远/全/中/近/特写）、机位（平视/仰拍/俯拍/过肩）与**背景/环境微动态**（树叶风吹、光线变化、衣料起伏、路人/车流、水面波纹等）。
4. 区分制作手法：判断更接近真人实拍（手机手持/专业机位）、AI 生成、3D/CG 渲染、代码/模板动画、录屏，还是实拍混剪+后期花字包装，并在 packagingAndEffects 中指明哪些元素属于后期字幕/贴纸/转场包装。
5. **严禁**在任何描述或提示词里写 "8K、4K、超写实、ultra realistic、photorealistic、masterpiece、电影感、大片感、氛围感、高级感、无字幕、无水印" 这类空泛诱导词或英文负面标签；要用具体的光位、光学特征和材质描述代替。
6. 首帧生图词（firstFrameImagePrompt）必须是静态单画面构图词，不能写随时间推拉的过程性动作，也不能写多格拼图或加字幕。
7. 只输出一个合法的 JSON 对象，不要解释、不要 Markdown 代码块围栏。`;

/**
 * Speaks only of the form of the answer and nothing of film, so a repair is asked to mend the JSON
 * and not to interpret the pictures again.
 */
export const REPAIR_SYSTEM = "你是严格的 JSON 修复器，只输出合法 JSON 对象，不加任何解释或 Markdown 代码块。";
/**
 * Names the eight top-level keys of ANSWER_SHAPE by hand, so a key added or renamed there must be
 * changed here too. It ends in a colon because the text to be mended is meant to follow it.
 */
export const REPAIR_PROMPT =
  "请把下面内容修复为符合要求（summary, styleAnchor, environmentAnchor, firstFrameImagePrompt, i2vMotionPrompt, overallSoundscape, nonDiegeticMusic, shots）的合法 JSON 对象：";

/**
 * Continues a line that buildVlmUserPrompt begins with the picture's number, which is why it
 * starts in mid-sentence: after two sheets the line opens with "- 附图 3 为". Its colours, cyan for
 * the camera and orange, purple and green for the subjects, have to agree with those in the system
 * text and in the overlay picture itself.
 */
export const OVERLAY_NOTE =
  "为【剪辑·运镜·轨迹视觉叠画图（Motion Overlay）】：每格对应 1 个真实切镜，顶部标注了实测切点与转场，边缘青色箭头代表全局相机运镜方向，画面内橙红(T1)/紫(T2)/绿(T3)带箭头折线代表扣除相机移动后的前景主体运动轨迹。";

/** Each value is what the model is told about its field. */
export const ANSWER_SHAPE = {
  summary: {
    verdict: "一句话定性（40字内：点明题材、制作手法与最突出的运镜/剪辑特征）",
    productionMethod: "制作方式判断（如：手机手持实拍 / AI视频生成 / 3D渲染 / 实拍+后期花字包装）",
    subjectSummary: "核心出镜人物/产品/主体外观锚点（发色、服饰、特征、物品材质颜色，60字内）",
    hookAnalysis: "前3秒吸睛钩子或开场设计手法（40字内）",
    pacingStyle: "剪辑节奏与视听结构（如：1.2秒高密度卡点混剪 / 单镜缓推，写清平均镜长与情绪起承）",
    editingBreakdown: "切镜与转场手法总结（说明硬切/跳切/闪白/甩镜/叠化出现的位置、节奏卡点规律）",
    cameraAndLens: "机位高度、等效焦段感、核心运镜序列、景深与成像介质质感（明确区分物理推拉与变焦）",
    trajectorySummary: "主导运动轨迹规律总结（说明前景主体如何入画、移动曲线与速度收放规律）",
    lightingAndColor: "光源方向、软硬光质、色温冷暖与整体色调倾向",
    packagingAndEffects: "画面内是否含字幕/花字/贴纸/分屏/转场特效，复刻时哪些应由后期加而非生视频模型直接画",
    soundAndMusic: "人声语速语气、环境音层次与背景配乐乐器节奏",
  },
  styleAnchor:
    "全片统一的视觉风格与成像介质基调（60字内，用于注入每段生成提示词开头，禁止出现8K/电影感等诱导词）",
  environmentAnchor: "全片或主场景的真实空间陈设与环境描述（50字内）",
  firstFrameImagePrompt:
    "用于生图模型复刻第1帧画面的纯静态提示词（120-220字，涵盖主体、外观、姿态、场景前景背景、构图景别、光线色调、介质质感，不写随时间推拉的动态词）",
  i2vMotionPrompt:
    "假设已有首帧参考图，用于图生视频（I2V）模型的连续运镜与动作轨迹描述（90-180字，写清相机运镜方向速度、主体从哪里移动到哪里的轨迹曲线与缓急，以及环境微动态）",
  overallSoundscape:
    "1-3句连续描述全片可听声音：包含空间环境底噪、物理动作同步声、非语言人声（无声音则写 N/A）",
  nonDiegeticMusic: "1-2句描述背景配乐的乐器、速度与律动（无配乐则写 N/A）",
  shots: [
    {
      index: 1,
      startSec: 0,
      endSec: 2.4,
      shotSize: "景别（如：中近景）",
      cutType: "cut | jump | match_cut | beat_cut | start",
      transitionIn: "cut | flash | whip | dissolve | zoom | slide | fade | spin | blur | start",
      transitionDir: "left | right | up | down | in | out | none",
      cameraPrimitive:
        "dolly_in | dolly_out | zoom_in | zoom_out | pan_left | pan_right | tilt_up | tilt_down | truck_left | truck_right | orbit_arc | whip_pan | handheld_follow | static",
      cameraSpeed: "static | slow | medium | fast | whip",
      cameraMovement: "精准中文运镜描述（如：中速物理推进接轻微右甩，含速度感与手持稳定度）",
      trajectories: [
        {
          id: "T1",
          target: "对应的具体主体/部位（如：女子右手持咖啡杯 / 人物整体）",
          pathShape: "linear | arc | oscillate | rise | drop | radial",
          from: [0.3, 0.7],
          to: [0.6, 0.3],
          easing: "constant | ease_in | ease_out | burst",
          description: "一句话语义轨迹描述（如：自画面左下方以向上弧线抬起至中上部并短暂定格）",
        },
      ],
      subjectAction: "这一镜里主体做了什么具体动作（结合轨迹方向、速度与道具交互）",
      environmentMotion: "这一镜里的背景/光影/风吹/路人等环境微动态（必写，防止背景静止）",
      lightingMood: "该镜光线与局部色彩特点",
      spoken: "仅填写画面人物开口说话或旁白口播台词（若只是背景音乐/歌曲演唱，请留空）",
      audioCue: "该镜明显的动作音效、转场音效、配乐重拍或声场变化（可选）",
    },
  ],
};
