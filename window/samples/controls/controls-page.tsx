/*
 * Shows one set of control samples twice, side by side, in the dark and the light theme. A switch
 * on top sets a class around both columns that makes them look focused. Toasts and the confirm
 * dialog have a single host each, outside the columns.
 */
import { useState, type ReactNode } from "react";
import { ConfirmHost, Switch, Toaster, TooltipProvider } from "#window/ui";
import { Buttons, Choices, Fields } from "./form-controls.tsx";
import { Displays, Errors, Questions, Sorting } from "./messages.tsx";

function Column({ theme, children }: { theme: "dark" | "light"; children: ReactNode }) {
  return (
    <div
      data-theme={theme}
      className="relative min-w-0 flex-1 space-y-9 bg-background p-8 text-ink"
    >
      {children}
    </div>
  );
}

export function ControlsPage() {
  // The address is read for the first render only; after that the switch alone decides.
  const [asIfFocused, setAsIfFocused] = useState(location.hash === "#focus");
  // Placed in both columns, these elements are mounted twice, so each column keeps its own state.
  const sections = (
    <>
      <Buttons />
      <Choices />
      <Fields />
      <Displays />
      <Errors />
      <Questions />
      <Sorting />
    </>
  );
  return (
    <TooltipProvider>
      <label className="fixed top-3 right-4 z-10 flex items-center gap-2 rounded-full border border-stone bg-raised px-3 py-1.5 text-[11px]">
        <Switch size="sm" checked={asIfFocused} onCheckedChange={setAsIfFocused} />
        Focus rings
      </label>
      <div className={asIfFocused ? "as-if-focused flex" : "flex"}>
        <Column theme="dark">{sections}</Column>
        <Column theme="light">{sections}</Column>
      </div>
      <div className="fixed inset-0 pointer-events-none">
        <Toaster />
      </div>
      <ConfirmHost />
    </TooltipProvider>
  );
}
