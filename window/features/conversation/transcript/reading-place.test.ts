import { expect, test, vi } from "vitest";
import type { TranscriptItem } from "#harness";
import { ReadingPlace } from "./reading-place.ts";

/** A view of 100 pixels on content that grows; it scrolls as a browser does. */
function open() {
  vi.stubGlobal(
    "ResizeObserver",
    class {
      observe() {}
      disconnect() {}
    },
  );
  let top = 0;
  const view = {
    scrollHeight: 500,
    clientHeight: 100,
    get scrollTop() {
      return Math.min(top, this.scrollHeight - 100);
    },
    set scrollTop(value) {
      top = Math.max(0, Math.min(value, this.scrollHeight - 100));
    },
  };
  const place = new ReadingPlace();
  place.attach(view as unknown as HTMLElement, {} as HTMLElement);
  let text = "";
  /** The answer grows by some pixels; gives how far the view is from the end. */
  function grow(pixels: number, kind = "assistant", id = "a") {
    text += "x";
    view.scrollHeight += pixels;
    place.drawn({ kind, id, text } as TranscriptItem, false);
    return view.scrollHeight - 100 - view.scrollTop;
  }
  function scroll(pixels: number) {
    view.scrollTop += pixels;
    place.scrolled();
  }
  return { view, place, grow, scroll };
}

test("the view follows the newest words until the user looks up, and again from the end", () => {
  const { place, grow, scroll } = open();
  expect(grow(50)).toBe(0);
  place.scrolled();

  // Even a little way up, where the end is still in sight.
  scroll(-5);
  expect(grow(50)).toBe(55);
  expect(place.isAway.get()).toBe(true);
  scroll(30);
  expect(grow(0)).toBe(0);
  expect(place.isAway.get()).toBe(false);

  scroll(-200);
  expect(grow(10)).toBe(210);
  place.jumpToEnd();
  expect(grow(10)).toBe(0);
});

test("what the user opens stays in sight while the answer goes on", async () => {
  const { view, place, grow } = open();
  grow(0);
  place.pressed();
  await Promise.resolve();
  expect(grow(50)).toBe(0);
  place.pressed();
  view.scrollHeight += 300;
  await Promise.resolve();
  expect(grow(50)).toBe(350);
  view.scrollHeight -= 350;
  place.pressed();
  await Promise.resolve();
  expect(grow(50)).toBe(0);
});

test("what the user sends is seen at once", () => {
  const { grow, scroll } = open();
  grow(0);
  scroll(-200);
  expect(grow(40, "user", "u")).toBe(0);
});

test("content that becomes shorter doesn't end the following", () => {
  const { view, place, grow } = open();
  grow(0);
  place.scrolled();
  view.scrollHeight -= 80;
  place.scrolled();
  expect(grow(100)).toBe(0);
});

test("older turns above leave the words in place that the user reads", () => {
  const { view, place, scroll } = open();
  place.drawn(undefined, false);
  scroll(-300);
  expect(view.scrollTop).toBe(100);
  place.hold();
  view.scrollHeight += 1000;
  place.drawn(undefined, false);
  expect(view.scrollTop).toBe(1100);
});

test("a growing thought is followed like a growing answer", () => {
  const { view, place } = open();
  for (const reasoning of ["Hm", "Hm, well"]) {
    view.scrollHeight += 50;
    place.drawn({ kind: "assistant", id: "a", text: "", reasoning } as TranscriptItem, false);
  }
  expect(view.scrollTop).toBe(500);
});
