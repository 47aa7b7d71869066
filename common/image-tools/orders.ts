/** What image models are told to do with a picture, which they know as "@图1". */

export const enlargeOrder = (size: string) =>
  `对@图1进行${size}高清超分重绘。 构图、主体外形、人脸、配色和光位完全不变。 提升清晰度、边缘锐度和发丝、织物纤维、金属拉丝等材质表面的高频微观纹理，去除模糊和压缩噪点。`;

/** The toolbar's own, which also protects the letters of a poster. */
export const faithfulEnlargeOrder = (size: string) =>
  `把@图1放大到 ${size} 并重建细节。` +
  "构图、主体、姿势、文字、颜色和每个元素的位置必须与原图完全一致，不要添加或删除任何内容。" +
  "只允许让边缘更锐利、纹理更清晰、噪点和压缩痕迹更少；人脸和文字必须保持不变且清晰可辨。";

export const panoramaPrompt = (scene: string) =>
  `Generate a 360-degree equirectangular panorama with seamless left and right edges, full horizontal 360° and vertical 180°, including zenith and nadir. ${scene.trim() || "an immersive 360 degree environment"}`;

export const redrawOrder = (wish: string) =>
  `以@图1为基准参考，保留不需要修改的部分（构图、光线、主体辨识度），按以下要求精准重绘：${wish}`;

export const outpaintOrder = (ratio: string, wish: string) =>
  `对@图1进行画幅向外延展扩图，目标画幅比例为 ${ratio}。 原图的内容、细节、清晰度和透视保持不动，居中或按比例嵌入新画幅，周围环境与背景无缝延展。${wish && ` 延展区域补充描述：${wish}`}`;
