/*
 * Feeds a field from `useSearchText` and compares its value with the text in the paragraph while
 * an input method is composing and afterwards.
 */
import { fireEvent, render, screen } from "@testing-library/react";
import { expect, test } from "vitest";
import { useSearchText } from "./use-search-text.ts";

function Search() {
  const [text, field] = useSearchText();
  return (
    <>
      <input {...field} />
      <p>{text}</p>
    </>
  );
}

test("letters are searched for only once an input method has made characters of them", () => {
  const { container } = render(<Search />);
  const field = screen.getByRole("textbox");
  const searched = () => container.querySelector("p")!.textContent;
  fireEvent.input(field, { target: { value: "tao" }, isComposing: true });
  expect([(field as HTMLInputElement).value, searched()]).toEqual(["tao", ""]);
  // This input still counts as composing, so the paragraph gets "陶" only through the
  // `compositionEnd` that follows.
  fireEvent.input(field, { target: { value: "陶" }, isComposing: true });
  fireEvent.compositionEnd(field);
  expect(searched()).toBe("陶");
  fireEvent.input(field, { target: { value: "陶艺" } });
  expect(searched()).toBe("陶艺");
});
