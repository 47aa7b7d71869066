import { servedAddress } from "../../common/addresses";

/** What an element can load. Only the `kelvo-media://` form is ever stored or submitted. */
export const served = (address: string) => servedAddress(address, location.port);

/** Our own media are only served to those who send the cookie. */
const isOurs = (address: string) => served(address) !== address;

export async function fetchPicture(address: string): Promise<Blob> {
  const response = await fetch(served(address), { credentials: isOurs(address) ? "include" : "same-origin" });
  if (!response.ok) throw new Error(`fetch ${address} → ${response.status}`);
  return response.blob();
}

/** Loaded so that its pixels may be read. */
export const loadPicture = (address: string) =>
  new Promise<HTMLImageElement>((resolve, reject) => {
    const image = new Image();
    image.crossOrigin = isOurs(address) ? "use-credentials" : "anonymous";
    image.onload = () => resolve(image);
    image.onerror = () => reject(new Error(`failed to load image: ${address}`));
    image.src = served(address);
  });

export const extensionOf = ({ type }: Blob) => (/\/([^+;]+)/.exec(type)?.[1] ?? "png").replace("jpeg", "jpg");

export const encodePng = (canvas: HTMLCanvasElement) =>
  new Promise<Blob | null>((resolve) => canvas.toBlob(resolve, "image/png"));

/** A drawing as an address. */
export const svgAddress = (width: number, height: number, content: string) =>
  `data:image/svg+xml,${encodeURIComponent(`<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 ${width} ${height}">${content}</svg>`)}`;
