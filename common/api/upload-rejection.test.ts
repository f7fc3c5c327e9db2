/*
 * Pins what a file's name alone settles: its extension, and whether it is refused, in Chinese by
 * default or English on request.
 */
import { expect, test } from "vitest";
import { uploadExtensionOf, uploadRejectionOf } from "./index.ts";

// For .env the only dot sits at index 0, and only a later dot starts an extension.
test.each([
  ["a/b.c\\Notes.PDF", "pdf"],
  ["archive.tar.gz", "gz"],
  [".env", ""],
  ["dir.d/README", ""],
  ["ends.", ""],
])("the extension of %s is %j", (name, ext) => {
  expect(uploadExtensionOf(name)).toBe(ext);
});

// voice.opus gets the video text because opus is listed there.
test.each([
  ["clip.MOV", "视频暂不支持整理", "Video isn't supported yet"],
  ["voice.opus", "视频暂不支持整理", "Video isn't supported yet"],
  ["photo.heic", "暂不支持 .heic 图片", ".heic images aren't supported yet"],
  ["call.amr", "暂不支持 .amr 的录音", ".amr recordings aren't supported yet"],
  ["setup.EXE", "暂不支持 .exe 文件", ".exe files aren't supported yet"],
])("%s is refused in the asked language", (name, zh, en) => {
  expect(uploadRejectionOf(name)).toContain(zh);
  expect(uploadRejectionOf(name, "en")).toContain(en);
});

test.each(["notes.md", "script.py", "README", "photo.png"])(
  "%s is not refused by its name",
  (name) => {
    expect(uploadRejectionOf(name, "en")).toBeNull();
  },
);
