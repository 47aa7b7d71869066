interface WhiteLook {
  label: string;
  hint: string;
  /** The whole order to the model. */
  text: string;
}

/**
 * Asked only for white clay, a model takes the colour out of the film and leaves faces, hair and clothes as they were.
 * So each of these is denied by itself, and the background has a sentence of its own.
 */
const remake = (figure: string) =>
  `参考视频只提供动作、节奏、走位和运镜。把画面完全重做成三维白模预演，不是给原视频去色或加滤镜。${figure}没有头发，没有眼睛、鼻子、嘴巴等任何五官，没有衣服、鞋子和饰品，没有性别特征，没有皮肤纹理。人物的姿势、动作幅度和时间点与参考视频逐帧一致，镜头的景别、角度和移动也完全一致。背景另外重做：只留下浅灰色的地面和用素白方块概括的大件物体，没有贴图、文字、颜色和杂物。柔和均匀的棚内光，只有淡淡的接触阴影。`;

export const WHITEMODEL_PRESETS: Record<string, WhiteLook> = {
  mannequin: {
    label: "素白人偶",
    hint: "光滑的关节人偶，动作看得最清楚",
    text: remake("每个人物都换成同一种哑光白色关节人偶：头部是光滑的椭圆体，躯干和四肢是光滑的整体曲面。"),
  },
  blocks: {
    label: "方块小人",
    hint: "几何体搭成的人形，适合看走位和构图",
    text: remake("每个人物都换成用哑光白色几何体搭成的小人：头部是圆球，躯干是方块，四肢是圆柱。"),
  },
};
