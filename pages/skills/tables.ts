/** The order of the categories on the page; a category that it does not know has no chip of its own. */
export const CATEGORY_ORDER = [
  "all",
  "爆款涨粉",
  "短剧带货",
  "featured",
  "商业营销",
  "影视短片",
  "动画视觉",
  "知识音画",
] as const;
export const CATEGORY_LABEL: Record<string, string> = { all: "全部", featured: "精选" };

export interface Description {
  /** In place of the skill's own description, which is written for the agent. */
  summary?: string;
  /** What the user brings, and what they get. */
  input: string;
  output: string;
}

export const DESCRIPTIONS: Record<string, Description> = {
  "idea-storyboard": {
    input: "一句话创意、故事或文案，可注明时长和画幅。",
    output: "画布上的一张分镜表，以及关键镜头的画面。",
  },
  "three-shot-film": {
    input: "一个小故事，可附人物或场景图片。",
    output: "主画面和三个前后连贯的视频节点。",
  },
  "product-pictures": {
    input: "一张商品照片，可注明最想突出的卖点。",
    output: "风格统一的主图、场景图、细节图和卖点图。",
  },
  "character-series": {
    input: "角色描述或角色图片。",
    output: "角色卡、标准形象，以及一组同一角色的图片。",
  },
  "half-narrated-2d-short-drama": {
    summary: "为 2D 短剧制作旁白和对白素材，方便后期分别剪辑。",
    input: "故事或剧本，可附角色和画风参考。",
    output: "旁白音轨、对白片段和分镜中的声音时间点。",
  },
  "3d-animation-short-generator": {
    summary: "把故事做成 3D 动画短片，生成角色、场景和分镜。",
    input: "故事创意或剧本，以及时长、画幅和画风要求。",
    output: "角色和场景设定、分镜及合成短片。",
  },
  "half-narrated-live-action-short-drama": {
    summary: "把故事做成旁白推进的真人短剧，每段默认配三格分镜。",
    input: "故事或剧本，以及角色设定和视觉参考。",
    output: "真人短剧片段、旁白及对应的时间分镜。",
  },
  "reference-video-recreation-workflow": {
    summary: "拆解参考视频的镜头和节奏，用新的角色或素材重制。",
    input: "参考视频或关键帧，以及需要替换的角色或素材。",
    output: "分镜、关键帧及可编辑的视频节点。",
  },
  "ecommerce-visual-creator": {
    summary: "用商品资料制作主图和详情图，定稿后可导出分层源文件。",
    input: "商品资料、投放平台和参考图。",
    output: "主图、详情图、分层源文件，可另做宣传视频。",
  },
  "video-multicam-reshoot": {
    summary: "把固定机位视频改成多机位版本，保持动作和时间连续。",
    input: "一段固定机位视频，可附目标参考片。",
    output: "确认后的多机位片段或重剪成片。",
  },
  "poster-motion-generator": {
    summary: "把静态海报做成一镜到底的短视频，保留文字和版式。",
    input: "最终海报和投放平台，可注明希望哪些元素动起来。",
    output: "保留原版面的动态海报视频。",
  },
  "short-drama-multilingual-dubbing": {
    summary: "为短剧补做目标语言配音，沿用原对白的节奏。",
    input: "原视频、目标语言和字幕要求。",
    output: "目标语言配音视频和字幕文件。",
  },
};
