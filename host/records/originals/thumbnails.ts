import { existsSync } from "node:fs";
import { writeFilePrivate } from "#disk";

/** Makes a small picture of an image, or null of one that it can't decode. */
export type ImageThumbnailer = (
  bytes: Uint8Array,
  mime: string,
) => Promise<{ bytes: Uint8Array; mime: string } | null>;

let thumbnailer: ImageThumbnailer | null = null;

/** The desktop lends the decoder; without one there are no thumbnails. */
export function setImageThumbnailer(make: ImageThumbnailer | null): void {
  thumbnailer = make;
}

/** The thumbnail's place beside an original; takes the original's path on the disk. */
export function thumbPathFor(file: string): string {
  return `${file}.thumb.jpg`;
}

export function thumbOf(file: string): string | null {
  const thumb = thumbPathFor(file);
  return existsSync(thumb) ? thumb : null;
}

/** Makes the thumbnail of an original if it has none. Never fails: readers fall back to the original. */
export async function ensureThumb(file: string, bytes: Uint8Array, mime: string): Promise<void> {
  if (!thumbnailer || thumbOf(file)) return;
  try {
    const thumb = await thumbnailer(bytes, mime);
    if (thumb && existsSync(file)) writeFilePrivate(thumbPathFor(file), thumb.bytes);
  } catch (error) {
    console.warn(`[image] 生成缩略失败 ${file}:`, error);
  }
}
