import type { ImageThumbnailer } from "#records";

const LONGEST_SIDE = 512;
const QUALITY = 82;

/** Makes a small JPEG that shows an image as a browser would; null of bytes that are no image. */
export const hostImageThumbnailer: ImageThumbnailer = async (bytes) => {
  const { default: sharp } = await import("sharp"); // Takes a while to load.
  try {
    const small = await sharp(bytes)
      .autoOrient()
      .resize(LONGEST_SIDE, LONGEST_SIDE, { fit: "inside", withoutEnlargement: true })
      .flatten({ background: "white" })
      .jpeg({ quality: QUALITY })
      .toBuffer();
    return { bytes: small, mime: "image/jpeg" };
  } catch {
    return null;
  }
};
