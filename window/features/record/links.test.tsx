import { render, screen } from "@testing-library/react";
import { expect, test, vi } from "vitest";
import { SourceDetail } from "#api";
import { initLocale } from "#window/lib";
import { Links } from "./links.tsx";

test("a record tells which of its appointments was called off", () => {
  initLocale("en");
  vi.stubGlobal(
    "ResizeObserver",
    class {
      observe() {}
      disconnect() {}
    },
  );
  const lunch = { title: "Lunch with Maggie", occurredAt: null, subjectKind: "self" };
  const memoryEvents = SourceDetail.shape.memoryEvents.parse([
    { ...lunch, eventId: "old", actionStatus: "cancelled" },
    { ...lunch, eventId: "new", actionStatus: null },
  ]);
  const detail = { assets: [], memoryEvents } as unknown as SourceDetail;
  render(<Links detail={detail} onOpenNode={() => {}} onOpenEvent={() => {}} />);
  const chips = screen.getAllByRole("button").map(({ textContent }) => textContent);
  expect(chips).toEqual(["Cancelled · Lunch with Maggie", "Lunch with Maggie"]);
});
