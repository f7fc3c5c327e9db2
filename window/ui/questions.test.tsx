/*
 * Tests the questions that are asked by a function call and answered through a promise. One host,
 * rendered before each test, shows them one at a time. A test asks, acts on the dialog, then
 * awaits the answer. A question that is displaced or dismissed still settles, so no caller is left
 * waiting.
 */
import { act, cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, beforeEach, expect, test } from "vitest";
import { confirm, ConfirmHost, openDialog, prompt } from "#window/ui";

beforeEach(() => void render(<ConfirmHost />));
afterEach(cleanup);

/** Asks a question and gives hold of its answer. */
function ask<Answer>(question: () => Promise<Answer>): { answer: Promise<Answer> } {
  // The callback returns nothing on purpose: given a promise, act would turn asynchronous and have
  // to be awaited, yet the answer comes only after a later press.
  let answer!: Promise<Answer>;
  act(() => void (answer = question()));
  return { answer };
}
const press = (name: string) => fireEvent.click(screen.getByRole("button", { name }));
const field = () => screen.getByRole<HTMLInputElement>("textbox");

test("a yes-or-no question is answered by its buttons, Escape means no", async () => {
  const yes = ask(() => confirm({ title: "删除?" }));
  press("删除");
  expect(await yes.answer).toBe(true);

  const escaped = ask(() => confirm({ title: "删除?" }));
  fireEvent.keyDown(screen.getByRole("dialog"), { key: "Escape" });
  expect(await escaped.answer).toBe(false);
});

// The displaced prompt gives null, not the edited text, and the field shows "二" because the edit
// isn't carried over.
test("a newer question takes the older one's place and starts with its own text", async () => {
  const first = ask(() => prompt({ title: "第一", initialValue: "一" }));
  fireEvent.change(field(), { target: { value: "改过" } });
  const second = ask(() => prompt({ title: "第二", initialValue: "二" }));
  expect(await first.answer).toBeNull();
  expect(field().value).toBe("二");

  const third = ask(() => confirm({ title: "第三" }));
  expect(await second.answer).toBeNull();
  press("取消");
  expect(await third.answer).toBe(false);
});

// Blank text leaves the question open with its button disabled. An Enter that belongs to an input
// method's composition changes nothing, and the next plain Enter answers with the text trimmed at
// both ends.
test("Enter accepts a text, but not a blank one, nor while characters are being composed", async () => {
  const name = ask(() => prompt({ title: "名称" }));
  const enter = (isComposing = false) => fireEvent.keyDown(field(), { key: "Enter", isComposing });
  fireEvent.change(field(), { target: { value: "   " } });
  enter();
  expect(screen.getByRole("button", { name: "保存" })).toHaveProperty("disabled", true);

  fireEvent.change(field(), { target: { value: "  新名字 " } });
  enter(true);
  expect(field().value).toBe("  新名字 ");
  enter();
  expect(await name.answer).toBe("新名字");
});

// The body receives the function that ends its dialog, and the test keeps it to call after the
// dialog has been displaced. The first promise has already settled with null by then, and the
// second stays open until Escape.
test("a body of the caller's own answers once", async () => {
  let close: (answer: number) => void;
  const own = ask(() =>
    openDialog<number>({ title: "选择", render: (end) => ((close = end), "内容") }),
  );
  const next = ask(() => openDialog<number>({ title: "选择", render: () => "别的" }));
  expect(await own.answer).toBeNull();
  act(() => close(1)); // Comes too late, and is not the next question's answer.
  expect(screen.getByRole("dialog").textContent).toContain("别的");
  fireEvent.keyDown(screen.getByRole("dialog"), { key: "Escape" });
  expect(await next.answer).toBeNull();
});
