import { cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, beforeAll, expect, test, vi } from "vitest";
import { loadLocale, setServerInfo } from "#window/lib";
import { EmptyBoxState, OfflineState } from "./index.ts";

beforeAll(async () => {
  await loadLocale("en");
  setServerInfo({ origin: "http://127.0.0.1:9", token: "token", home: "/" });
});
afterEach(cleanup);

test("the empty box hands on every choice of files, and gives way to the kite without records", () => {
  const onUpload = vi.fn<(files: File[]) => void>();
  const { container, rerender } = render(<EmptyBoxState onUpload={onUpload} />);
  const note = new File(["tea"], "note.txt");
  for (const files of [[note], [], [note]])
    fireEvent.change(container.querySelector("input")!, { target: { files } });
  expect(onUpload.mock.calls).toEqual([[[note]], [[note]]]);

  rerender(<EmptyBoxState onUpload={onUpload} noRecords />);
  expect(screen.getByRole("heading").textContent).toBe("No records yet");
  expect(screen.queryByRole("button")).toBeNull();
});

test("the offline state calls back at every press", () => {
  const onRetry = vi.fn<() => void>();
  render(<OfflineState onRetry={onRetry} />);
  for (let press = 0; press < 3; press++)
    fireEvent.click(screen.getByRole("button", { name: "Retry" }));
  expect(onRetry).toHaveBeenCalledTimes(3);
});
