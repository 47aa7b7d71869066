/**
 * Sent to a shader canvas just before its picture is read. The drawing buffer is not preserved, and the
 * reader lies in another bundle than the layer, so they meet at the element.
 */
export const REDRAW = "iso-redraw";
