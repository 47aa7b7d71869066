/**
 * Checks a chosen picture, cuts out its central square and redraws it at 256 by 256 pixels as a
 * data URL. The file is loaded through a temporary object URL, released on success and failure
 * alike.
 */
const AVATAR_EDGE = 256;
const AVATAR_SOURCE_MAX = 10 * 1024 * 1024;
/** Longer data addresses become JPEG; the account takes somewhat more. */
const TEXT_MAX = 520 * 1024;

function loadImage(address: string): Promise<HTMLImageElement> {
  const image = new Image();
  return new Promise((resolve, reject) => {
    const refuse = () => reject(new Error("这张图片读不出来，换一张试试"));
    image.onload = () => (image.naturalWidth && image.naturalHeight ? resolve(image) : refuse());
    image.onerror = refuse;
    image.src = address;
  });
}

function encode(image: HTMLImageElement): string {
  const canvas = document.createElement("canvas");
  canvas.width = canvas.height = AVATAR_EDGE;
  const context = canvas.getContext("2d")!;
  context.imageSmoothingQuality = "high";
  const { naturalWidth: width, naturalHeight: height } = image;
  // A 400 by 300 picture gives a side of 300, cut from x 50 and y 0.
  const side = Math.min(width, height);
  const draw = () =>
    context.drawImage(
      image,
      (width - side) / 2,
      (height - side) / 2,
      side,
      side,
      0,
      0,
      AVATAR_EDGE,
      AVATAR_EDGE,
    );

  draw();
  const webp = canvas.toDataURL("image/webp", 0.9);
  // A browser that cannot encode WebP answers with another type, so the prefix is checked.
  const small = webp.startsWith("data:image/webp") ? webp : canvas.toDataURL("image/png");
  // Measures the base64 text, about a third longer than the image bytes.
  if (small.length <= TEXT_MAX) return small;
  // JPEG has no transparency.
  context.fillStyle = "#ffffff";
  // The fill covers the first drawing, so the picture is drawn again on white.
  context.fillRect(0, 0, AVATAR_EDGE, AVATAR_EDGE);
  draw();
  return canvas.toDataURL("image/jpeg", 0.86);
}

/** The middle of a picture as a small square that can travel with the account. */
export async function imageToAvatarDataUrl(file: File | undefined): Promise<string> {
  if (!file) throw new Error("没有选择图片");
  if (!/^image\/(png|jpeg|webp)$/i.test(file.type)) throw new Error("请选择 PNG / JPG / WebP 图片");
  if (file.size > AVATAR_SOURCE_MAX) throw new Error("图片超过 10MB，请先压缩后再上传");
  const address = URL.createObjectURL(file);
  try {
    return encode(await loadImage(address));
  } catch (error) {
    throw new Error((error as Error).message || "头像处理失败");
  } finally {
    URL.revokeObjectURL(address);
  }
}
