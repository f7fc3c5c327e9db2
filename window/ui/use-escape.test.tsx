/*
 * Renders small components that register a callback through `useEscape`, fires Escape at chosen
 * elements and looks at which callback ran. The first test keeps one entry open and varies the
 * element that gets the key. The second stacks forms on a page and takes them away again, so the
 * order of the calls shows what lay on top.
 */
import { fireEvent, render, screen } from "@testing-library/react";
import { expect, test, vi } from "vitest";
import { Form } from "./form.tsx";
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
    // Without this, calls from earlier presses would count too, and the comparison with 1 would
    // fail.
    onClose.mockClear();
    press(element);
    return onClose.mock.calls.length === 1;
  };
  expect(closesFrom(document.body)).toBe(true);
  expect(closesFrom(screen.getByRole("button"))).toBe(true);
  expect(closesFrom(screen.getByPlaceholderText("Empty message"))).toBe(true);
  expect(closesFrom(screen.getByPlaceholderText("Message"))).toBe(false);
  expect(closesFrom(screen.getByPlaceholderText("Search"))).toBe(false);
});

const press = (element: Element) => fireEvent.keyDown(element, { key: "Escape" });

test("a form is cancelled before its page closes, from its fields and from anywhere else", () => {
  const closed = vi.fn<(what: string) => void>();
  function Page({ forms }: { forms: string[] }) {
    useEscape(() => closed("page"));
    return forms.map((name) => (
      <Form key={name} busy={name === "busy"} onCancel={() => closed(name)}>
        <input placeholder={name} />
      </Form>
    ));
  }
  const { rerender } = render(<Page forms={[]} />);
  // The forms come in a second render because React runs children's effects before their parent's:
  // mounted together, the page would register last and lie on top.
  rerender(<Page forms={["first", "second", "busy"]} />);
  press(screen.getByPlaceholderText("first"));
  // A busy form adds nothing to the expected list, neither here nor at the next press, which
  // reaches "second".
  press(screen.getByPlaceholderText("busy"));
  press(document.body);
  rerender(<Page forms={["first", "second"]} />);
  press(document.body);
  rerender(<Page forms={[]} />);
  press(document.body);
  expect(closed.mock.calls.flat()).toEqual(["first", "second", "page"]);
});
