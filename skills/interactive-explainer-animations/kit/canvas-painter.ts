/*
 * Exposes the mount function of the painter through the CANVAS2D object.
 */
import { mountPainter } from "./painter/mount";

export const CANVAS2D = { mount: mountPainter };
