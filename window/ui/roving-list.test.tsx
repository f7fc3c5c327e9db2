import { fireEvent, render, screen } from "@testing-library/react";
import { expect, test } from "vitest";
import { SegmentedPill } from "#window/ui";

/** Whether the browser may do something of its own. */
const press = (key: string, altKey = false) =>
  fireEvent.keyDown(document.activeElement!, { key, altKey });

test("arrow keys move inside a row of tabs, but leave the browser its way back", () => {
  const options = ["a", "b", "c"].map((value) => ({ value, label: value }));
  render(<SegmentedPill options={options} value="b" onChange={() => {}} />);
  const tabs = screen.getAllByRole("tab");
  expect(tabs.map(({ tabIndex }) => tabIndex)).toEqual([-1, 0, -1]);
  tabs[1]!.focus();
  expect(press("ArrowLeft", true)).toBe(true);
  expect(document.activeElement).toBe(tabs[1]);
  for (const key of ["ArrowRight", "ArrowRight"]) expect(press(key)).toBe(false);
  expect(document.activeElement).toBe(tabs[0]);
});
