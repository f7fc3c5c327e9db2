import { fireEvent, render, screen } from "@testing-library/react";
import { expect, test, vi } from "vitest";
import { useEscape } from "./use-escape.ts";

test("Escape closes what is on top, unless the key has a meaning where the focus is", () => {
  const onClose = vi.fn<() => void>();
  function Card() {
    useEscape(onClose);
    return (
      <>
        <button>Button</button>
        <textarea placeholder="Empty message" />
        <textarea placeholder="Message" defaultValue="Half a thou" />
        <input placeholder="Search" />
      </>
    );
  }
  render(<Card />);
  const closesFrom = (element: Element) => {
    onClose.mockClear();
    fireEvent.keyDown(element, { key: "Escape" });
    return onClose.mock.calls.length === 1;
  };
  expect(closesFrom(document.body)).toBe(true);
  expect(closesFrom(screen.getByRole("button"))).toBe(true);
  expect(closesFrom(screen.getByPlaceholderText("Empty message"))).toBe(true);
  expect(closesFrom(screen.getByPlaceholderText("Message"))).toBe(false);
  expect(closesFrom(screen.getByPlaceholderText("Search"))).toBe(false);
});
