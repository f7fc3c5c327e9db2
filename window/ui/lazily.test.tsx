import { act, render, screen } from "@testing-library/react";
import { expect, test } from "vitest";
import { lazily } from "#window/ui";

let fetches = 0;
const Part = lazily(async () => {
  if (++fetches === 1) throw new Error("gone");
  return () => <p>Here</p>;
});
const show = () => void render(<Part />);

test("a part that can't be fetched says so and is tried again; once it is there it shows at once", async () => {
  await expect(act(async () => show())).rejects.toThrow("gone");
  await act(async () => show());
  expect(screen.getAllByText("Here")).toHaveLength(1);
  show();
  expect(screen.getAllByText("Here")).toHaveLength(2);
  expect(fetches).toBe(2);
});
