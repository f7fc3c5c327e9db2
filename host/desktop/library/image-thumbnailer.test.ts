import sharp, { type Sharp } from "sharp";
import { expect, test } from "vitest";
import { hostImageThumbnailer } from "./image-thumbnailer.ts";

const image = (width: number, height: number) =>
  sharp({ create: { width, height, channels: 4, background: "transparent" } });

test.each<[string, Sharp, [number, number]]>([
  ["a large image", image(2000, 1000).png(), [512, 256]],
  ["a small one", image(300, 200).webp(), [300, 200]],
  ["a photo taken upright", image(2000, 1000).jpeg().withMetadata({ orientation: 6 }), [256, 512]],
])("%s gets a small picture as it is seen", async (_, original, size) => {
  const thumb = await hostImageThumbnailer(await original.toBuffer(), "image/png");
  const { format, width, height } = await sharp(thumb?.bytes).metadata();
  expect([thumb?.mime, format, width, height]).toEqual(["image/jpeg", "jpeg", ...size]);
});

test("transparent parts are white, and what is no image has no picture", async () => {
  const thumb = await hostImageThumbnailer(await image(8, 8).png().toBuffer(), "image/png");
  expect((await sharp(thumb?.bytes).stats()).channels[0]?.min).toBe(255);
  expect(await hostImageThumbnailer(Buffer.from("no image"), "image/png")).toBeNull();
});
