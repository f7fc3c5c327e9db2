import { fireEvent, render, screen } from "@testing-library/react";
import { expect, test, vi } from "vitest";
import { spotTowards, StageCursor, type Spot } from "./stage-cursor.tsx";

const ARROWS = [
  { x: 1, y: 0 },
  { x: -1, y: 0 },
  { x: 0, y: 1 },
  { x: 0, y: -1 },
];

test("the arrow keys lead from every spot to every other", () => {
  // Scattered the same way in every run, and crowded towards one corner.
  const spots = Array.from({ length: 60 }, (_, index): Spot => ({
    id: String(index),
    name: "",
    x: 800 * ((index * 0.618) % 1) ** 2,
    y: 600 * ((index * 0.755) % 1) ** 2,
    r: 5,
  }));
  const reachedFrom = (start: Spot) => {
    const reached = new Set([start]);
    for (const from of reached)
      for (const arrow of ARROWS) reached.add(spotTowards(spots, from, arrow) ?? from);
    return reached.size;
  };
  expect(new Set(spots.map(reachedFrom))).toEqual(new Set([spots.length]));
});

test("a stage is used by keyboard: it says where the cursor is, and Enter picks that", () => {
  const people = [
    { id: "a", name: "Ann", x: 10, y: 10, r: 5 },
    { id: "b", name: "Bob", x: 90, y: 20, r: 5 },
    { id: "c", name: "Cy", x: 80, y: 90, r: 5 },
  ];
  const onPick = vi.fn<(id?: string) => void>();
  const spots = () => people;
  const { rerender } = render(<StageCursor label="People" selectedId="a" {...{ spots, onPick }} />);
  const stage = screen.getByRole("listbox", { name: "People" });
  const spoken = () => document.getElementById(stage.getAttribute("aria-activedescendant")!);
  fireEvent.focus(stage);
  expect(spoken()?.textContent).toBe("Ann");
  fireEvent.keyDown(stage, { key: "ArrowLeft" });
  expect(spoken()?.textContent).toBe("Ann");
  fireEvent.keyDown(stage, { key: "ArrowRight" });
  fireEvent.keyDown(stage, { key: "ArrowDown" });
  expect(spoken()?.textContent).toBe("Cy");
  fireEvent.keyDown(stage, { key: "Enter" });
  fireEvent.keyDown(stage, { key: "Escape" });
  expect(onPick.mock.calls).toEqual([["c"], [undefined]]);

  fireEvent.blur(stage);
  expect(screen.queryByRole("option")).toBeNull();
  rerender(<StageCursor label="People" selectedId={undefined} {...{ spots, onPick }} />);
  fireEvent.focus(stage);
  expect(spoken()?.textContent).toBe("Cy");

  // By pointer, and let go again before the keyboard comes.
  fireEvent.blur(stage);
  rerender(<StageCursor label="People" selectedId="b" {...{ spots, onPick }} />);
  rerender(<StageCursor label="People" selectedId={undefined} {...{ spots, onPick }} />);
  fireEvent.focus(stage);
  expect(spoken()?.textContent).toBe("Bob");
});
