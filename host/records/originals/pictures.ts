type Picture = { bytes: Uint8Array; mime: string };

/** Some vendors refuse images above 5 MB, counted in base64. */
const MOST_BYTES = 3_900_000;
/** Vendors scale down what is longer themselves. */
const LONGEST_SIDE = 2576;

// The package takes a while to load.
const loadSharp = async () => (await import("sharp")).default;

/** An image as a JPEG that shows it as a browser would; throws for bytes that are no image. */
export async function uprightJpeg(
  bytes: Uint8Array,
  longestSide: number,
  quality: number,
): Promise<Picture> {
  const sharp = await loadSharp();
  const jpeg = await sharp(bytes)
    .autoOrient()
    .resize(longestSide, longestSide, { fit: "inside", withoutEnlargement: true })
    .flatten({ background: "white" })
    .jpeg({ quality })
    .toBuffer();
  return { bytes: jpeg, mime: "image/jpeg" };
}

/**
 * An image as every model can read it. Cameras store photos unrotated and note the orientation in the EXIF
 * data, which models ignore. What needs no change, or can't be decoded here, stays as it is.
 */
export async function pictureForModel(bytes: Uint8Array, mime: string): Promise<Picture> {
  try {
    const sharp = await loadSharp();
    const { orientation = 1 } = await sharp(bytes).metadata();
    if (orientation !== 1 || bytes.length > MOST_BYTES) {
      return await uprightJpeg(bytes, LONGEST_SIDE, 85);
    }
  } catch {
    // The model may know the format all the same.
  }
  return { bytes, mime };
}
