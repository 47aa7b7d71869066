/** What image models are told to do with a picture, which they know as "@图1". The toolbar and the agent say the same. */

export const enlargeOrder = (size: string) =>
  `对@图1进行${size}高清超分重绘。 构图、主体外形、人脸、配色和光位完全不变。 提升清晰度、边缘锐度和发丝、织物纤维、金属拉丝等材质表面的高频微观纹理，去除模糊和压缩噪点。`;

export const redrawOrder = (wish: string) =>
  `以@图1为基准参考，保留不需要修改的部分（构图、光线、主体辨识度），按以下要求精准重绘：${wish}`;

export const outpaintOrder = (ratio: string, wish: string) =>
  `对@图1进行画幅向外延展扩图，目标画幅比例为 ${ratio}。 原图的内容、细节、清晰度和透视保持不动，居中或按比例嵌入新画幅，周围环境与背景无缝延展。${wish && ` 延展区域补充描述：${wish}`}`;
