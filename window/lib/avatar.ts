import { i18n } from "./locale.ts";

const AVATAR_PX = 128;

/** What stands in the circle of a user without a picture: a whole character, an emoji too. */
export function avatarInitial(name: string | null | undefined): string {
  const [first] = new Intl.Segmenter().segment(name?.trim() ?? "");
  return first?.segment.toUpperCase() ?? "ke";
}

/** The middle square of a picture, small enough for the host to keep. */
export async function fileToAvatar(file: File): Promise<string> {
  const image = new Image();
  image.src = URL.createObjectURL(file);
  try {
    await image.decode().catch((cause: unknown) => {
      throw new Error(i18n.t("ui:identity.badImage"), { cause });
    });
    const canvas = Object.assign(document.createElement("canvas"), {
      width: AVATAR_PX,
      height: AVATAR_PX,
    });
    const context = canvas.getContext("2d");
    if (!context) throw new Error(i18n.t("ui:identity.noCanvas"));
    const { naturalWidth: width, naturalHeight: height } = image;
    const side = Math.min(width, height);
    const [left, top] = [(width - side) / 2, (height - side) / 2];
    context.drawImage(image, left, top, side, side, 0, 0, AVATAR_PX, AVATAR_PX);
    return canvas.toDataURL("image/webp", 0.86);
  } finally {
    URL.revokeObjectURL(image.src);
  }
}
