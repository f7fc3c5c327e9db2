import { act, renderHook } from "@testing-library/react";
import { beforeEach, expect, test, vi } from "vitest";
import { tray as staged, useAttachmentTray } from "./tray.ts";

const released = vi.fn<(url: string) => void>();
beforeEach(() => {
  staged.take();
  released.mockReset();
  let made = 0;
  Object.assign(URL, { createObjectURL: () => `blob:${++made}`, revokeObjectURL: released });
});
const file = (name: string, type = "") => new File(["x"], name, { type });

test("a failed send puts its files before those that came meanwhile", () => {
  const { result: tray } = renderHook(useAttachmentTray);
  const names = () => tray.current.items.map(({ name }) => name);
  act(() => tray.current.add([file("a"), file("b")]));
  act(() => tray.current.setMode("memory"));

  let taken = tray.current;
  act(() => void (taken = { ...taken, ...tray.current.take() }));
  expect([names(), tray.current.mode]).toEqual([[], "reference"]);
  act(() => tray.current.add([file("c")]));
  act(() => tray.current.putBack(taken));
  expect([names(), tray.current.mode]).toEqual([["a", "b", "c"], "memory"]);
});

test("only the removed picture is let go", () => {
  const { result: tray } = renderHook(useAttachmentTray);
  act(() => tray.current.add([file("a.png", "image/png"), file("b.png", "image/png")]));
  act(() => tray.current.remove(tray.current.items[1]!.id));
  expect([released.mock.calls, tray.current.items.length]).toEqual([[["blob:2"]], 1]);
});

test("files that wait for the memory stay for it when a failed message's files return", () => {
  staged.add([file("for the agent")]);
  const sent = staged.take();
  staged.add([file("private")]);
  staged.setMode("memory");
  staged.putBack(sent);
  expect(staged.get().mode).toBe("memory");
});
