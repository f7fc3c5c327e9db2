import { uprightJpeg, type ImageThumbnailer } from "#records";

const LONGEST_SIDE = 512;
const QUALITY = 82;

/** Makes a small JPEG that shows an image as a browser would; null of bytes that are no image. */
export const hostImageThumbnailer: ImageThumbnailer = (bytes) =>
  uprightJpeg(bytes, LONGEST_SIDE, QUALITY).catch(() => null);
