/*
 * Checks `keepPlace` and `stageKeys` on a small stage whose list opens a card, following the focus
 * there, back, and out to the stage on Escape.
 */
import { fireEvent, render, screen } from "@testing-library/react";
import { useState } from "react";
import { expect, test } from "vitest";
import { useEscape } from "#window/ui";
import { keepPlace, stageKeys } from "./card-keys.ts";

/**
 * The list is only hidden while the card is open, so the focused row stays in the page as the
 * opener to return to.
 */
function Stage() {
  const [open, setOpen] = useState<"list" | "card" | null>("list");
  useEscape(open ? () => setOpen(null) : undefined);
  return (
    <>
      <button {...stageKeys}>Stage</button>
      {open && (
        <section hidden={open !== "list"} ref={keepPlace}>
          <button onClick={() => setOpen("card")}>Row</button>
        </section>
      )}
      {open === "card" && (
        <section ref={keepPlace} tabIndex={-1}>
          <button onClick={() => setOpen("list")}>Back</button>
        </section>
      )}
    </>
  );
}

function press(name: string): void {
  const button = screen.getByText(name);
  // `fireEvent.click` moves no focus by itself.
  button.focus();
  fireEvent.click(button);
}

const hasFocus = (name: string) =>
  expect.poll(() => document.activeElement?.textContent).toBe(name);

test("the keyboard keeps its place from a list to a card, back, and to the stage", async () => {
  render(<Stage />);
  press("Row");
  await hasFocus("Back");
  // The section and its button have the same text; only the tag tells them apart.
  expect(document.activeElement?.tagName).toBe("SECTION");
  press("Back");
  await hasFocus("Row");
  fireEvent.keyDown(screen.getByText("Row"), { key: "Escape" });
  await hasFocus("Stage");
});
