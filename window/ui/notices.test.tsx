/*
 * Tests the short-lived messages of the window, and the ordering rule of sortable rows, through
 * what is rendered and returned. Fake timers stand in for waiting, so each step names the exact
 * time that passes. The notices live in a store outside the components, so every test has to leave
 * it empty for the next.
 */
import { act, cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { confirm, ConfirmHost, ErrorState, OfflineBanner, toast, Toaster } from "#window/ui";
import { reordered } from "./sortable-list.tsx";
import { toasts } from "./toasts.ts";

beforeEach(() => void vi.useFakeTimers());
// The order matters: pending timers run while they are still fake and the components still
// mounted, and only then is the real clock restored.
afterEach(() => {
  act(() => void vi.runAllTimers());
  cleanup();
  vi.useRealTimers();
});
/**
 * Queries by role skip what is hidden from assistive technology, so a notice listed here can also
 * be heard.
 */
const shown = () => screen.queryAllByRole("status").map((item) => item.textContent);
const hear = (type: string) => act(() => void dispatchEvent(new Event(type)));
const pass = (ms: number) => act(() => void vi.advanceTimersByTime(ms));

test("three notices stay, each for its own time", () => {
  render(<Toaster />);
  // They last 1, 2, 3 and 4 s. The fourth pushes out the first at once, so the first second
  // removes nothing and the next one ends "二".
  act(() => ["一", "二", "三", "四"].forEach((text, at) => toast(text, "info", 1000 * (at + 1))));
  expect(shown()).toEqual(["二", "三", "四"]);
  pass(1000);
  expect(shown()).toHaveLength(3);
  pass(1000);
  expect(shown()).toEqual(["三", "四"]);
});

test("a notice is gone before its action runs", () => {
  render(<Toaster />);
  // Records how many notices the store holds at the moment the action runs; [[0]] means one call,
  // with none left.
  const left = vi.fn<(items: number) => void>();
  const onClick = () => left(toasts.get().length);
  act(() => void toast("已完成", "success", 1000, "整理", { label: "查看", onClick }));
  fireEvent.click(screen.getByRole("button", { name: "查看" }));
  expect(left.mock.calls).toEqual([[0]]);
  expect(shown()).toEqual([]);
});

test("a notice is heard while a question is open", () => {
  render(
    <>
      <Toaster />
      <p>页面</p>
      <ConfirmHost />
    </>,
  );
  act(() => void confirm({ title: "删除?" }));
  act(() => void toast("没有保存", "error"));
  expect(screen.getByText("页面").ariaHidden).toBe("true");
  expect(shown()).toEqual(["没有保存"]);
  fireEvent.click(screen.getByRole("button", { name: "取消" }));
});

test("each return of the network is announced for a while", () => {
  render(<OfflineBanner />);
  expect(shown()).toEqual([]);
  // The second round starts 500 ms before the first announcement would end. Only that round waits
  // the full 2000 + 500 ms, after which the banner is gone.
  for (let round = 0; round < 2; round++) {
    hear("offline");
    pass(10_000);
    expect(shown()[0]).toContain("离线");
    hear("online");
    pass(2000);
    expect(shown()).toEqual(["网络已恢复"]);
    if (round) pass(500);
  }
  expect(shown()).toEqual([]);
});

test("a failed retry leaves the error where it is and says so", async () => {
  render(<Toaster />);
  // Set only once retry is called; until then there is no promise to reject.
  let fail!: () => void;
  const retry = vi.fn<() => Promise<never>>(() => new Promise((_, reject) => (fail = reject)));
  render(<ErrorState error="503 overloaded" onRetry={retry} variant="inline" />);
  const button = screen.getByRole("button", { name: "重试" });
  fireEvent.click(button);
  // Clicked while the first attempt is pending, so it must not start another.
  fireEvent.click(button);
  expect([button.textContent, retry.mock.calls.length]).toEqual(["正在重试…", 1]);
  await act(async () => fail());
  expect(button.textContent).toBe("重试");
  expect(shown()).toEqual(["暂时未能重新加载，请再试一次。"]);
});

const move = (moved: string, target: string, edge: "top" | "bottom") =>
  reordered(["a", "b", "c"], (item) => item, moved, target, edge)?.join("") ?? null;

test("a row's new place counts only when the order changes", () => {
  // "a" already stands right above "b", so dropping it on the top edge changes nothing; the bottom
  // edge gives "bac".
  expect([move("a", "b", "top"), move("a", "b", "bottom")]).toEqual([null, "bac"]);
  expect([move("c", "a", "top"), move("c", "b", "bottom")]).toEqual(["cab", null]);
  // A row dropped on itself and an unknown row both give null.
  expect([move("a", "a", "bottom"), move("x", "a", "top")]).toEqual([null, null]);
});
