import { type Locale, defineMessages } from "#language";

const VIDEO = new Set(["mp4", "mov", "mkv", "webm", "avi", "opus"]);
const IMAGE = new Set(["heic", "heif", "bmp", "tiff", "tif", "svg", "psd", "raw"]);
const AUDIO = new Set(["wma", "aiff", "aif", "amr", "caf"]);
const BINARY = new Set(
  (
    "exe dmg pkg msi app dll so dylib bin iso rar 7z gz tar tgz bz2 xz apk ipa " +
    "sqlite db ttf otf woff woff2"
  ).split(" "),
);

const texts = defineMessages(
  {
    video: "视频暂不支持整理,先导出音频(mp3 / m4a)再传",
    image: (ext: string) => `暂不支持 .${ext} 图片,先转成 png / jpg`,
    audio: (ext: string) => `暂不支持 .${ext} 的录音,先转成 mp3 / m4a`,
    binary: (ext: string) => `暂不支持 .${ext} 文件`,
  },
  {
    video: "Video isn't supported yet; export the audio (mp3 / m4a) and upload that",
    image: (ext: string) => `.${ext} images aren't supported yet; convert to png / jpg`,
    audio: (ext: string) => `.${ext} recordings aren't supported yet; convert to mp3 / m4a`,
    binary: (ext: string) => `.${ext} files aren't supported yet`,
  },
);

/** The extension in lower case, without its dot; empty when the name has none. */
export function uploadExtensionOf(filename: string): string {
  const base = filename.slice(Math.max(filename.lastIndexOf("/"), filename.lastIndexOf("\\")) + 1);
  const dot = base.lastIndexOf(".");
  return dot > 0 ? base.slice(dot + 1).toLowerCase() : "";
}

/**
 * Why a file of this name is always refused. Null means that the name alone doesn't settle it: an
 * unknown extension may still hold text, which only its content tells.
 */
export function uploadRejectionOf(filename: string, locale: Locale = "zh"): string | null {
  const ext = uploadExtensionOf(filename);
  const text = texts[locale];
  if (VIDEO.has(ext)) return text.video;
  if (IMAGE.has(ext)) return text.image(ext);
  if (AUDIO.has(ext)) return text.audio(ext);
  if (BINARY.has(ext)) return text.binary(ext);
  return null;
}
